import type { ProtocolSession } from '../protocol/connection.js';

/**
 * Has Chromium tell of requests only while documents load: what it tells of all others costs a page a quarter of their
 * speed, and nobody reads it.
 */
export class DocumentEvents {
  readonly #session: ProtocolSession;
  readonly #isCached: boolean;
  /** Frames whose next document has been requested. */
  readonly #awaited = new Set<string>();

  constructor(session: ProtocolSession, targetId: string, isCached: boolean) {
    this.#session = session;
    this.#isCached = isCached;
    this.#await(targetId);
    if (!isCached) session.post('Network.setCacheDisabled', { cacheDisabled: true });
    session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (!/sameDocument/i.test(navigationType)) this.#await(frameId);
    });
    session.on('Page.frameNavigated', ({ frame }) => this.#came(frame.id));
    session.on('Page.frameStoppedLoading', ({ frameId }) => this.#came(frameId));
    session.on('Page.frameDetached', ({ frameId }) => this.#came(frameId));
  }

  /** Until the shell has heard of this, the request waits. */
  #await(frameId: string): void {
    this.#awaited.add(frameId);
    if (this.#awaited.size > 1) return;
    // A size of 0 would mean whole bodies.
    const sizes = { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 1 };
    this.#session.post('Network.enable', sizes);
  }

  #came(frameId: string): void {
    if (!this.#awaited.delete(frameId) || this.#awaited.size) return;
    // Without the events Chromium would use its cache again.
    if (this.#isCached) this.#session.post('Network.disable');
  }
}
