import { errorText } from '../../base/text.js';
import type { App, BrowserWindow, EngineEvent, IpcEvent, WebContents } from '../../engine/contract.js';

/** Longest wait for the page to save its state. */
export const RENDERER_QUIT_FLUSH_TIMEOUT_MS = 1250;

const BEFORE_QUIT_CHANNEL = 'quor:lifecycle:before-quit';

/** What the quit ends, in this order. The browser runtime closes before the backend, which calls it, gets its signal. */
export const TEARDOWN_STEPS = [
  'terminals',
  'support maintenance',
  'memory governor',
  'log',
  'preview watchers',
  'browser runtime',
  'backend',
] as const;
export type Teardown = Record<(typeof TEARDOWN_STEPS)[number], () => void>;

export interface QuitOptions {
  app: Pick<App, 'quit'>;
  getMainWindow(): BrowserWindow | null;
  teardown: Teardown;
  log(text: string): void;
  platform?: NodeJS.Platform;
}

/** Holds the first quit request for a moment so that the page can save, then ends everything once. */
export class QuitSequence {
  readonly #options: QuitOptions;
  #isAppQuitting = false;
  #appShutdownFinalized = false;
  /** Only moves forward. */
  #rendererQuitFlushState: 'idle' | 'waiting' | 'released' = 'idle';
  #rendererQuitFlushWebContents: WebContents | null = null;
  #rendererQuitFlushTimer: NodeJS.Timeout | undefined;

  constructor(options: QuitOptions) {
    this.#options = options;
  }

  /** Set by the first request, also while that one is held, and never cleared. */
  get isAppQuitting(): boolean {
    return this.#isAppQuitting;
  }

  /** For every "before-quit" of the application. */
  readonly onQuitRequested = (event: EngineEvent): void => {
    this.#isAppQuitting = true;
    if (!this.requestRendererQuitFlush(event)) this.finalizeAppShutdown();
  };

  /**
   * For every "close" of the main window; answers whether the close was cancelled. Where closing the window quits, the
   * quit is asked first: the page must still be there to save.
   */
  holdWindowClose(event: EngineEvent): boolean {
    const { app, platform = process.platform } = this.#options;
    const waiting = this.#rendererQuitFlushState === 'waiting';
    const quitsInstead = platform !== 'darwin' && !this.#isAppQuitting && this.usableRendererForQuitFlush() !== null;
    if (!waiting && !quitsInstead) return false;
    event.preventDefault();
    if (!waiting) app.quit();
    return true;
  }

  /** A page that has not loaded its document yet can't answer, and has nothing to save. */
  usableRendererForQuitFlush(): WebContents | null {
    const window = this.#options.getMainWindow();
    if (!window || window.isDestroyed()) return null;
    const page = window.webContents;
    if (!page || page.isDestroyed() || page.isCrashed() || !page.getURL() || page.isLoadingMainFrame?.()) return null;
    return page;
  }

  /** Answers whether it cancelled the quit request. */
  requestRendererQuitFlush(event: EngineEvent): boolean {
    if (this.#rendererQuitFlushState === 'released' || this.#appShutdownFinalized) return false;
    if (this.#rendererQuitFlushState === 'waiting') {
      event.preventDefault();
      return true;
    }
    const page = this.usableRendererForQuitFlush();
    if (!page) return false;
    event.preventDefault();
    this.#rendererQuitFlushState = 'waiting';
    this.#rendererQuitFlushWebContents = page;
    this.#rendererQuitFlushTimer = setTimeout(
      () => this.releaseRendererQuitFlush('timeout'),
      RENDERER_QUIT_FLUSH_TIMEOUT_MS,
    );
    try {
      page.send(BEFORE_QUIT_CHANNEL, { timeoutMs: RENDERER_QUIT_FLUSH_TIMEOUT_MS });
    } catch (error) {
      this.#options.log(`[lifecycle] renderer quit flush request failed: ${errorText(error)}`);
      this.releaseRendererQuitFlush('send-failed');
    }
    return true;
  }

  /** For the page's message that it has saved. */
  readonly onQuitFlushComplete = (event: IpcEvent): void => {
    if (this.isExpectedRendererQuitFlushSender(event)) this.releaseRendererQuitFlush('renderer-ack');
    else this.#options.log('[lifecycle] ignored quit flush acknowledgement from an unexpected renderer');
  };

  isExpectedRendererQuitFlushSender({ sender, senderFrame }: IpcEvent): boolean {
    const page = this.#rendererQuitFlushWebContents;
    if (this.#rendererQuitFlushState !== 'waiting' || !page || page.isDestroyed() || sender !== page) return false;
    return !senderFrame || senderFrame === page.mainFrame;
  }

  releaseRendererQuitFlush(reason: 'renderer-ack' | 'timeout' | 'send-failed'): boolean {
    if (this.#rendererQuitFlushState !== 'waiting') return false;
    clearTimeout(this.#rendererQuitFlushTimer);
    this.#rendererQuitFlushState = 'released';
    this.#rendererQuitFlushWebContents = null;
    this.#options.log(`[lifecycle] renderer quit flush released (${reason})`);
    // Not from inside the handler of the request that was held.
    setImmediate(() => this.#options.app.quit());
    return true;
  }

  finalizeAppShutdown(): void {
    if (this.#appShutdownFinalized) return;
    this.#appShutdownFinalized = true;
    for (const name of TEARDOWN_STEPS) {
      try {
        this.#options.teardown[name]();
      } catch (error) {
        // One failed step must not leave the backend or a terminal running.
        this.#options.log(`[lifecycle] teardown failed at ${name}: ${errorText(error)}`);
      }
    }
  }
}
