import { errorText, textOf } from '../../base/text.js';
import type { NativeView, PageContents, PageLoadOptions, PageReferrer, PostedPart, TabViewOptions } from './types.js';

type PageOf<View extends NativeView> = NonNullable<View['webContents']>;

export interface PopupControllerOptions<View extends NativeView> {
  sessions: {
    hasSession(sessionId: string): boolean;
    sessionInstanceId(sessionId: string): number | null;
    runtimeSnapshot(sessionId: string): { tabs: readonly string[] } | null;
    appendTab(
      sessionId: string,
      options: { activate: boolean; url: string },
    ): { ok: boolean; tabId?: string | null | undefined };
  };
  resourceGovernor: {
    touch(tabId: string, reason: 'popup-opened'): void;
    /** May evict any view that nothing protects. */
    evictToAdmit(): unknown;
  };
  getView(tabId: string): View | null | undefined;
  /** The number of registered page views. */
  getViewCount(): number;
  /** Wraps the given page, or builds a view with the given preferences. */
  createView(page: PageOf<View> | undefined, preferences: object): View;
  createTabView(tabId: string, sessionId: string, url: string, options: TabViewOptions & { view: View }): unknown;
  ensureRuntime(): { registerWorkbench(tabId: string): unknown };
  setActiveTab(sessionId: string, tabId: string, source: 'page'): boolean;
  cleanupFailedTabCreation(sessionId: string, tabId: string, view: View | null, instanceId: number | null): unknown;
  syncTopology(sessionId: string, extra: { source: 'page' }): unknown;
  isSessionOperating(sessionId: string): boolean;
  log?(line: string): void;
  maxTabsPerSession: number;
  maxTotalViews: number;
  /** Length of the flood window in milliseconds. */
  windowMs?: number;
  /** Requests of one session that pass within the flood window. */
  windowOpenLimit?: number;
}

/** A page's request for a new window, as the opening tab's watchdog hands it over. */
export interface PagePopupRequest<Page extends PageContents = PageContents> {
  details: PopupDetails;
  openerWebContents: Page;
  sessionId: string;
  sourceTabId: string;
}

export interface PopupDetails {
  url?: string;
  disposition?: string;
  referrer?: PageReferrer;
  postBody?: { contentType?: string; data?: PostedPart[]; boundary?: string };
}

/** The answer that goes back to the engine. */
export type PagePopupResponse<Page extends PageContents = PageContents> =
  | { action: 'deny' }
  | {
      action: 'allow';
      outlivesOpener: true;
      overrideBrowserWindowOptions: { show: false; webPreferences: PopupPreferences };
      /** Null or an exception: no tab opens, and the engine closes the popup's page. */
      createWindow(options: PopupWindowOptions<Page>): Page | null;
    };

export interface PopupPreferences {
  partition: string;
  sandbox: true;
  contextIsolation: true;
  nodeIntegration: false;
  backgroundThrottling: boolean;
}

export interface PopupWindowOptions<Page extends PageContents = PageContents> {
  /** The popup's page when the engine has already made it. It keeps its opener, its posted body and what was written into it. */
  webContents?: Page;
  webPreferences?: object;
}

const FLOOD_WARNING_INTERVAL_MS = 3000;

/** Turns a page's request for a new window into a tab of the page's session, within the caps and a flood limit. */
export class BrowserPopupController<View extends NativeView> {
  private readonly options: PopupControllerOptions<View>;
  private readonly log: (line: string) => void;
  private readonly windowMs: number;
  private readonly windowOpenLimit: number;
  /** Session id → times of its recent requests. */
  private readonly openTimes = new Map<string, number[]>();
  private readonly floodWarnings = new Map<string, number>();

  constructor(options: PopupControllerOptions<View>) {
    this.options = options;
    this.log = (line) => options.log?.(line);
    this.windowMs = options.windowMs ?? 2000;
    this.windowOpenLimit = options.windowOpenLimit ?? 24;
  }

  /** Answers inside the engine's window-open handling. */
  create(asked: PagePopupRequest<PageOf<View>>): PagePopupResponse<PageOf<View>> {
    const request = { ...asked, sessionId: textOf(asked.sessionId), sourceTabId: textOf(asked.sourceTabId) };
    const { sessionId, sourceTabId } = request;
    const { sessions, maxTabsPerSession } = this.options;
    const deny = { action: 'deny' } as const;
    if (!sessionId || !sourceTabId || !sessions.hasSession(sessionId) || !this._isOpenerLive(request)) return deny;
    // Counts every request that gets here, refused ones too: a page that goes on asking stays refused.
    if (this._isFlooding(sessionId)) return deny;
    if ((sessions.runtimeSnapshot(sessionId)?.tabs.length ?? 0) >= maxTabsPerSession) return deny;
    const webPreferences = this._preferences(sessionId);
    return {
      action: 'allow',
      outlivesOpener: true,
      overrideBrowserWindowOptions: { show: false, webPreferences },
      createWindow: (options) =>
        this._adoptPopup(request, options.webContents, options.webPreferences ?? webPreferences),
    };
  }

  clearSession(sessionId: string): void {
    this.openTimes.delete(textOf(sessionId));
    this.floodWarnings.delete(textOf(sessionId));
  }

  private _preferences(sessionId: string): PopupPreferences {
    return {
      partition: `persist:quor-browser-${sessionId}`,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      backgroundThrottling: !this.options.isSessionOperating(sessionId),
    };
  }

  private _isOpenerLive({ openerWebContents, sourceTabId }: PagePopupRequest<PageOf<View>>): boolean {
    const page = this.options.getView(sourceTabId)?.webContents;
    return page !== undefined && page === openerWebContents && !page.isDestroyed();
  }

  private _isFlooding(sessionId: string): boolean {
    const now = Date.now();
    const times = (this.openTimes.get(sessionId) ?? []).filter((time) => now - time < this.windowMs);
    times.push(now);
    this.openTimes.set(sessionId, times);
    if (times.length <= this.windowOpenLimit) return false;
    if (now - (this.floodWarnings.get(sessionId) ?? Number.NEGATIVE_INFINITY) > FLOOD_WARNING_INTERVAL_MS) {
      this.floodWarnings.set(sessionId, now);
      this.log(`window.open flood from session ${sessionId}: ${times.length} in ${this.windowMs}ms - throttling`);
    }
    return true;
  }

  /** The opener may have gone since `create`, and the admission may evict it: it is checked before and after. */
  private _adoptPopup(
    request: PagePopupRequest<PageOf<View>>,
    guest: PageOf<View> | undefined,
    preferences: object,
  ): PageOf<View> | null {
    const { sessionId, sourceTabId, details } = request;
    const { sessions, resourceGovernor, maxTotalViews } = this.options;
    if (!this._isOpenerLive(request) || !sessions.hasSession(sessionId)) {
      throw new Error('Popup opener is no longer available');
    }
    // The touch protects the opener from the eviction that follows.
    resourceGovernor.touch(sourceTabId, 'popup-opened');
    resourceGovernor.evictToAdmit();
    if (!this._isOpenerLive(request)) return this._refuse('opener was released during admission');
    if (this.options.getViewCount() >= maxTotalViews) {
      return this._refuse(`browser view limit reached (${maxTotalViews})`);
    }
    const url = details.url || 'about:blank';
    const { ok, tabId } = sessions.appendTab(sessionId, { activate: false, url });
    if (!ok || !tabId) return this._refuse('unable to reserve popup tab');

    const instanceId = sessions.sessionInstanceId(sessionId);
    let view: View | null = null;
    try {
      if (guest?.isDestroyed()) throw new Error('Popup guest WebContents is unavailable');
      view = this.options.createView(guest, preferences);
      const page = view.webContents;
      if (!page) throw new Error('Popup guest WebContents is unavailable');
      this.options.createTabView(tabId, sessionId, url, {
        admitted: true,
        allowBlankReady: url === 'about:blank',
        loadInitial: false,
        view,
      });
      this.options.ensureRuntime().registerWorkbench(tabId);
      if (details.disposition === 'background-tab') {
        this.options.syncTopology(sessionId, { source: 'page' });
      } else if (!this.options.setActiveTab(sessionId, tabId, 'page')) {
        throw new Error('Unable to activate popup tab');
      }
      if (!guest) void this._loadDeferredPopup(page, url, details);
      return page;
    } catch (error) {
      this.options.cleanupFailedTabCreation(sessionId, tabId, view, instanceId);
      return this._refuse(errorText(error));
    }
  }

  private _refuse(reason: string): null {
    this.log(`popup denied: ${reason}`);
    return null;
  }

  /** The one load of a popup that came without a page of its own. A failure leaves the tab with what the page shows. */
  private async _loadDeferredPopup(page: PageContents, url: string, details: PopupDetails): Promise<void> {
    try {
      await page.loadURL(url, popupLoadOptions(details));
    } catch (error) {
      this.log(`deferred popup load failed: ${errorText(error)}`);
    }
  }
}

function popupLoadOptions({ referrer, postBody }: PopupDetails): PageLoadOptions {
  const options: PageLoadOptions = {};
  if (referrer) options.httpReferrer = referrer;
  if (!Array.isArray(postBody?.data)) return options;
  options.postData = postBody.data;
  const { contentType, boundary } = postBody;
  if (contentType) {
    const needsBoundary = boundary && !/boundary=/i.test(contentType);
    options.extraHeaders = `Content-Type: ${contentType}${needsBoundary ? `; boundary=${boundary}` : ''}`;
  }
  return options;
}
