import type { ProtocolSession } from '../protocol/connection.js';

/** In milliseconds. Who leaves a page that is still busy by then does not wait for it. */
const PATIENCE = 500;
/** So soon, in milliseconds, a page begins the same again that goes on hanging. */
const RELAPSE = 100;
/** In milliseconds. Even on a busy machine a page that runs no script answers earlier. */
const LAST_PATIENCE = 5000;

/** Ends a script that keeps a page from answering; false when the page does not answer even so. */
export async function endHungScript(session: ProtocolSession): Promise<boolean> {
  if (await answers(session, PATIENCE)) return true;
  // Does nothing to a page that runs none.
  session.send('Runtime.terminateExecution').catch(() => {
    // Another page in the same process has asked for it a moment ago, or this one has gone.
  });
  // One answer comes through as the script ends, also from a page that hangs again at once.
  if (!(await answers(session, LAST_PATIENCE))) return false;
  await new Promise((resolve) => setTimeout(resolve, RELAPSE));
  return answers(session, LAST_PATIENCE);
}

async function answers(session: ProtocolSession, patience: number): Promise<boolean> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<boolean>((resolve) => {
    timer = setTimeout(() => resolve(false), patience);
  });
  const answer = session.send('Runtime.evaluate', { expression: '1' }).then(
    () => true,
    // A page that has gone hangs no more.
    () => true,
  );
  const isInTime = await Promise.race([answer, late]);
  clearTimeout(timer);
  return isInTime;
}
