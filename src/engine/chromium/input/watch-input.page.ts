import type { KeyInput } from '../../contract.js';

/** Times are in milliseconds by the system's clock. */
export type InputReport =
  | { report: 'focus' }
  /** The person has pressed a mouse button or put a finger down. */
  | { report: 'press'; at: number; opensList: boolean }
  /** It is up again. */
  | { report: 'release'; at: number }
  /** The pointer has come to a stop in the window's own page, which takes it to be at the place that it has seen. */
  | { report: 'rest'; seen: { x: number; y: number }; place: PlaceInWindow; isSelecting: boolean; at: number }
  /**
   * The page gets a key, other than Shift and its like, or an input method has begun or ended a word. `stamp` is the
   * event's own time.
   */
  | { report: 'typing'; key: string; code: string; isComposing: boolean; at: number; stamp: number }
  /** A key is up again that did not go down in this document. */
  | { report: 'key-release'; key: string; code: string }
  /** The shell can want this key, so the page does not get it yet. */
  | { report: 'key'; input: KeyInput; code: string; keyCode: number };

/** In the whole window of the given size, title bar included. */
export interface PlaceInWindow {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Tells what is done in a frame. The presses of the page's protocol client have a pressure of their own. */
export function watchInput(tell: (report: InputReport) => void, clientPressure: number, isWindows: boolean): void {
  // Its time stamp alone would stand still while the computer sleeps.
  const at = (event: Event) => Date.now() - performance.now() + event.timeStamp;

  const isClients = (event: PointerEvent) => event.tangentialPressure === clientPressure;
  let isClientsPress = false;

  addEventListener('focus', () => tell({ report: 'focus' }), true);
  addEventListener(
    'pointerdown',
    (event) => {
      if (!event.isTrusted) return;
      isClientsPress = isClients(event);
      if (isClientsPress) return;
      tell({ report: 'press', at: at(event), opensList: event.composedPath()[0] instanceof HTMLSelectElement });
    },
    true,
  );
  /** A pointer that stays so long, in milliseconds, has come to a stop. On a busy machine it pauses on its way as well. */
  const pause = 150;
  let resting: ReturnType<typeof setTimeout> | undefined;
  /** Whether the button that is down marks text. Any other could begin a drag, which has to be the person's own. */
  let isSelecting = false;
  let seenAt = 0;
  /** Where the person has moved it since the engine asked, and whether the last move is the engine's, which may be older. */
  let newest: PlaceInWindow | null = null;
  let isSent = false;
  const follow = (event: MouseEvent) => {
    clearTimeout(resting);
    seenAt = at(event);
    const { type, isTrusted, buttons, clientX: x, clientY: y } = event;
    if (type === 'mousedown' || !buttons) isSelecting = false;
    if (type !== 'mousemove' || !isTrusted || (buttons && !isSelecting)) return;
    const own = { x: event.screenX - screenX, y: event.screenY - screenY, width: outerWidth, height: outerHeight };
    const place = isSent && newest ? newest : own;
    if (!isSent) newest = own;
    resting = setTimeout(() => tell({ report: 'rest', seen: { x, y }, place, isSelecting, at: seenAt }), pause);
  };
  if (isWindows && self === top) {
    const quorHasStoppedBy = (time: number) => {
      if (seenAt > time) return false;
      newest = null;
      return true;
    };
    Object.assign(globalThis, { quorHasStoppedBy });
    const isFromEngine = (event: PointerEvent) => {
      isSent = isClients(event);
    };
    addEventListener('pointermove', isFromEngine, true);
    for (const type of ['mousemove', 'mousedown', 'mouseup'] as const) addEventListener(type, follow, true);
    addEventListener(
      'selectstart',
      ({ isTrusted }) => {
        isSelecting = isTrusted;
      },
      true,
    );
  }
  let isDragging = false;
  const release = (event: MouseEvent) => {
    // Only a button that simply goes up has its own pressure.
    const isPersons = event.type === 'pointerup' ? !isClients(event as PointerEvent) : !isClientsPress;
    if (event.isTrusted && !isDragging && isPersons) tell({ report: 'release', at: at(event) });
  };
  addEventListener('pointerup', release, true);
  // A drag and drop ends the pointer's events, but the button stays down.
  addEventListener('pointercancel', release, true);
  addEventListener(
    'dragstart',
    (event) => {
      isDragging = event.isTrusted;
    },
    true,
  );
  addEventListener(
    'dragend',
    (event) => {
      isDragging = false;
      release(event);
    },
    true,
  );
  const tellTyping = (event: Event, key: string, isComposing: boolean, code = '') =>
    tell({ report: 'typing', key, code, isComposing, at: at(event), stamp: event.timeStamp });
  /** An input method has taken a key, with which a word may begin a little later. */
  let isTaken = false;
  addEventListener('compositionstart', (event) => tellTyping(event, event.type, true), true);
  addEventListener('compositionend', (event) => tellTyping(event, event.type, false), true);
  // Some characters it gives at once.
  addEventListener(
    'input',
    (event) => {
      if (isTaken && !(event as InputEvent).isComposing) tellTyping(event, event.type, false);
      isTaken = false;
    },
    true,
  );

  const isModifier = ({ key }: KeyboardEvent) => ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta'].includes(key);
  const held = new Set<string>();
  const letThrough: string[] = [];
  Object.assign(globalThis, { quorLetThrough: (press: string) => letThrough.push(press) });
  const isLetThrough = ({ code, key }: KeyboardEvent) => {
    // Others may have come in the meantime.
    const index = letThrough.indexOf(`${code} ${key}`);
    if (index !== -1) letThrough.splice(index, 1);
    return index !== -1;
  };
  addEventListener(
    'keydown',
    (event) => {
      const { key, code, keyCode, ctrlKey: control, metaKey: meta, altKey: alt, shiftKey: shift, repeat } = event;
      if (!event.isTrusted || isModifier(event)) return;
      held.add(code);
      // Only these can the shell want for itself.
      const isWanted = key === 'F12' || ((control || meta) && 'wi0+=-'.includes(key.toLowerCase()));
      if (!isWanted || isLetThrough(event)) {
        isTaken = keyCode === 229;
        tellTyping(event, key, event.isComposing || isTaken, code);
        return;
      }
      event.preventDefault();
      event.stopImmediatePropagation();
      const input: KeyInput = { type: 'keyDown', key, control, meta, alt, shift, isAutoRepeat: repeat };
      tell({ report: 'key', input, code, keyCode });
    },
    true,
  );
  addEventListener(
    'keyup',
    (event) => {
      if (event.isTrusted && !isModifier(event) && !held.delete(event.code)) {
        tell({ report: 'key-release', key: event.key, code: event.code });
      }
    },
    true,
  );
}
