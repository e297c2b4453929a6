/*
 * Judges a file by its name and size alone. The extension picks a type, whose cap then bounds the
 * byte count. The store does both before copying, and the copy checks the size again on the opened
 * file, where the bytes are also held against the type.
 */
import { extname } from 'node:path';

const MEBIBYTE = 1_048_576;
export const SCREENSHOT_MAX_BYTES = 10 * MEBIBYTE;
export const LOG_MAX_BYTES = 20 * MEBIBYTE;

export interface AttachmentType {
  contentType: string;
  kind: 'SCREENSHOT' | 'LOG';
  maxBytes: number;
  /** Must be UTF-8 without zero bytes. */
  isText: boolean;
}

const screenshot = (contentType: string): AttachmentType => ({
  contentType,
  kind: 'SCREENSHOT',
  maxBytes: SCREENSHOT_MAX_BYTES,
  isText: false,
});
const log = (contentType: string, isText: boolean): AttachmentType => ({
  contentType,
  kind: 'LOG',
  maxBytes: LOG_MAX_BYTES,
  isText,
});

/** In the order in which the open dialog names them. */
export const TYPE_BY_EXTENSION: ReadonlyMap<string, AttachmentType> = new Map([
  ['.png', screenshot('image/png')],
  ['.jpg', screenshot('image/jpeg')],
  ['.jpeg', screenshot('image/jpeg')],
  ['.webp', screenshot('image/webp')],
  ['.txt', log('text/plain', true)],
  ['.log', log('text/plain', true)],
  ['.md', log('text/plain', true)],
  ['.csv', log('text/plain', true)],
  ['.xml', log('text/plain', true)],
  ['.yaml', log('text/plain', true)],
  ['.yml', log('text/plain', true)],
  ['.json', log('application/json', true)],
  ['.zip', log('application/zip', false)],
  ['.gz', log('application/gzip', false)],
  ['.gzip', log('application/gzip', false)],
]);

export const CRASH_DUMP_REFUSED = '崩溃转储只能通过知情诊断流程发送';

export function classify(path: string): AttachmentType {
  // Only the last extension counts, in any case: "trace.tar.GZ" is looked up as ".gz", while a
  // bare ".log" has none and is refused.
  const extension = extname(path).toLowerCase();
  // Comes before the lookup, which would refuse dumps too, but with the general message.
  if (extension === '.dmp' || extension === '.mdmp') throw new Error(CRASH_DUMP_REFUSED);
  const type = TYPE_BY_EXTENSION.get(extension);
  if (!type) throw new Error('仅支持图片、文本、JSON、ZIP 或 GZIP 文件');
  return type;
}

export function checkSize(bytes: number | bigint, { maxBytes }: AttachmentType): void {
  // A bigint compares exactly with a plain number, so stat sizes need no conversion. The cap is
  // inclusive: a screenshot of 10,485,760 bytes passes, one byte more fails.
  if (bytes <= 0 || bytes > maxBytes) throw new Error(`附件必须大于 0 且不超过 ${maxBytes / MEBIBYTE} MiB`);
}
