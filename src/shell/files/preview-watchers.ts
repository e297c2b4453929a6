import { randomBytes } from 'node:crypto';
import { type FSWatcher, watch } from 'node:fs';
import { basename, dirname } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { fileExists } from '../../base/files.js';

/** A save through a temporary file and a rename raises several events; the page gets one. */
export const PREVIEW_WATCH_DEBOUNCE_MS = 120;

export interface PreviewFileChange {
  id: string;
  path: string;
  url: string;
}

interface PreviewWatcher {
  folder: FSWatcher;
  timer: NodeJS.Timeout | undefined;
}

/** Follows previewed files. Watches their folders, since a watch of a file would stay with the one that is replaced. */
export class PreviewWatchers {
  readonly #watchers = new Map<string, PreviewWatcher>();
  readonly #onChange: (change: PreviewFileChange) => void;

  constructor(onChange: (change: PreviewFileChange) => void) {
    this.#onChange = onChange;
  }

  watch(fileUrl: string): { id: string; path: string } {
    const path = fileURLToPath(fileUrl);
    if (!fileExists(path)) throw new Error('Preview file is not readable');
    const id = randomBytes(12).toString('base64url');
    const name = basename(path);
    const change = { id, path, url: pathToFileURL(path).href };
    const folder = watch(dirname(path), { persistent: false }, (_event, changed) => {
      if (changed && basename(changed) !== name) return;
      clearTimeout(watcher.timer);
      watcher.timer = setTimeout(() => fileExists(path) && this.#onChange(change), PREVIEW_WATCH_DEBOUNCE_MS).unref();
    });
    const watcher: PreviewWatcher = { folder, timer: undefined };
    // Removing the folder can end the watch with an error. The page keeps its id and stops it as any other.
    folder.on('error', () => folder.close());
    this.#watchers.set(id, watcher);
    return { id, path };
  }

  /** False when there is no such watch. */
  stop(id: string): boolean {
    const watcher = this.#watchers.get(id);
    if (!watcher) return false;
    this.#watchers.delete(id);
    clearTimeout(watcher.timer);
    watcher.folder.close();
    return true;
  }

  closeAll(): void {
    for (const id of [...this.#watchers.keys()]) this.stop(id);
  }
}
