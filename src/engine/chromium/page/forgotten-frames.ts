import type { ProtocolSession } from '../protocol/connection.js';

/** A document that takes longer may have been forgotten, in milliseconds. */
const PATIENCE = 1000;

/**
 * While a script waits in `open()`, Chromium has all pages of its process rest. A frame that is made there just then is
 * forgotten as they go on: its document never loads, unless its page is frozen for a moment. That has its price, too: the
 * page is never told where it is, if it has just asked.
 */
export class ForgottenFrames {
  /** Frames on their way to a document, each with the processes whose scripts have waited meanwhile. */
  readonly #coming = new Map<string, Promise<string>[]>();
  readonly #waiting = new Set<Promise<string>>();
  /** Frames whose document is there and still loads. */
  readonly #loading = new Set<string>();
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
    this.#loading.add(frameId);
    this.#arrived += 1;
    const place = this.#arrived;
    Promise.all([processOf(session), Promise.allSettled(waits)]).then(
      ([own, held]) => {
        if (!held.some((wait) => wait.status === 'fulfilled' && wait.value === own)) return;
        setTimeout(() => {
          if (this.#loading.has(frameId) && (this.#frozen.get(page) ?? 0) < place) this.#free(page);
        }, PATIENCE).unref();
      },
      () => {
        // The frame has gone.
      },
    );
  }

  /** The frame's document has loaded. */
  loaded(frameId: string): void {
    this.#loading.delete(frameId);
  }

  remove(frameId: string): void {
    this.#coming.delete(frameId);
    this.#loading.delete(frameId);
  }

  #free(page: ProtocolSession): void {
    this.#frozen.set(page, this.#arrived);
    for (const state of ['frozen', 'active'] as const) page.post('Page.setWebLifecycleState', { state });
  }
}

export async function processOf(session: ProtocolSession): Promise<string> {
  return (await session.send('Runtime.getIsolateId')).id;
}
