import { writeSync } from 'node:fs';

/** How long to leave a program alone that reads nothing, at first and at most. In milliseconds. */
const FIRST_PAUSE = 1;
const LONGEST_PAUSE = 32;

/** Brings input to a program, whole and in order, as fast as the program reads it. */
export class TerminalInput {
  readonly #fd: number;
  readonly #isOpen: () => boolean;
  #waiting: Buffer[] = [];
  #pause = FIRST_PAUSE;

  /** `fd` must not block. It counts only while `isOpen`: afterwards the system gives its number to any other file. */
  constructor(fd: number, isOpen: () => boolean) {
    this.#fd = fd;
    this.#isOpen = isOpen;
  }

  push(text: string): void {
    if (!text) return;
    this.#waiting.push(Buffer.from(text));
    if (this.#waiting.length === 1) this.#writeNext();
  }

  #writeNext(): void {
    const [bytes] = this.#waiting;
    if (!bytes) return;
    try {
      // At once and not in the background, where the terminal could be closed before the write.
      const written = this.#isOpen() ? writeSync(this.#fd, bytes) : bytes.length;
      if (written < bytes.length) this.#waiting[0] = bytes.subarray(written);
      else this.#waiting.shift();
      this.#pause = FIRST_PAUSE;
      if (this.#waiting.length) setImmediate(() => this.#writeNext());
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EAGAIN') {
        setTimeout(() => this.#writeNext(), this.#pause).unref();
        this.#pause = Math.min(2 * this.#pause, LONGEST_PAUSE);
      } else {
        // Nobody is left who could read; the exit follows.
        this.#waiting = [];
      }
    }
  }
}
