import type { PseudoTerminal } from './pseudo-terminal.js';

/** A system hands out a few KB at a time; a message to the page costs more than that. In characters. */
const BATCH_CHARS = 65_536;
/** Milliseconds between the messages of a busy program. The first one after a rest goes out at once. */
const BATCH_INTERVAL = 8;
/** The page is asked for an answer each time that it got this much, and may lag behind by twice as much. In characters. */
const LAG_CHARS = 524_288;
/** A page that is loading, hung or crashed does not stop the program, only slows it down. In milliseconds. */
const ANSWER_TIME_LIMIT = 500;

export interface TerminalOutputOptions {
  program: Pick<PseudoTerminal, 'pause' | 'resume'>;
  send(text: string): void;
  /** Resolves once the page has dealt with what it was sent before. */
  pageAnswer(): Promise<unknown>;
}

/** Brings a program's output to the page in batches, whole and in order, and no faster than the page takes it. */
export class TerminalOutput {
  readonly #options: TerminalOutputOptions;
  #waiting = '';
  #timer: NodeJS.Timeout | null = null;
  #sentAt = Number.NEGATIVE_INFINITY;
  #unanswered = 0;
  #asking = false;
  #paused = false;
  #released = false;

  constructor(options: TerminalOutputOptions) {
    this.#options = options;
  }

  push(text: string): void {
    this.#waiting += text;
    if (this.#waiting.length >= BATCH_CHARS) this.flush();
    else this.#timer ??= setTimeout(() => this.flush(), Math.max(0, this.#sentAt + BATCH_INTERVAL - performance.now()));
  }

  flush(): void {
    if (this.#timer) clearTimeout(this.#timer);
    this.#timer = null;
    if (!this.#waiting) return;
    const text = this.#waiting;
    this.#waiting = '';
    this.#sentAt = performance.now();
    this.#options.send(text);
    this.#unanswered += text.length;
    if (!this.#asking && this.#unanswered >= LAG_CHARS) void this.#askPage();
    this.#holdBack();
  }

  /** From now on nothing holds the program back, so that it can end. */
  release(): void {
    this.#released = true;
    this.#holdBack();
  }

  async #askPage(): Promise<void> {
    this.#asking = true;
    while (!this.#released && this.#unanswered >= LAG_CHARS) {
      const asked = this.#unanswered;
      await withinTimeLimit(this.#options.pageAnswer());
      this.#unanswered -= asked;
      this.#holdBack();
    }
    this.#asking = false;
  }

  #holdBack(): void {
    const paused = !this.#released && this.#unanswered >= 2 * LAG_CHARS;
    if (paused === this.#paused) return;
    this.#paused = paused;
    if (paused) this.#options.program.pause();
    else this.#options.program.resume();
  }
}

function withinTimeLimit(answer: Promise<unknown>): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, ANSWER_TIME_LIMIT);
    const done = () => {
      clearTimeout(timer);
      resolve();
    };
    // A page that has gone rejects; it holds nothing up either.
    answer.then(done, done);
  });
}
