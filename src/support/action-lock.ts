/** Actions on one thing run one after another, in the order in which they were asked for; others go on beside them. */
export class ActionLock {
  /** The last action on each thing; a thing at rest has none. */
  readonly #tails = new Map<string, Promise<unknown>>();

  run<T>(key: string, action: () => Promise<T>): Promise<T> {
    const result = (this.#tails.get(key) ?? Promise.resolve()).then(action);
    const release = () => {
      if (this.#tails.get(key) === tail) this.#tails.delete(key);
    };
    // A failure is the caller's; whoever waits goes on.
    const tail = result.then(release, release);
    this.#tails.set(key, tail);
    return result;
  }
}
