/*
 * Carries messages between a page's preload script and the handlers and listeners registered in
 * Node. The page calls a binding with a text; `PageBridge` accepts it only from the main frame's
 * current default context, unpacks the arguments and hands them to `Ipc`. Answers and events go
 * back as calls to a receiver function in that context. Nothing passes until `install` has run and
 * a context has been reported.
 */
import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import type { Protocol } from 'devtools-protocol';
import type { IpcEvent, IpcMain, WebContents, WebFrame } from '../../contract.js';
import { parseOuter } from '../protocol/addresses.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { makeCopier } from './copying.page.js';
import { type PageMessage, pageBridge, type ShellMessage } from './preload.page.js';

const { copy, read } = makeCopier();

export class Ipc implements IpcMain {
  /**
   * One handler for each channel, since an `invoke` has a single reply to give, but any number of
   * listeners.
   */
  readonly #handlers = new Map<string, (event: IpcEvent, ...args: unknown[]) => unknown>();
  readonly #listeners = new Map<string, ((event: IpcEvent, ...args: unknown[]) => void)[]>();

  handle(channel: string, handler: (event: IpcEvent, ...args: unknown[]) => unknown): void {
    if (this.#handlers.has(channel)) throw new Error(`A handler for '${channel}' exists already`);
    this.#handlers.set(channel, handler);
  }

  on(channel: string, listener: (event: IpcEvent, ...args: unknown[]) => void): this {
    // Builds a new array instead of pushing, so a `send` that is going through the old one is not
    // disturbed.
    this.#listeners.set(channel, [...(this.#listeners.get(channel) ?? []), listener]);
    return this;
  }

  removeListener(channel: string, listener: (event: IpcEvent, ...args: unknown[]) => void): this {
    const all = this.#listeners.get(channel) ?? [];
    // Drops every entry of this listener, also when it was added twice. A listener that removes
    // itself during `send` does not make the next one be skipped.
    this.#listeners.set(
      channel,
      all.filter((other) => other !== listener),
    );
    return this;
  }

  /**
   * Being async, it turns a missing handler or one that throws at once into a rejection, which
   * `#receive` reports to the page.
   */
  async invoke(event: IpcEvent, channel: string, args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return handler(event, ...args);
  }

  send(event: IpcEvent, channel: string, args: unknown[]): void {
    for (const listener of this.#listeners.get(channel) ?? []) listener(event, ...args);
  }
}

export interface BridgedPage {
  readonly contents: WebContents;
  readonly frame: WebFrame;
  readonly frameId: () => string;
  isGone(): boolean;
}

/** One page's way to the shell: the engine's half of what its preload script uses. */
export class PageBridge {
  readonly #ipc: Ipc;
  readonly #page: BridgedPage;
  readonly #script: string;
  readonly #binding = `quor${randomBytes(12).toString('hex')}`;
  readonly #receiver = `quor${randomBytes(12).toString('hex')}`;
  #session: ProtocolSession | null = null;
  /** The main frame's own world. Nothing that comes from another one is heard. */
  #context: { id: number; uniqueId: string } | null = null;

  constructor(ipc: Ipc, page: BridgedPage, preload: string) {
    this.#ipc = ipc;
    this.#page = page;
    const script = readFileSync(preload, 'utf8');
    // Leaves two quoted arguments without the brackets: `["quora1","quorb2"]` becomes
    // `"quora1","quorb2"`.
    const names = JSON.stringify([this.#binding, this.#receiver]).slice(1, -1);
    // `pageBridge` and `makeCopier` travel as source text, so neither may use anything from its
    // module's scope. The line break after the preload script keeps a comment on its last line
    // from swallowing the closing bracket.
    this.#script = `(${pageBridge.toString()})(${names}, ${makeCopier.toString()}, function (engineBridge, exports, module) {\n${script}\n})`;
  }

  install(session: ProtocolSession): void {
    this.#session = session;
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const { isDefault, frameId } = (context.auxData ?? {}) as { isDefault?: boolean; frameId?: string };
      // Each new document brings a new default context, which replaces the one before. Isolated
      // worlds are not default and are passed over.
      if (isDefault && frameId === this.#page.frameId()) this.#context = { id: context.id, uniqueId: context.uniqueId };
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== this.#binding || !this.#context || executionContextId !== this.#context.id) return;
      // The context is fixed here, so a slow reply goes to the document that asked and not to its
      // successor.
      this.#receive(parseOuter(payload) as PageMessage, this.#context.uniqueId);
    });
    session.post('Runtime.addBinding', { name: this.#binding });
    session.post('Page.addScriptToEvaluateOnNewDocument', { source: this.#script });
  }

  send(channel: string, args: unknown[]): void {
    const copied = copy(args);
    // Without a context the event is dropped, not kept for later.
    if (this.#context) this.#post(['event', channel, copied], this.#context.uniqueId);
  }

  #receive(message: PageMessage, context: string): void {
    const [kind, channel, id, copied] = message;
    if (kind === 'files') {
      // For `files` the fourth element is the number of files, not copied arguments.
      this.#findPaths(id, Number(copied), context);
      return;
    }
    const event: IpcEvent = { sender: this.#page.contents, senderFrame: this.#page.frame };
    const args = read(copied) as unknown[];
    if (kind === 'send') {
      this.#ipc.send(event, channel, args);
      return;
    }
    // The `catch` stands last, so it covers a failing handler, a value that can't be copied and a
    // reply that can't be delivered.
    this.#ipc
      .invoke(event, channel, args)
      .then((value) => this.#tell(['reply', id, copy(value)], context))
      .catch((error: unknown) => {
        this.#post(['fail', id, error instanceof Error ? error.message : String(error)], context);
      });
  }

  #post(message: ShellMessage, context: string): void {
    if (!this.#page.isGone()) this.#session?.post('Runtime.callFunctionOn', this.#call(message, context));
  }

  /** Rejects when the message can't pass. */
  async #tell(message: ShellMessage, context: string): Promise<void> {
    if (!this.#page.isGone()) await this.#session?.send('Runtime.callFunctionOn', this.#call(message, context));
  }

  /** Each command is a task of its own in the page, in the order sent. It finds no receiver once the document has gone. */
  #call(message: ShellMessage, context: string): Protocol.Runtime.CallFunctionOnRequest {
    return {
      functionDeclaration: 'function (name, text) { globalThis[name]?.(text); }',
      uniqueContextId: context,
      // As a text: Chromium would compile anything else as a script.
      arguments: [{ value: this.#receiver }, { value: JSON.stringify(message) }],
      silent: true,
    };
  }

  async #findPaths(id: number, count: number, context: string): Promise<void> {
    const paths: string[] = [];
    // A failed lookup yields an empty text so that positions still match: three files with the
    // second failing give `['/a', '', '/c']`.
    for (let index = 0; index < count; index++) paths.push(await this.#findPath(id, index, context).catch(() => ''));
    this.#post(['paths', id, copy(paths)], context);
  }

  async #findPath(id: number, index: number, context: string): Promise<string> {
    const session = this.#session!;
    // Asks for no value, so the file comes back as a handle, which `DOM.getFileInfo` needs.
    const { result } = await session.send('Runtime.callFunctionOn', {
      functionDeclaration: 'function (name, id, index) { return globalThis[name](id, index); }',
      uniqueContextId: context,
      arguments: [{ value: this.#receiver }, { value: id }, { value: index }],
    });
    if (!result.objectId) return '';
    const { path } = await session.send('DOM.getFileInfo', { objectId: result.objectId });
    // The handle would otherwise keep the file object alive in the page.
    session.post('Runtime.releaseObject', { objectId: result.objectId });
    return path;
  }
}
