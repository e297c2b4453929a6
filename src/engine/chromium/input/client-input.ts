/** Next to what every mouse has. By it the engine's world in a page tells its client's presses from the person's. */
export const CLIENT_PRESSURE = 0.5 + 2 ** -24;

/** How the release of a key stands among the presses. */
export const releaseOf = (key: string) => `${key} released`;

/**
 * The keys that a page's protocol client has pressed and the page has not told of yet. Nothing in the page tells them
 * from the person's, so every other one is the person's.
 */
export class ClientKeys {
  readonly #sent: { key: string }[] = [];

  /** `ask` has something answered where the key goes. */
  sent(key: string, answer: Promise<unknown>, ask: () => Promise<unknown>): void {
    const press = { key };
    this.#sent.push(press);
    const forget = () => {
      const at = this.#sent.indexOf(press);
      if (at !== -1) this.#sent.splice(at, 1);
    };
    // Some keys the page never sees. What it told before this answer has arrived with it.
    const look = () => {
      if (this.#sent.includes(press)) ask().then(forget, forget);
    };
    answer.then(look, look);
  }

  /** Whether a key that the page has seen is one of these. */
  take(key: string): boolean {
    const at = this.#sent.findIndex((press) => press.key === key || key === 'Unidentified');
    if (at !== -1) this.#sent.splice(at, 1);
    return at !== -1;
  }
}
