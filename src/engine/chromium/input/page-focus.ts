import type { Frames } from '../page/frames.js';
import type { Page } from '../page/page.js';
import { callText, evaluate } from '../protocol/page-script.js';
import type { KeyEntrance } from './key-entrance.js';
import { announceField } from './key-entrance.page.js';

/** What a page believes of the window's keyboard, and the ways to hand that over. */
export class PageFocus {
  readonly #page: Page;
  readonly #frames: Frames;
  readonly #entrance: KeyEntrance;
  /** Makes the page see itself focused wherever the keyboard is, for its client and while that is lent. */
  #acting: Promise<unknown> | null = null;

  constructor(page: Page, frames: Frames, entrance: KeyEntrance) {
    this.#page = page;
    this.#frames = frames;
    this.#entrance = entrance;
    // So that the first key finds it open.
    page.on('dom-ready', () => {
      if (this.#acting) entrance.open().catch(() => {});
    });
    page.debugger.on('detach', () => {
      this.#acting = null;
      this.see(false);
    });
  }

  get hasForeignFrames(): boolean {
    return this.#frames.hasForeign;
  }

  get isActed(): boolean {
    return this.#acting !== null;
  }

  /** From now on the page sees itself focused, as long as its client stays. */
  act(): Promise<unknown> {
    if (!this.#acting) {
      this.#acting = this.see(true);
      this.#entrance.open().catch(() => {});
    }
    return this.#acting;
  }

  see(on: boolean): Promise<unknown> {
    if (!on && this.#acting) return Promise.resolve();
    this.#frames.seeFocused(on);
    return this.#page
      .ask((session) => session.send('Emulation.setFocusEmulationEnabled', { enabled: on }))
      .catch(() => {});
  }

  /** Chromium gives the keyboard to a page as it hands it a press; without a button the page itself sees nothing. */
  takeKeyboard(): Promise<unknown> {
    const press = { type: 'mousePressed' as const, x: 0, y: 0, button: 'none' as const };
    return this.#page
      .ask((session) => {
        const taken = session.send('Input.dispatchMouseEvent', press);
        // Else Chromium takes the person's next drag for one by protocol, and it never ends.
        session.post('Input.dispatchMouseEvent', { ...press, type: 'mouseReleased' });
        return taken;
      })
      .catch(() => {});
  }

  hasOpenList(): Promise<unknown> {
    return this.#page.ask((session) => evaluate(session, 'document.activeElement?.matches("select:open") ?? false'));
  }

  /** After the keyboard was elsewhere Chromium goes on sending composed text there, until the field says something new. */
  wakeInputMethod(): void {
    this.#page.run((session) => session.post('Runtime.evaluate', { expression: callText(announceField) }));
  }
}
