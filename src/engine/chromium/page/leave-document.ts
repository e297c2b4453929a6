import type { ProtocolSession } from '../protocol/connection.js';

/** In milliseconds. */
const PATIENCE = 5000;

/**
 * Resolves once nothing is left of a page's document, its frames and its workers, which have the `inner` sessions. What
 * they request after their view has been removed would belong to none, and pass by the request hook. False when something
 * holds the page up.
 */
export async function leaveDocument(session: ProtocolSession, inner: ProtocolSession[]): Promise<boolean> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<boolean>((resolve) => {
    timer = setTimeout(() => resolve(false), PATIENCE);
  });
  const ended = inner.map((each) => new Promise<void>((resolve) => each.onEnd(resolve)));
  const left = async () => {
    try {
      // The old document can go on until the new one answers.
      await session.send('Page.navigate', { url: 'about:blank' });
      await session.send('Runtime.evaluate', { expression: '1' });
      await Promise.all(ended);
    } catch {
      // The page has gone.
    }
    return true;
  };
  const isLeft = await Promise.race([left(), late]);
  clearTimeout(timer);
  return isLeft;
}
