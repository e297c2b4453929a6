import type { BrowserWindow, Engine, LoadError, Session } from '../../engine/contract.js';
import { TITLE_USER_AGENT } from './curl-title.js';
import { collapseSpace } from './html-title.js';

const PARTITION = 'quor:link-titles';
const RENDER_TITLE_MAX_CONCURRENT = 2;
const RENDER_TITLE_TIMEOUT_MS = 8000;
/** Pages often set their title again soon after. */
const RENDER_TITLE_GRACE_MS = 700;
/** Some sites show visitors from a search their full page. */
const REFERRER = 'https://www.google.com/';
const RENDER_TITLE_BLOCKED_RESOURCES = new Set<string>([
  'cspReport',
  'font',
  'imageset',
  'media',
  'object',
  'ping',
  'stylesheet',
]);
/** Not the shell's own schemes, which answer with the user's files. */
const WEB_ADDRESS = /^(?:https?|wss?|data|blob):/i;
/** The page has begun another load by itself, whose title follows. */
const ERR_ABORTED = -3;

type TitleEngine = Pick<Engine, 'app' | 'session' | 'BrowserWindow'>;

/**
 * Reads the title that a page ends up with once its scripts have run. Anyone can put a link into a chat, and nobody has
 * clicked it: the page stays hidden and gets nothing but the requests that a title needs.
 */
export class TitlePages {
  readonly #engine: TitleEngine;
  readonly #timeoutMs: number;
  #linkTitleSession: Session | null = null;
  #running = 0;
  readonly #renderTitleQueue: (() => void)[] = [];

  constructor(engine: TitleEngine, timeoutMs = RENDER_TITLE_TIMEOUT_MS) {
    this.#engine = engine;
    this.#timeoutMs = timeoutMs;
  }

  /** Never rejects. */
  async fetchHtmlTitleWithRenderer(url: string): Promise<string> {
    if (this.#running < RENDER_TITLE_MAX_CONCURRENT) this.#running += 1;
    else await new Promise<void>((resolve) => this.#renderTitleQueue.push(resolve));
    try {
      const window = this.#openHiddenWindow();
      return window ? await readTitle(window, url, this.#timeoutMs) : '';
    } finally {
      const next = this.#renderTitleQueue.shift();
      if (next) next();
      else this.#running -= 1;
    }
  }

  #openHiddenWindow(): BrowserWindow | null {
    const { app, BrowserWindow, session } = this.#engine;
    if (!app.isReady()) return null;
    try {
      this.#linkTitleSession ??= restrict(session.fromPartition(PARTITION, { cache: false }));
      return new BrowserWindow({
        show: false,
        width: 1280,
        height: 800,
        webPreferences: {
          session: this.#linkTitleSession,
          sandbox: true,
          contextIsolation: true,
          nodeIntegration: false,
          disableDialogs: true,
        },
      });
    } catch {
      // A link without a title is still a link.
      return null;
    }
  }
}

function restrict(session: Session): Session {
  session.webRequest.onBeforeRequest(({ url, resourceType }, callback) =>
    callback({ cancel: RENDER_TITLE_BLOCKED_RESOURCES.has(resourceType) || !WEB_ADDRESS.test(url) }),
  );
  session.setPermissionRequestHandler((_page, _permission, callback) => callback(false));
  session.setPermissionCheckHandler(() => false);
  session.on('will-download', (event) => event.preventDefault());
  return session;
}

function readTitle(window: BrowserWindow, url: string, timeoutMs: number): Promise<string> {
  const page = window.webContents;
  return new Promise((resolve) => {
    let grace: NodeJS.Timeout | undefined;
    let finished = false;
    const finish = (title: string) => {
      if (finished) return;
      finished = true;
      clearTimeout(limit);
      clearTimeout(grace);
      resolve(collapseSpace(title));
      if (!window.isDestroyed()) window.destroy();
    };
    const finishWithTitle = () => finish(page.isDestroyed() ? '' : page.getTitle());
    const limit = setTimeout(finishWithTitle, timeoutMs).unref();
    const settle = () => {
      clearTimeout(grace);
      if (!finished) grace = setTimeout(finishWithTitle, RENDER_TITLE_GRACE_MS).unref();
    };
    const failed = (code: number | undefined) => code !== ERR_ABORTED && finish('');

    page.setWindowOpenHandler(() => ({ action: 'deny' }));
    page.on('page-title-updated', settle);
    page.on('did-finish-load', settle);
    page.on('did-fail-load', (_event, code, _text, _url, isMainFrame) => isMainFrame && failed(code));
    page.on('render-process-gone', () => finish(''));
    window.on('closed', () => finish(''));
    try {
      page.setAudioMuted(true);
    } catch {
      // Its media are never requested anyway.
    }
    // Loading may also fail at once.
    const load = async () => window.loadURL(url, { userAgent: TITLE_USER_AGENT, httpReferrer: REFERRER });
    load().catch((error: Partial<LoadError>) => failed(error.errno));
  });
}
