import type { NativeImage } from '../../contract.js';
import { isJpeg, readJpeg } from './jpeg-reader.js';
import { writeJpeg } from './jpeg-writer.js';
import type { Pixels } from './pixels.js';
import { isPng, readPng } from './png-reader.js';
import { writePng } from './png-writer.js';
import { scale } from './scale.js';

/** Reads PNG and JPEG. Anything else, damaged and oversized pictures too, gives an empty image. */
export function createFromBuffer(bytes: Uint8Array): NativeImage {
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  try {
    if (isPng(buffer)) return createImage(readPng(buffer));
    if (isJpeg(buffer)) return createImage(readJpeg(buffer));
  } catch {
    // The readers throw for whatever is wrong with the bytes; callers test isEmpty().
  }
  return createImage(null);
}

/** An image never changes. Null is the empty image, whose encodings are empty too. */
function createImage(pixels: Pixels | null): NativeImage {
  return {
    isEmpty: () => pixels === null,
    getSize: () => ({ width: pixels?.width ?? 0, height: pixels?.height ?? 0 }),
    resize({ width, height }) {
      if (!pixels || (width === undefined && height === undefined)) return createImage(pixels);
      const ratio = pixels.width / pixels.height;
      const newWidth = Math.round(width ?? Math.max(1, height! * ratio));
      const newHeight = Math.round(height ?? Math.max(1, width! / ratio));
      if (!(newWidth >= 1 && newHeight >= 1)) return createImage(null);
      return createImage(scale(pixels, newWidth, newHeight));
    },
    toPNG: () => (pixels ? writePng(pixels) : Buffer.alloc(0)),
    toJPEG(quality) {
      if (!pixels) return Buffer.alloc(0);
      return writeJpeg(pixels, Math.min(Math.max(Number.isFinite(quality) ? quality : 90, 0), 100));
    },
  };
}
