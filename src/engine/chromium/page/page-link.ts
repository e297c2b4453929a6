import type { Connection, ProtocolSession } from '../protocol/connection.js';

export interface PageLinkParts {
  connection: Connection;
  /** Called with the target as soon as there is one. */
  found(targetId: string): void;
  /** Sets up a new session; resolves when the page's process has taken up what every document needs. */
  prepare(session: ProtocolSession, targetId: string): Promise<unknown>;
  /** The target has gone before there was a session. */
  lost(): void;
}

interface Way {
  session: ProtocolSession;
  prepared: Promise<unknown>;
}

/** The engine's own way to a page: its target, and a session whose commands queue until it exists. */
export class PageLink {
  targetId = '';
  readonly #parts: PageLinkParts;
  #session: ProtocolSession | null = null;
  #queue: { command: (session: ProtocolSession) => void; drop?: (error: Error) => void }[] = [];
  #whenTarget: ((targetId: string) => void)[] = [];
  #isEnded = false;
  #isHeld = false;
  #met: { targetId: string; reached: Promise<Way | null> } | null = null;

  constructor(parts: PageLinkParts) {
    this.#parts = parts;
  }

  /** Runs a command once there is a session, in the order given. */
  run(command: (session: ProtocolSession) => void): void {
    if (this.#session && !this.#isHeld) command(this.#session);
    else if (!this.#isEnded) this.#queue.push({ command });
  }

  ask<T>(command: (session: ProtocolSession) => Promise<T>): Promise<T> {
    if (this.#isEnded) return Promise.reject(new Error('The page is destroyed'));
    if (this.#session && !this.#isHeld) return command(this.#session);
    return new Promise((resolve, reject) => {
      this.#queue.push({ command: (session) => void command(session).then(resolve, reject), drop: reject });
    });
  }

  /** Runs a command that those behind it wait for. */
  hold(command: (session: ProtocolSession) => Promise<unknown>): void {
    this.run((session) => {
      this.#isHeld = true;
      const go = () => {
        this.#isHeld = false;
        this.#flush(session);
      };
      command(session).then(go, go);
    });
  }

  whenTarget(use: (targetId: string) => void): void {
    if (this.targetId) use(this.targetId);
    else this.#whenTarget.push(use);
  }

  /** The target that is to be the page's. It is set up while its process starts. */
  meet(targetId: string): void {
    const reached = this.#reach(targetId);
    reached.catch(() => {});
    this.#met = { targetId, reached };
  }

  attach(targetId: string, isPopup = false): void {
    if (this.#isEnded) return;
    this.targetId = targetId;
    const { found, lost } = this.#parts;
    found(targetId);
    for (const use of this.#whenTarget.splice(0)) use(targetId);
    const reached = this.#met?.targetId === targetId ? this.#met.reached : this.#reach(targetId);
    reached.then((way) => {
      const go = () => {
        if (this.#isEnded || this.#session || !way) return;
        this.#session = way.session;
        this.#flush(way.session);
      };
      // A load that overtook the engine's scripts would miss them, and go untold. The session of a popup answers only
      // once its first document is there.
      way?.prepared.then(go);
      if (isPopup) go();
    }, lost);
  }

  async #reach(targetId: string): Promise<Way | null> {
    const { connection, prepare } = this.#parts;
    const { sessionId } = await connection.root.send('Target.attachToTarget', { targetId, flatten: true });
    if (this.#isEnded) return null;
    const session = connection.session(sessionId);
    const prepared = prepare(session, targetId).catch(() => {
      // What comes next finds out by itself why.
    });
    return { session, prepared };
  }

  /** After a crash commands have failed at once; a page that loads anew takes them again. */
  revive(): void {
    this.#session?.revive();
  }

  emptied(): void {
    this.#session?.emptied();
  }

  #flush(session: ProtocolSession): void {
    while (!this.#isHeld && this.#queue.length) this.#queue.shift()!.command(session);
  }

  /** Whatever waits fails now. */
  end(): void {
    this.#isEnded = true;
    for (const { drop } of this.#queue.splice(0)) drop?.(new Error('The page is destroyed'));
    this.#session?.failPending('target closed while handling command');
    this.#session = null;
  }
}
