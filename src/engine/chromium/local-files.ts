/*
 * Answers for a local file with its bytes in base64, as an HTTP server would. The whole file is
 * read into memory first, then the type is chosen by extension and a range cut out if one is asked
 * for. A failed read rejects before any answer is built, so the code is either 200 or 206.
 */
import { readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { fileURLToPath } from 'node:url';

/** What a browser needs to know to show a local file; anything else is sniffed. */
const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.htm': 'text/html',
  '.xhtml': 'application/xhtml+xml',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.css': 'text/css',
  '.json': 'application/json',
  '.wasm': 'application/wasm',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.ico': 'image/x-icon',
  '.pdf': 'application/pdf',
  '.txt': 'text/plain',
  '.md': 'text/plain',
  '.log': 'text/plain',
  '.xml': 'application/xml',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.ogg': 'audio/ogg',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
};

export interface FileAnswer {
  responseCode: number;
  responseHeaders: { name: string; value: string }[];
  body: string;
}

/** Answers a request for a local file; rejects with the name of Chromium's error. */
export async function serveFile(url: string, headers: Record<string, string>): Promise<FileAnswer> {
  const bytes = await read(url);
  // The extension comes from the path alone, in lower case: PAGE.HTML?x=.css gives text/html.
  const type = TYPES[extname(new URL(url).pathname).toLowerCase()];
  const responseHeaders = [{ name: 'Accept-Ranges', value: 'bytes' }];
  if (type) responseHeaders.push({ name: 'Content-Type', value: type });
  // A suffix such as bytes=-500 or a list of ranges doesn't match and gets the whole file.
  const range = /^bytes=(\d+)-(\d*)$/.exec(headers.Range ?? '');
  if (!range) return { responseCode: 200, responseHeaders, body: bytes.toString('base64') };
  const first = Number(range[1]);
  // Both ends are inclusive: of 50 bytes, bytes=10-99 gives 10-49/50, cut by subarray(10, 50).
  const last = Math.min(range[2] ? Number(range[2]) : bytes.length - 1, bytes.length - 1);
  responseHeaders.push({ name: 'Content-Range', value: `bytes ${first}-${last}/${bytes.length}` });
  return { responseCode: 206, responseHeaders, body: bytes.subarray(first, last + 1).toString('base64') };
}

async function read(url: string): Promise<Buffer> {
  try {
    const path = fileURLToPath(url.replace(/[?#].*$/s, ''));
    // This error carries no code, so a folder ends as AddressUnreachable, like a missing file.
    if (!(await stat(path)).isFile()) throw new Error('Not a file');
    return await readFile(path);
  } catch (error) {
    const denied = (error as NodeJS.ErrnoException).code === 'EACCES';
    throw denied ? 'AccessDenied' : 'AddressUnreachable';
  }
}
