import type { Frames } from '../page/frames.js';
import type { Page } from '../page/page.js';
import { evaluate } from '../protocol/page-script.js';
import type { KeyEntrance } from './key-entrance.js';

/** So long after the keyboard was lent last, in milliseconds, the page sees its focus again as it is. */
const KEPT_MS = 3000;
/** A page that hangs is not waited for any longer, in milliseconds. */
const LIMIT = 300;

/** What a page believes of the window's keyboard, and the way to hand it that. */
export class PageFocus {
  readonly #page: Page;
  readonly #frames: Frames;
  readonly #entrance: KeyEntrance;
  /** Makes the page see itself focused wherever the keyboard is: for its client, or while that is lent. */
  #acting: Promise<unknown> | null = null;
  #keeping: { seen: Promise<unknown>; timer: NodeJS.Timeout } | null = null;

  constructor(page: Page, frames: Frames, entrance: KeyEntrance) {
    this.#page = page;
    this.#frames = frames;
    this.#entrance = entrance;
    // So that the first key finds it open.
    page.on('did-finish-load', () => {
      if (this.#acting) entrance.open().catch(() => {});
    });
    page.debugger.on('detach', () => {
      this.#acting = null;
      if (!this.#keeping) this.#see(false);
    });
  }

  get hasForeignFrames(): boolean {
    return this.#frames.hasForeign;
  }

  /** From now on the page sees itself focused, as long as its client stays. */
  act(): Promise<unknown> {
    if (!this.#acting) {
      this.#acting = this.#see(true);
      this.#entrance.open().catch(() => {});
    }
    return this.#acting;
  }

  /** From now on the page doesn't notice that the keyboard is lent for a moment. */
  keep(): Promise<unknown> {
    clearTimeout(this.#keeping?.timer);
    const seen = this.#keeping?.seen ?? this.#see(true);
    this.#keeping = { seen, timer: setTimeout(() => this.lose(), KEPT_MS).unref() };
    return seen;
  }

  /** The page sees its focus again as it is. */
  lose(): void {
    if (!this.#keeping) return;
    clearTimeout(this.#keeping.timer);
    this.#keeping = null;
    if (!this.#acting) this.#see(false);
  }

  #see(on: boolean): Promise<unknown> {
    this.#frames.seeFocused(on);
    return soon(this.#page.ask((session) => session.send('Emulation.setFocusEmulationEnabled', { enabled: on })));
  }

  /** Chromium gives the keyboard to a page as it hands it a press; without a button the page itself sees nothing. */
  takeKeyboard(): Promise<unknown> {
    // Beside the page, where Chromium need not ask it what lies there.
    const press = { type: 'mousePressed' as const, x: -1, y: -1, button: 'none' as const };
    return this.#page
      .ask((session) => {
        const taken = session.send('Input.dispatchMouseEvent', press);
        // Else Chromium takes the person's next drag for one by protocol, and it never ends.
        session.post('Input.dispatchMouseEvent', { ...press, type: 'mouseReleased' });
        return taken;
      })
      .catch(() => {});
  }

  /** Not what it only believes. */
  async hasKeyboard(): Promise<boolean> {
    return !this.#acting && !this.#keeping && this.#is('document.hasFocus()');
  }

  hasOpenList(): Promise<boolean> {
    return this.#is('document.activeElement?.matches("select:open") ?? false');
  }

  async #is(expression: string): Promise<boolean> {
    return (await soon(this.#page.ask((session) => evaluate(session, expression)))) === true;
  }
}

function soon(answer: Promise<unknown>): Promise<unknown> {
  return Promise.race([answer.catch(() => {}), new Promise((resolve) => setTimeout(resolve, LIMIT))]);
}
