import { randomUUID } from 'node:crypto';
import { access, mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname, isAbsolute, join, parse, relative, resolve } from 'node:path';
import { giveName } from '../../base/free-names.js';
import { textOf } from '../../base/text.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';

const LONGEST_NAME = 50;

/** Names for files that the agent saves, made from texts that a page may have chosen. */
export const downloadNameOperations = {
  /** Harmless anywhere, and with the extension at its end. */
  _safeDownloadFilename(value: unknown, extension = 'bin', fallback = 'file'): string {
    const ending = `.${withoutDot(extension)}`;
    const clean = textOf(value)
      // First, since some characters only become forbidden ones by it.
      .normalize('NFKC')
      // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is taken out
      .replace(/[\x00-\x1f<>:"/\\|?*]/g, '')
      .replace(/\s+/g, ' ')
      .trim()
      .slice(0, LONGEST_NAME)
      // Half a character has no place in a file name. The cut may have left one.
      .replace(/\p{Surrogate}/gu, '');
    const name = ['', '.', '..'].includes(clean) ? fallback : clean;
    return name.toLowerCase().endsWith(ending) ? name : name + ending;
  },

  _safePdfFilename(value: unknown): string {
    return this._safeDownloadFilename(value, 'pdf', 'print');
  },

  async _pathExists(path: string): Promise<boolean> {
    return access(path).then(
      () => true,
      () => false,
    );
  },

  /** A free place in the downloads folder. Nothing is made there yet. */
  async _uniqueDownloadFilePath(
    fileName: unknown,
    extension = 'pdf',
    fallback = 'file',
    taken: ReadonlySet<string> = new Set(),
  ): Promise<string> {
    const folder = resolve(this.downloadsPath);
    await mkdir(folder, { recursive: true });
    const { name: stem, ext } = parse(this._safeDownloadFilename(fileName, extension, fallback));
    for (let number = 0; ; number++) {
      const path = join(folder, `${stem}${number ? ` (${number})` : ''}${ext || `.${withoutDot(extension)}`}`);
      const inside = relative(folder, path);
      if (inside.startsWith('..') || isAbsolute(inside)) {
        throw new Error('Refusing to write file outside downloads directory');
      }
      if (!taken.has(path) && !(await this._pathExists(path))) return path;
    }
  },

  _uniqueDownloadPath(fileName: unknown): Promise<string> {
    return this._uniqueDownloadFilePath(fileName, 'pdf', 'print');
  },

  /**
   * Saves a file in the downloads folder and answers its path. It replaces nothing, whoever else chooses the same name
   * meanwhile, and no half of it ever bears the name.
   */
  async _saveDownload(data: Uint8Array, fileName: unknown, extension: string, fallback: string): Promise<string> {
    const taken = new Set<string>();
    let path = await this._uniqueDownloadFilePath(fileName, extension, fallback);
    const part = join(dirname(path), `.${randomUUID()}.part`);
    try {
      await writeFile(part, data, { flag: 'wx' });
      while (!(await giveName(part, path))) {
        taken.add(path);
        path = await this._uniqueDownloadFilePath(fileName, extension, fallback, taken);
      }
      return path;
    } finally {
      await rm(part, { force: true });
    }
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type DownloadNameOperations = typeof downloadNameOperations;

function withoutDot(extension: string): string {
  return (extension || 'bin').replace(/^\./, '').toLowerCase();
}
