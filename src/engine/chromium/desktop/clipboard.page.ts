/*
 * Reads and writes text and PNG pictures through the page's `navigator.clipboard`. One function
 * holds all four members and runs the one that `name` picks, with `args`. The picture code is
 * imported only as a type and arrives as the argument `withPictures`. Pictures cross the border as
 * base64 strings.
 */
import type { pictures } from '../host/pictures.page.js';

export interface ClipboardMembers {
  writeText(text: string): Promise<void>;
  readText(): Promise<string>;
  /** In base64, as below. */
  writePicture(bytes: string): Promise<void>;
  readPicture(): Promise<string | null>;
}

/** Runs in the host page, which alone has the system's clipboard. */
export function useClipboard<Name extends keyof ClipboardMembers>(
  withPictures: typeof pictures,
  name: Name,
  args: Parameters<ClipboardMembers[Name]>,
): unknown {
  const members: ClipboardMembers = {
    writeText: (text) => navigator.clipboard.writeText(text),
    readText: () => navigator.clipboard.readText(),
    writePicture: async (bytes) => {
      const png = await withPictures().encode(bytes, { format: 'png' });
      // `atob` gives one character for each byte, so "AQI=" becomes the codes 1 and 2, and then
      // those two bytes.
      const blob = new Blob([Uint8Array.from(atob(png.bytes), (letter) => letter.charCodeAt(0))], {
        type: 'image/png',
      });
      await navigator.clipboard.write([new ClipboardItem({ [blob.type]: blob })]);
    },
    readPicture: async () => {
      // The first item that has a PNG answers; a clipboard without one gives null.
      for (const item of await navigator.clipboard.read()) {
        if (!item.types.includes('image/png')) continue;
        const blob = await item.getType('image/png');
        return new Promise((resolve, reject) => {
          const reader = new FileReader();
          // A data URL reads "data:image/png;base64,AQI="; the part after its comma is the bare
          // base64.
          reader.onload = () => resolve((reader.result as string).split(',')[1]!);
          reader.onerror = () => reject(reader.error);
          reader.readAsDataURL(blob);
        });
      }
      return null;
    },
  };
  return (members[name] as (...args: unknown[]) => unknown)(...args);
}
