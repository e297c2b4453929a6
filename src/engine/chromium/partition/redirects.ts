import type { Protocol } from 'devtools-protocol';
import { withoutFragment } from '../protocol/addresses.js';

/** By then a redirected request has come, or never will. */
const LIMIT_MS = 2000;

/**
 * Where requests are just being redirected. Chromium loses their origin, unless they are paused on the way and sent on;
 * all others are to pass.
 */
export class Redirects {
  readonly #changed: () => void;
  #latest = new Set<string>();
  /** Those before, which go next. */
  #former = new Set<string>();
  #isChanging = false;
  #sweeping: NodeJS.Timeout | undefined;

  /** `changed` is to take up the patterns, at once. */
  constructor(changed: () => void) {
    this.#changed = changed;
  }

  get patterns(): Protocol.Fetch.RequestPattern[] {
    return [...this.#former, ...this.#latest].map((url) => ({ urlPattern: url.replace(/[\\*?]/g, '\\$&') }));
  }

  /** The request must not go on before the end of the present turn. */
  expect(url: string): void {
    this.#latest.add(withoutFragment(url));
    this.#sweeping ??= setInterval(() => this.#sweep(), LIMIT_MS).unref();
    if (this.#isChanging) return;
    this.#isChanging = true;
    queueMicrotask(() => {
      this.#isChanging = false;
      this.#changed();
    });
  }

  #sweep(): void {
    this.#former = this.#latest;
    this.#latest = new Set();
    this.#changed();
    if (this.#former.size) return;
    clearInterval(this.#sweeping);
    this.#sweeping = undefined;
  }
}
