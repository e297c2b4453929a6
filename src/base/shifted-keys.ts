/** Of a US keyboard, each key beside the character that it writes with Shift. */
const KEYS = "`1234567890-=[]\\;',./abcdefghijklmnopqrstuvwxyz";
const SHIFTED = '~!@#$%^&*()_+{}|:"<>?ABCDEFGHIJKLMNOPQRSTUVWXYZ';

/** What the key writes with Shift. Keys with a name are the same with it. */
export function withShift(key: string): string {
  return counterpart(key, KEYS, SHIFTED);
}

/** The key that writes the character, with Shift or without. */
export function withoutShift(character: string): string {
  return counterpart(character, SHIFTED, KEYS);
}

function counterpart(text: string, from: string, to: string): string {
  return (text.length === 1 && to[from.indexOf(text)]) || text;
}
