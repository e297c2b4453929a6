import type { ElementEntry, resolveElementEntry } from './resolve-element.page.js';

/** What a press at a point would meet. */
export interface HitAnswer {
  /** Something else than the target. */
  occluded: boolean;
  /** Of what lies on top; empty when nothing does. */
  hitTag: string;
  /** The page can't tell. */
  indeterminate?: true;
}

/** Runs in a page: a press on a label is one on its control, and the other way round. */
export function isTiedByLabel(hit: Element, target: Element): boolean {
  const isFor = (label: HTMLLabelElement, control: Element) =>
    label.control === control || (label.htmlFor !== '' && label.htmlFor === control.id);
  const label = hit.closest('label');
  if (label && (isFor(label, target) || label.contains(target))) return true;
  return target.localName === 'label' && isFor(target as HTMLLabelElement, hit);
}

/**
 * Runs in a page and tells whether a press at the point would reach the target: it meets the target, something in it, or
 * its label. The point is given in the outermost document that the page reaches. Null when a frame around the target can't be
 * looked into; it takes what lies on top from elsewhere then.
 */
export function hitTestElement(
  target: Element,
  x: number,
  y: number,
  isTied: typeof isTiedByLabel,
  /**
   * This runs in the outermost document, which has listed the target. What lies around the target counts only when the page has
   * not, and the target still lies under the point.
   */
  isListed: boolean,
  found?: Element | Text,
): HitAnswer | null {
  const nothing: HitAnswer = { occluded: false, hitTag: '' };
  const tagOf = (element: Element) => element.tagName.toLowerCase();
  /** Out through slots and shadow trees. */
  const liesIn = (node: Node, outer: Node) => {
    for (let at: Node | null = node; at; ) {
      if (at === outer) return true;
      at = (at as Element).assignedSlot ?? at.parentNode ?? (at as ShadowRoot).host ?? null;
    }
    return false;
  };
  /** What lies on top, as seen from the element's own tree; undefined when that can't tell. */
  const topmostFor = (element: Element): Element | null | undefined => {
    const page = element.ownerDocument;
    const root = element.getRootNode() as Document | ShadowRoot;
    let hit = page.elementFromPoint(x, y);
    // The document names only the outermost host, and what covers the element may lie in its own tree.
    if (hit && root !== page) hit = root.elementFromPoint?.(x, y) ?? null;
    else if (!hit) return null;
    if (!hit) return undefined;
    while (hit.shadowRoot) {
      const inner: Element | null = hit.shadowRoot.elementFromPoint(x, y);
      if (inner?.getRootNode() !== hit.shadowRoot) break;
      hit = inner;
    }
    return hit;
  };

  let hit = found && ((found as Element).tagName ? (found as Element) : found.parentElement);
  if (!hit) {
    const frames: Element[] = [];
    let view = target.ownerDocument.defaultView;
    while (view?.frameElement) {
      frames.unshift(view.frameElement);
      view = view.frameElement.ownerDocument.defaultView;
    }
    if (view && view !== view.parent && !(isListed && view === window)) return null;
    for (const frame of frames) {
      hit = topmostFor(frame);
      if (!hit) return nothing;
      if (hit !== frame) return { occluded: true, hitTag: tagOf(hit) };
      const { left, top, width, height } = frame.getBoundingClientRect();
      const { offsetWidth, offsetHeight, clientLeft, clientTop } = frame as HTMLElement;
      x = (x - left) / (width / offsetWidth || 1) - clientLeft;
      y = (y - top) / (height / offsetHeight || 1) - clientTop;
    }
    hit = topmostFor(target);
    if (!hit) return hit === null ? nothing : { ...nothing, indeterminate: true };
  }
  // Of an element without a box of its own what it holds is there all the same, unless it is hidden.
  const contents = new Range();
  contents.selectNodeContents(target);
  const own = target.getClientRects();
  const boxes = [...(own.length ? own : contents.getClientRects())].filter(
    ({ width, height }) => width > 0 && height > 0,
  );
  const isThere = ({ left, top, right, bottom }: DOMRect) =>
    x >= left - 1 && x <= right + 1 && y >= top - 1 && y <= bottom + 1;
  const isAround = () =>
    isListed
      ? hit === (target.getRootNode() as ShadowRoot).host
      : liesIn(target, hit) && (Boolean(found) || boxes.some(isThere));
  return { occluded: !(liesIn(hit, target) || isTied(hit, target) || isAround()), hitTag: tagOf(hit) };
}

/** Runs in a page and tests a point for an element that an observation has listed there; null when it has gone. */
export function hitTestByKey(
  key: unknown,
  x: number,
  y: number,
  resolve: typeof resolveElementEntry,
  hitTest: typeof hitTestElement,
  isTied: typeof isTiedByLabel,
): HitAnswer | null {
  const page = window as { __quorBrowserRuntimeSelectorMap?: Record<string, ElementEntry> };
  const found = resolve(page.__quorBrowserRuntimeSelectorMap?.[String(key)]);
  return found && hitTest(found.el, x, y, isTied, true);
}
