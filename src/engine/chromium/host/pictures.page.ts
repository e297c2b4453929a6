import type { Rectangle } from '../../contract.js';

export interface PictureForm {
  format: 'png' | 'jpeg';
  /** From 0 to 100, for JPEG. */
  quality?: number | undefined;
  /** In pixels; it only ever makes the picture smaller. */
  maxWidth?: number | undefined;
  /** What of the picture is wanted, in its pixels. */
  area?: Rectangle | undefined;
}

/** Runs in the host page, where Chromium decodes and encodes outside the shell's process. Bytes travel as base64. */
export function pictures() {
  /** A few bytes may claim any size, and this much takes 256 MB once decoded. */
  const maxPixels = 2 ** 26;

  const decode = async (bytes: string): Promise<HTMLImageElement> => {
    // Chromium finds out the format by itself, but takes SVG only when told.
    for (const type of ['', 'image/svg+xml']) {
      const image = new Image();
      const isPicture = await new Promise<boolean>((resolve) => {
        image.onload = () => resolve(true);
        image.onerror = () => resolve(false);
        image.src = `data:${type};base64,${bytes}`;
      });
      const pixels = image.naturalWidth * image.naturalHeight;
      if (isPicture && pixels > 0 && pixels <= maxPixels) return image;
    }
    throw new Error('Could not read image');
  };

  /** Encodes at once: for a blob Chromium would wait until the page has nothing else to do. */
  const encode = async (bytes: string, { format, quality = 90, maxWidth, area }: PictureForm) => {
    const image = await decode(bytes);
    const { x, y, width, height } = area ?? { x: 0, y: 0, width: image.naturalWidth, height: image.naturalHeight };
    const scale = Math.min(1, (maxWidth ?? width) / width);
    const canvas = document.createElement('canvas');
    canvas.width = Math.max(1, Math.round(width * scale));
    canvas.height = Math.max(1, Math.round(height * scale));
    const context = canvas.getContext('2d')!;
    if (format === 'jpeg') {
      // Which knows no transparency.
      context.fillStyle = '#fff';
      context.fillRect(0, 0, canvas.width, canvas.height);
    }
    context.imageSmoothingQuality = 'high';
    context.drawImage(image, x, y, width, height, 0, 0, canvas.width, canvas.height);
    const encoded = canvas.toDataURL(`image/${format}`, quality / 100);
    return { width: canvas.width, height: canvas.height, bytes: encoded.slice(encoded.indexOf(',') + 1) };
  };
  return { encode };
}

/** Runs in the host page too. */
export function encode(withPictures: typeof pictures, bytes: string, form: PictureForm) {
  return withPictures().encode(bytes, form);
}
