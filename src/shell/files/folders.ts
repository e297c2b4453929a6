import { readdir, stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { textOf } from '../../base/text.js';
import type { FolderListing, RequestHandlers } from '../../bridge/index.js';

/** What tools make, next to what people write. */
const FS_READDIR_HIDDEN = new Set([
  '.git',
  '.hg',
  '.svn',
  '.cache',
  '.next',
  '.turbo',
  '.venv',
  '__pycache__',
  'build',
  'dist',
  'node_modules',
  'target',
  'venv',
]);
const GIT_ROOT_MAX_FOLDERS = 50;

/** Folders first. An absence is an answer here, not a failure. */
export async function listFolder(requested: string): Promise<FolderListing> {
  const folder = resolve(requested);
  try {
    const found = await readdir(folder, { withFileTypes: true });
    const { compare } = new Intl.Collator();
    const entries = found
      .filter(({ name }) => !FS_READDIR_HIDDEN.has(name))
      .map((entry) => ({ name: entry.name, path: join(folder, entry.name), isDirectory: entry.isDirectory() }))
      .sort((a, b) => Number(b.isDirectory) - Number(a.isDirectory) || compare(a.name, b.name));
    return { entries };
  } catch (error) {
    return { entries: [], error: (error as NodeJS.ErrnoException).code || 'read-error' };
  }
}

/** The closest folder, from the path upwards, that is a git repository or a linked work tree. */
export async function findGitRoot(requested: string): Promise<string | null> {
  const start = requested.startsWith('file:') ? fileURLToPath(requested) : resolve(requested);
  let folder = (await kindOf(start)) === 'other' ? dirname(start) : start;
  for (let looked = 0; looked < GIT_ROOT_MAX_FOLDERS; looked += 1) {
    if ((await kindOf(join(folder, '.git'))) !== 'missing') return folder;
    const parent = dirname(folder);
    if (parent === folder) return null;
    folder = parent;
  }
  return null;
}

async function kindOf(path: string): Promise<'folder' | 'other' | 'missing'> {
  try {
    return (await stat(path)).isDirectory() ? 'folder' : 'other';
  } catch {
    // Whatever we may not look at is of no use to the page either.
    return 'missing';
  }
}

export function folderHandlers() {
  return {
    'quor:fs:readDir': (path) => listFolder(textOf(path)),
    'quor:fs:gitRoot': (path) => findGitRoot(textOf(path)),
  } satisfies Partial<RequestHandlers>;
}
