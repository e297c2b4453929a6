import type { quorDeepActiveElementInfo } from '../../base/active-element.page.js';
import type { Box, boxFromOutside } from '../interaction/click-geometry.page.js';

/** Runs on an element; whether it or something in it has the keyboard. */
export function holdsFocus(element: Element): boolean {
  // Its own root also tells when that is closed to others.
  const { activeElement } = element.getRootNode() as Document | ShadowRoot;
  return element.isConnected && element.contains(activeElement ?? null);
}

/** Runs on an element; what it holds when the keyboard has gone on from it, else null. */
export function readLeftValue(element: Element, hasFocus: typeof holdsFocus): string | null {
  return 'value' in element && !hasFocus(element) ? String(element.value) : null;
}

/** Runs in a page and tells what kind of field has the keyboard; empty when the page itself sees none. */
export function readFocusedField(find: typeof quorDeepActiveElementInfo): string {
  const { el } = find();
  return el && ('value' in el || (el as HTMLElement).isContentEditable) ? el.tagName.toLowerCase() : '';
}

/** Runs on an element, gives it the keyboard and tells where it is, in the viewport of the page that runs the script. */
export function focusInView(element: Element, fromOutside: typeof boxFromOutside): Box {
  const frames: Element[] = [];
  const frameOf = ({ ownerDocument }: Element) => ownerDocument.defaultView?.frameElement;
  for (let frame = frameOf(element); frame; frame = frameOf(frame)) frames.unshift(frame);
  const toMiddle = { block: 'center', inline: 'center', behavior: 'instant' } as const;
  for (const frame of frames) {
    const { left, top, right, bottom } = frame.getBoundingClientRect();
    const { innerWidth, innerHeight } = frame.ownerDocument.defaultView!;
    if (left < 0 || top < 0 || right > innerWidth || bottom > innerHeight) frame.scrollIntoView(toMiddle);
  }
  element.scrollIntoView(toMiddle);
  (element as HTMLElement).focus();
  return fromOutside(element, element.getBoundingClientRect());
}
