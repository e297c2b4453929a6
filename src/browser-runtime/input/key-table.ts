/** A key's physical place (`code`) and its Windows virtual-key code, as key events carry them. */
export type KeyInfo = readonly [code: string, virtualKeyCode: number];

const named = (codes: Record<string, number>) =>
  Object.entries(codes).map(([name, code]): [string, KeyInfo] => [name, [name, code]]);

/** Names that end in a number, whose codes follow each other. */
const numbered = (prefix: string, first: number, last: number, firstCode: number) =>
  Array.from({ length: last - first + 1 }, (_, at): [string, KeyInfo] => {
    const name = `${prefix}${first + at}`;
    return [name, [name, firstCode + at]];
  });

/** A key that has a second name. */
const twice = (name: string, other: string, code: number): [string, KeyInfo][] => [
  [name, [name, code]],
  [other, [name, code]],
];

/** The keys of a US keyboard. */
export const KEY_INFO: ReadonlyMap<string, KeyInfo> = new Map([
  ...named({ Backspace: 8, Tab: 9, Clear: 12, Enter: 13, Pause: 19, Escape: 27 }),
  ...named({ PageUp: 33, PageDown: 34, End: 35, Home: 36 }),
  ...named({ ArrowLeft: 37, ArrowUp: 38, ArrowRight: 39, ArrowDown: 40 }),
  ...named({ Select: 41, Print: 42, Insert: 45, Delete: 46 }),
  ...named({ CapsLock: 20, NumLock: 144, ScrollLock: 145 }),
  ...twice('ShiftLeft', 'Shift', 16),
  ...twice('ControlLeft', 'Control', 17),
  ...twice('AltLeft', 'Alt', 18),
  ...twice('MetaLeft', 'Meta', 91),
  ...named({ ShiftRight: 16, ControlRight: 17, AltRight: 18, MetaRight: 92 }),
  ...numbered('F', 1, 24, 112),
  ...numbered('Numpad', 0, 9, 96),
  ...named({ NumpadMultiply: 106, NumpadAdd: 107, NumpadSubtract: 109, NumpadDecimal: 110, NumpadDivide: 111 }),
  ...twice('Space', ' ', 32),
  ...twice('Semicolon', ';', 186),
  ...twice('Equal', '=', 187),
  ...twice('Comma', ',', 188),
  ...twice('Minus', '-', 189),
  ...twice('Period', '.', 190),
  ...twice('Slash', '/', 191),
  ...twice('Backquote', '`', 192),
  ...twice('BracketLeft', '[', 219),
  ...twice('Backslash', '\\', 220),
  ...twice('BracketRight', ']', 221),
  ...twice('Quote', "'", 222),
]);

/** Other names of keys, in lower case. */
export const ALIASES: ReadonlyMap<string, string> = new Map([
  ...['Enter', 'Tab', 'Escape', 'Backspace', 'Delete', 'Insert', 'PageUp', 'PageDown', 'Home', 'End'].map(itself),
  ...['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight', 'Control', 'Alt', 'Shift', 'Meta'].map(itself),
  ...['CapsLock', 'NumLock', 'ScrollLock'].map(itself),
  ...Array.from({ length: 12 }, (_, at) => itself(`F${at + 1}`)),
  ...Object.entries({ return: 'Enter', esc: 'Escape', del: 'Delete', ins: 'Insert', space: ' ', spacebar: ' ' }),
  ...Object.entries({ up: 'ArrowUp', down: 'ArrowDown', left: 'ArrowLeft', right: 'ArrowRight' }),
  ...Object.entries({ ctrl: 'Control', option: 'Alt', cmd: 'Meta', command: 'Meta', win: 'Meta', super: 'Meta' }),
]);

function itself(name: string): [string, string] {
  return [name.toLowerCase(), name];
}

/** Only these four names hold down a modifier; the left and right ones are keys like any other. */
export const MODIFIER_BITS: ReadonlyMap<string, number> = new Map([
  ['Alt', 1],
  ['Control', 2],
  ['Meta', 4],
  ['Shift', 8],
]);

/** Named keys are pressed; a name of a single character is typed. */
export const SPECIAL_KEYS: ReadonlySet<string> = new Set([...KEY_INFO.keys()].filter((name) => name.length > 1));
