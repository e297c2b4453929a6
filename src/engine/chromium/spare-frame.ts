import { startAddress } from './addresses.js';
import type { Core } from './core.js';
import type { Partition } from './partition.js';

/**
 * Half of the time that a new view takes goes into starting a process for it. One frame is kept ready beside the view
 * that loaded last, where the user is most likely to open the next: in the same partition, on the same site.
 */
export class SpareFrame {
  readonly #core: Core;
  #spare: { partition: Partition; view: number; targetId: string | null } | null = null;

  constructor(core: Core) {
    this.#core = core;
  }

  prepare(partition: Partition, url: string): void {
    if (this.#spare?.partition === partition) return;
    this.drop();
    const view = this.#core.nextId();
    const spare = { partition, view, targetId: null as string | null };
    this.#spare = spare;
    this.#core.onFrameTarget(view, (targetId) => {
      spare.targetId = targetId;
    });
    const hidden = { width: '0', height: '0', display: 'none' };
    this.#core.host.createFrame(view, partition.name, hidden, startAddress(view, url), {
      report: ({ report }) => {
        // It shares its process with the view that it lies beside.
        if (report === 'exit' && this.#spare === spare) this.drop();
      },
    });
  }

  /** The frame's view and target, which are the caller's from now on. */
  take(partition: Partition): { view: number; targetId: string } | null {
    const spare = this.#spare;
    if (spare?.partition !== partition || spare.targetId === null) return null;
    this.#spare = null;
    return { view: spare.view, targetId: spare.targetId };
  }

  /** A spare frame must not keep a partition in use. */
  pageClosed(partition: Partition): void {
    const isUsed = [...this.#core.pages.values()].some((page) => page.partition === partition);
    if (this.#spare?.partition === partition && !isUsed) this.drop();
  }

  drop(): void {
    if (this.#spare) this.#core.host.removeFrame(this.#spare.view);
    this.#spare = null;
  }
}
