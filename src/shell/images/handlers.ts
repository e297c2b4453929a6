import { textOf } from '../../base/text.js';
import { fieldsOf, type RequestHandlers } from '../../bridge/index.js';
import type { BrowserWindow, Engine } from '../../engine/contract.js';
import { writeComposerImage } from './composer-images.js';
import { saveImageFromUrl } from './image-actions.js';
import { type PowerShellRunner, readWslWindowsClipboardImage } from './windows-clipboard.js';

export interface ImageHandlerOptions {
  engine: Pick<Engine, 'clipboard' | 'dialog'>;
  getMainWindow(): BrowserWindow | null;
  userDataFolder: string;
  isWsl: boolean;
  runPowerShell?: PowerShellRunner;
}

/** Copies texts, saves images, and keeps those of the message composer. */
export function imageHandlers(options: ImageHandlerOptions) {
  const { engine, getMainWindow, userDataFolder } = options;
  return {
    'quor:writeClipboard': async (text): Promise<true> => {
      await engine.clipboard.writeText(textOf(text));
      return true;
    },
    'quor:saveImageFromUrl': (url) => saveImageFromUrl(textOf(url), engine.dialog, getMainWindow()),
    'quor:saveImageBuffer': async (image) => {
      const { data, ext } = fieldsOf(image);
      const bytes = bytesOf(data);
      if (!bytes) throw new Error('saveImageBuffer: missing data');
      return writeComposerImage(bytes, ext, userDataFolder);
    },
    'quor:saveClipboardImage': async () => {
      const image = await clipboardImage(options);
      return image ? writeComposerImage(image, '.png', userDataFolder) : '';
    },
  } satisfies Partial<RequestHandlers>;
}

async function clipboardImage({ engine, isWsl, runPowerShell }: ImageHandlerOptions): Promise<Buffer | null> {
  const image = await engine.clipboard.readImage();
  return image ?? (isWsl ? readWslWindowsClipboardImage(runPowerShell) : null);
}

function bytesOf(data: unknown): Uint8Array | null {
  if (data instanceof ArrayBuffer) return new Uint8Array(data);
  return ArrayBuffer.isView(data) ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength) : null;
}
