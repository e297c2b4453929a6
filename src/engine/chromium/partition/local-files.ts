/*
 * Reads the local file behind a URL and packs status, headers and base64 body into one plain
 * object. A range that is asked for is shortened before the file is opened, to keep the body
 * within the limit. Failures leave as plain strings, not as Error objects.
 */
import { fileURLToPath } from 'node:url';
import { UNKNOWN_TYPE } from '../../../base/file-types.js';
import { fileResponse, shortenRange } from './file-response.js';
import { checkBody, LARGEST_BODY, messageBody } from './message-body.js';

export interface FileAnswer {
  responseCode: number;
  responseHeaders: { name: string; value: string }[];
  body: string;
}

/** Answers a request for a local file; rejects with the name of Chromium's error. */
export async function serveFile(url: string, requestHeaders: Record<string, string>): Promise<FileAnswer> {
  try {
    const headers = new Headers(requestHeaders);
    shortenRange(headers, LARGEST_BODY);
    const response = await fileResponse(fileURLToPath(url.replace(/[?#].*$/s, '')), headers);
    if (response.status === 404) throw new Error('There is no such file');
    // Checked before the body is read into memory. A missing length counts as 0 here, and
    // messageBody checks the real one.
    checkBody(Number(response.headers.get('content-length')));
    // Chromium then finds out by itself.
    if (response.headers.get('content-type') === UNKNOWN_TYPE) response.headers.delete('content-type');
    return {
      responseCode: response.status,
      responseHeaders: [...response.headers].map(([name, value]) => ({ name, value })),
      body: messageBody(Buffer.from(await response.arrayBuffer())),
    };
  } catch (error) {
    // checkBody throws this one. The 404 error above carries no code, so it ends as
    // 'AddressUnreachable'.
    if (error instanceof RangeError) throw 'Failed';
    throw (error as NodeJS.ErrnoException).code === 'EACCES' ? 'AccessDenied' : 'AddressUnreachable';
  }
}
