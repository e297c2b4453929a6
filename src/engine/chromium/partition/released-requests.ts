import type { Protocol } from 'devtools-protocol';
import type { Connection, ProtocolSession } from '../protocol/connection.js';
import { PausedRequest } from './paused-request.js';

/**
 * Whatever can carry a large body from a page's memory is left out: paused, it would come here as a whole and end Chromium.
 * That of a popup is refused as it ends.
 */
const PAUSED: Protocol.Network.ResourceType[] = ['Document', 'Stylesheet', 'Image', 'Media', 'Font', 'Script', 'Other'];
/** The script of a worker may only be asked for by then, in milliseconds. */
const LONGEST_COMING_MS = 1000;

/**
 * What a popup requests before it is in its frame is paused on its own session. When it ends there, as one that is refused,
 * Chromium lets all of that go, and pauses nothing that still comes. So as long as there are such popups, whatever leaves is
 * held once more, closer to the network.
 */
export class ReleasedRequests {
  readonly #connection: Connection;
  readonly #paused: (request: PausedRequest) => void;
  readonly #popups = new Set<ProtocolSession>();
  /** Those that have been let go where they were paused first. */
  readonly #decided = new Set<string>();
  readonly #held = new Set<PausedRequest>();
  #session: ProtocolSession | null = null;

  constructor(connection: Connection, paused: (request: PausedRequest) => void) {
    this.#connection = connection;
    this.#paused = paused;
    connection.root.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
      if (targetInfo.type !== 'other' || !targetInfo.canAccessOpener || !waitingForDebugger) return;
      const popup = connection.session(sessionId);
      this.#popups.add(popup);
      this.#session?.post('Fetch.enable', { patterns: PAUSED.map((resourceType) => ({ resourceType })) });
      // It has come into its frame, or has gone.
      popup.onEnd(() => this.#endSoon(popup));
    });
  }

  async attach(): Promise<void> {
    const { sessionId } = await this.#connection.root.send('Target.attachToBrowserTarget');
    const session = this.#connection.session(sessionId);
    session.on('Fetch.requestPaused', (event) => {
      const request = new PausedRequest(event, session);
      if (this.#decided.delete(nameOf(request))) request.go();
      else {
        this.#held.add(request);
        this.#paused(request);
      }
    });
    this.#session = session;
  }

  /** The request may still come by here, and needs no second decision then. */
  letGo(request: PausedRequest): void {
    const comesBy = this.#popups.size > 0 && PAUSED.includes(request.type) && request.session !== this.#session;
    if (comesBy) this.#decided.add(nameOf(request));
  }

  /** A form is about to be sent, which can be large as well. */
  stop(): void {
    if (!this.#popups.size) return;
    // They would go on.
    for (const request of this.#held) if (!request.isSettled) request.fail('Aborted');
    this.#held.clear();
    this.#session?.post('Fetch.disable');
  }

  #endSoon(popup: ProtocolSession): void {
    setTimeout(() => {
      for (const request of this.#held) if (request.isSettled) this.#held.delete(request);
      // They would go on.
      if (this.#held.size) {
        this.#endSoon(popup);
        return;
      }
      this.#popups.delete(popup);
      if (this.#popups.size) return;
      this.#session?.post('Fetch.disable');
      this.#decided.clear();
    }, LONGEST_COMING_MS).unref();
  }
}

function nameOf({ frameId, request }: PausedRequest): string {
  return `${frameId} ${request.method} ${request.url}`;
}
