/*
 * Puts the call of `leaveUploads` in front of a service worker's script while the site's answer is
 * paused, so that its `fetch` listener can come before the worker's own.
 */
import type { Protocol } from 'devtools-protocol';
import { callText } from '../../../base/page-script.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { leaveUploads } from './service-worker.page.js';

export function isServiceWorkerScript({ headers }: Protocol.Network.Request): boolean {
  // Browsers send this header only when they fetch the script of a service worker.
  return headers['Service-Worker'] === 'script';
}

/** The site has answered with a service worker's script, which gets a few lines of the engine's before its own. */
export async function answerServiceWorker(
  session: ProtocolSession,
  { requestId, responseStatusCode: responseCode = 0, responseHeaders = [] }: Protocol.Fetch.RequestPausedEvent,
): Promise<void> {
  if (responseCode !== 200) {
    await session.send('Fetch.continueResponse', { requestId });
    return;
  }
  const { body, base64Encoded } = await session.send('Fetch.getResponseBody', { requestId });
  const script = Buffer.from(body, base64Encoded ? 'base64' : 'utf8');
  // A directive counts only ahead of all other statements, so behind our call the script's own
  // would lose its effect: we repeat it first.
  const isStrict = /^\s*['"]use strict['"]/.test(script.toString('utf8', 0, 100));
  const ours = Buffer.from(`${isStrict ? "'use strict'; " : ''}${callText(leaveUploads)};\n`);
  // The body has grown by `ours` and goes out as plain text, so the site's length and encoding no
  // longer fit it.
  await session.send('Fetch.fulfillRequest', {
    requestId,
    responseCode,
    responseHeaders: responseHeaders.filter(({ name }) => !/^content-(encoding|length)$/i.test(name)),
    body: Buffer.concat([ours, script]).toString('base64'),
  });
}
