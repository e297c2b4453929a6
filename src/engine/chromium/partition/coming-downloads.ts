import { withoutFragment } from '../protocol/addresses.js';

/** One that isn't requested by then won't be, in milliseconds. */
const LONGEST_COMING_MS = 2000;

/**
 * Downloads that have been granted and aren't requested yet. If their view went before that, Chromium would tell nobody where
 * a redirect leads them.
 */
export class ComingDownloads {
  readonly #coming = new Map<object, Map<string, () => void>>();
  readonly #settled = new Map<object, () => void>();

  granted(page: object, url: string): void {
    const address = withoutFragment(url);
    const own = this.#coming.get(page) ?? new Map<string, () => void>();
    this.#coming.set(page, own);
    const end = () => {
      if (own.get(address) !== end) return;
      own.delete(address);
      if (own.size) return;
      this.#coming.delete(page);
      this.#settled.get(page)?.();
      this.#settled.delete(page);
    };
    own.set(address, end);
    setTimeout(end, LONGEST_COMING_MS).unref();
  }

  requested(url: string): void {
    const address = withoutFragment(url);
    for (const own of this.#coming.values()) own.get(address)?.();
  }

  /** Resolves once none of the page's is to come; undefined if there is none. */
  settled(page: object): Promise<void> | undefined {
    if (!this.#coming.has(page)) return undefined;
    return new Promise((resolve) => this.#settled.set(page, resolve));
  }
}
