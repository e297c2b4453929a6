import { errorText } from '../../../base/text.js';
import type { Listener, WebContents, WebContentsEvents, WebContentsView } from '../../../engine/contract.js';
import {
  isAbortedNavigationFailure,
  PendingNavigationAttempts,
  sameNavigationUrl,
  type TabMeta,
} from '../../model/index.js';
import { applyFitZoom, paneBounds } from '../pane.js';
import { getBrowserViewNavState } from '../user-navigation.js';
import type { BrowserWorkbench } from '../workbench.js';
import { initialLoadFailed, pageDestroyed, pageProcessGone } from './crash-recovery.js';
import { FaviconTracker } from './favicon-tracker.js';
import { FirstFrameFence } from './first-frame-fence.js';

export interface TabPageOptions {
  tabId: string;
  sessionId: string;
  viewEpoch: number;
  /** The tab's revision when the view was built. */
  documentRevision: number;
  initialUrl: string;
  /** A popup's page, which has loaded by itself. */
  isAdopted: boolean;
}

/**
 * One native page of a tab. Its events drive what the model knows of the tab: which document it shows, whether that may be
 * seen, how its load ended, its address and icon. Once the registry holds another view for the tab, they change nothing.
 */
export class TabPage {
  readonly host: BrowserWorkbench;
  readonly view: WebContentsView;
  readonly page: WebContents;
  readonly options: TabPageOptions;
  /** For the presentation controller: whose page this is. */
  readonly address: { workbenchId: string; tabId: string; epoch: number };
  /** One more for each new document that the main frame sets out for. */
  navigationEpoch = 0;
  /** The navigation that brought the document in place; a newer one may be under way. */
  documentEpoch = 0;
  /** The document in place is a server's failure, which is told of and never shown. */
  isServerFailure = false;
  /** The navigations that have neither committed nor failed yet. */
  readonly attempts = new PendingNavigationAttempts({ limit: 16 });
  /** The first load has not settled. */
  isInitialLoadPending: boolean;
  /** The navigation that the first load started, once seen. */
  initialLoadAttemptEpoch: number | null = null;
  readonly favicon: FaviconTracker;
  readonly fence: FirstFrameFence;
  #isAdoptedGuestSettled: boolean;

  constructor(host: BrowserWorkbench, view: WebContentsView, options: TabPageOptions) {
    if (!view.webContents) throw new Error('The page is gone');
    this.host = host;
    this.view = view;
    this.page = view.webContents;
    this.options = options;
    this.address = { workbenchId: options.sessionId, tabId: options.tabId, epoch: options.viewEpoch };
    this.isInitialLoadPending = !options.isAdopted;
    this.#isAdoptedGuestSettled = !options.isAdopted;
    this.favicon = new FaviconTracker(this);
    this.fence = new FirstFrameFence(this);
    this.#listen();
  }

  /** The registry still holds this view for the tab. */
  get isCurrent(): boolean {
    return this.host.browserViews.get(this.options.tabId) === this.view;
  }

  get documentRevision(): number {
    return this.host.documentRevisionByView.get(this.options.tabId) ?? 0;
  }

  set documentRevision(revision: number) {
    this.host.documentRevisionByView.set(this.options.tabId, revision);
  }

  /** Null when the tab is not presented any more. */
  get presented() {
    return this.host.browserPresentation.tabSnapshot(this.options.sessionId, this.options.tabId);
  }

  /** Resolves whether the first load succeeded, at once for an adopted page. */
  async start(): Promise<boolean> {
    if (this.options.isAdopted) {
      setImmediate(() => this.settleAdoptedGuestIfReady());
      return true;
    }
    try {
      await Promise.race([this.page.loadURL(this.options.initialUrl), this.#lost()]);
    } catch (error) {
      initialLoadFailed(this, error);
      return false;
    }
    this.isInitialLoadPending = false;
    if (this.initialLoadAttemptEpoch !== null) this.attempts.consumeEpoch(this.initialLoadAttemptEpoch);
    return true;
  }

  /** Tells the UI where the session's active tab is. What a page does by itself never renews its retention. */
  pushNavState(): void {
    if (!this.isCurrent) return;
    const { host } = this;
    const { sessionId, tabId } = this.options;
    const url = this.page.isDestroyed() ? '' : this.page.getURL();
    if (url && url !== 'about:blank') host.lastUrlByView.set(tabId, url);
    applyFitZoom(host, this.view);
    this.#sendNavState();
    host.browserSessionProjector.emit(sessionId);
  }

  /** Only a page within the window can paint the frame that it is shown with. */
  ensureLoadSurfaceAttached(): void {
    const { host, view, options } = this;
    if (host.browserViewLifecycle.isAttached(view)) return;
    try {
      view.setBounds(paneBounds(host, options.sessionId));
    } catch (error) {
      host._browserLog(`browser view load bounds failed for ${options.tabId}: ${errorText(error)}`);
    }
    host.browserViewLifecycle.prepare(view);
  }

  /** A popup's first document may have been ready before anybody listened. False until it is. */
  settleAdoptedGuestIfReady(): boolean {
    const { host, page } = this;
    if (this.#isAdoptedGuestSettled || !this.isCurrent || page.isDestroyed()) return false;
    if (page.isLoadingMainFrame?.() ?? page.isLoading()) return false;
    this.#isAdoptedGuestSettled = true;
    const url = page.getURL() || 'about:blank';
    this.documentRevision = Math.max(this.documentRevision, this.options.documentRevision + 1);
    const { documentRevision } = this;
    if (host.browserPresentation.adoptReadyDocument({ ...this.address, documentRevision, url })) this.favicon.bind();
    if (url !== 'about:blank') this.#storeMeta({ url });
    this.pushNavState();
    return true;
  }

  #listen(): void {
    // The only event that is no longer about a page that lives.
    this.page.once('destroyed', () => {
      if (this.isCurrent) pageDestroyed(this);
    });
    this.#on('did-start-navigation', ({ isMainFrame, isSameDocument }, url) => {
      if (isMainFrame && !isSameDocument) this.#navigationStarted(url);
    });
    this.#on('did-redirect-navigation', ({ isMainFrame }, url) => {
      if (isMainFrame && url && !isErrorDocument(url)) this.attempts.addAlias(this.navigationEpoch, url);
    });
    this.#on('did-start-loading', () => {
      this.host.browserPresentation.markLoading({ ...this.address, navigationEpoch: this.navigationEpoch });
      this.pushNavState();
    });
    this.#on('did-stop-loading', () => {
      this.host.browserPresentation.markStopped(this.address);
      // Nobody reports the document of a load that was stopped as parsed. It is shown as far as it came.
      if (this.documentEpoch && !this.presented?.hasUsableDocument) this.fence.arm();
      if (this.documentEpoch < this.navigationEpoch && !this.presented?.error) this.favicon.restore();
      this.pushNavState();
    });
    this.#on('focus', () => this.#returnFocusWhileLoading());
    this.#on('did-navigate', (_event, url, status, statusText) =>
      this.#committed(url || this.page.getURL(), status, statusText),
    );
    this.#on('did-navigate-in-page', (_event, url, isMainFrame) => {
      if (!isMainFrame || isErrorDocument(url)) return;
      this.host.browserPresentation.markInPage({ ...this.address, url });
      this.#storeMeta({ url });
      this.pushNavState();
    });
    this.#on('page-title-updated', () => this.pushNavState());
    this.#on('page-favicon-updated', (_event, urls) => this.favicon.reported(urls));
    this.#on('did-fail-provisional-load', (_event, code, description, url, isMainFrame) => {
      if (isMainFrame) this.#loadFailed(code, description, url);
    });
    this.#on('dom-ready', () => {
      applyFitZoom(this.host, this.view);
      this.fence.arm();
    });
    this.#on('did-finish-load', () => {
      applyFitZoom(this.host, this.view);
      if (!this.presented?.hasUsableDocument) this.fence.arm();
      this.settleAdoptedGuestIfReady();
    });
    // The tab lets go of the page there, and whoever watches the page still has to hear of its end.
    this.#on('render-process-gone', (_event, { reason }) => queueMicrotask(() => pageProcessGone(this, reason)));
  }

  /** Rejects with the page's end: the load of a crashed page never settles. */
  #lost(): Promise<never> {
    return new Promise((_resolve, reject) => {
      const lost = () => reject(new Error('The page is gone'));
      this.page.once('render-process-gone', lost);
      this.page.once('destroyed', lost);
    });
  }

  #on<Name extends keyof WebContentsEvents>(name: Name, handle: Listener<WebContentsEvents[Name]>): void {
    const listener = (...args: never[]) => {
      if (this.isCurrent) (handle as (...args: never[]) => void)(...args);
    };
    this.page.on(name, listener as Listener<WebContentsEvents[Name]>);
  }

  #sendNavState(): void {
    const { host, options } = this;
    const state = getBrowserViewNavState(host, options.sessionId);
    host._sendBrowserEvent('nav.state', { id: options.sessionId, ...state });
  }

  #navigationStarted(url: string): void {
    if (isErrorDocument(url)) return;
    this.fence.cancel();
    this.navigationEpoch += 1;
    const { navigationEpoch } = this;
    this.attempts.begin({ epoch: navigationEpoch, url });
    if (this.isInitialLoadPending && sameNavigationUrl(url, this.options.initialUrl)) {
      this.initialLoadAttemptEpoch ??= navigationEpoch;
    }
    this.host.browserPresentation.beginNavigation({ ...this.address, navigationEpoch });
    this.favicon.invalidate({ forcePublish: true });
    // No further event tells that a page loads which was still loading when it set out for the next document.
    this.#sendNavState();
    this.ensureLoadSurfaceAttached();
  }

  #committed(url: string, status: number, statusText: string): void {
    if (isErrorDocument(url)) return;
    const { browserPresentation } = this.host;
    const { address, navigationEpoch } = this;
    this.attempts.consumeEpoch(navigationEpoch);
    this.documentEpoch = navigationEpoch;
    this.isServerFailure = Number.isInteger(status) && status >= 500 && status <= 599;
    this.favicon.invalidate({ publish: false });
    this.documentRevision += 1;
    const { documentRevision } = this;
    if (browserPresentation.markCommitted({ ...address, navigationEpoch, documentRevision, url })) this.favicon.bind();
    // Also the title: a page without one must not go under that of the page before.
    this.#storeMeta({ url, title: '', favicon: '' });
    if (this.isServerFailure) {
      const detail = statusText.trim();
      const description = `HTTP ERROR ${status}${detail ? `: ${detail}` : ''}`;
      const error = { code: status, description, url };
      if (!browserPresentation.markFailed({ ...address, navigationEpoch, error })) return;
    }
    this.pushNavState();
  }

  /** A failure belongs to the navigation that it ends; one that nobody recorded belongs to none. */
  #loadFailed(code: number, description: string, failedUrl: string): void {
    const aborted = isAbortedNavigationFailure(code);
    const currentEpoch = this.presented?.navigationEpoch;
    const attempt = this.attempts.consumeFailure(failedUrl, { aborted, ...(currentEpoch ? { currentEpoch } : {}) });
    if (!attempt || aborted || attempt.epoch !== currentEpoch) return;
    this.favicon.invalidate();
    const error = { code, description: description || 'ERR_FAILED', url: failedUrl || this.page.getURL() };
    const accepted = this.host.browserPresentation.markFailed({
      ...this.address,
      navigationEpoch: attempt.epoch,
      error,
    });
    this.fence.cancel();
    if (accepted) this.pushNavState();
  }

  #storeMeta(meta: Partial<TabMeta>): void {
    const { sessionId, tabId } = this.options;
    const { changed } = this.host.browserSessionController.patchTabMeta(sessionId, tabId, meta);
    if (changed) this.host._syncSessionTopology(sessionId, { source: 'page' });
  }

  /** A page that loads must not take the keys of somebody who is typing in the UI. */
  #returnFocusWhileLoading(): void {
    const window = this.host.mainWindow;
    if (!window || !this.presented?.loading) return;
    this.host._browserLog(`[focus-guard] ${this.options.tabId} auto-grabbed focus mid-load → returned to app DOM`);
    window.webContents.focus();
  }
}

/** The engine's own page in place of one that could not be loaded. */
export function isErrorDocument(url: string): boolean {
  return url.startsWith('chrome-error://');
}
