import { createHash } from 'node:crypto';
import { existsSync, readdirSync, renameSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { makeFolder } from '../../../base/files.js';

const PERSISTENT = 'persist:';
const REMOVED = '.removed';
/** Where Chromium keeps service workers. What they keep themselves lies beside. */
const WORKERS = ['Database', 'ScriptCache'].map((name) => join('Service Worker', name));
/** The hash by which Chromium names the engine's own app, as long as a new profile has no folder for it yet. */
const APP = 'iW6r+ax9eaa6z1Xlax2yfILyx44cRv+Y+63QTxn7eDoI=';

/**
 * Chromium names a partition's folder by a hash. A folder with the partition's own name, kept beside, tells who it
 * belongs to: once that is removed, the storage goes at the next start.
 */
export class PartitionFolders {
  readonly #userData: string;

  constructor(userData: string) {
    this.#userData = userData;
  }

  /** Null for a partition in memory. */
  claim(name: string): string | null {
    if (!name.startsWith(PERSISTENT)) return null;
    const plain = name.slice(PERSISTENT.length);
    if (plain !== basename(plain)) throw new Error(`'${plain}' can't name a partition`);
    makeFolder(join(this.#userData, 'Partitions', plain));
    return join(this.#appFolder(), folderName(plain));
  }

  /**
   * Before Chromium starts: removes the storage of partitions that are no longer claimed, and the service workers of all.
   * One that was there from the start would send its first requests before anybody could hold them; its site brings it
   * again.
   */
  prune(): void {
    const app = this.#appFolder();
    if (!existsSync(app)) return;
    const names = join(this.#userData, 'Partitions');
    const claimed = new Set((existsSync(names) ? readdirSync(names) : []).map(folderName));
    for (const folder of readdirSync(app)) {
      if (!/^[0-9A-F]{12}$/.test(folder)) continue;
      const unwanted = claimed.has(folder) ? WORKERS.map((workers) => join(folder, workers)) : [folder];
      for (const [index, path] of unwanted.entries()) {
        // Out of the way at once: a helper of the Chromium before may still write there, and so hold up its removal.
        const away = join(app, `${folder}-${index}-${Date.now()}${REMOVED}`);
        if (existsSync(join(app, path))) renameSync(join(app, path), away);
      }
    }
    for (const folder of readdirSync(app).filter((name) => name.endsWith(REMOVED))) {
      rm(join(app, folder), { recursive: true, force: true, maxRetries: 5 }).catch(() => {
        // The next start tries again.
      });
    }
  }

  #appFolder(): string {
    const all = join(this.#userData, 'Default', 'Storage', 'ext');
    const [app = APP] = existsSync(all) ? readdirSync(all) : [];
    return join(all, app);
  }
}

function folderName(plain: string): string {
  return createHash('sha256').update(plain).digest('hex').slice(0, 12).toUpperCase();
}
