import type { Browser } from '../browser.js';
import type { Page } from '../page/page.js';
import type { PressedKey } from './watch-input.page.js';

/** After so many milliseconds without a key the person is not typing. */
const PAUSE = 500;
/** The person may have left a word, a list or a drag half done: clients wait no longer for them. In milliseconds. */
const PATIENCE = 10_000;
const LIST_PAUSE = 200;
/** Until then a page has heard that the keyboard has gone on. In milliseconds. */
const CLAIM_MS = 100;

/**
 * The window's one keyboard. It belongs to the page that the person uses, but Chromium hands it to any page in which a
 * mouse button goes down.
 */
export class Keyboard {
  /** Whose all keys are that no client sends. */
  owner: Page | null = null;
  readonly #browser: Browser;
  /** When it moved last, by the system's clock, as the next times are. */
  #movedAt = 0;
  #lastKey = 0;
  #isComposing = false;
  /** Whether the person holds a mouse button: a press by protocol would spoil a drag and drop that begins just then. */
  #isHeld = false;
  #waiting: (() => void)[] = [];

  constructor(browser: Browser) {
    this.#browser = browser;
  }

  /** What pages tell of it may arrive after it has moved on. */
  movedTo(page: Page | null, at = Date.now()): void {
    if (at < this.#movedAt) return;
    this.#movedAt = at;
    const before = this.owner;
    if (before === page) return;
    this.owner = page;
    before?.inputFocus.lose();
    before?.focusChanged(false);
    page?.focusChanged(true);
  }

  /** Some clicks tell only by the page's focus. By now the shell may have given that elsewhere, so the page is asked. */
  claimedBy(page: Page): void {
    if (page === this.owner) return;
    setTimeout(async () => {
      if (page !== this.owner && (await page.inputFocus.hasKeyboard())) this.movedTo(page);
    }, CLAIM_MS).unref();
  }

  /** The person no longer sees the page. The one that is shown in its place gets the keyboard, else the window's own. */
  left(page: Page): void {
    if (this.owner !== page) return;
    const { x, y, width, height } = page.surface.bounds;
    // The shell may show the next one, or this one again, within the same turn.
    setImmediate(() => {
      if (this.owner !== page || (page.surface.shown && !page.isDestroyed())) return;
      const shown = [...this.#browser.pages.values()].filter(({ surface }) => surface.shown);
      const next = shown.find(({ surface: { fills, bounds } }) => {
        return !fills && bounds.x === x && bounds.y === y && bounds.width === width && bounds.height === height;
      });
      const heir = next ?? shown.find(({ surface }) => surface.fills);
      if (heir) heir.focus();
      else this.movedTo(null);
    });
  }

  /** The person has pressed a key, or an input method has begun or ended a word. */
  heard({ isComposing, at }: { isComposing: boolean; at: number }): void {
    this.#lastKey = at;
    this.#isComposing = isComposing;
    this.#look();
  }

  held(on: boolean): void {
    this.#isHeld = on;
    this.#look();
  }

  /**
   * Sends a command that takes the keyboard into a page, and has it taken back in the same breath, so that the person
   * can go on typing.
   */
  async lend<T>(page: Page, command: () => Promise<T>): Promise<{ answer: Promise<T> }> {
    let owner = this.owner;
    while (owner && owner !== page) {
      await Promise.all([owner.inputFocus.keep(), this.#calm(owner)]);
      if (this.owner === owner) break;
      owner = this.owner;
    }
    return this.#browser.connection.together(() => {
      const answer = command();
      if (owner !== page) owner?.inputFocus.takeKeyboard();
      return { answer };
    });
  }

  /** Brings a key of the person to where it was meant to go. */
  async redirect(key: PressedKey): Promise<void> {
    await this.owner?.ask((session) => session.send('Input.dispatchKeyEvent', keyDown(key)));
  }

  async #calm(owner: Page): Promise<void> {
    const end = Date.now() + PATIENCE;
    // Nobody presses two keys at once, so the moment after one is the safest.
    if (Date.now() - this.#lastKey < PAUSE) await this.#news(PAUSE);
    // Without the keyboard Chromium breaks off the word and closes the list.
    while (this.#isComposing || this.#isHeld || (await owner.inputFocus.hasOpenList())) {
      if (Date.now() > end) {
        this.#isComposing = false;
        this.#isHeld = false;
        return;
      }
      await this.#news(LIST_PAUSE);
    }
  }

  #news(limit: number): Promise<void> {
    return new Promise((resolve) => {
      this.#waiting.push(resolve);
      setTimeout(resolve, limit);
    });
  }

  #look(): void {
    for (const look of this.#waiting.splice(0)) look();
  }
}

/** The event of a protocol that presses the key again. */
export function keyDown({ input, code, keyCode }: PressedKey) {
  const { key, control, meta, alt, shift } = input;
  const text = control || meta || alt ? '' : key === 'Enter' ? '\r' : [...key].length === 1 ? key : '';
  return {
    type: text ? ('keyDown' as const) : ('rawKeyDown' as const),
    ...(text ? { text } : {}),
    key,
    code,
    windowsVirtualKeyCode: keyCode,
    modifiers: Number(alt) + 2 * Number(control) + 4 * Number(meta) + 8 * Number(shift),
  };
}
