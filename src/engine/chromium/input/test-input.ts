import type { Protocol } from 'devtools-protocol';
import type { Browser } from '../browser.js';
import type { Host } from '../host/host.js';
import { nextFrameDrawn } from '../page/painting.page.js';
import { callText, evaluate } from '../protocol/page-script.js';

/** What a key press is to Chromium; anything else is a character of its own. */
const KEYS: Record<string, { code: string; keyCode: number; text?: string }> = {
  Enter: { code: 'Enter', keyCode: 13, text: '\r' },
  Tab: { code: 'Tab', keyCode: 9 },
  Escape: { code: 'Escape', keyCode: 27 },
  Backspace: { code: 'Backspace', keyCode: 8 },
  Delete: { code: 'Delete', keyCode: 46 },
  ArrowLeft: { code: 'ArrowLeft', keyCode: 37 },
  ArrowUp: { code: 'ArrowUp', keyCode: 38 },
  ArrowRight: { code: 'ArrowRight', keyCode: 39 },
  ArrowDown: { code: 'ArrowDown', keyCode: 40 },
  F12: { code: 'F12', keyCode: 123 },
};
const MODIFIERS: Record<string, number> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };

/** Real input to the window, wherever it lands. */
export async function clickAt(
  { host }: Browser,
  x: number,
  y: number,
  { button = 'left', clickCount = 1 }: { button?: 'left' | 'right'; clickCount?: number } = {},
): Promise<void> {
  // Input reaches only what has been drawn, and a picture comes when all of it has.
  await capture(host, { format: 'jpeg', quality: 1, optimizeForSpeed: true });
  await host.session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y });
  await host.session.send('Input.dispatchMouseEvent', { type: 'mousePressed', x, y, button, clickCount });
  await host.session.send('Input.dispatchMouseEvent', { type: 'mouseReleased', x, y, button, clickCount });
}

export async function point(
  { host }: Browser,
  type: 'mouseMoved' | 'mousePressed' | 'mouseReleased',
  x: number,
  y: number,
  held: boolean,
): Promise<void> {
  const event = { type, x, y, button: held ? ('left' as const) : ('none' as const), clickCount: held ? 1 : 0 };
  await host.session.send('Input.dispatchMouseEvent', event);
}

export async function press({ host }: Browser, name: string, held?: Promise<unknown>): Promise<void> {
  // A click that went astray is still on its way to its page, and with it the keyboard.
  await evaluate(host.session, '0');
  // What moves the keyboard may still stand in the queue of presses, which keys don't pass.
  const last = { type: 'mouseReleased' as const, x: -1, y: -1, button: 'none' as const };
  await host.session.send('Input.dispatchMouseEvent', last);
  const parts = name.length > 1 ? name.split('+') : [name];
  const key = parts.pop() || '+';
  const modifiers = parts.reduce((bits, part) => bits | (MODIFIERS[part] ?? 0), 0);
  // Only letters and digits have their characters' numbers; a full stop's is that of the Delete key.
  const keyCode = /^[a-z\d]$/i.test(key) ? key.toUpperCase().charCodeAt(0) : 0;
  const known = KEYS[key] ?? { code: '', keyCode, text: key };
  const text = modifiers & ~MODIFIERS.Shift! ? undefined : known.text;
  const event = { key, code: known.code, windowsVirtualKeyCode: known.keyCode, modifiers };
  const down = { ...event, type: text ? 'keyDown' : 'rawKeyDown', ...(text && { text }) } as const;
  const up = { ...event, type: 'keyUp' } as const;
  if (!held) {
    await host.session.send('Input.dispatchKeyEvent', down);
    await host.session.send('Input.dispatchKeyEvent', up);
    return;
  }
  host.session.post('Input.dispatchKeyEvent', down);
  await held;
  await host.session.send('Input.dispatchKeyEvent', up);
}

export async function picture({ host }: Browser): Promise<Buffer> {
  return Buffer.from(await capture(host, { format: 'png' }), 'base64');
}

/** Of the window as it is now: under load Chromium may still hold a picture from before the last change. */
async function capture({ session }: Host, how: Protocol.Page.CaptureScreenshotRequest): Promise<string> {
  await evaluate(session, callText(nextFrameDrawn));
  return (await session.send('Page.captureScreenshot', how)).data;
}
