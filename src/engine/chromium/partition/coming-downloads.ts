import { withoutFragment } from '../protocol/addresses.js';

/** One that isn't requested by then won't be, in milliseconds. */
const LONGEST_COMING_MS = 1000;

interface Coming {
  urls: Set<string>;
  settled: Promise<void>;
  settle(): void;
}

/**
 * Downloads that have been granted and aren't requested yet. If their document went before that, Chromium would tell nobody
 * where a redirect leads them.
 */
export class ComingDownloads {
  readonly #coming = new Map<object, Coming>();

  granted(page: object, url: string): void {
    let coming = this.#coming.get(page);
    if (!coming) {
      let settle = () => {};
      const settled = new Promise<void>((resolve) => {
        settle = resolve;
      });
      coming = { urls: new Set(), settled, settle };
      this.#coming.set(page, coming);
    }
    coming.urls.add(withoutFragment(url));
    setTimeout(() => this.requested(url), LONGEST_COMING_MS).unref();
  }

  requested(url: string): void {
    for (const [page, { urls, settle }] of this.#coming) {
      if (!urls.delete(withoutFragment(url)) || urls.size) continue;
      this.#coming.delete(page);
      settle();
    }
  }

  /** Resolves once none of the page's is to come; undefined if there is none. */
  settled(page: object): Promise<void> | undefined {
    return this.#coming.get(page)?.settled;
  }
}
