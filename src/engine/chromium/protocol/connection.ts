import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import { LARGEST_MESSAGE, type Message, MessageReader } from './messages.js';

export type Method = keyof ProtocolMapping.Commands;
export type Params<M extends Method> = ProtocolMapping.Commands[M]['paramsType'];
export type Result<M extends Method> = ProtocolMapping.Commands[M]['returnType'];
export type EventName = keyof ProtocolMapping.Events;
export type EventParams<E extends EventName> = ProtocolMapping.Events[E][0];

/** A command that Chromium refused, or that its target did not live to answer. */
export class ProtocolError extends Error {
  override name = 'ProtocolError';
}

/** How Chromium, and the connection to it, say that what a command was for is no longer there. */
const GONE = [
  'The connection to Chromium is closed',
  'target closed',
  'Target crashed',
  'Inspected target navigated or closed',
  'Session with given id not found',
  'No session with given id',
  'No target with given id',
  'Not attached to an active page',
  'Execution context was destroyed',
  'Cannot find context with specified id',
  'uniqueContextId not found',
  'Frame with the given id was not found',
  // A paused request that its page has given up.
  'Invalid InterceptionId',
  // Or one that went on as nothing was to be paused any more.
  'Fetch domain is not enabled',
];

/** Commands that a crashed page still answers, since they load it anew. A dead page leaves any other open for ever. */
const REVIVING = new Set(['Page.navigate', 'Page.reload', 'Page.navigateToHistoryEntry']);

/** What holds for every document from then on. Chromium tells the next process only of those that the last one has answered. */
const LASTING = new Set<Method>([
  'Page.enable',
  'Runtime.enable',
  'Log.enable',
  'Runtime.addBinding',
  'Page.addScriptToEvaluateOnNewDocument',
]);

interface PendingCommand {
  session: string;
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
  /** Made when the command is sent, so that its stack names the caller. */
  error: ProtocolError;
}

/** The DevTools protocol over Chromium's pipe: JSON texts that end with a zero byte. */
export class Connection {
  readonly root: ProtocolSession;
  /** Resolves once nothing can be sent or heard any more, which a Chromium that lives on doesn't notice. */
  readonly closed: Promise<void>;
  readonly #log: (line: string) => void;
  #write: Writable;
  #pending = new Map<number, PendingCommand>();
  #sessions = new Map<string, ProtocolSession>();
  #lastId = 0;
  #isClosed = false;
  #toldClosed = () => {};

  constructor(read: Readable, write: Writable, log: (line: string) => void = console.error) {
    this.#write = write;
    this.#log = log;
    this.closed = new Promise((resolve) => {
      this.#toldClosed = resolve;
    });
    this.root = new ProtocolSession(this, '');
    this.#sessions.set('', this.root);
    const reader = new MessageReader((message) => this.#receive(message));
    read.on('data', (chunk: Buffer) => reader.take(chunk));
    const lost = () => this.#close();
    read.on('close', lost);
    read.on('error', lost);
    write.on('error', lost);
  }

  /** Of what nobody waits for. That a target has gone is no failure, and told by others. */
  logFailure(what: string, error: Error): void {
    if (!GONE.some((words) => error.message.includes(words))) this.#log(`Chromium failed at ${what}: ${error.message}`);
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  /** The session object of an attached target, the same one at each call. */
  session(id: string): ProtocolSession {
    let session = this.#sessions.get(id);
    if (!session) {
      session = new ProtocolSession(this, id);
      this.#sessions.set(id, session);
    }
    return session;
  }

  send(session: string, method: string, params?: object): Promise<unknown> {
    const error = new ProtocolError(method);
    return new Promise((resolve, reject) => {
      if (this.#isClosed) {
        error.message = 'The connection to Chromium is closed';
        reject(error);
        return;
      }
      const id = ++this.#lastId;
      const text = JSON.stringify(session ? { id, method, params, sessionId: session } : { id, method, params });
      // A character takes up to three bytes.
      const bytes = text.length > LARGEST_MESSAGE / 3 ? Buffer.byteLength(text) : 0;
      if (bytes > LARGEST_MESSAGE) {
        error.message = `${method} is too large for Chromium: ${Math.ceil(bytes / 2 ** 20)} MB, where 100 can pass`;
        reject(error);
        return;
      }
      this.#pending.set(id, { session, resolve, reject, error });
      this.#write.write(`${text}\0`);
    });
  }

  /** Chromium gets at once all that is sent meanwhile. */
  inOnePiece<T>(send: () => T): T {
    this.#write.cork();
    try {
      return send();
    } finally {
      this.#write.uncork();
    }
  }

  /** Fails what still waits on a session, because its page has crashed or gone. */
  failPending(session: string, reason: string): void {
    for (const [id, command] of this.#pending) {
      if (command.session !== session) continue;
      this.#pending.delete(id);
      command.error.message = reason;
      command.reject(command.error);
    }
  }

  forget(session: string): void {
    this.failPending(session, 'target closed while handling command');
    const ended = this.#sessions.get(session);
    this.#sessions.delete(session);
    // Chromium ends the sessions inside this one without a word.
    for (const inner of ended?.inner ?? []) this.forget(inner);
    ended?.end();
  }

  #close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    for (const id of [...this.#sessions.keys()]) this.forget(id);
    this.#write.destroy();
    this.#toldClosed();
  }

  #receive(message: Message): void {
    if (message.id !== undefined) {
      const command = this.#pending.get(message.id);
      if (!command) return;
      this.#pending.delete(message.id);
      if (message.error) {
        command.error.message = message.error.message;
        command.reject(command.error);
      } else {
        command.resolve(message.result);
      }
      return;
    }
    const session = this.#sessions.get(message.sessionId ?? '');
    if (message.method === 'Target.attachedToTarget') {
      session?.inner.add((message.params as { sessionId: string }).sessionId);
    }
    if (session && message.method) session.deliver(message.method, message.params);
    if (message.method === 'Target.detachedFromTarget') {
      const { sessionId } = message.params as { sessionId: string };
      session?.inner.delete(sessionId);
      this.forget(sessionId);
    }
  }
}

type Handler = (params: never) => void;

/** One protocol session: the browser itself, a page, or a frame inside one. */
export class ProtocolSession {
  readonly id: string;
  /** Sessions of frames and workers that were attached through this one. */
  readonly inner = new Set<string>();
  readonly #connection: Connection;
  readonly #handlers = new Map<string, Set<Handler>>();
  readonly #taps = new Set<(method: string, params: unknown) => void>();
  readonly #endings = new Set<() => void>();
  /** Sends anew what no process has taken up yet. */
  readonly #untaken = new Set<() => void>();
  #ended = false;
  #crashed = false;
  /** Its process is there again, without a document: see `emptied`. */
  #empty = false;
  /** While a crashed target is being loaded anew: it would refuse what arrives before its new process. */
  #revived: { done: Promise<void>; settle: () => void } | null = null;

  constructor(connection: Connection, id: string) {
    this.#connection = connection;
    this.id = id;
  }

  get ended(): boolean {
    return this.#ended;
  }

  send<M extends Method>(method: M, ...params: Params<M>): Promise<Result<M>> {
    const answer = this.sendAny(method, params[0] as object | undefined) as Promise<Result<M>>;
    if (LASTING.has(method)) {
      const repeat = () => this.post(method, ...params);
      this.#untaken.add(repeat);
      answer.then(
        () => this.#untaken.delete(repeat),
        () => {
          // Its process has crashed, and another may come.
        },
      );
    }
    return answer;
  }

  sendAny(method: string, params?: object): Promise<unknown> {
    if (this.#ended) return Promise.reject(new ProtocolError('target closed while handling command'));
    if (REVIVING.has(method)) this.revive();
    // That isn't the page's to answer, and is about the very request that loads it anew.
    else if (method.startsWith('Fetch.')) return this.#connection.send(this.id, method, params);
    else if (this.#revived) return this.#revived.done.then(() => this.sendAny(method, params));
    if (this.#crashed || this.#empty) return Promise.reject(new ProtocolError('Target crashed'));
    return this.#connection.send(this.id, method, params);
  }

  /** Sends a command whose answer nobody needs. */
  post<M extends Method>(method: M, ...params: Params<M>): void {
    this.send(method, ...params).catch((error: Error) => this.#connection.logFailure(method, error));
  }

  on<E extends EventName>(event: E, handler: (params: EventParams<E>) => void): void {
    let handlers = this.#handlers.get(event);
    if (!handlers) {
      handlers = new Set();
      this.#handlers.set(event, handlers);
    }
    handlers.add(handler as Handler);
  }

  /** Sees every event of the session. */
  tap(handler: (method: string, params: unknown) => void): void {
    this.#taps.add(handler);
  }

  onEnd(handler: () => void): void {
    this.#endings.add(handler);
  }

  failPending(reason: string): void {
    this.#connection.failPending(this.id, reason);
  }

  /**
   * A crashed target was to be loaded anew, and that has been broken off. What it has instead of a document must stay as it
   * is: Chromium as a whole would end with the first frame in there.
   */
  emptied(): void {
    this.#empty = true;
    this.failPending('Target crashed');
  }

  /** A crashed target is about to be loaded anew. */
  revive(): void {
    this.#empty = false;
    if (!this.#crashed) return;
    this.#crashed = false;
    let settle = () => {};
    const done = new Promise<void>((resolve) => {
      settle = resolve;
    });
    this.#revived = { done, settle };
  }

  #settle(crashed: boolean): void {
    this.#crashed = crashed;
    this.#revived?.settle();
    this.#revived = null;
  }

  deliver(method: string, params: unknown): void {
    if (method === 'Inspector.targetReloadedAfterCrash') {
      this.#settle(false);
      const untaken = [...this.#untaken];
      this.#untaken.clear();
      for (const repeat of untaken) repeat();
    } else if (method === 'Inspector.targetCrashed') {
      this.#settle(true);
      this.failPending('Target crashed');
    }
    for (const handler of this.#handlers.get(method) ?? []) handler(params as never);
    for (const handler of this.#taps) handler(method, params);
  }

  end(): void {
    if (this.#ended) return;
    this.#ended = true;
    this.#settle(false);
    for (const handler of this.#endings) handler();
    this.#untaken.clear();
    this.#handlers.clear();
    this.#taps.clear();
  }
}
