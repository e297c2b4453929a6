import { lstatSync, type Stats, unlinkSync } from 'node:fs';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { listNames } from './diagnostic-state.js';

/** Where the crash reporter puts finished dumps; it may move them from the first to the second. */
const REPORTER_FOLDERS = ['pending', 'completed', 'reports'];
const SOURCE_KEY_MAX_CHARS = 256;

export interface CrashDump {
  path: string;
  bytes: number;
  /** Milliseconds since the epoch. */
  writtenAt: number;
  /** The same for a dump that the reporter has moved. */
  sourceKey: string;
}

/** The private folder of raw dumps. They hold process memory: nothing here opens one, and no link is ever followed. */
export class CrashDumpFolder {
  readonly path: string;

  constructor(diagnosticsRoot: string) {
    this.path = join(resolve(diagnosticsRoot), 'crash-dumps');
  }

  /** The absolute form of a path inside the folder; fails for any other. */
  resolveInside(path: string): string {
    const resolved = resolve(path);
    if (!resolved.startsWith(this.path + sep)) throw escaped();
    return resolved;
  }

  list(): CrashDump[] {
    const files = [this.path, ...this.#reporterFolders()].flatMap((folder) =>
      listNames(folder)
        .filter((name) => /.\.dmp$/is.test(name) && !/[\\/]/.test(name))
        .map((name) => ({ name, path: join(folder, name) })),
    );
    files.sort((a, b) => (a.name < b.name ? -1 : Number(a.name > b.name)));
    return files.flatMap(({ name, path }) => {
      const stats = inspect(path);
      if (!stats?.isFile()) return [];
      const sourceKey = `${name}:${stats.size}:${Math.trunc(stats.mtimeMs)}`.slice(0, SOURCE_KEY_MAX_CHARS);
      return [{ path, bytes: stats.size, writtenAt: stats.mtimeMs, sourceKey }];
    });
  }

  /** Where a dump is now: the reporter may have moved it since. One that is gone keeps its old place. */
  locate(dumpPath: string): string {
    const moved = this.#reporterFolders().map((folder) => join(folder, basename(dumpPath)));
    return [dumpPath, ...moved].find((path) => inspect(path)?.isFile()) ?? dumpPath;
  }

  /** Deletes a dump wherever the reporter has moved it, with the reporter's notes. One that is gone counts as deleted. */
  remove(dumpPath: string): void {
    const path = this.resolveInside(dumpPath);
    const name = basename(path);
    const parent = lstatSync(dirname(path), { throwIfNoEntry: false });
    if (parent && !parent.isDirectory()) throw escaped();
    for (const folder of new Set([dirname(path), ...this.#reporterFolders()])) {
      removeFile(join(folder, name));
      removeFile(join(folder, name.replace(/\.dmp$/i, '.meta')));
    }
  }

  #reporterFolders(): string[] {
    return REPORTER_FOLDERS.map((name) => join(this.path, name)).filter((path) => inspect(path)?.isDirectory());
  }
}

function escaped(): Error {
  return new Error('Diagnostic dump path escaped the private crash directory');
}

function inspect(path: string): Stats | null {
  try {
    return lstatSync(path);
  } catch {
    // What can't be looked at is left for the next pass.
    return null;
  }
}

function removeFile(path: string): void {
  try {
    unlinkSync(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
}
