import { constants } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import type { TextPreview } from '../../bridge/index.js';
import { mimeTypeForPath, previewLanguageForPath } from './file-types.js';
import {
  DATA_URL_READ_MAX_BYTES,
  fileTooLarge,
  notARegularFile,
  resolveReadableFileForIpc,
  TEXT_PREVIEW_SOURCE_MAX_BYTES,
} from './path-guard.js';

/** How much of a file a text preview holds; a larger file also counts as large. */
export const TEXT_PREVIEW_MAX_BYTES = 512 * 1024;
const SNIFFED_BYTES = 4096;
const MAX_CONTROL_SHARE = 0.12;

/** The file whole, as an address that the page can show. */
export async function readFileDataUrl(filePath: unknown): Promise<string> {
  const purpose = 'File preview';
  const { realPath } = await resolveReadableFileForIpc(filePath, purpose, DATA_URL_READ_MAX_BYTES);
  const bytes = await readRegularFile(realPath, purpose, DATA_URL_READ_MAX_BYTES);
  return `data:${mimeTypeForPath(realPath)};base64,${bytes.toString('base64')}`;
}

/** The head of the file as text. */
export async function readFileText(filePath: unknown): Promise<TextPreview> {
  const { realPath, resolvedPath, stat } = await resolveReadableFileForIpc(
    filePath,
    'Text preview',
    TEXT_PREVIEW_SOURCE_MAX_BYTES,
  );
  const head = await readHead(realPath, Math.min(stat.size, TEXT_PREVIEW_MAX_BYTES));
  return {
    binary: looksBinary(head),
    byteSize: stat.size,
    language: previewLanguageForPath(realPath),
    mimeType: mimeTypeForPath(realPath),
    path: resolvedPath,
    text: head.toString('utf8'),
    truncated: stat.size > TEXT_PREVIEW_MAX_BYTES,
  };
}

/** Judges by the first 4096 bytes: a NUL, or too many control characters other than tab and line ends. */
export function looksBinary(bytes: Uint8Array): boolean {
  const sample = bytes.subarray(0, SNIFFED_BYTES);
  if (sample.includes(0)) return true;
  const controls = sample.filter((byte) => byte < 32 && byte !== 9 && byte !== 10 && byte !== 13).length;
  return controls / sample.length > MAX_CONTROL_SHARE;
}

export async function fileLooksBinary(path: string): Promise<boolean> {
  return looksBinary(await readHead(path, SNIFFED_BYTES));
}

async function readHead(path: string, length: number): Promise<Buffer> {
  const file = await openWithoutWaiting(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

/** The limit holds for what is read, since a file may grow meanwhile and some files of the system tell no size. */
export async function readRegularFile(path: string, purpose: string, maxBytes: number): Promise<Buffer> {
  const file = await openWithoutWaiting(path);
  try {
    const stat = await file.stat();
    if (!stat.isFile()) throw notARegularFile(purpose);
    if (stat.size > maxBytes) throw fileTooLarge(purpose, stat.size, maxBytes);
    const chunks: Buffer[] = [];
    let size = 0;
    // The last position counts too: one byte more than allowed.
    for await (const chunk of file.createReadStream({ end: maxBytes, autoClose: false })) {
      chunks.push(chunk);
      size += chunk.length;
    }
    if (size > maxBytes) throw fileTooLarge(purpose, size, maxBytes);
    return Buffer.concat(chunks, size);
  } finally {
    await file.close();
  }
}

/** A pipe without a writer would hold a plain open for ever, and one of the few threads for file work with it. */
function openWithoutWaiting(path: string): Promise<FileHandle> {
  return open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
}
