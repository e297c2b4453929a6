import type { Clipboard, NativeImage } from '../../contract.js';
import { createFromBuffer } from '../image/native-image.js';

/** Kept in this process: Chromium gives its own clipboard to pages only. It holds a text or an image, not both. */
export function createClipboard(): Clipboard {
  const noImage = createFromBuffer(new Uint8Array());
  let text = '';
  let image: NativeImage = noImage;
  return {
    writeText(newText) {
      text = newText;
      image = noImage;
    },
    readText: () => text,
    writeImage(newImage) {
      text = '';
      image = newImage;
    },
    readImage: () => image,
  };
}
