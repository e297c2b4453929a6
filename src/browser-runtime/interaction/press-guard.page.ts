import type { HitAnswer, hitTestElement, isTiedByLabel } from './hit-test.page.js';
import type { watchForWrongField } from './wrong-field.page.js';

export interface PressAnswer extends HitAnswer {
  /** The target got the press, but the page no click on it. */
  isClickLost?: true;
  /** What the page found wrong at the click. */
  wrongField?: string;
}

/**
 * Runs in a page right before a press and keeps it from whatever else lies under the pointer by the time it comes. Tells what
 * that is, or whether the target had gone from there by the release; null when it got its click and nothing more is to tell.
 */
export async function guardPress(
  target: Element,
  x: number,
  y: number,
  longestMs: number,
  hitTest: typeof hitTestElement,
  isTied: typeof isTiedByLabel,
  isListed: boolean,
  watchFields: typeof watchForWrongField,
): Promise<PressAnswer | null> {
  if (target.matches(':disabled')) throw new Error('element is disabled');
  const now = hitTest(target, x, y, isTied, isListed);
  // What a frame shows gets the press without its page, and so do the controls of a player.
  if (now?.occluded || 'contentWindow' in target || (target as HTMLMediaElement).controls) return now;
  const page = target.ownerDocument.defaultView!;
  const types = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'];
  // Its parts may be drawn anew meanwhile, and the click is one on the whole then.
  const control = target.closest('a, button, input, label, summary, [role=button], [tabindex="0"]') ?? target;
  return new Promise((settle) => {
    let hit: HitAnswer | null | undefined;
    let pressed: EventTarget | undefined;
    const released = new MessageChannel();
    let hasClicked = false;
    const fields = watchFields(target.getRootNode());
    const end = (answer: PressAnswer | null) => {
      fields.end();
      for (const type of types) page.removeEventListener(type, check, true);
      released.port1.close();
      settle(answer);
    };
    const look = () => (target.isConnected ? hitTest(target, x, y, isTied, isListed) : { occluded: true, hitTag: '' });
    const lose = () => end({ occluded: false, hitTag: look()?.hitTag ?? '', isClickLost: true });
    released.port1.onmessage = () => {
      if (hasClicked) return end(fields.found ? { occluded: false, hitTag: '', wrongField: fields.found } : null);
      // Where nothing has changed, the page has only kept the click from those who listen.
      if (look()?.occluded || !(pressed as Node).isConnected) lose();
      else end(null);
    };
    // Places are rounded to pixels of the screen, which are larger on a page that is zoomed out.
    const isElsewhere = ({ clientX, clientY }: PointerEvent) =>
      page === page.parent && Math.hypot(clientX - x, clientY - y) * Math.min(1, page.devicePixelRatio) > 2;
    const check = (event: Event) => {
      // A click on a label is followed by one on its field.
      if (!event.isTrusted || hasClicked) return;
      const path = event.composedPath();
      const struck = path[0] as Element;
      if (event.type === 'pointerdown') {
        // The user's, or the next one.
        if (hit !== undefined || isElsewhere(event as PointerEvent)) return end(null);
        hit = look();
        pressed = struck;
      }
      if (!hit?.occluded) {
        // By then the page has dealt with the click too. A timer would be late in a tab behind.
        if (event.type === 'pointerup') released.port2.postMessage('');
        if (event.type !== 'click') return;
        hasClicked = struck === pressed || path.includes(control) || isTied(struck, target);
        if (hasClicked) return;
        // It is meant for whatever holds both the target and what lies there now.
        event.stopImmediatePropagation();
        event.preventDefault();
        return lose();
      }
      settle(hit);
      event.stopImmediatePropagation();
      // A pointer event that is prevented takes the mouse event with it, whose own effects then come all the same.
      if (!event.type.startsWith('pointer')) event.preventDefault();
      if (event.type === 'click') end(hit);
    };
    for (const type of types) page.addEventListener(type, check, true);
    setTimeout(end, longestMs, null);
  });
}
