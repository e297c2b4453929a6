import type { KeyInput } from '../../contract.js';

export interface PressedKey {
  input: KeyInput;
  code: string;
  keyCode: number;
}

/** Times are in milliseconds by the system's clock. */
export type InputReport =
  | { report: 'focus' }
  /** The person has pressed a mouse button or put a finger down. */
  | { report: 'press'; at: number }
  /** It is up again, or has begun a drag and drop. */
  | { report: 'release' }
  /** The page gets a key, other than Shift and its like, or an input method has begun or ended a word. */
  | { report: 'typing'; key: string; isComposing: boolean; at: number }
  /** The page does not get this key yet: the shell can want it, or it went astray. */
  | ({ report: 'key'; isAstray: boolean } & PressedKey);

/**
 * Tells what is done in a frame. The presses of the page's protocol client have a pressure of their own. What the person
 * types just then can have come here only because Chromium lent the keyboard for the press: `astray` says for how long.
 */
export function watchInput(tell: (report: InputReport) => void, clientPressure: number, astray: number): void {
  let clientPressedAt = Number.NEGATIVE_INFINITY;
  // Its time stamp alone would stand still while the computer sleeps.
  const at = (event: Event) => Date.now() - performance.now() + event.timeStamp;

  addEventListener('focus', () => tell({ report: 'focus' }), true);
  addEventListener(
    'pointerdown',
    (event) => {
      if (!event.isTrusted) return;
      const isClients = event.pressure === clientPressure;
      clientPressedAt = isClients ? event.timeStamp : Number.NEGATIVE_INFINITY;
      if (!isClients) tell({ report: 'press', at: at(event) });
    },
    true,
  );
  for (const type of ['pointerup', 'pointercancel'] as const) {
    addEventListener(type, (event) => event.isTrusted && tell({ report: 'release' }), true);
  }
  const tellTyping = (event: Event, key: string, isComposing: boolean) =>
    tell({ report: 'typing', key, isComposing, at: at(event) });
  addEventListener('compositionstart', (event) => tellTyping(event, event.type, true), true);
  addEventListener('compositionend', (event) => tellTyping(event, event.type, false), true);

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
      if (!event.isTrusted || ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta'].includes(key)) return;
      // Only these can the shell want for itself.
      const isWanted = key === 'F12' || ((control || meta) && 'wi0+=-'.includes(key.toLowerCase()));
      const isAstray = event.timeStamp < clientPressedAt + astray;
      if (!(isWanted || isAstray) || isLetThrough(event)) {
        tellTyping(event, key, event.isComposing);
        return;
      }
      event.preventDefault();
      event.stopImmediatePropagation();
      const input: KeyInput = { type: 'keyDown', key, control, meta, alt, shift, isAutoRepeat: repeat };
      tell({ report: 'key', isAstray, input, code, keyCode });
    },
    true,
  );
}
