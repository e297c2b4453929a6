import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';

const PERSISTENT = 'persist:';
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
    mkdirSync(join(this.#userData, 'Partitions', plain), { recursive: true });
    return join(this.#appFolder(), folderName(plain));
  }

  /** Before Chromium starts: removes the storage of partitions that are no longer claimed. */
  prune(): void {
    const app = this.#appFolder();
    if (!existsSync(app)) return;
    const names = join(this.#userData, 'Partitions');
    const claimed = new Set((existsSync(names) ? readdirSync(names) : []).map(folderName));
    for (const folder of readdirSync(app)) {
      if (/^[0-9A-F]{12}$/.test(folder) && !claimed.has(folder)) {
        try {
          rmSync(join(app, folder), { recursive: true, force: true, maxRetries: 5 });
        } catch (error) {
          // A helper of the Chromium before may still be writing there; the next start tries again.
          console.error(`The storage of a removed partition is still there: ${(error as Error).message}`);
        }
      }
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
