import type { Browser } from '../browser.js';
import type { Partition } from '../partition/partition.js';
import { DEFAULT_PARTITION, FIRST_VIEW, startAddress } from '../protocol/addresses.js';
import { UNSEEN_VIEW } from './surface.js';

/** From a page's document to the start of a spare view, which would take from it what it needs to begin. In milliseconds. */
const QUIET_MS = 250;

/**
 * Half of the time that a new view takes goes into starting a process for it. One frame is kept ready in the partition
 * where a view has loaded last, on the same site, since the user is most likely to open the next one there.
 */
export class SpareView {
  readonly #browser: Browser;
  #spare: { partition: string; view: number } | null = { partition: DEFAULT_PARTITION, view: FIRST_VIEW };
  /** That of each living page. */
  readonly #used: Partition[] = [];
  #preparing: NodeJS.Timeout | undefined;

  constructor(browser: Browser) {
    this.#browser = browser;
  }

  /** Once nothing else begins, makes a view ready for the next page of this partition. */
  prepareSoon(partition: Partition, url: string): void {
    clearTimeout(this.#preparing);
    this.#preparing = setTimeout(() => this.#prepare(partition, url), QUIET_MS).unref();
  }

  #prepare(partition: Partition, url: string): void {
    if (!this.#used.includes(partition) || this.#spare?.partition === partition.name) return;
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

  /** Tells whether other pages use the partition. */
  pageOpened(partition: Partition): boolean {
    clearTimeout(this.#preparing);
    const isUsed = this.#used.includes(partition);
    this.#used.push(partition);
    return isUsed;
  }

  /** A spare frame must not keep a partition in use. */
  pageClosed(partition: Partition): void {
    this.#used.splice(this.#used.indexOf(partition), 1);
    if (this.#spare?.partition === partition.name && !this.#used.includes(partition)) this.drop();
  }

  drop(): void {
    if (this.#spare) this.#browser.host.removeView(this.#spare.view);
    this.#spare = null;
  }
}
