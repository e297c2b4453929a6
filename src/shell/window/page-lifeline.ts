import { errorText } from '../../base/text.js';
import type { BrowserWindow, ProcessGoneReason } from '../../engine/contract.js';

const RENDERER_RELOAD_WINDOW_MS = 60_000;
const RENDERER_RELOAD_MAX = 3;

export interface PageLifelineOptions {
  /** For a page that crashed by itself, not for one that was ended. */
  recordCrash(reason: ProcessGoneReason, exitCode: number): void;
  /** The visited pages must not stay over a dead one. Running work of the agent goes on. */
  onGone(): void;
  log(text: string): void;
  now?(): number;
}

/** Brings a crashed UI page back, but not for ever. One for the life of the process: a new window has no new budget. */
export class PageLifeline {
  readonly #options: PageLifelineOptions;
  #rendererReloadTimes: number[] = [];

  constructor(options: PageLifelineOptions) {
    this.#options = options;
  }

  watch(window: BrowserWindow): void {
    const { log, recordCrash, onGone } = this.#options;
    window.webContents.on('render-process-gone', (_event, { reason, exitCode }) => {
      log(`[renderer] render-process-gone reason=${reason} exitCode=${exitCode}`);
      const crashed = reason === 'crashed' || reason === 'oom';
      if (crashed) recordCrash(reason, exitCode);
      onGone();
      if (crashed && this.#mayReload()) this.#reload(window);
    });
  }

  #mayReload(): boolean {
    const { log, now = Date.now } = this.#options;
    const time = now();
    this.#rendererReloadTimes = this.#rendererReloadTimes.filter((past) => time - past < RENDERER_RELOAD_WINDOW_MS);
    const count = this.#rendererReloadTimes.length;
    if (count >= RENDERER_RELOAD_MAX) {
      log(
        `[renderer] suppressing reload: ${count} crashes within ${RENDERER_RELOAD_WINDOW_MS}ms (likely a crash loop)`,
      );
      return false;
    }
    this.#rendererReloadTimes.push(time);
    return true;
  }

  /** Not from inside the platform's report of the lost process. */
  #reload(window: BrowserWindow): void {
    setImmediate(() => {
      if (window.isDestroyed()) return;
      try {
        window.webContents.reload();
      } catch (error) {
        this.#options.log(`[renderer] reload after crash failed: ${errorText(error)}`);
      }
    });
  }
}
