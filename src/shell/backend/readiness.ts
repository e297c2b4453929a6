import { setTimeout as delay } from 'node:timers/promises';
import { errorText } from '../../base/text.js';
import { redactDiagnosticText } from '../../support/index.js';
import { fetchJson } from './json-client.js';

export const READY_TIMEOUT_MS = 90_000;

const POLL_INTERVAL_MS = 500;
/** Whatever has taken the backend's port may send without end. */
const STATUS_MAX_BYTES = 1_048_576;

/** Resolves when the backend answers its status check. An attempt begun before the deadline may finish after it. */
export async function waitForQuor(
  baseUrl: string,
  token: string,
  signal: AbortSignal,
  timeoutMs = READY_TIMEOUT_MS,
): Promise<void> {
  const deadline = Date.now() + timeoutMs;
  let lastError: unknown;
  while (Date.now() <= deadline) {
    try {
      await fetchJson(`${baseUrl}/api/status`, token, { signal, maxBytes: STATUS_MAX_BYTES });
      return;
    } catch (error) {
      // Refused connections and early error answers are what a starting backend looks like.
      signal.throwIfAborted();
      lastError = error;
    }
    await delay(POLL_INTERVAL_MS, undefined, { signal, ref: false });
  }
  // The last answer's raw body ends up on the page's failure screen.
  const reason = lastError ? redactDiagnosticText(errorText(lastError)) : 'timeout';
  throw new Error(`Quor backend did not become ready: ${reason}`);
}
