/** To the side, where a mouse has none. By it the engine's world in a page tells its client's pointer from the person's. */
export const CLIENT_PRESSURE = 2 ** -24;

/** A key goes down or up. */
interface KeyEvent {
  key: string;
  isRelease: boolean;
}

/**
 * The keys that a page's protocol client has pressed and the page has not told of yet. Nothing in the page tells them
 * from the person's, so every other one is the person's.
 */
export class ClientKeys {
  readonly #sent: KeyEvent[] = [];

  /** `ask` has something answered where the key goes. */
  sent(event: KeyEvent, answer: Promise<unknown>, ask: () => Promise<unknown>): void {
    this.#sent.push(event);
    const forget = () => {
      const at = this.#sent.indexOf(event);
      if (at !== -1) this.#sent.splice(at, 1);
    };
    // Some keys the page never sees. What it told before this answer has arrived with it.
    const look = () => {
      if (this.#sent.includes(event)) ask().then(forget, forget);
    };
    answer.then(look, look);
  }

  /** Whether a key that the page has seen is one of these. */
  take(key: string, isRelease = false): boolean {
    const at = this.#sent.findIndex(
      (sent) => sent.isRelease === isRelease && (sent.key === key || key === 'Unidentified'),
    );
    if (at !== -1) this.#sent.splice(at, 1);
    return at !== -1;
  }
}
