import { writeFile } from 'node:fs/promises';
import type { BrowserWindow, Engine } from '../../engine/contract.js';
import { resourceBufferFromUrl } from './resource.js';

const EXTENSION_BY_TYPE = new Map([
  ['image/png', '.png'],
  ['image/jpeg', '.jpg'],
  ['image/gif', '.gif'],
  ['image/webp', '.webp'],
  ['image/bmp', '.bmp'],
  ['image/svg+xml', '.svg'],
]);

/** Saves the image where the user chooses; false when the user cancels. */
export async function saveImageFromUrl(
  url: string,
  dialog: Pick<Engine['dialog'], 'showSaveDialog'>,
  window: BrowserWindow | null,
): Promise<boolean> {
  const { bytes, mimeType } = await resourceBufferFromUrl(url);
  const question = { title: 'Save Image', defaultPath: suggestedFileName(url, mimeType) };
  const { canceled, filePath } = await (window
    ? dialog.showSaveDialog(window, question)
    : dialog.showSaveDialog(question));
  if (canceled || !filePath) return false;
  await writeFile(filePath, bytes);
  return true;
}

export async function copyImageFromUrl(url: string, { clipboard }: Pick<Engine, 'clipboard'>): Promise<void> {
  const { bytes } = await resourceBufferFromUrl(url);
  await clipboard.writeImage(bytes);
}

export function suggestedFileName(url: string, mimeType: string, platform: NodeJS.Platform = process.platform): string {
  return fileNameIn(url, platform === 'win32' ? /[\\/]/ : /\//) ?? `image${extensionForMimeType(mimeType) ?? '.png'}`;
}

function fileNameIn(url: string, separator: RegExp): string | null {
  try {
    // Decoded first: an encoded separator must not get into the name.
    const name = decodeURIComponent(new URL(url).pathname).split(separator).at(-1)!;
    return name.includes('.') && name !== '..' ? name : null;
  } catch {
    // An address that can't be decoded names no file.
    return null;
  }
}

function extensionForMimeType(mimeType: string): string | undefined {
  return EXTENSION_BY_TYPE.get(mimeType.split(';')[0]!.trim().toLowerCase());
}
