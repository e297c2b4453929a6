import type { Frames } from '../page/frames.js';
import type { Page } from '../page/page.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { callText, evaluate, evaluateApart } from '../protocol/page-script.js';
import type { KeyEntrance } from './key-entrance.js';

/** So long after the keyboard was lent last, in milliseconds, the page sees its focus again as it is. */
const UNAWARE_MS = 3000;
/** A page that hangs is not waited for any longer, in milliseconds. */
const LIMIT = 2000;

/** What a page believes of the window's keyboard, and the way to hand it that. */
export class PageFocus {
  readonly #page: Page;
  readonly #frames: Frames;
  readonly #entrance: KeyEntrance;
  /** The window is an icon, and its pages all see themselves focused. */
  readonly #isUnseen: () => boolean;
  /** Makes the page see itself focused wherever the keyboard is: for its client, or while that is lent. */
  #acting: Promise<unknown> | null = null;
  #unaware: Promise<unknown> | null = null;
  #lending = 0;
  /** How often the page was told that the keyboard is about to be lent. */
  #expected = 0;
  #noticing: NodeJS.Timeout | undefined;
  #hangs = false;

  constructor(page: Page, frames: Frames, entrance: KeyEntrance, isUnseen: () => boolean) {
    this.#page = page;
    this.#frames = frames;
    this.#entrance = entrance;
    this.#isUnseen = isUnseen;
    // So that the first key finds it open.
    page.on('did-finish-load', () => {
      if (this.#acting) entrance.open().catch(() => {});
    });
    page.debugger.on('detach', () => {
      this.#acting = null;
      if (!this.#unaware) this.#see(false);
    });
  }

  get hasForeignFrames(): boolean {
    return this.#frames.hasForeign;
  }

  /** In milliseconds. Who has waited once knows. */
  get #patience(): number {
    return this.#hangs ? 0 : LIMIT;
  }

  /** Whether what the page says of its focus is so. */
  get #isAware(): boolean {
    return !this.#acting && !this.#unaware && !this.#isUnseen();
  }

  get isActing(): boolean {
    return this.#acting !== null;
  }

  /** From now on the page sees itself focused, as long as its client stays. */
  act(): Promise<unknown> {
    if (!this.#acting) {
      this.#acting = this.#see(true);
      this.#entrance.open().catch(() => {});
    }
    return this.#acting;
  }

  /** The page doesn't notice that the keyboard is lent meanwhile. */
  async unnoticed<T>(lend: () => Promise<T>): Promise<T> {
    clearTimeout(this.#noticing);
    this.#lending += 1;
    this.#unaware ??= this.#see(true);
    // A page that hangs notices nothing.
    await Promise.race([this.#unaware, new Promise((resolve) => setTimeout(resolve, this.#patience))]);
    try {
      return await lend();
    } finally {
      this.#lending -= 1;
      clearTimeout(this.#noticing);
      this.#noticing = setTimeout(() => this.notice(), this.#page.isFocused() ? UNAWARE_MS : 0).unref();
    }
  }

  /** The page sees its focus again as it is. */
  notice(): void {
    if (!this.#unaware || this.#lending) return;
    this.#unaware = null;
    if (!this.#acting) this.#see(false);
  }

  /** The window has become an icon, or is one no longer. */
  windowChanged(): void {
    this.#see(Boolean(this.#acting ?? this.#unaware));
  }

  #see(on: boolean): Promise<unknown> {
    this.#frames.seeFocused(on);
    const enabled = on || this.#isUnseen();
    return this.#page.ask((session) => session.send('Emulation.setFocusEmulationEnabled', { enabled })).catch(() => {});
  }

  /** Chromium gives the keyboard to a page as it hands it a press; without a button the page itself sees nothing. */
  takeKeyboard(): Promise<unknown> {
    // Chromium would hold back all that the person does with the mouse until the page has answered.
    if (this.#hangs) return Promise.resolve();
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

  /** Resolves once it is known whether the page can take the keyboard. One that hangs takes it when it goes on. */
  async answers(): Promise<void> {
    await this.#is((session) => evaluate(session, 'true'));
  }

  /** Not what it only believes. */
  async hasKeyboard(): Promise<boolean> {
    return this.#isAware && this.#is((session) => evaluate(session, 'document.hasFocus()'));
  }

  /** Although the page should have it. False as well when that can't be seen now. */
  async lacksKeyboard(): Promise<boolean> {
    return this.#isAware && this.#is((session) => evaluate(session, '!document.hasFocus()'));
  }

  /** Before the keyboard is lent. Answers whether that would end a word of the person or close a list. */
  expectLoan(): Promise<boolean> {
    this.#expected += 1;
    const expression = 'document.activeElement?.matches("select:open") || !quorKeyboard.expectLoan()';
    return this.#is((session) => evaluateApart(session, this.#page.targetId, expression));
  }

  /** `back` resolves once the keyboard is here again. It may be about to be lent once more by then. */
  async endLoan(back?: Promise<unknown>): Promise<void> {
    const last = this.#expected;
    await back;
    if (last !== this.#expected) return;
    const ended = this.#page.ask((session) => evaluateApart(session, this.#page.targetId, 'quorKeyboard.endLoan()'));
    await ended.catch(() => {
      // The document has gone, and its words with it.
    });
  }

  /** The list that the person has opened closes when the keyboard is lent just then. */
  reopenList(): void {
    const reopen = () => {
      const list = document.activeElement;
      if (list instanceof HTMLSelectElement && !list.matches(':open')) list.showPicker();
    };
    this.#page.run((session) => session.post('Runtime.evaluate', { expression: callText(reopen), userGesture: true }));
  }

  /** False as well for a page that hangs. */
  #is(question: (session: ProtocolSession) => Promise<unknown>): Promise<boolean> {
    const answered = (value: unknown) => {
      clearTimeout(limit);
      const hung = this.#hangs;
      this.#hangs = false;
      if (hung && this.#page.isFocused()) this.takeKeyboard();
      return value === true;
    };
    let limit: NodeJS.Timeout | undefined;
    const late = new Promise<false>((resolve) => {
      limit = setTimeout(() => {
        this.#hangs = true;
        resolve(false);
      }, this.#patience);
    });
    return Promise.race([this.#page.ask(question).then(answered, answered), late]);
  }
}
