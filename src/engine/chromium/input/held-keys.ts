import type { WebContentsEvents } from '../../contract.js';
import type { WorldReport } from '../page/world.page.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { createCancellableEvent, type TypedEmitter } from '../protocol/emitter.js';

/** Asks the shell about a key that the engine's world in a frame holds back, and presses it again unless it is taken. */
export function askAboutKey(
  page: TypedEmitter<WebContentsEvents>,
  { input, code, keyCode }: Extract<WorldReport, { report: 'key' }>,
  session: ProtocolSession,
  contextId: number,
  way: Promise<ProtocolSession>,
): void {
  const event = createCancellableEvent();
  page.emit('before-input-event', event, input);
  if (event.defaultPrevented) return;
  const { key, control, meta, alt, shift } = input;
  const again = async () =>
    (await way).post('Input.dispatchKeyEvent', {
      type: 'rawKeyDown',
      key,
      code,
      windowsVirtualKeyCode: keyCode,
      modifiers: (alt ? 1 : 0) | (control ? 2 : 0) | (meta ? 4 : 0) | (shift ? 8 : 0),
    });
  const expression = `quorLetThrough(${JSON.stringify(`${code} ${key}`)})`;
  // Input takes another way into the page than scripts, so the one must have arrived before the other is sent.
  session.send('Runtime.evaluate', { expression, contextId }).then(again, () => {
    // The document has gone, and the key with it.
  });
}
