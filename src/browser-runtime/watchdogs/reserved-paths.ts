import { lstatSync } from 'node:fs';
import { numberedPaths, shortened } from '../../base/free-names.js';

/** Where files of any tab will lie that are still on their way: two that start together must not get one name. */
const reservedPaths = new Set<string>();

/** The first free place for a file of this name, taken until it is released. */
export function reservePath(folder: string, name: string): string {
  for (const path of numberedPaths(folder, shortened(name))) {
    if (reservedPaths.has(path) || lstatSync(path, { throwIfNoEntry: false })) continue;
    reservedPaths.add(path);
    return path;
  }
  throw new Error('Unreachable: the numbers have no end');
}

export function releasePath(path: string): void {
  reservedPaths.delete(path);
}
