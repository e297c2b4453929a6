import { open, readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { checkBody, LARGEST_BODY, messageBody } from './message-body.js';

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
  try {
    return await answer(url, headers);
  } catch (error) {
    if (error instanceof RangeError) throw 'Failed';
    throw (error as NodeJS.ErrnoException).code === 'EACCES' ? 'AccessDenied' : 'AddressUnreachable';
  }
}

async function answer(url: string, headers: Record<string, string>): Promise<FileAnswer> {
  const path = fileURLToPath(url.replace(/[?#].*$/s, ''));
  const found = await stat(path);
  if (!found.isFile()) throw new Error('Not a file');
  const type = TYPES[extname(new URL(url).pathname).toLowerCase()];
  const responseHeaders = [{ name: 'Accept-Ranges', value: 'bytes' }];
  if (type) responseHeaders.push({ name: 'Content-Type', value: type });
  const range = /^bytes=(\d+)-(\d*)$/.exec(headers.Range ?? '');
  if (!range) {
    checkBody(found.size);
    return { responseCode: 200, responseHeaders, body: messageBody(await readFile(path)) };
  }
  const first = Number(range[1]);
  // Whoever asks for a part asks again for what is missing of it.
  const last = Math.min(range[2] ? Number(range[2]) : found.size - 1, found.size - 1, first + LARGEST_BODY - 1);
  responseHeaders.push({ name: 'Content-Range', value: `bytes ${first}-${last}/${found.size}` });
  return { responseCode: 206, responseHeaders, body: messageBody(await readPart(path, first, last + 1)) };
}

async function readPart(path: string, start: number, end: number): Promise<Buffer> {
  const bytes = Buffer.alloc(Math.max(0, end - start));
  const file = await open(path);
  try {
    const { bytesRead } = await file.read(bytes, 0, bytes.length, start);
    if (bytesRead < bytes.length) throw new Error('The file has become shorter');
    return bytes;
  } finally {
    await file.close();
  }
}
