import type { quorDeepActiveElementInfo } from '../../base/active-element.page.js';
import type { quorComposedContains } from './active-element.page.js';

/** Runs on an element; whether it or something in it has the keyboard. */
export function holdsFocus(
  element: Element,
  find: typeof quorDeepActiveElementInfo,
  contains: typeof quorComposedContains,
): boolean {
  return element.isConnected && contains(element, find(element.ownerDocument).el);
}

/** Runs on an element, gives it the keyboard and tells where it is, in the viewport of the page that runs the script. */
export function focusInView(element: Element): { x: number; y: number; width: number; height: number } {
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
  const { x, y, width, height } = element.getBoundingClientRect();
  const box = { x, y, width, height };
  for (const frame of frames) {
    const { left, top } = frame.getBoundingClientRect();
    box.x += left + frame.clientLeft;
    box.y += top + frame.clientTop;
  }
  return box;
}
