import type { Browser } from '../browser.js';
import type { Page } from '../page/page.js';
import type { Partition } from '../partition/partition.js';
import { DEFAULT_PARTITION, FIRST_VIEW, startAddress } from '../protocol/addresses.js';
import { UNSEEN_VIEW } from './surface.js';

/** From a page's document to the start of a spare view, which would take from it what it needs to begin. In milliseconds. */
const QUIET_MS = 250;
/** The same once no page loads any more. */
const AT_REST_MS = 30;

/**
 * Half of the time that a new view takes goes into starting a process for it. One frame is kept ready in the partition
 * where a view has loaded last, on the same site, since the user is most likely to open the next one there.
 */
export class SpareView {
  readonly #browser: Browser;
  #spare: { partition: string; view: number } | null = { partition: DEFAULT_PARTITION, view: FIRST_VIEW };
  readonly #pages = new Set<Page>();
  #preparing: NodeJS.Timeout | undefined;

  constructor(browser: Browser) {
    this.#browser = browser;
  }

  /** Once nothing else begins, makes a view ready for the next page of this partition. */
  prepareSoon(partition: Partition, url: string): void {
    clearTimeout(this.#preparing);
    const isAtRest = ![...this.#pages].some((page) => page.isLoading());
    this.#preparing = setTimeout(() => this.#prepare(partition, url), isAtRest ? AT_REST_MS : QUIET_MS).unref();
  }

  #prepare(partition: Partition, url: string): void {
    if (!this.#isUsed(partition) || this.#spare?.partition === partition.name) return;
    this.drop();
    const view = this.#browser.nextId();
    const spare = { partition: partition.name, view };
    this.#spare = spare;
    this.#browser.host.createView(view, partition.name, UNSEEN_VIEW, startAddress(view, url, true), {
      report: ({ report }) => {
        if (report === 'exit' && this.#spare === spare) this.drop();
      },
    });
  }

  /** The frame's view, which is the caller's from now on. */
  take(partition: Partition): number | null {
    if (this.#spare?.partition !== partition.name) return null;
    const { view } = this.#spare;
    this.#spare = null;
    return view;
  }

  /** Tells whether other pages use its partition. */
  pageOpened(page: Page): boolean {
    clearTimeout(this.#preparing);
    const isUsed = this.#isUsed(page.partition);
    this.#pages.add(page);
    return isUsed;
  }

  /** A spare frame must not keep a partition in use. */
  pageClosed(page: Page): void {
    this.#pages.delete(page);
    if (this.#spare?.partition === page.partition.name && !this.#isUsed(page.partition)) this.drop();
  }

  #isUsed(partition: Partition): boolean {
    return [...this.#pages].some((page) => page.partition === partition);
  }

  drop(): void {
    if (this.#spare) this.#browser.host.removeView(this.#spare.view);
    this.#spare = null;
  }
}
