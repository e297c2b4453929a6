import type { Browser } from '../browser.js';
import type { Partition } from '../partition/partition.js';
import { DEFAULT_PARTITION, FIRST_VIEW, startAddress } from '../protocol/addresses.js';
import { UNSEEN_VIEW } from './surface.js';

/**
 * Half of the time that a new view takes goes into starting a process for it. One frame is kept ready in the partition
 * where a view has loaded last, on the same site, since the user is most likely to open the next one there.
 */
export class SpareView {
  readonly #browser: Browser;
  #spare: { partition: string; view: number } | null = { partition: DEFAULT_PARTITION, view: FIRST_VIEW };
  /** That of each living page. */
  readonly #used: Partition[] = [];

  constructor(browser: Browser) {
    this.#browser = browser;
  }

  prepare(partition: Partition, url: string): void {
    if (this.#spare?.partition === partition.name) return;
    this.drop();
    const view = this.#browser.nextId();
    const spare = { partition: partition.name, view };
    this.#spare = spare;
    this.#browser.host.createView(view, partition.name, UNSEEN_VIEW, startAddress(view, null), {
      report: ({ report }) => {
        if (report === 'exit' && this.#spare === spare) this.drop();
      },
    });
    this.#browser.onViewTarget(view, (targetId) => {
      this.#move(targetId, startAddress(view, url)).catch(() => {
        // Somebody has taken it already, or nobody needs it any more.
      });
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

  /** Only a load that is ordered like this one gives the frame a process of its own. */
  async #move(targetId: string, url: string): Promise<void> {
    const { connection } = this.#browser;
    const { sessionId } = await connection.root.send('Target.attachToTarget', { targetId, flatten: true });
    await connection.session(sessionId).send('Page.navigate', { url });
    connection.root.post('Target.detachFromTarget', { sessionId });
  }
}
