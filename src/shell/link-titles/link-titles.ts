import type { RequestHandlers } from '../../bridge/index.js';
import type { Engine } from '../../engine/contract.js';
import { fetchHtmlTitleWithCurl } from './curl-title.js';
import { usableTitle } from './html-title.js';
import { TitlePages } from './page-title.js';

const TITLE_CACHE_LIMIT = 500;

/** Finds the title behind an address or answers the empty text. The first that gives a usable one wins. */
export type TitleSource = (url: string) => Promise<string>;

export class LinkTitles {
  readonly #sources: readonly TitleSource[];
  /** In the order in which the titles were found; failures count as well. */
  readonly #titleCache = new Map<string, string>();
  readonly #titleInflight = new Map<string, Promise<string>>();

  constructor(sources: readonly TitleSource[]) {
    this.#sources = sources;
  }

  /** The title of the page that a link leads to, or the empty text. Never rejects. */
  async fetchLinkTitle(requested: unknown): Promise<string> {
    const text = typeof requested === 'string' ? requested.trim() : '';
    if (!URL.canParse(text)) return '';
    const url = new URL(text);
    if (!['http:', 'https:'].includes(url.protocol)) return '';
    const key = canonicalTitleCacheKey(url);
    const known = this.#titleCache.get(key) ?? this.#titleInflight.get(key);
    if (known !== undefined) return known;
    const lookup = this.#lookUp(url.href).then((title) => {
      this.#cacheTitle(key, title);
      this.#titleInflight.delete(key);
      return title;
    });
    this.#titleInflight.set(key, lookup);
    return lookup;
  }

  async #lookUp(url: string): Promise<string> {
    for (const source of this.#sources) {
      // What went wrong is the same to the reader: this source knows no title.
      const title = usableTitle(await source(url).catch(() => ''));
      if (title) return title;
    }
    return '';
  }

  #cacheTitle(key: string, title: string): void {
    const [oldest] = this.#titleCache.keys();
    if (oldest !== undefined && this.#titleCache.size >= TITLE_CACHE_LIMIT) this.#titleCache.delete(oldest);
    this.#titleCache.set(key, title);
  }
}

/** Links that differ in nothing but these details lead to the same page. */
function canonicalTitleCacheKey({ hostname, pathname, search }: URL): string {
  let end = pathname.length;
  while (pathname[end - 1] === '/') end -= 1;
  return `${hostname.replace(/^www\./, '')}${pathname.slice(0, end) || '/'}${search}`;
}

export function linkTitleHandlers(engine: Pick<Engine, 'app' | 'session' | 'BrowserWindow'>) {
  const quitting = new AbortController();
  engine.app.once('will-quit', () => quitting.abort());
  const pages = new TitlePages(engine);
  const titles = new LinkTitles([
    (url) => fetchHtmlTitleWithCurl(url, quitting.signal),
    (url) => pages.fetchHtmlTitleWithRenderer(url),
  ]);
  return {
    'quor:fetchLinkTitle': (url) => titles.fetchLinkTitle(url),
  } satisfies Partial<RequestHandlers>;
}
