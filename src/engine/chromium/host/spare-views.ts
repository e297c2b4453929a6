import type { Browser } from '../browser.js';
import type { Page } from '../page/page.js';
import type { Partition } from '../partition/partition.js';
import { DEFAULT_PARTITION, FIRST_VIEW, startAddress } from '../protocol/addresses.js';
import { UNSEEN_VIEW } from './surface.js';

/** From a page's document to the start of a spare view, which would take from it what it needs to begin. In milliseconds. */
const QUIET_MS = 250;
/** The same once no page loads any more. */
const AT_REST_MS = 30;
/** Each takes about 10 MB. With a single one, a view that is opened right after another takes twice as long. */
const MOST = 2;

/**
 * Half of the time that a new view takes goes into starting a process for it. A few frames are kept ready in the partition
 * where a view has loaded last, on the same site, since the user is most likely to open the next ones there.
 */
export class SpareViews {
  readonly #browser: Browser;
  #partition = DEFAULT_PARTITION;
  #views = [FIRST_VIEW];
  readonly #pages = new Set<Page>();
  /** Closed ones whose frame is still there. */
  readonly #leaving = new Set<Page>();
  #preparing: NodeJS.Timeout | undefined;

  constructor(browser: Browser) {
    this.#browser = browser;
  }

  /** Makes views ready for the pages that come after this one, from its first real document on. */
  follow(page: Page): void {
    const begin = (_event: unknown, url: string) => {
      // That tells nothing of the site of the next one, and of another site they would be no quicker.
      if (url === 'about:blank') return;
      page.removeListener('did-navigate', begin);
      const prepareSoon = () => this.#prepareSoon(page.partition, url);
      // Large pages go on loading long after they can be read, and some never stop.
      page.once('dom-ready', prepareSoon);
      page.once('did-stop-loading', prepareSoon);
    };
    page.on('did-navigate', begin);
  }

  /** Once nothing else begins. */
  #prepareSoon(partition: Partition, url: string): void {
    clearTimeout(this.#preparing);
    const isAtRest = ![...this.#pages].some((page) => page.isLoading());
    this.#preparing = setTimeout(() => this.#prepare(partition, url), isAtRest ? AT_REST_MS : QUIET_MS).unref();
  }

  #prepare(partition: Partition, url: string): void {
    if (!this.#isUsed(partition)) return;
    if (this.#partition !== partition.name) this.#drop();
    this.#partition = partition.name;
    while (this.#views.length < MOST) {
      const view = this.#browser.nextId();
      this.#views.push(view);
      this.#browser.host.createView(view, partition.name, UNSEEN_VIEW, startAddress(view, url, true), {
        report: ({ report }) => {
          if (report === 'exit') this.#remove(view);
        },
      });
    }
  }

  /** The frame's view, which is the caller's from now on. */
  take(partition: Partition): number | null {
    return this.#partition === partition.name ? (this.#views.shift() ?? null) : null;
  }

  /** Tells whether other pages are in its partition. One that is being closed can hang, and would hold this one up. */
  pageOpened(page: Page): boolean {
    clearTimeout(this.#preparing);
    const hasNeighbours = [...this.#pages, ...this.#leaving].some(({ partition }) => partition === page.partition);
    this.#pages.add(page);
    return hasNeighbours;
  }

  /** Spare frames must not keep a partition in use. `removed` resolves once the page's own has gone. */
  pageClosed(page: Page, removed: Promise<void>): void {
    this.#pages.delete(page);
    this.#leaving.add(page);
    void removed.finally(() => this.#leaving.delete(page));
    if (this.#partition === page.partition.name && !this.#isUsed(page.partition)) this.#drop();
  }

  #isUsed(partition: Partition): boolean {
    return [...this.#pages].some((page) => page.partition === partition);
  }

  #drop(): void {
    for (const view of this.#views) this.#remove(view);
  }

  #remove(view: number): void {
    this.#views = this.#views.filter((other) => other !== view);
    this.#browser.host.removeView(view);
  }
}
