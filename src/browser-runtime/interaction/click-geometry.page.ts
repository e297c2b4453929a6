import type { HitAnswer, hitTestElement, isTiedByLabel } from './hit-test.page.js';
import type { ElementEntry, resolveElementEntry } from './resolve-element.page.js';

export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

export function moveToMiddle(element: Element): void {
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
}

/** Where an element stands in what is scrolled, and what it says; then the same of what is around it. */
export type Surroundings = { top: number; text: string }[];

export function readSurroundings(element: Element): Surroundings {
  // A form's own can be its field of that name, and lead back into the form for ever.
  const parentOf = (inner: Element): Element | null => Reflect.get(Node.prototype, 'parentElement', inner);
  const levels: Surroundings = [];
  for (let at: Element | null = element; at && levels.length < 5; at = parentOf(at)) {
    let { top } = at.getBoundingClientRect();
    for (let outer = parentOf(at); outer; outer = parentOf(outer)) top += outer.scrollTop;
    levels.push({ top, text: `${at.ariaLabel ?? ''} ${at.textContent}`.slice(0, 500) });
  }
  return levels;
}

/**
 * Long lists keep few rows and fill them anew while they are scrolled. The row then stands elsewhere in the list and says
 * something else; a row that is only pushed away says the same.
 */
export function isFilledAnew(element: Element, before: Surroundings, read: typeof readSurroundings): boolean {
  const now = read(element);
  const shifts = now.map(({ top }, level) => top - (before[level]?.top ?? Number.NaN));
  const hasMovedAlong = (shift: number) => Math.abs(shift - shifts[0]!) < 1;
  const around = shifts.findIndex((shift) => !hasMovedAlong(shift));
  const row = (around < 0 ? now.length : around) - 1;
  return Math.abs(shifts[0]!) >= 1 && now[row]?.text !== before[row]?.text;
}

/**
 * Runs in a page and waits until the element's box is the same in two frames. A hidden page draws none, and nothing moves in
 * it.
 */
export async function waitUntilStill(element: Element, longestMs: number): Promise<boolean> {
  if (document.hidden) return false;
  return new Promise((settle) => {
    let isOver = false;
    const end = (isStill: boolean) => {
      isOver = true;
      settle(isStill);
    };
    setTimeout(end, longestMs, false);
    let last = '';
    const look = () => {
      if (isOver) return;
      const { left, top, width, height } = element.getBoundingClientRect();
      const box = [left, top, width, height].join();
      if (box === last) return end(true);
      last = box;
      requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
  });
}

/** Runs in a page: a box of the element's document, in the outermost one that the page reaches. */
export function boxFromOutside(element: Element, { left, top, width, height }: Box): Box {
  let view = element.ownerDocument.defaultView;
  while (view?.frameElement) {
    const { clientLeft, clientTop, offsetWidth, offsetHeight } = view.frameElement as HTMLElement;
    const frame = view.frameElement.getBoundingClientRect();
    const [scaleX, scaleY] = [frame.width / offsetWidth || 1, frame.height / offsetHeight || 1];
    left = frame.left + (clientLeft + left) * scaleX;
    top = frame.top + (clientTop + top) * scaleY;
    width *= scaleX;
    height *= scaleY;
    view = view.frameElement.ownerDocument.defaultView;
  }
  return { left, top, width, height };
}

/** Runs in a page. An element without a box of its own, such as a button around an icon, has that of what it shows. */
export function readBox(element: Element, fromOutside: typeof boxFromOutside): Box {
  const boxes = [element, ...element.querySelectorAll('*')].map((each) => each.getBoundingClientRect());
  return fromOutside(element, boxes.find(({ width, height }) => width > 0 && height > 0) ?? boxes[0]!);
}

/** Either where the element can be pressed, or why it can't be. */
export interface Preflight extends Partial<HitAnswer> {
  notFound?: true;
  noGeometry?: true;
  rect?: Box;
  x?: number;
  y?: number;
}

/** Runs in a page and brings an element that an observation has listed there into view, to find where it can be pressed. */
export async function prepareListedElement(
  key: unknown,
  longestMs: number,
  resolve: typeof resolveElementEntry,
  waitForStill: typeof waitUntilStill,
  hitTest: typeof hitTestElement,
  isTied: typeof isTiedByLabel,
  fromOutside: typeof boxFromOutside,
): Promise<Preflight> {
  const page = window as { __quorBrowserRuntimeSelectorMap?: Record<string, ElementEntry> };
  const found = resolve(page.__quorBrowserRuntimeSelectorMap?.[String(key)]);
  if (!found) return { notFound: true };
  const { el, frames } = found;
  const viewportOf = ({ defaultView, documentElement }: Document) => ({
    width: defaultView?.innerWidth || documentElement?.clientWidth || 0,
    height: defaultView?.innerHeight || documentElement?.clientHeight || 0,
  });
  for (const element of [...frames, el]) {
    const { left, top, right, bottom } = element.getBoundingClientRect();
    const { width, height } = viewportOf(element.ownerDocument);
    const isOutside = left < 0 || top < 0 || (width && right > width) || (height && bottom > height);
    if (isOutside) element.scrollIntoView({ block: 'center', inline: 'center' });
  }
  if (longestMs > 0) await waitForStill(el, longestMs);

  const { width, height } = viewportOf(document);
  const within = (from: number, to: number, most: number) => Math.max(0, Math.min(most, to) - Math.max(0, from));
  let piece = el.getBoundingClientRect();
  let best = -1;
  for (const rect of el.getClientRects()) {
    const area = within(rect.left, rect.right, width) * within(rect.top, rect.bottom, height);
    if (rect.width <= 0 || rect.height <= 0 || area <= best) continue;
    piece = rect;
    best = area;
  }
  if (piece.width <= 0 || piece.height <= 0) return { noGeometry: true };
  const rect = fromOutside(el, piece);
  const clamp = (value: number, most: number) => Math.min(Math.max(value, 0), most - 1);
  const x = clamp(rect.left + rect.width / 2, width);
  const y = clamp(rect.top + rect.height / 2, height);
  return { ...hitTest(el, x, y, isTied, true), rect, x, y };
}
