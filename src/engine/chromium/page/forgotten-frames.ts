import type { ProtocolSession } from '../protocol/connection.js';

/**
 * While a script waits in `open()`, Chromium has all pages of its process rest. A frame that is made there just then is
 * forgotten as they go on: its document never loads, unless its page is frozen for a moment.
 */
export class ForgottenFrames {
  /** Frames on their way to a document, each with the processes whose scripts have waited meanwhile. */
  readonly #coming = new Map<string, Promise<string>[]>();
  readonly #waiting = new Set<Promise<string>>();
  /** By page: how many documents had come when it was frozen last. */
  readonly #frozen = new WeakMap<ProtocolSession, number>();
  #arrived = 0;

  /** Resolves with the process once its script has gone on. */
  scriptWaits(process: Promise<string>): void {
    this.#waiting.add(process);
    for (const waits of this.#coming.values()) waits.push(process);
    const end = () => this.#waiting.delete(process);
    process.then(end, end);
  }

  leaves(frameId: string): void {
    this.#coming.set(frameId, [...this.#waiting]);
  }

  /** The frame's document is there. */
  arrives(frameId: string, session: ProtocolSession, page: ProtocolSession): void {
    const waits = this.#coming.get(frameId);
    this.remove(frameId);
    if (!waits?.length) return;
    this.#arrived += 1;
    const place = this.#arrived;
    Promise.all([processOf(session), Promise.allSettled(waits)]).then(
      ([own, held]) => {
        const hasRested = held.some((wait) => wait.status === 'fulfilled' && wait.value === own);
        if (hasRested && (this.#frozen.get(page) ?? 0) < place) this.#free(page);
      },
      () => {
        // The frame has gone.
      },
    );
  }

  remove(frameId: string): void {
    this.#coming.delete(frameId);
  }

  #free(page: ProtocolSession): void {
    this.#frozen.set(page, this.#arrived);
    for (const state of ['frozen', 'active'] as const) page.post('Page.setWebLifecycleState', { state });
  }
}

export async function processOf(session: ProtocolSession): Promise<string> {
  return (await session.send('Runtime.getIsolateId')).id;
}
