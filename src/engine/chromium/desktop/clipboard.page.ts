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
  const { draw, toBase64 } = withPictures();
  const members: ClipboardMembers = {
    writeText: (text) => navigator.clipboard.writeText(text),
    readText: () => navigator.clipboard.readText(),
    writePicture: async (bytes) => {
      const { blob } = await draw(bytes, { format: 'png' });
      await navigator.clipboard.write([new ClipboardItem({ [blob.type]: blob })]);
    },
    readPicture: async () => {
      for (const item of await navigator.clipboard.read()) {
        if (item.types.includes('image/png')) return toBase64(await item.getType('image/png'));
      }
      return null;
    },
  };
  return (members[name] as (...args: unknown[]) => unknown)(...args);
}
