import type { Page } from '../page/page.js';
import type { ReportSource } from '../page/world-reports.js';
import { createCancellableEvent } from '../protocol/emitter.js';
import { type Keyboard, keyDown } from './keyboard.js';
import type { InputReport } from './watch-input.page.js';

/** Decides about a key that the engine's world in a frame holds back: it is for this page, for another, or the shell's. */
export async function decideAboutKey(
  page: Page,
  keyboard: Keyboard,
  report: Extract<InputReport, { report: 'key' }>,
  { session, contextId, isRoot }: ReportSource,
): Promise<void> {
  const { input, code, isAstray } = report;
  // What a protocol client presses is meant for the page alone.
  const isClients = page.input.keys.take(input.key);
  if (!isClients && isAstray && keyboard.owner !== page) return keyboard.redirect(report);
  if (!isClients) {
    const event = createCancellableEvent();
    page.emit('before-input-event', event, input);
    if (event.defaultPrevented) return;
  }
  const expression = `quorLetThrough(${JSON.stringify(`${code} ${input.key}`)})`;
  // Input takes another way into the page than scripts, so the one must have arrived before the other is sent.
  await session.send('Runtime.evaluate', { expression, contextId });
  const way = await page.input.wayFor(session, isRoot);
  const answer = way.send('Input.dispatchKeyEvent', keyDown(report));
  if (isClients) page.input.keys.sent(input.key, answer, () => session.send('Runtime.evaluate', { expression: '0' }));
  await answer;
}
