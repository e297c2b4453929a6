import type { Browser } from '../browser.js';
import type { Page } from '../page/page.js';

/** A frame whose process hangs is let go of by then, in milliseconds. */
const LATEST_END = 1000;
/** By then the shell has heard that a frame has gone, in milliseconds. */
const LATEST_NEWS = 1000;

/**
 * Chromium forgets where a page has its focus together with the frame in it that had it. The next press in the page would
 * leave the keyboard with nobody, and no other page could take it then. So the host page gives the page its focus anew.
 */
export class LostFocus {
  readonly #page: Page;
  readonly #browser: Browser;
  #isLost = false;
  /** When the page's client pressed last, by the system's clock, in milliseconds. */
  #pressedAt = 0;
  #regained = Promise.resolve();

  constructor(page: Page, browser: Browser) {
    this.#page = page;
    this.#browser = browser;
  }

  /** A frame is being removed, or all of them with the page's document. */
  removed(frameId: string): void {
    const { inputFocus, targetId } = this.#page;
    const isAll = frameId === targetId;
    if (!inputFocus.isActing) {
      if (!isAll && this.#page.isFocused()) void this.#look(frameId);
      return;
    }
    // While a page only believes that it is focused, nobody hears which frame has the focus.
    if (isAll && !this.#browser.requests.frames.hasFrames(targetId)) return;
    this.#isLost = true;
    // The client's press may have come first.
    if (Date.now() - this.#pressedAt < LATEST_NEWS) void this.regain();
  }

  /** The person's keyboard may have gone with the frame. */
  async #look(frameId: string): Promise<void> {
    const { frames, inputFocus } = this.#page;
    const session = frames.sessionOf(frameId);
    // Until its process has let go of it, Chromium still knows one of another site.
    if (session && session !== frames.sessionOf() && !session.ended) {
      await new Promise<void>((resolve) => {
        session.onEnd(resolve);
        setTimeout(resolve, LATEST_END).unref();
      });
    }
    if (!this.#browser.window.isActive || !(await inputFocus.lacksKeyboard()) || !this.#page.isFocused()) return;
    this.missed();
  }

  /** The keyboard has turned out to be with nobody. */
  missed(): void {
    this.#isLost = true;
    void this.regain();
  }

  /** Resolves once the page's client can press. */
  beforePress(): Promise<void> {
    this.#pressedAt = Date.now();
    return this.regain();
  }

  /** Resolves once the page can be pressed. One that is hidden gets its focus only as it is drawn for that. */
  regain(): Promise<void> {
    const regained = this.#regained.then(async () => {
      if (this.#isLost) this.#isLost = !(await this.#browser.keyboard.refocus(this.#page));
    });
    this.#regained = regained.catch(() => {
      // The window has gone.
    });
    return this.#regained;
  }
}
