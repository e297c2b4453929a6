import type { Protocol } from 'devtools-protocol';
import { withoutFragment } from '../protocol/addresses.js';

/** By then a request has come that was let go, or never will. */
const LIMIT_MS = 2000;

interface Expected {
  /** It must not be paused: its whole body would travel to the shell, and a large one would end Chromium. */
  hasBody: boolean;
  isOld: boolean;
}

/**
 * Where requests are just being redirected. Chromium loses their origin, unless they are paused on the way and sent on;
 * all others are to pass.
 */
export class Redirects {
  readonly #changed: () => void;
  readonly #expected = new Map<string, Expected>();
  /** Those with a body, by where they go. */
  readonly #waiting = new Map<string, (() => void)[]>();
  #isChanging = false;
  #sweeping: NodeJS.Timeout | undefined;

  /** `changed` is to take up the patterns, at once. */
  constructor(changed: () => void) {
    this.#changed = changed;
  }

  get patterns(): Protocol.Fetch.RequestPattern[] {
    return [...this.#expected]
      .filter(([, { hasBody }]) => !hasBody)
      .map(([url]) => ({ urlPattern: url.replace(/[\\*?]/g, '\\$&') }));
  }

  /** The request must not go on before the end of the present turn. */
  expect(url: string): void {
    const address = withoutFragment(url);
    // Then it goes without its origin.
    if (this.#expected.get(address)?.hasBody || this.#waiting.has(address)) return;
    this.#add(address, false);
    if (this.#isChanging) return;
    this.#isChanging = true;
    queueMicrotask(() => {
      this.#isChanging = false;
      this.#changed();
    });
  }

  /** Lets a request go that has a body, once none is paused that goes to the same address. */
  passWithBody(url: string, go: () => void): void {
    const address = withoutFragment(url);
    if (this.#expected.get(address)?.hasBody === false) {
      this.#waiting.set(address, [...(this.#waiting.get(address) ?? []), go]);
      return;
    }
    this.#add(address, true);
    go();
  }

  #add(address: string, hasBody: boolean): void {
    this.#expected.set(address, { hasBody, isOld: false });
    this.#sweeping ??= setInterval(() => this.#sweep(), LIMIT_MS).unref();
  }

  #sweep(): void {
    const { length } = this.patterns;
    for (const [address, expected] of this.#expected) {
      if (expected.isOld) this.#expected.delete(address);
      expected.isOld = true;
    }
    if (this.patterns.length < length) this.#changed();
    for (const [address, waiting] of this.#waiting) {
      if (this.#expected.has(address)) continue;
      this.#waiting.delete(address);
      for (const go of waiting) this.passWithBody(address, go);
    }
    if (this.#expected.size) return;
    clearInterval(this.#sweeping);
    this.#sweeping = undefined;
  }
}
