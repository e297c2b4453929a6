/*
 * Stands in for a page and its debugger, so that tests decide when commands are answered, events
 * arrive and the connection breaks. Commands pile up in a list the test can settle from, and a
 * loss refuses what is open before it tells the listeners. The page comes with a real event bus,
 * whose attach and detach events are written down as short texts.
 */
import { BrowserRuntimeEventBus } from '../../../src/browser-runtime/events/event-bus.js';
import { EVENT_TYPES } from '../../../src/browser-runtime/events/event-types.js';
import { createEvent, TypedEmitter } from '../../../src/engine/chromium/protocol/emitter.js';
import type { Debugger, DebuggerEvents } from '../../../src/engine/contract.js';

export interface SentCommand {
  method: string;
  params: object;
  sessionId: string | undefined;
  answer(result?: unknown): void;
  refuse(message: string): void;
}

/** A page's debugger whose answers, events and losses come when the test says so. */
export class FakeDebugger extends TypedEmitter<DebuggerEvents> implements Debugger {
  /**
   * Keeps commands after they are settled and across losses, so tests can check the whole order of
   * sending.
   */
  readonly sent: SentCommand[] = [];
  /** Answers at once in place of the test; undefined leaves the command open. */
  respond: (method: string) => unknown = () => undefined;
  heldByOther = false;
  #attached = false;
  /**
   * Answered commands stay in here until the next loss; refusing them then has no effect, since a
   * promise settles once.
   */
  #open: SentCommand[] = [];

  attach(): void {
    // A second attach without a detach in between throws as well, so a client must not attach
    // twice.
    if (this.heldByOther || this.#attached) throw new Error('Another debugger is Already Attached to this page');
    this.#attached = true;
  }

  isAttached(): boolean {
    return this.#attached;
  }

  detach(): void {
    this.lose('target closed');
  }

  lose(reason: string): void {
    this.#attached = false;
    // The list is emptied and the state reset before the event goes out, so a listener may attach
    // and send again at once without its new commands being refused.
    for (const command of this.#open.splice(0)) command.refuse('target closed while handling command');
    this.emit('detach', createEvent(), reason);
  }

  sendCommand(method: string, params: object = {}, sessionId?: string): Promise<unknown> {
    // The executor runs synchronously, so the command is in the list before sendCommand returns.
    return new Promise((resolve, reject) => {
      const command: SentCommand = {
        method,
        params,
        sessionId,
        answer: (result = {}) => resolve(result),
        refuse: (message) => reject(new Error(message)),
      };
      this.sent.push(command);
      this.#open.push(command);
      const result = this.respond(method);
      if (result !== undefined) command.answer(result);
    });
  }

  /**
   * An empty session id marks an event of the page itself.
   */
  say(method: string, params: object, sessionId = ''): void {
    this.emit('message', createEvent(), method, params, sessionId);
  }

  get methods(): string[] {
    return this.sent.map(({ method }) => method);
  }
}

export function fakePage() {
  // isDestroyed reads the field at each call, so a test can destroy the page by setting it.
  const page = { debugger: new FakeDebugger(), destroyed: false, isDestroyed: () => page.destroyed };
  const eventBus = new BrowserRuntimeEventBus();
  /** Attachments and losses as they were published. */
  const published: string[] = [];
  eventBus.on(EVENT_TYPES.CDP_ATTACHED, ({ payload }) => published.push(`attached ${payload.id}`));
  eventBus.on(EVENT_TYPES.CDP_DETACHED, ({ payload }) => published.push(`detached ${payload.id}: ${payload.reason}`));
  return { page, channel: page.debugger, eventBus, published };
}
