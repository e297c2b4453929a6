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
  /** The pages of frames whose document is there and still loads. */
  readonly #loading = new Map<string, ProtocolSession>();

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
    this.#loading.set(frameId, page);
    Promise.all([processOf(session), Promise.allSettled(waits)]).then(
      ([own, held]) => {
        if (!held.some((wait) => wait.status === 'fulfilled' && wait.value === own)) return;
        setTimeout(() => {
          if (this.#loading.has(frameId)) this.#free(page);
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

  /** With all its frames. */
  #free(page: ProtocolSession): void {
    for (const [frameId, other] of this.#loading) if (other === page) this.#loading.delete(frameId);
    for (const state of ['frozen', 'active'] as const) page.post('Page.setWebLifecycleState', { state });
  }
}

export async function processOf(session: ProtocolSession): Promise<string> {
  return (await session.send('Runtime.getIsolateId')).id;
}
