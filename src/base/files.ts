import { existsSync, mkdirSync, renameSync, statfsSync, statSync, type WriteFileOptions, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** True when the path, links followed, names a regular file. */
export function fileExists(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    // Whatever keeps us from looking also keeps us from using it.
    return false;
  }
}

/** True when the path, links followed, names a folder. */
export function directoryExists(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    // As above.
    return false;
  }
}

/** The bytes that the user may still write on the folder's disk, also before there is such a folder. */
export function freeSpace(folder: string): number {
  if (!existsSync(folder) && dirname(folder) !== folder) return freeSpace(dirname(folder));
  const { bavail, bsize } = statfsSync(folder);
  return bavail * bsize;
}

/** Makes the folder with its parents. Node's own way never returns from places like /proc, where nobody can make any. */
export function makeFolder(path: string, mode?: number): void {
  if (directoryExists(path)) return;
  if (!existsSync(dirname(path))) makeFolder(dirname(path), mode);
  try {
    mkdirSync(path, { mode });
  } catch (error) {
    // Another process may have made it meanwhile.
    if (!directoryExists(path)) throw error;
  }
}

/** Readers see the old or the new content, never a part. The folder must exist. */
export function writeFileAtomic(target: string, data: string | Uint8Array, options: WriteFileOptions = 'utf8'): void {
  const temporary = `${target}.tmp`;
  writeFileSync(temporary, data, options);
  renameSync(temporary, target);
}
