import type { Protocol } from 'devtools-protocol';
import { isStrayGate } from '../host/stray-gate.js';
import { BLOCKED_HOST, SOCKET_QUESTION } from '../protocol/addresses.js';
import type { Connection, ProtocolSession } from '../protocol/connection.js';
import { callText } from '../protocol/page-script.js';
import type { KnownFrames } from './known-frames.js';
import { limitUploads } from './large-uploads.page.js';
import type { Partition } from './partition.js';
import { PausedRequest } from './paused-request.js';
import { guardSockets } from './worker-sockets.page.js';

/** The protocol keeps a service worker alive, which Chromium would end after this time without work. */
const IDLE_MS = 30_000;

/** Of their targets. */
const TYPES = ['service_worker', 'shared_worker'];

const PREPARATION = [callText(guardSockets, SOCKET_QUESTION, `ws://${BLOCKED_HOST}`), callText(limitUploads)].join(';');

interface Worker {
  type: string;
  url: string;
  /** Those that it may belong to. */
  partitions: Partition[];
}

/**
 * Workers that several pages may share and that can outlive them. They belong to no view, so the host page hears
 * nothing of what their scripts request: each gets a session of its own for that, and waits for it at its start.
 */
export class Workers {
  readonly #connection: Connection;
  readonly #frames: KnownFrames;
  readonly #paused: (request: PausedRequest) => void;
  readonly #workers = new Map<string, Worker>();
  /** Those whose requests are paused, by target. */
  readonly #followed = new Set<string>();
  readonly #awaited = new Map<string, (() => void)[]>();

  constructor(connection: Connection, frames: KnownFrames, paused: (request: PausedRequest) => void) {
    this.#connection = connection;
    this.#frames = frames;
    this.#paused = paused;
  }

  add({ targetId, type, url }: Protocol.Target.TargetInfo): void {
    if (isStrayGate(url)) return;
    this.#workers.set(targetId, { type, url, partitions: this.#frames.partitionsShowing(url) });
    this.#frames.announce(targetId);
  }

  remove(targetId: string): void {
    this.#workers.delete(targetId);
    this.#followed.delete(targetId);
    this.#awaited.delete(targetId);
  }

  /** Calls back once what the worker requests is paused. */
  whenFollowed(targetId: string, go: () => void): void {
    if (this.#followed.has(targetId)) go();
    else this.#awaited.set(targetId, [...(this.#awaited.get(targetId) ?? []), go]);
  }

  has(targetId: string): boolean {
    return this.#workers.has(targetId);
  }

  partitionsOf(targetId: string): readonly Partition[] {
    return this.#workers.get(targetId)?.partitions ?? [];
  }

  /** From now on each new one waits at its start until it is prepared. */
  async attach(): Promise<void> {
    const { root } = this.#connection;
    root.on('Target.attachedToTarget', ({ sessionId, targetInfo: { type, targetId, url } }) => {
      if (!TYPES.includes(type) || isStrayGate(url)) return;
      // A shared worker without an address of its own begins too soon: what it requests would never be paused.
      if (/^https?:/.test(url)) this.#attached(this.#connection.session(sessionId), targetId);
      else root.post('Target.closeTarget', { targetId });
    });
    setInterval(() => this.#endIdle(), IDLE_MS).unref();
    // New views and popups wait, too.
    const filter = [...TYPES, 'other'].map((type) => ({ type }));
    await root.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter });
  }

  #attached(session: ProtocolSession, targetId: string): void {
    session.on('Fetch.requestPaused', (event) => {
      this.#paused(new PausedRequest({ ...event, frameId: targetId }, session));
    });
    const begin = () => {
      // In one piece: of several, a worker that starts anew has run only the first by its own script.
      session.post('Runtime.evaluate', { expression: PREPARATION });
      session.post('Fetch.enable', {});
      session.post('Runtime.runIfWaitingForDebugger');
    };
    begin();
    this.#followed.add(targetId);
    for (const go of this.#awaited.get(targetId) ?? []) go();
    this.#awaited.delete(targetId);
    // Chromium ends and starts a service worker as it needs it, and keeps the session.
    session.on('Inspector.targetReloadedAfterCrash', begin);
  }

  #endIdle(): void {
    // One may be answering for a document that is on its way, which would then never come.
    if (this.#frames.areLeaving()) return;
    for (const [targetId, { type, url }] of this.#workers) {
      if (type !== 'service_worker' || this.#frames.partitionsShowing(url).length) continue;
      this.#connection.root.post('Target.closeTarget', { targetId });
    }
  }
}
