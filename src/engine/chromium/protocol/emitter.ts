import type { Emitter, EngineEvent, Listener } from '../../contract.js';

type ArgumentsOf<Events extends object, Name extends keyof Events> = Extract<Events[Name], unknown[]>;

interface Registration {
  listener: unknown;
  once: boolean;
  removed: boolean;
}

/**
 * Delivers events in the order of registration. A listener added during a delivery gets the next event; one removed
 * during a delivery gets nothing more.
 */
export class TypedEmitter<Events extends object> implements Emitter<Events> {
  // Lists are replaced, never changed, so that a delivery under way can go on over its own.
  readonly #registrations = new Map<keyof Events, readonly Registration[]>();

  on<Name extends keyof Events>(name: Name, listener: Listener<Events[Name]>): this {
    return this.#add(name, listener, false);
  }

  once<Name extends keyof Events>(name: Name, listener: Listener<Events[Name]>): this {
    return this.#add(name, listener, true);
  }

  /** Removes the latest registration of this listener, if there is one. */
  removeListener<Name extends keyof Events>(name: Name, listener: Listener<Events[Name]>): this {
    const found = this.#registrations.get(name)?.findLast((registration) => registration.listener === listener);
    if (found) this.#remove(name, found);
    return this;
  }

  /** Nothing that comes later concerns anybody. */
  protected removeListeners(): void {
    this.#registrations.clear();
  }

  listenerCount(name: keyof Events): number {
    return this.#registrations.get(name)?.length ?? 0;
  }

  /**
   * Always returns, so the caller's own state stays whole. What a listener throws is thrown again on a turn of its own,
   * where nobody can catch it: it ends the process like every uncaught error.
   */
  emit<Name extends keyof Events>(name: Name, ...args: ArgumentsOf<Events, Name>): void {
    for (const registration of this.#registrations.get(name) ?? []) {
      if (registration.removed) continue;
      if (registration.once) this.#remove(name, registration);
      try {
        (registration.listener as (...args: unknown[]) => void)(...args);
      } catch (error) {
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }

  #add(name: keyof Events, listener: unknown, once: boolean): this {
    if (typeof listener !== 'function') throw new TypeError(`The listener for "${String(name)}" must be a function`);
    this.#registrations.set(name, [...(this.#registrations.get(name) ?? []), { listener, once, removed: false }]);
    return this;
  }

  #remove(name: keyof Events, registration: Registration): void {
    registration.removed = true;
    const left = this.#registrations.get(name)!.filter((other) => other !== registration);
    if (left.length > 0) this.#registrations.set(name, left);
    else this.#registrations.delete(name);
  }
}

/** An event that can't be cancelled, with `facts` as further properties. */
export function createEvent<Facts extends object = object>(facts?: Facts): EngineEvent & Facts {
  return Object.assign({ preventDefault() {}, defaultPrevented: false }, facts) as EngineEvent & Facts;
}

/** Read `defaultPrevented` right after `emit`: what is called after the listeners have returned comes too late. */
export function createCancellableEvent<Facts extends object = object>(facts?: Facts): EngineEvent & Facts {
  let prevented = false;
  const event = {
    preventDefault() {
      prevented = true;
    },
    get defaultPrevented() {
      return prevented;
    },
  };
  return Object.assign(event, facts) as EngineEvent & Facts;
}
