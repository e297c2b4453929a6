import type { HitAnswer, hitTestElement, isTiedByLabel } from './hit-test.page.js';

export interface PressAnswer extends HitAnswer {
  /** The page wanted to be printed. */
  isPrinting?: true;
}

/**
 * Runs in a page right before a press and keeps it from whatever else lies under the pointer by the time it comes. Tells what
 * that is, and whether the click prints: that would hold up the page until somebody has dealt with the printer's dialog.
 */
export async function guardPress(
  target: Element,
  x: number,
  y: number,
  longestMs: number,
  hitTest: typeof hitTestElement,
  isTied: typeof isTiedByLabel,
  isListed: boolean,
): Promise<PressAnswer | null> {
  if (target.matches(':disabled')) throw new Error('element is disabled');
  const now = hitTest(target, x, y, isTied, isListed);
  // What a frame shows gets the press without its page.
  if (now?.occluded || 'contentWindow' in target) return now;
  const page = target.ownerDocument.defaultView!;
  const types = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'];
  return new Promise((settle) => {
    let hit: HitAnswer | null | undefined;
    // The guard of the last press may still stand.
    const { print } = page as { print: Window['print'] & { own?: Window['print'] } };
    const own = print.own ?? print;
    const notePrint = Object.assign(() => settle({ occluded: false, hitTag: '', isPrinting: true }), { own });
    const end = () => {
      for (const type of types) page.removeEventListener(type, check, true);
      if (page.print === notePrint) page.print = own;
      settle(null);
    };
    const released = new MessageChannel();
    released.port1.onmessage = () => settle(null);
    // Places are rounded to pixels of the screen, which are larger on a page that is zoomed out.
    const isElsewhere = ({ clientX, clientY }: PointerEvent) =>
      page === page.parent && Math.hypot(clientX - x, clientY - y) * Math.min(1, page.devicePixelRatio) > 2;
    const check = (event: Event) => {
      if (!event.isTrusted) return;
      if (event.type === 'pointerdown') {
        // The user's, or the next one.
        if (hit !== undefined || isElsewhere(event as PointerEvent)) return end();
        hit = target.isConnected ? hitTest(target, x, y, isTied, isListed) : { occluded: true, hitTag: '' };
      }
      if (!hit?.occluded) {
        // By then the page has dealt with the click too. A timer would be late in a tab behind.
        if (event.type === 'pointerup') released.port2.postMessage('');
        return;
      }
      settle(hit);
      event.stopImmediatePropagation();
      // A pointer event that is prevented takes the mouse event with it, whose own effects then come all the same.
      if (!event.type.startsWith('pointer')) event.preventDefault();
      if (event.type === 'click') end();
    };
    for (const type of types) page.addEventListener(type, check, true);
    page.print = notePrint;
    setTimeout(end, longestMs);
  });
}
