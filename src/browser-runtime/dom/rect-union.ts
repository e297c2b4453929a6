/** The edges of a rectangle. */
export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** Places in the order of a document, the last one left out. */
export interface Span {
  from: number;
  to: number;
}

/** Height of the strips by which boxes are found, in CSS pixels: about a line of controls. */
const BAND = 64;
/** A box across more strips than this is looked at for every question instead. */
const MAX_BANDS = 64;
/** Comparisons for one page. Some tenths of a second; a page of normal making needs a small part of it. */
const MAX_COMPARISONS = 200_000_000;

/** Boxes that only share an edge do not intersect. */
export function rectIntersects(a: Box, b: Box): boolean {
  return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
}

/** The parts of `a` outside `b`, which it intersects: above, below, left, right. */
export function splitRectDifference(a: Box, b: Box): Box[] {
  const top = Math.max(a.top, b.top);
  const bottom = Math.min(a.bottom, b.bottom);
  const parts: Box[] = [];
  if (a.top < b.top) parts.push({ left: a.left, top: a.top, right: a.right, bottom: b.top });
  if (b.bottom < a.bottom) parts.push({ left: a.left, top: b.bottom, right: a.right, bottom: a.bottom });
  if (a.left < b.left) parts.push({ left: a.left, top, right: b.left, bottom });
  if (b.right < a.right) parts.push({ left: b.right, top, right: a.right, bottom });
  return parts;
}

/**
 * The area that a growing set of boxes covers, held as boxes that do not overlap: what is added first keeps its place. It
 * stops growing at `maxRects`, which is looked at before each addition only, and answers "not covered" once a page has
 * asked for too much work.
 */
export class RectUnion {
  readonly rects: Box[] = [];
  /** Whose each box is. */
  readonly #owners: number[] = [];
  readonly #bands = new Map<number, number[]>();
  /** Boxes too tall for the strips. */
  readonly #tall: number[] = [];
  #comparisons = 0;

  constructor(readonly maxRects = 5000) {}

  /** Whether the boxes together cover the whole of `rect`, and none there has an owner in `own`. */
  contains(rect: Box, own?: Span): boolean {
    const open: Box[] = [rect];
    for (let part = open.pop(); part; part = open.pop()) {
      const id = this.#at(part.left, part.top);
      if (id === undefined) return false;
      const owner = this.#owners[id]!;
      if (own && own.from <= owner && owner < own.to) return false;
      const cover = this.rects[id]!;
      if (cover.bottom < part.bottom) open.push({ ...edges(part), top: cover.bottom });
      if (cover.right < part.right)
        open.push({ ...edges(part), left: cover.right, bottom: Math.min(part.bottom, cover.bottom) });
    }
    return true;
  }

  /** Returns whether the union grew. */
  add(rect: Box, owner = -1): boolean {
    if (this.rects.length >= this.maxRects || this.#comparisons > MAX_COMPARISONS || this.contains(rect)) return false;
    const cutters = this.#intersecting(rect);
    const open = [{ part: edges(rect), from: 0 }];
    const added: Box[] = [];
    for (let step = open.pop(); step; step = open.pop()) {
      const { part } = step;
      let at = step.from;
      while (at < cutters.length && !rectIntersects(part, cutters[at]!)) at++;
      this.#comparisons += at - step.from + 1;
      if (this.#comparisons > MAX_COMPARISONS) return false;
      if (at === cutters.length) added.push(part);
      else
        for (const piece of splitRectDifference(part, cutters[at]!).reverse()) open.push({ part: piece, from: at + 1 });
    }
    for (const part of added) this.#store(part, owner);
    return added.length > 0;
  }

  #store(rect: Box, owner: number): void {
    const id = this.rects.push(rect) - 1;
    this.#owners.push(owner);
    const { first, last } = bandsOf(rect);
    if (last - first >= MAX_BANDS) {
      this.#tall.push(id);
      return;
    }
    for (let band = first; band <= last; band++) {
      const ids = this.#bands.get(band);
      if (ids) ids.push(id);
      else this.#bands.set(band, [id]);
    }
  }

  /** The box over the area just right of and below a point. */
  #at(x: number, y: number): number | undefined {
    for (const ids of [this.#bands.get(Math.floor(y / BAND)) ?? [], this.#tall]) {
      this.#comparisons += ids.length;
      if (this.#comparisons > MAX_COMPARISONS) return undefined;
      for (const id of ids) {
        const rect = this.rects[id]!;
        if (rect.left <= x && x < rect.right && rect.top <= y && y < rect.bottom) return id;
      }
    }
    return undefined;
  }

  /** In the order in which they were added: the pieces that a new box is cut into depend on it. */
  #intersecting(rect: Box): Box[] {
    const { first, last } = bandsOf(rect);
    if (last - first >= MAX_BANDS) return this.rects.filter((other) => rectIntersects(rect, other));
    const ids = new Set(this.#tall);
    for (let band = first; band <= last; band++) for (const id of this.#bands.get(band) ?? []) ids.add(id);
    return [...ids]
      .sort((a, b) => a - b)
      .map((id) => this.rects[id]!)
      .filter((other) => rectIntersects(rect, other));
  }
}

function edges({ left, top, right, bottom }: Box): Box {
  return { left, top, right, bottom };
}

function bandsOf({ top, bottom }: Box): { first: number; last: number } {
  return { first: Math.floor(top / BAND), last: Math.floor(bottom / BAND) };
}
