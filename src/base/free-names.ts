import { open, rename, rm } from 'node:fs/promises';
import { extname, join, parse } from 'node:path';

/** In bytes. Room is left for what tells files of one name apart. */
const LONGEST_NAME = 240;

/** No file system here takes a longer name; the ending stays. */
export function shortened(name: string): string {
  const ending = extname(name).slice(0, 32);
  let stem = name.slice(0, name.length - extname(name).length);
  while (Buffer.byteLength(stem + ending) > LONGEST_NAME) stem = [...stem].slice(0, -1).join('');
  return stem + ending;
}

/** "report.csv" in the folder, then "report (1).csv", "report (2).csv" and so on without an end. */
export function* numberedPaths(folder: string, name: string): Generator<string, never> {
  if (name !== '.' && name !== '..') yield join(folder, name);
  const { name: stem, ext } = parse(name);
  for (let number = 1; ; number++) yield join(folder, `${stem} (${number})${ext}`);
}

/**
 * Gives a finished file of the same disk its name. Answers false when something bears the name already, be it a link that
 * leads nowhere: nothing is ever replaced.
 */
export async function giveName(file: string, path: string): Promise<boolean> {
  try {
    await (await open(path, 'wx')).close();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
    throw error;
  }
  try {
    await rename(file, path);
    return true;
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  }
}
