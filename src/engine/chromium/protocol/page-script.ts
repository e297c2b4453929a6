import type { Protocol } from 'devtools-protocol';
import type { ProtocolSession } from './connection.js';

export { callText } from '../../../base/page-script.js';

export const OWN_WORLD = 'quor-engine';

/** The awaited JSON value of an expression; rejects with what it throws. */
export async function evaluate(
  session: ProtocolSession,
  expression: string,
  options: Pick<Protocol.Runtime.EvaluateRequest, 'userGesture' | 'contextId'> = {},
): Promise<unknown> {
  const request = { expression, awaitPromise: true, returnByValue: true, ...options };
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', request);
  if (exceptionDetails) throw thrownError(exceptionDetails);
  return result.value;
}

/** As `evaluate`, where the page's own scripts can't interfere. */
export async function evaluateApart(session: ProtocolSession, frameId: string, expression: string): Promise<unknown> {
  const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', {
    frameId,
    worldName: OWN_WORLD,
  });
  return evaluate(session, expression, { contextId });
}

/** As near to what the page threw as its description allows. */
function thrownError({ exception, text }: Protocol.Runtime.ExceptionDetails): Error {
  if (!exception?.description) return new Error(exception ? String(exception.value) : text);
  const { className = 'Error', description } = exception;
  const message = description.replace(/\n {4}at [\s\S]*$/, '');
  const start = `${className}: `;
  return Object.assign(new Error(message.startsWith(start) ? message.slice(start.length) : message), {
    name: className,
  });
}
