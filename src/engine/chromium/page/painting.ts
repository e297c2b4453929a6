import type { Browser } from '../browser.js';
import type { ProtocolSession } from '../protocol/connection.js';
import type { Page } from './page.js';

/** After the last command that moves the pointer. */
const PAINTING_MS = 1000;
const DRAWN_LIMIT_MS = 200;
/** In milliseconds. */
const NEXT_PICTURE = 60;

/** Has a hidden page painted for as long as somebody needs it. */
export class Painting {
  readonly #page: Page;
  readonly #browser: Browser;
  #isFilmed = false;
  /** Resolves once the page lies aside for those that take pictures of the whole of it. */
  #aside: Promise<void> | undefined;
  #wholes = 0;
  #forPointer: { timer: NodeJS.Timeout; drawn: Promise<unknown> } | undefined;

  constructor(page: Page, browser: Browser) {
    this.#page = page;
    this.#browser = browser;
  }

  /**
   * A hidden page paints nothing, so it lies under the window's own page for as long as a picture takes. `use` takes it,
   * and may be called more than once.
   */
  async during<T>(use: () => Promise<T>): Promise<T> {
    let hasBegun = false;
    const begin = () => {
      hasBegun = true;
      this.#begin();
    };
    // One that is seen paints by itself, unless it is hidden or covered just now.
    const late = this.#isOnTop ? setTimeout(begin, DRAWN_LIMIT_MS) : undefined;
    if (!late) begin();
    const next = (session: ProtocolSession) => session.post('Page.captureScreenshot', { format: 'jpeg', quality: 1 });
    // Out of a minimised window a picture comes only with the request for the next one.
    const timer = this.#browser.window.isMinimized ? setInterval(() => this.#page.run(next), NEXT_PICTURE) : undefined;
    let ask = () => {};
    try {
      return await new Promise((resolve, reject) => {
        ask = () => void use().then(resolve, reject);
        // Chromium forgets what it was asked for while the page was on its way to another document.
        this.#page.on('dom-ready', ask);
        ask();
      });
    } finally {
      this.#page.removeListener('dom-ready', ask);
      clearInterval(timer);
      clearTimeout(late);
      if (hasBegun) this.#end();
    }
  }

  /**
   * Of a page that begins above or left of its window, Chromium draws little more than is seen. So `use` takes its pictures
   * of the page while that lies elsewhere, behind a picture of what was seen.
   */
  async whole<T>(use: () => Promise<T>): Promise<T> {
    const { id, surface } = this.#page;
    if (!surface.isCutOff && !this.#aside) return use();
    const { host } = this.#browser;
    this.#wholes += 1;
    this.#aside ??= this.#moveAside();
    try {
      await this.#aside;
      return await use();
    } finally {
      this.#wholes -= 1;
      if (!this.#wholes) {
        this.#aside = undefined;
        surface.isAside = false;
        this.#page.restyle();
        const drawn = host.ask('drawn').then(() => this.#aside || host.ask('uncover', id));
        drawn.catch(() => {
          // The window has gone.
        });
      }
    }
  }

  async #moveAside(): Promise<void> {
    const { host, window } = this.#browser;
    const isShown = !window.isMinimized;
    if (isShown) await host.ask('cover', this.#page.id, await this.take());
    this.#page.surface.isAside = true;
    this.#page.restyle();
    if (isShown) await host.ask('drawn');
  }

  /** A quick picture of what is drawn, as a PNG in base64. */
  async take(): Promise<string> {
    const { data } = await this.during(() =>
      this.#page.ask((session) => session.send('Page.captureScreenshot', { format: 'png', optimizeForSpeed: true })),
    );
    return data;
  }

  /** A hidden page hears of the pointer only as it paints, and until then its frames of other sites can't be hit. */
  async forPointer(): Promise<void> {
    if (this.#page.surface.shown && !this.#forPointer) return;
    clearTimeout(this.#forPointer?.timer);
    if (!this.#forPointer) this.#begin();
    const drawn = this.#forPointer?.drawn ?? this.#browser.host.ask('drawn').catch(() => {});
    const timer = setTimeout(() => {
      this.#forPointer = undefined;
      this.#end();
    }, PAINTING_MS);
    timer.unref();
    this.#forPointer = { timer, drawn };
    // A window that does not paint is not waited for.
    await Promise.race([drawn, new Promise((resolve) => setTimeout(resolve, DRAWN_LIMIT_MS))]);
  }

  /** A hidden page paints for as long as its client films it. */
  film(on: boolean): void {
    if (on === this.#isFilmed) return;
    this.#isFilmed = on;
    if (on) this.#begin();
    else this.#end();
  }

  get #isOnTop(): boolean {
    const { isSeen, level } = this.#page.surface;
    const others = [...this.#browser.pages.values()].map(({ surface }) => surface);
    return isSeen && !this.#browser.window.isMinimized && !others.some((other) => other.shown && other.level! > level!);
  }

  #begin(): void {
    this.#page.surface.captures += 1;
    this.#page.restyle();
    this.#browser.host.seeThrough(1);
  }

  #end(): void {
    this.#page.surface.captures -= 1;
    this.#page.restyle();
    this.#browser.host.seeThrough(-1);
  }
}
