import { renameSync, statSync, type WriteFileOptions, writeFileSync } from 'node:fs';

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

/** Readers see the old or the new content, never a part. The folder must exist. */
export function writeFileAtomic(target: string, data: string | Uint8Array, options: WriteFileOptions = 'utf8'): void {
  const temporary = `${target}.tmp`;
  writeFileSync(temporary, data, options);
  renameSync(temporary, target);
}
