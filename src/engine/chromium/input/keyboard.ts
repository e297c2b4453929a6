import type { Browser } from '../browser.js';
import type { Page } from '../page/page.js';

/** After so many milliseconds without a key the person is not typing. */
const PAUSE = 700;
/** So soon after a key, in milliseconds, nobody presses the next one. */
const CALM = 30;
/** Longer than that, in milliseconds, nothing is waited for, except for the end of a word that is being composed. */
const PATIENCE = 2000;
/** While the person chooses from an open list, presses wait for up to ten seconds. */
const LIST_LOOKS = 50;
const LIST_PAUSE = 200;

/**
 * The window's one keyboard. It belongs to the page that the person uses, but Chromium hands it to any page in which a
 * mouse button goes down. So presses by protocol wait for the moment right after a key of the person, and the keyboard
 * goes back at once.
 */
export class Keyboard {
  readonly #browser: Browser;
  /** When the person last pressed a key, by the system's clock. */
  #lastKey = 0;
  #isComposing = false;
  /** Whether the person holds a mouse button: a press by protocol would spoil a drag and drop that begins just then. */
  #isHeld = false;
  #waiting: (() => void)[] = [];
  #turn: Promise<unknown> = Promise.resolve();
  /** Commands that are under way. */
  #lent = 0;
  /** Pages that must not notice that the keyboard was away. */
  readonly #unaware = new Set<Page>();

  constructor(browser: Browser) {
    this.#browser = browser;
  }

  /** The person has pressed a key, or an input method has begun or ended a word. */
  heard({ isComposing, at }: { isComposing: boolean; at: number }): void {
    this.#lastKey = at;
    this.#isComposing = isComposing;
    for (const look of this.#waiting.splice(0)) look();
  }

  held(on: boolean): void {
    this.#isHeld = on;
    if (!on) for (const look of this.#waiting.splice(0)) look();
  }

  /**
   * Sends a command that takes the keyboard into a page, and takes it back. One that `needs` it there finds it there.
   * The others wait meanwhile, since they would take it away again.
   */
  async lend<T>(page: Page, command: () => Promise<T>, needs = false): Promise<T> {
    this.#lent += 1;
    const lent = this.#turn.then(() => this.#lend(page, command, needs));
    this.#turn = lent.catch(() => {});
    const answered = lent.then(({ answer }) => answer);
    // An open dialog keeps back the answer.
    soon(answered).then(() => this.#settle());
    return answered;
  }

  async #lend<T>(page: Page, command: () => Promise<T>, needs: boolean): Promise<{ answer: Promise<T> }> {
    const before = this.#browser.focused;
    if (before && before !== page) {
      this.#unaware.add(before);
      await soon(before.inputFocus.see(true));
      await this.#calm();
      // Without the keyboard Chromium closes it.
      for (let left = LIST_LOOKS; left && (await soon(before.inputFocus.hasOpenList())) === true; left -= 1) {
        await new Promise((resolve) => setTimeout(resolve, LIST_PAUSE));
      }
    }
    if (needs) {
      const taken = page.inputFocus.takeKeyboard();
      // Only then Chromium may have to ask what lies under the pointer.
      if (page.inputFocus.hasForeignFrames) await soon(taken);
    }
    const owner = this.#browser.focused;
    const answer = command();
    if (owner && owner !== page) owner.inputFocus.takeKeyboard();
    return { answer };
  }

  /** Makes sure that the keyboard is back, and that the person can go on as before. */
  async #settle(): Promise<void> {
    this.#lent -= 1;
    for (const page of this.#unaware) {
      if (this.#lent) return;
      if (this.#browser.focused === page) {
        // Where Chromium had to ask a page what lay under the pointer, it handed over the keyboard only then.
        if (!this.#isHeld) await page.inputFocus.takeKeyboard();
        page.inputFocus.wakeInputMethod();
      }
      // The next loan may have begun.
      if (this.#lent) return;
      this.#unaware.delete(page);
      await page.inputFocus.see(false);
    }
  }

  async #calm(): Promise<void> {
    const start = Date.now();
    for (;;) {
      const age = Date.now() - this.#lastKey;
      const isLate = Date.now() - start > PATIENCE;
      if (isLate) this.#isHeld = false;
      if (!this.#isComposing && !this.#isHeld && (age < CALM || age > PAUSE || isLate)) return;
      await new Promise<void>((resolve) => {
        this.#waiting.push(resolve);
        setTimeout(resolve, PAUSE);
      });
    }
  }
}

/** Resolves at the latest when patience ends, and never rejects. */
function soon(promise: Promise<unknown>): Promise<unknown> {
  return Promise.race([promise.catch(() => {}), new Promise((resolve) => setTimeout(resolve, PATIENCE))]);
}
