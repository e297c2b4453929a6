import type { Debugger, DebuggerEvents } from '../../contract.js';
import { innerMessage, outerMessage } from '../protocol/addresses.js';
import { type Connection, ProtocolError, type ProtocolSession } from '../protocol/connection.js';
import { createEvent, TypedEmitter } from '../protocol/emitter.js';

export interface DebuggedPage {
  /** Calls back with the page's target once it exists. */
  whenTarget(use: (targetId: string) => void): void;
  /** Whether the page's documents come from local files, whose addresses are written otherwise inside. */
  showsFiles(): boolean;
  /** It has had no document yet but the one in which its view began. */
  isAtStart(): boolean;
  isDestroyed(): boolean;
  /** Another debugger holds the page. */
  isTaken(): boolean;
  /** Carries out the commands that would act on more than this page; undefined leaves one to Chromium. */
  translate(
    method: string,
    params: Record<string, unknown>,
    session: ProtocolSession,
    isRoot: boolean,
  ): Promise<unknown> | undefined;
  /** Changes or withholds (null) what an event or an answer tells of other pages. */
  filter(method: string, params: object): unknown;
}

/** A protocol client of its own on a page, apart from the engine's. */
export class PageDebugger extends TypedEmitter<DebuggerEvents> implements Debugger {
  readonly #connection: Connection;
  readonly #page: DebuggedPage;
  #attached = false;
  /** One for each attachment, so that late answers of an old one are not taken for the new one's. */
  #generation = 0;
  #root: ProtocolSession | null = null;
  readonly #sessions = new Set<ProtocolSession>();
  #queue: { send: (session: ProtocolSession) => void; reject: (error: Error) => void }[] = [];

  constructor(connection: Connection, page: DebuggedPage) {
    super();
    this.#connection = connection;
    this.#page = page;
  }

  attach(): void {
    if (this.#attached || this.#page.isTaken()) throw new Error('Another debugger is already attached to the target');
    if (this.#page.isDestroyed()) throw new Error('target closed while handling command');
    this.#attached = true;
    this.#generation += 1;
    const generation = this.#generation;
    this.#page.whenTarget((targetId) => {
      this.#connection.root.send('Target.attachToTarget', { targetId, flatten: true }).then(
        ({ sessionId }) => {
          if (generation !== this.#generation || !this.#attached) {
            this.#connection.root.post('Target.detachFromTarget', { sessionId });
            return;
          }
          const root = this.#connection.session(sessionId);
          this.#root = root;
          this.#listen(root, '');
          const queue = this.#queue;
          this.#queue = [];
          for (const command of queue) command.send(root);
        },
        () => this.lose('target closed'),
      );
    });
  }

  isAttached(): boolean {
    return this.#attached;
  }

  detach(): void {
    if (!this.#attached) return;
    const root = this.#root;
    this.lose('target closed');
    if (root) this.#connection.root.post('Target.detachFromTarget', { sessionId: root.id });
  }

  /** Ends the attachment from either side; what still waits fails at once. */
  lose(reason: string): void {
    if (!this.#attached) return;
    this.#attached = false;
    this.#root = null;
    const queue = this.#queue;
    this.#queue = [];
    for (const { reject } of queue) reject(closed());
    for (const session of this.#sessions) session.failPending('target closed while handling command');
    this.#sessions.clear();
    this.emit('detach', createEvent(), reason);
  }

  /** A crashed page is about to be loaded anew. */
  revive(): void {
    this.#root?.revive();
  }

  /** A crashed page has not been loaded anew after all. */
  emptied(): void {
    this.#root?.emptied();
  }

  sendCommand(method: string, params: object = {}, sessionId?: string): Promise<unknown> {
    if (!this.#attached) return Promise.reject(new ProtocolError('No target available'));
    if (sessionId === '') return Promise.reject(new ProtocolError('Empty session id is not allowed'));
    if (sessionId !== undefined) {
      const session = [...this.#sessions].find(({ id }) => id === sessionId);
      if (!session) return Promise.reject(new ProtocolError('Session with given id not found.'));
      return this.#send(session, method, params);
    }
    if (this.#root) return this.#send(this.#root, method, params);
    return new Promise((resolve, reject) => {
      this.#queue.push({ send: (root) => this.#send(root, method, params).then(resolve, reject), reject });
    });
  }

  async #send(session: ProtocolSession, method: string, params: object): Promise<unknown> {
    const inner = this.#page.showsFiles() || method === 'Page.navigate' ? innerMessage(params) : params;
    const result =
      (await (this.#page.translate(method, inner as Record<string, unknown>, session, session === this.#root) ??
        session.sendAny(method, inner as object))) ?? {};
    const filtered = this.#page.filter(method, result as object);
    return this.#outer(filtered);
  }

  #outer<Message>(message: Message): Message {
    return this.#page.showsFiles() || this.#page.isAtStart() ? outerMessage(message) : message;
  }

  #listen(session: ProtocolSession, name: string): void {
    this.#sessions.add(session);
    session.tap((method, params) => {
      if (!this.#sessions.has(session)) return;
      const filtered = this.#page.filter(method, params as object);
      if (filtered === null) return;
      if (method === 'Target.attachedToTarget') {
        const { sessionId } = params as { sessionId: string };
        this.#listen(this.#connection.session(sessionId), sessionId);
      }
      this.emit('message', createEvent(), method, this.#outer(filtered), name);
    });
    session.onEnd(() => {
      this.#sessions.delete(session);
      if (session === this.#root) this.lose('target closed');
    });
  }
}

function closed(): ProtocolError {
  return new ProtocolError('target closed while handling command');
}
