/** What is told, in order: a step that needs an answer first holds back those behind it. */
export class EventOrder {
  readonly #steps: { ready: boolean; run: () => void }[] = [];

  get isEmpty(): boolean {
    return !this.#steps.length;
  }

  add(run: () => void): void {
    if (this.#steps.length) this.#steps.push({ ready: true, run });
    else run();
  }

  /** Runs a step once `known` has settled, either way. */
  addAfter(known: Promise<unknown>, run: () => void): void {
    const step = { ready: false, run };
    this.#steps.push(step);
    const ready = () => {
      step.ready = true;
      while (this.#steps[0]?.ready) {
        this.#steps[0].run();
        this.#steps.shift();
      }
    };
    known.then(ready, ready);
  }

  /** Drops what has not run yet. */
  clear(): void {
    this.#steps.length = 0;
  }
}
