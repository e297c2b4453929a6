import type { Page } from '../page/page.js';
import type { WorldReport } from '../page/world.page.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { createCancellableEvent } from '../protocol/emitter.js';

/**
 * Asks the shell about a key that the engine's world in a frame holds back, and presses it again unless it is taken.
 * What a protocol client presses is meant for the page alone.
 */
export function askAboutKey(
  page: Page,
  { input, code, keyCode }: Extract<WorldReport, { report: 'key' }>,
  { session, contextId, isRoot }: { session: ProtocolSession; contextId: number; isRoot: boolean },
): void {
  const { key, control, meta, alt, shift } = input;
  const isClients = page.input.keys.take(key);
  if (!isClients) {
    const event = createCancellableEvent();
    page.emit('before-input-event', event, input);
    if (event.defaultPrevented) return;
  }
  const again = async () => {
    const way = await page.input.wayFor(session, isRoot);
    const answer = way.send('Input.dispatchKeyEvent', {
      type: 'rawKeyDown',
      key,
      code,
      windowsVirtualKeyCode: keyCode,
      modifiers: (alt ? 1 : 0) | (control ? 2 : 0) | (meta ? 4 : 0) | (shift ? 8 : 0),
    });
    if (isClients) page.input.keys.sent(key, answer, () => session.send('Runtime.evaluate', { expression: '0' }));
    await answer;
  };
  const expression = `quorLetThrough(${JSON.stringify(`${code} ${key}`)})`;
  // Input takes another way into the page than scripts, so the one must have arrived before the other is sent.
  session
    .send('Runtime.evaluate', { expression, contextId })
    .then(again)
    .catch(() => {
      // The document has gone, and the key with it.
    });
}
