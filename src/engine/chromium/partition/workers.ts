import type { Protocol } from 'devtools-protocol';
import type { Connection } from '../protocol/connection.js';
import type { KnownFrames } from './known-frames.js';
import type { Partition } from './partition.js';
import { PausedRequest } from './paused-request.js';

/** The protocol keeps a service worker alive, which Chromium would end after this time without work. */
const IDLE_MS = 30_000;

/** Their own scripts are paused for all. */
const OWN_REQUESTS = ['XHR', 'Script', 'Image', 'Font', 'Stylesheet', 'Media', 'Ping'] as const;

interface Worker {
  type: string;
  url: string;
  /** Those that it may belong to. */
  partitions: Partition[];
  /** Whether what it requests is paused by now, or it has gone. */
  followed: Promise<void>;
}

/**
 * Workers that several pages may share and that can outlive them. They belong to no view, so the host page hears
 * nothing of what their scripts request: each gets a session of its own for that.
 */
export class Workers {
  readonly #connection: Connection;
  readonly #frames: KnownFrames;
  readonly #paused: (request: PausedRequest) => void;
  readonly #workers = new Map<string, Worker>();
  #areFollowed = false;

  constructor(connection: Connection, frames: KnownFrames, paused: (request: PausedRequest) => void) {
    this.#connection = connection;
    this.#frames = frames;
    this.#paused = paused;
  }

  add({ targetId, type, url }: Protocol.Target.TargetInfo): void {
    const followed = this.#areFollowed ? this.#follow(targetId) : Promise.resolve();
    this.#workers.set(targetId, { type, url, partitions: this.#frames.partitionsShowing(url), followed });
    this.#frames.announce(targetId);
  }

  remove(targetId: string): void {
    this.#workers.delete(targetId);
  }

  has(targetId: string): boolean {
    return this.#workers.has(targetId);
  }

  /** A worker must not have its script before its requests are paused. For all others calls back at once. */
  whenFollowed(targetId: string, go: () => void): void {
    const worker = this.#workers.get(targetId);
    if (worker) worker.followed.then(go);
    else go();
  }

  partitionsOf(targetId: string): readonly Partition[] {
    return this.#workers.get(targetId)?.partitions ?? [];
  }

  /** From now on their requests are paused, too. */
  follow(): void {
    if (this.#areFollowed) return;
    this.#areFollowed = true;
    for (const [targetId, worker] of this.#workers) worker.followed = this.#follow(targetId);
    setInterval(() => this.#endIdle(), IDLE_MS).unref();
  }

  #follow(targetId: string): Promise<void> {
    return this.#pauseRequests(targetId).catch(() => {
      // The worker has ended already.
    });
  }

  async #pauseRequests(targetId: string): Promise<void> {
    const { root } = this.#connection;
    const { sessionId } = await root.send('Target.attachToTarget', { targetId, flatten: true });
    const session = this.#connection.session(sessionId);
    session.on('Fetch.requestPaused', (event) => {
      this.#paused(new PausedRequest({ ...event, frameId: targetId }, session));
    });
    const patterns = OWN_REQUESTS.map((resourceType) => ({ resourceType }));
    await session.send('Fetch.enable', { patterns });
  }

  #endIdle(): void {
    for (const [targetId, { type, url }] of this.#workers) {
      if (type !== 'service_worker' || this.#frames.partitionsShowing(url).length) continue;
      this.#connection.root.post('Target.closeTarget', { targetId });
    }
  }
}
