import type { EventPayload } from './event-payloads.js';

export interface RuntimeEvent<Type extends string = string> {
  /** Tells events apart for a reader; not guaranteed to be unique. */
  id: string;
  type: Type;
  payload: EventPayload<Type>;
  /** Milliseconds since the epoch. */
  timestamp: number;
}

export type EventHandler<Type extends string = string> = (event: RuntimeEvent<Type>) => void;

export interface EventBusOptions {
  /** The most events that the history holds, 500 by default. */
  maxHistory?: number;
  /** Gives the payload to publish in place of the one handed in. */
  sanitize?: (type: string, payload: object) => object;
  /** Whether the history keeps an event; it is delivered in any case. */
  retain?: (type: string, payload: object) => boolean;
  log?: (line: string) => void;
}

/** Delivers events synchronously to the handlers of their exact type, and keeps the last ones. */
export class BrowserRuntimeEventBus {
  readonly maxHistory: number;
  readonly sanitize: (type: string, payload: object) => object;
  readonly retain: (type: string, payload: object) => boolean;
  readonly #log: (line: string) => void;
  /** Lists are replaced, never changed, so that a delivery under way goes on over its own. */
  readonly handlers = new Map<string, readonly EventHandler<never>[]>();
  /** Oldest first. */
  readonly history: RuntimeEvent[] = [];

  constructor({ maxHistory = 500, sanitize, retain, log }: EventBusOptions = {}) {
    this.maxHistory = maxHistory;
    this.sanitize = typeof sanitize === 'function' ? sanitize : (_, payload) => payload;
    this.retain = typeof retain === 'function' ? retain : () => true;
    this.#log = log ?? (() => {});
  }

  /** Returns after every handler has run. What a hook or a handler throws never reaches the publisher. */
  emit<Type extends string>(type: Type, payload?: EventPayload<Type>): RuntimeEvent<Type> {
    const published = this.#sanitized(type, payload ?? {});
    const event: RuntimeEvent<Type> = {
      id: `${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`,
      type,
      payload: published as EventPayload<Type>,
      timestamp: Date.now(),
    };
    if (this.#isRetained(type, published)) {
      this.history.push(event as RuntimeEvent);
      if (this.history.length > this.maxHistory) this.history.splice(0, this.history.length - this.maxHistory);
    }
    for (const handler of this.handlers.get(type) ?? []) {
      try {
        (handler as EventHandler<Type>)(event);
      } catch (error) {
        // An observer's fault must not break the operation that published.
        this.#tell('A handler', type, error);
      }
    }
    return event;
  }

  /** The returned function removes every registration of this handler for this type. */
  on<Type extends string>(type: Type, handler: EventHandler<Type>): () => void {
    this.handlers.set(type, [...(this.handlers.get(type) ?? []), handler]);
    return () => {
      const left = (this.handlers.get(type) ?? []).filter((other) => other !== handler);
      if (left.length) this.handlers.set(type, left);
      else this.handlers.delete(type);
    };
  }

  /** The last events, oldest first; all of them for a limit that is no positive number. */
  getHistory(limit: unknown = 100): RuntimeEvent[] {
    const count = Number(limit);
    return count > 0 ? this.history.slice(-count) : [...this.history];
  }

  #sanitized(type: string, payload: object): object {
    try {
      return this.sanitize(type, payload);
    } catch (error) {
      // Nobody can tell what the payload holds, so nothing of it may travel on.
      this.#tell('The clean-up', type, error);
      return { redacted: true, reason: 'event-sanitization-failed' };
    }
  }

  #isRetained(type: string, payload: object): boolean {
    try {
      return this.retain(type, payload);
    } catch (error) {
      this.#tell('The choice for the history', type, error);
      return false; // Undecided events are delivered, not stored.
    }
  }

  #tell(who: string, type: string, error: unknown): void {
    this.#log(`[browser-runtime] ${who} of "${type}" failed: ${error instanceof Error ? error.stack : error}`);
  }
}
