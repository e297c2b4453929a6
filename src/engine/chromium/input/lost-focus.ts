import type { Page } from '../page/page.js';
import type { ReportSource } from '../page/world-reports.js';
import type { KnownFrames } from '../partition/known-frames.js';
import type { Keyboard } from './keyboard.js';

/** A frame whose process hangs is let go of by then, in milliseconds. */
const LATEST_END = 1000;

/**
 * Chromium forgets where a page has its focus together with the frame in it that had it. The next press in the page would
 * leave the keyboard with nobody, and no other page could take it then. So the host page gives the page its focus anew.
 */
export class LostFocus {
  readonly #page: Page;
  readonly #keyboard: Keyboard;
  readonly #known: KnownFrames;
  /** The frame in the page that has its focus, if any. */
  #frame: ReportSource | null = null;
  #isLost = false;
  #regained = Promise.resolve();

  constructor(page: Page, keyboard: Keyboard, known: KnownFrames) {
    this.#page = page;
    this.#keyboard = keyboard;
    this.#known = known;
  }

  movedTo(source: ReportSource): void {
    this.#frame = source.frameId === this.#page.targetId ? null : source;
  }

  /** A frame is being removed, or all of them with the page's document. */
  removed(frameId: string): void {
    const frame = this.#frame;
    const isAll = frameId === this.#page.targetId;
    // While the page only believes that it is focused, frames that take its focus by themselves don't hear of that.
    if (this.#page.inputFocus.isActing && (!isAll || this.#known.hasFrames(frameId))) this.#isLost = true;
    if (!frame || !(isAll || this.#known.isWithin(frame.frameId, frameId))) return;
    this.#frame = null;
    this.#isLost = true;
    const around = isAll ? frameId : this.#known.get(frameId)?.parentId;
    // Until its process has let go of it, Chromium still knows one of another site.
    if (this.#page.frames.sessionOf(around) !== frame.session && !frame.session.ended) {
      const ended = new Promise<void>((resolve) => {
        frame.session.onEnd(resolve);
        setTimeout(resolve, LATEST_END).unref();
      });
      this.#regained = this.#regained.then(() => ended);
    }
    void this.regain();
  }

  /** A key has gone to the host page that was not for this page, although that seems to have the focus there. */
  missed(): void {
    this.#isLost = true;
    void this.regain();
  }

  /** Resolves once the page can be pressed. One that is hidden gets its focus only as it is drawn for that. */
  regain(): Promise<void> {
    const regained = this.#regained.then(async () => {
      if (this.#isLost) this.#isLost = !(await this.#keyboard.refocus(this.#page));
    });
    this.#regained = regained.catch(() => {
      // The window has gone.
    });
    return this.#regained;
  }
}
