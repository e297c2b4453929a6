import type { Page } from '../page/page.js';
import type { ReportSource } from '../page/world-reports.js';
import { createCancellableEvent } from '../protocol/emitter.js';
import type { InputReport } from './watch-input.page.js';

/**
 * Asks the shell about a key that the engine's world in a frame holds back, and presses it again unless it is taken.
 * What a protocol client presses is meant for the page alone.
 */
export async function askAboutKey(
  page: Page,
  { input, code, keyCode }: Extract<InputReport, { report: 'key' }>,
  { session, contextId, isRoot }: ReportSource,
): Promise<void> {
  const { key, control, meta, alt, shift } = input;
  const isClients = page.input.keys.take(key);
  if (!isClients) {
    const event = createCancellableEvent();
    page.emit('before-input-event', event, input);
    if (event.defaultPrevented) return;
  }
  const expression = `quorLetThrough(${JSON.stringify(`${code} ${key}`)})`;
  // Input takes another way into the page than scripts, so the one must have arrived before the other is sent.
  await session.send('Runtime.evaluate', { expression, contextId });
  const way = await page.input.wayFor(session, isRoot);
  const answer = way.send('Input.dispatchKeyEvent', {
    type: 'rawKeyDown',
    key,
    code,
    windowsVirtualKeyCode: keyCode,
    modifiers: Number(alt) + 2 * Number(control) + 4 * Number(meta) + 8 * Number(shift),
  });
  if (isClients)
    page.input.keys.sent({ key, isRelease: false }, answer, () =>
      session.send('Runtime.evaluate', { expression: '0' }),
    );
  await answer;
}
