/*
 * Finds the content type for a path by its extension alone; the file is never opened and need not
 * exist. Two fixed tables hold the types under lower-case extensions with their dot, and the
 * lookup asks the media table first. That one is exported, so that it also serves code that cares
 * only for media.
 */
import { extname } from 'node:path';

/** Images, sound and films. */
export const MEDIA_TYPES: ReadonlyMap<string, string> = new Map([
  ['.avi', 'video/x-msvideo'],
  ['.bmp', 'image/bmp'],
  ['.flac', 'audio/flac'],
  ['.gif', 'image/gif'],
  ['.jpeg', 'image/jpeg'],
  ['.jpg', 'image/jpeg'],
  ['.m4a', 'audio/mp4'],
  ['.mkv', 'video/x-matroska'],
  ['.mov', 'video/quicktime'],
  ['.mp3', 'audio/mpeg'],
  ['.mp4', 'video/mp4'],
  ['.ogg', 'audio/ogg'],
  ['.opus', 'audio/ogg; codecs=opus'],
  ['.png', 'image/png'],
  ['.svg', 'image/svg+xml'],
  ['.wav', 'audio/wav'],
  ['.webm', 'video/webm'],
  ['.webp', 'image/webp'],
]);

/** What else a browser must be told to show or load a file. */
const PAGE_TYPES: ReadonlyMap<string, string> = new Map([
  ['.avif', 'image/avif'],
  ['.css', 'text/css'],
  ['.htm', 'text/html'],
  ['.html', 'text/html'],
  ['.ico', 'image/x-icon'],
  ['.js', 'text/javascript'],
  ['.json', 'application/json'],
  ['.log', 'text/plain'],
  ['.md', 'text/plain'],
  ['.mjs', 'text/javascript'],
  ['.otf', 'font/otf'],
  ['.pdf', 'application/pdf'],
  ['.ttf', 'font/ttf'],
  ['.txt', 'text/plain'],
  ['.wasm', 'application/wasm'],
  ['.woff', 'font/woff'],
  ['.woff2', 'font/woff2'],
  ['.xhtml', 'application/xhtml+xml'],
  ['.xml', 'text/xml'],
]);

export const UNKNOWN_TYPE = 'application/octet-stream';

/**
 * "Photo.JPG" becomes ".jpg" and gives image/jpeg. "a.tar.gz" counts as ".gz", and ".html" as a
 * whole name has no extension: both get the unknown type.
 */
export function contentTypeOf(path: string): string {
  const extension = extname(path).toLowerCase();
  return MEDIA_TYPES.get(extension) ?? PAGE_TYPES.get(extension) ?? UNKNOWN_TYPE;
}
