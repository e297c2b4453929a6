import type { Browser } from '../browser.js';
import type { Partition } from '../partition/partition.js';
import { DEFAULT_PARTITION, FIRST_VIEW, startAddress } from '../protocol/addresses.js';
import { HIDDEN_VIEW } from './surface.js';

/**
 * Half of the time that a new view takes goes into starting a process for it. One frame is kept ready beside the view
 * that loaded last, where the user is most likely to open the next: in the same partition, on the same site.
 */
export class SpareView {
  readonly #browser: Browser;
  #spare: { partition: string; view: number } | null = { partition: DEFAULT_PARTITION, view: FIRST_VIEW };

  constructor(browser: Browser) {
    this.#browser = browser;
  }

  prepare(partition: Partition, url: string): void {
    if (this.#spare?.partition === partition.name) return;
    this.drop();
    const view = this.#browser.nextId();
    const spare = { partition: partition.name, view };
    this.#spare = spare;
    this.#browser.host.createFrame(view, partition.name, HIDDEN_VIEW, startAddress(view, url), {
      report: ({ report }) => {
        // It shares its process with the view that it lies beside.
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

  /** A spare frame must not keep a partition in use. */
  pageClosed(partition: Partition): void {
    const isUsed = [...this.#browser.pages.values()].some((page) => page.partition === partition);
    if (this.#spare?.partition === partition.name && !isUsed) this.drop();
  }

  drop(): void {
    if (this.#spare) this.#browser.host.removeFrame(this.#spare.view);
    this.#spare = null;
  }
}
