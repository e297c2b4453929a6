import type { ProtocolSession } from '../protocol/connection.js';

/** In milliseconds. A page that can't be left by then goes as it is. */
const PATIENCE = 5000;

/**
 * Resolves once nothing is left of a page's document, its frames and its workers, which have the `inner` sessions. What
 * they request after their view has been removed would belong to none, and pass by the request hook.
 */
export async function leaveDocument(session: ProtocolSession, inner: ProtocolSession[]): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, PATIENCE);
  });
  const ended = inner.map((each) => new Promise<void>((resolve) => each.onEnd(resolve)));
  const left = async () => {
    // The old document can go on until the new one answers.
    await session.send('Page.navigate', { url: 'about:blank' });
    await session.send('Runtime.evaluate', { expression: '1' });
    await Promise.all(ended);
  };
  const gone = () => {
    // So has the page.
  };
  await Promise.race([left().catch(gone), late]);
  clearTimeout(timer);
}
