import { spawn } from 'node:child_process';
import { hiddenWindowsChildOptions } from '../windows-child.js';
import { parseHtmlTitle } from './html-title.js';

export const TITLE_USER_AGENT =
  'Mozilla/5.0 (Macintosh; Intel Mac OS X 14_6_0) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/136.0.0.0 Safari/537.36';

const TITLE_BYTE_BUDGET = 98_304;
const TITLE_TIMEOUT_MS = 5000;
const TITLE_CONNECT_TIMEOUT_S = 4;
const TITLE_MAX_REDIRECTS = 3;
const HEADERS = [
  'Accept: text/html,application/xhtml+xml;q=0.9,*/*;q=0.5',
  'Accept-Language: en-US,en;q=0.7',
  'Accept-Encoding: identity',
];

/** The title in the page's own text, without running any of it. Never rejects; `signal` ends the fetch early. */
export function fetchHtmlTitleWithCurl(url: string, signal?: AbortSignal): Promise<string> {
  const args = [
    '--silent',
    '--show-error',
    '--location',
    ...['--max-redirs', String(TITLE_MAX_REDIRECTS)],
    ...['--max-time', String(TITLE_TIMEOUT_MS / 1000)],
    ...['--connect-timeout', String(TITLE_CONNECT_TIMEOUT_S)],
    // Redirects may not leave the web either, and brackets in an address must not stand for many addresses.
    ...['--proto', '=http,https', '--globoff'],
    '--raw',
    ...['--user-agent', TITLE_USER_AGENT],
    ...HEADERS.flatMap((header) => ['--header', header]),
    ...['--url', url],
  ];
  return new Promise((resolve) => {
    const curl = spawn('curl', args, {
      ...hiddenWindowsChildOptions({}),
      stdio: ['ignore', 'pipe', 'ignore'],
      ...(signal && { signal }),
    });
    const chunks: Buffer[] = [];
    let length = 0;
    curl.stdout.on('data', (chunk: Buffer) => {
      // What comes later is read too, or the program would wait for its reader.
      if (length >= TITLE_BYTE_BUDGET) return;
      chunks.push(chunk.subarray(0, TITLE_BYTE_BUDGET - length));
      length += chunk.length;
    });
    curl.on('error', () => resolve(''));
    // An error page counts like any other, so the exit status does not matter.
    curl.on('close', () => resolve(parseHtmlTitle(Buffer.concat(chunks).toString('utf8'))));
  });
}
