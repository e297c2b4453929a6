import type { Protocol } from 'devtools-protocol';
import type { ProtocolSession } from '../protocol/connection.js';

/** Of whatever is told of a request. A size of 0 would mean whole bodies. */
const SIZES = { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 1 };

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
    this.#session.post('Network.enable', SIZES);
  }

  #came(frameId: string): void {
    if (!this.#awaited.delete(frameId) || this.#awaited.size) return;
    // Without the events Chromium would use its cache again.
    if (this.#isCached) this.#session.post('Network.disable');
  }
}

/**
 * Gives a frame of another site the headers that the client has set for its page. The client's own session with the frame
 * begins only once that runs, and can have them by the time it has loaded.
 */
export function sendHeadersAtFirst(session: ProtocolSession, headers: Protocol.Network.Headers): void {
  if (!Object.keys(headers).length) return;
  session.post('Network.enable', SIZES);
  session.post('Network.setExtraHTTPHeaders', { headers });
  let isOn = true;
  session.on('Page.frameStoppedLoading', () => {
    if (isOn) session.post('Network.disable');
    isOn = false;
  });
}
