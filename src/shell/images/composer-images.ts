import { randomBytes } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { textOf } from '../../base/text.js';

const DEFAULT_EXTENSION = '.png';

/** Keeps an image of the message composer for good; answers its path. */
export async function writeComposerImage(
  bytes: Uint8Array,
  extension: unknown,
  userDataFolder: string,
): Promise<string> {
  const folder = resolve(userDataFolder, 'composer-images');
  await mkdir(folder, { recursive: true });
  const time = new Date().toISOString().replace(/[:.]/g, '-').replace('T', '_').replace('Z', '');
  const path = join(folder, `composer_${time}_${randomBytes(3).toString('hex')}${safeExtension(extension)}`);
  await writeFile(path, bytes, { flag: 'wx' });
  return path;
}

/** The text comes from the page, so nothing but a plain extension may reach the path. */
function safeExtension(extension: unknown): string {
  const text = (textOf(extension) || DEFAULT_EXTENSION).trim().toLowerCase();
  const dotted = text.startsWith('.') ? text : `.${text}`;
  return /^\.[a-z0-9]{1,5}$/.test(dotted) ? dotted : DEFAULT_EXTENSION;
}
