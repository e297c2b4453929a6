import type { Core } from '../core.js';
import type { Partition } from '../partition/partition.js';
import { startAddress } from '../protocol/addresses.js';
import { DEFAULT_PARTITION, FIRST_VIEW } from '../start/launch.js';
import { HIDDEN_FRAME } from './surface.js';

/**
 * Half of the time that a new view takes goes into starting a process for it. One frame is kept ready beside the view
 * that loaded last, where the user is most likely to open the next: in the same partition, on the same site.
 */
export class SpareFrame {
  readonly #core: Core;
  #spare: { partition: string; view: number } | null = { partition: DEFAULT_PARTITION, view: FIRST_VIEW };

  constructor(core: Core) {
    this.#core = core;
  }

  prepare(partition: Partition, url: string): void {
    if (this.#spare?.partition === partition.name) return;
    this.drop();
    const view = this.#core.nextId();
    const spare = { partition: partition.name, view };
    this.#spare = spare;
    this.#core.host.createFrame(view, partition.name, HIDDEN_FRAME, startAddress(view, url), {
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
    const isUsed = [...this.#core.pages.values()].some((page) => page.partition === partition);
    if (this.#spare?.partition === partition.name && !isUsed) this.drop();
  }

  drop(): void {
    if (this.#spare) this.#core.host.removeFrame(this.#spare.view);
    this.#spare = null;
  }
}
