import type { WebContents } from '../../../../src/engine/contract.js';

export interface Place {
  x: number;
  y: number;
}

/** What an agent does in its page, as the browser runtime does it: over the page's debugger. */
export async function mouse(page: WebContents, type: string, place: Place, more: object = {}): Promise<void> {
  const event = { type, ...place, button: 'left', clickCount: 1, ...more };
  await page.debugger.sendCommand('Input.dispatchMouseEvent', event);
}

export async function click(page: WebContents, place: Place): Promise<void> {
  await mouse(page, 'mousePressed', place);
  await mouse(page, 'mouseReleased', place);
}

const KEYS: Record<string, number> = {
  Enter: 13,
  Tab: 9,
  Escape: 27,
  End: 35,
  ArrowLeft: 37,
  ArrowDown: 40,
  Delete: 46,
};

/** A character, or a key with a name; Control is held with it when its name says so. */
export async function press(page: WebContents, name: string): Promise<void> {
  const key = name.replace('Control+', '');
  const modifiers = key === name ? 0 : 2;
  const text = modifiers ? undefined : key === 'Enter' ? '\r' : KEYS[key] ? undefined : key;
  const event = { key, modifiers, windowsVirtualKeyCode: KEYS[key] ?? key.toUpperCase().charCodeAt(0) };
  await Promise.all([
    page.debugger.sendCommand('Input.dispatchKeyEvent', { type: text ? 'keyDown' : 'rawKeyDown', text, ...event }),
    page.debugger.sendCommand('Input.dispatchKeyEvent', { type: 'keyUp', ...event }),
  ]);
}
