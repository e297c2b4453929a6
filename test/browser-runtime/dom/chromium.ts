/*
 * Starts a real Chromium and talks to it over two pipes in JSON messages, each ended by a zero
 * byte. send numbers a command and stores its promise; the reader cuts the incoming bytes into
 * messages and settles the promise with the same number, and what answers no command goes to the
 * event listeners. open builds on both to load a page in a session of its own, whose id the caller
 * then passes to send and evaluate. close has to be called at the end, because it stops the
 * process and deletes the profile.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

type Commands = ProtocolMapping.Commands;
type Params<M extends keyof Commands> = Commands[M]['paramsType'][0];
type Result<M extends keyof Commands> = Commands[M]['returnType'];

interface Message {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
  sessionId?: string;
}

/** The installed Chromium, headless and with a fresh profile, over its debugging pipe. */
export class Chromium {
  readonly #process: ChildProcess;
  readonly #profile: string;
  readonly #commands: Writable;
  readonly #pending = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>();
  readonly #listeners = new Set<(message: Message) => void>();
  #lastId = 0;

  static async start({ ratio = 1 } = {}): Promise<Chromium> {
    // The profile directory needs an await, which a constructor cannot do, so creation goes
    // through here.
    return new Chromium(await mkdtemp(join(tmpdir(), 'snapshot-chromium-')), ratio);
  }

  private constructor(profile: string, ratio: number) {
    this.#profile = profile;
    // With the debugging pipe Chromium reads commands from descriptor 3 and writes answers to 4,
    // hence the five stdio entries. It refuses to run as root with its sandbox on, so the flag is
    // added for that user.
    this.#process = spawn(
      'chromium',
      [
        '--headless=new',
        '--disable-gpu',
        '--no-first-run',
        '--disable-background-networking',
        '--disable-component-update',
        '--disable-sync',
        '--disable-quic',
        '--remote-debugging-pipe',
        '--site-per-process',
        '--window-size=1000,800',
        `--force-device-scale-factor=${ratio}`,
        `--user-data-dir=${profile}`,
        ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      ],
      { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] },
    );
    this.#commands = this.#process.stdio[3] as Writable;
    this.#commands.on('error', () => {}); // The pipe breaks when Chromium goes; the exit below tells of it.
    this.#read(this.#process.stdio[4] as Readable);
    // Without this, callers waiting for an answer would hang when the process ends or cannot be
    // started.
    const gone = (why: string) => {
      for (const { reject } of this.#pending.values()) reject(new Error(`Chromium is gone: ${why}`));
      this.#pending.clear();
    };
    this.#process.on('error', (error) => gone(error.message));
    this.#process.on('exit', (code, signal) => gone(`exit ${code ?? signal}`));
  }

  #read(answers: Readable): void {
    // A chunk may end inside a message or hold several: "ab\0c" followed by "d\0" gives "ab" and
    // "cd". The bytes are joined before decoding, so a character split between two chunks stays
    // whole.
    let rest: Buffer[] = [];
    answers.on('data', (chunk: Buffer) => {
      let from = 0;
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, from)) {
        this.lastAnswerAt = performance.now();
        const text = Buffer.concat([...rest, chunk.subarray(from, end)]).toString();
        rest = [];
        from = end + 1;
        this.#receive(text);
      }
      rest.push(chunk.subarray(from));
    });
  }

  /** When the last answer or event had arrived, before it was parsed. */
  lastAnswerAt = 0;

  #receive(text: string): void {
    const message = JSON.parse(text) as Message;
    const pending = message.id === undefined ? undefined : this.#pending.get(message.id);
    if (!pending) {
      for (const listener of this.#listeners) listener(message);
      return;
    }
    this.#pending.delete(message.id!);
    if (message.error) pending.reject(new Error(message.error.message));
    else pending.resolve(message.result);
  }

  send<M extends keyof Commands>(method: M, params?: Params<M>, sessionId?: string): Promise<Result<M>> {
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      // Stored before the write, so that an answer finds its promise. An undefined sessionId
      // disappears in the JSON, which addresses the command to the browser itself.
      this.#pending.set(id, { resolve: resolve as (result: unknown) => void, reject });
      this.#commands.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  /** Hands on the parameters of every event of this name until the returned function is called. */
  events<T>(method: string, listener: (params: T, sessionId?: string) => void): () => void {
    const filter = (message: Message) => {
      if (message.method === method) listener(message.params as T, message.sessionId);
    };
    this.#listeners.add(filter);
    return () => this.#listeners.delete(filter);
  }

  /** Opens a page and waits until it is loaded and painted. Returns its session. */
  async open(url: string): Promise<string> {
    const { targetId } = await this.send('Target.createTarget', { url: 'about:blank' });
    const { sessionId } = await this.send('Target.attachToTarget', { targetId, flatten: true });
    await this.send('Page.enable', undefined, sessionId);
    // The listener is set before navigating; otherwise a fast page could fire its load event
    // unheard. Events of other sessions pass through the same pipe and are skipped.
    const loaded = new Promise<void>((resolve) => {
      const stop = this.events('Page.loadEventFired', (_, session) => {
        if (session !== sessionId) return;
        stop();
        resolve();
      });
    });
    await this.send('Page.navigate', { url }, sessionId);
    await loaded;
    // The second frame callback runs once the first frame has been handled, so the page has had a
    // chance to paint.
    await this.evaluate(sessionId, 'new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))');
    return sessionId;
  }

  async evaluate(sessionId: string, expression: string): Promise<unknown> {
    const answer = await this.send(
      'Runtime.evaluate',
      { expression, awaitPromise: true, returnByValue: true },
      sessionId,
    );
    if (answer.exceptionDetails) throw new Error(answer.exceptionDetails.exception?.description ?? 'page error');
    return answer.result.value;
  }

  async close(): Promise<void> {
    if (this.#process.exitCode === null && this.#process.signalCode === null) {
      // The wait for the exit begins before the command is sent, or the event could be missed. The
      // profile is removed after it, when the process no longer writes there.
      const exit = once(this.#process, 'exit');
      await this.send('Browser.close').catch(() => this.#process.kill('SIGKILL'));
      await exit;
    }
    await rm(this.#profile, { recursive: true, force: true, maxRetries: 5 });
  }
}
