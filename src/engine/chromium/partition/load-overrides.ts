/*
 * Merges a load's extra header lines and post data into the changes with which a paused document
 * request is continued.
 */
import type { Protocol } from 'devtools-protocol';
import type { LoadOptions } from '../../contract.js';

/** What the shell adds to the request of a page that it loads. */
export function loadOverrides(
  request: Protocol.Network.Request,
  load: LoadOptions,
): Partial<Protocol.Fetch.ContinueRequestRequest> {
  const headers = { ...request.headers };
  for (const line of (load.extraHeaders ?? '').split(/\r?\n/)) {
    const colon = line.indexOf(':');
    // Only the first colon splits, so 'X-A: b:c' sets 'X-A' to 'b:c'. A line without a name before
    // its colon is skipped.
    if (colon > 0) headers[line.slice(0, colon).trim()] = line.slice(colon + 1).trim();
  }
  const list = Object.entries(headers).map(([name, value]) => ({ name, value: String(value) }));
  // An empty array still makes a POST.
  if (!load.postData) return load.extraHeaders ? { headers: list } : {};
  const body = Buffer.concat(load.postData.map(({ bytes }) => bytes));
  if (!list.some(({ name }) => name.toLowerCase() === 'content-type')) {
    list.push({ name: 'Content-Type', value: 'application/x-www-form-urlencoded' });
  }
  return { method: 'POST', postData: body.toString('base64'), headers: list };
}
