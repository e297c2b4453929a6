// The workbench model's controllers, wired as the host wires them, over pages and a runtime that only keep records.
import {
  BrowserNavigationController,
  BrowserPopupController,
  BrowserPresentationController,
  BrowserResourceGovernor,
  BrowserSessionController,
  BrowserSessionProjector,
  BrowserTabManager,
  BrowserViewLifecycle,
  createFaviconDocumentGate,
  type FaviconInspection,
  isAbortedNavigationFailure,
  type NativeView,
  PendingNavigationAttempts,
  type PresentationSnapshot,
  resolveCurrentDocumentFavicon,
  type SessionTabGroup,
  type SurfaceRect,
  type TabViewOptions,
} from '../../../src/workbench/model/index.js';
import { FakePage, FakeView } from './fake-view.js';

/**
 * Three crashes are answered with a rebuild; the fourth gives the view up.
 */
const MAX_CRASHES = 3;
/**
 * In these phases the front tab's view stays prepared while it may not be shown yet; in the others
 * it is detached.
 */
const ATTACHED_PHASES = ['blank', 'preparing', 'loading'];

/** What a page event brings along, by the engine's name of the event. */
export interface PageEvents {
  'did-start-loading': undefined;
  'did-start-navigation': { url: string };
  'did-redirect-navigation': { url: string };
  'did-navigate': { url: string; status?: number };
  'did-navigate-in-page': { url: string };
  'did-fail-provisional-load': { code: number; description: string; url: string };
  'did-stop-loading': undefined;
  'page-title-updated': { title: string };
  'page-favicon-updated': { candidates: string[]; inspection: FaviconInspection };
  /** The document has produced its first frame. */
  'first-frame': undefined;
  'render-process-gone': undefined;
  /** The page closed itself. */
  destroyed: undefined;
}

/**
 * Belongs to one view, not to the tab: a rebuilt tab gets a new state with its navigation count
 * back at 0.
 */
interface PageState {
  sessionId: string;
  /**
   * Fixed for the life of the view and sent along with its events, so the presentation can tell
   * them from those of a later view.
   */
  viewEpoch: number;
  navigationEpoch: number;
  attempts: PendingNavigationAttempts;
  gate: ReturnType<typeof createFaviconDocumentGate>;
}

export interface ThinHostOptions {
  maxTabsPerSession?: number;
  maxTotalViews?: number;
  liveViewBudget?: number;
  now?: () => number;
  /** Asked before each native build and each registration with the runtime. */
  fails?: (step: 'build' | 'register', tabId: string) => boolean;
  /** Whether a page dies inside the call that closes it; else it dies as one of the tasks. */
  closesAtOnce?: () => boolean;
}

/**
 * Holds the state that the controllers share and plays the engine, the runtime and the UI. Tests
 * call the controllers or pageEvent(), then run the tasks in an order of their choice and compare
 * the records.
 */
export class ThinHost {
  /**
   * This map and those below are handed to the tab manager by reference. They have to be changed
   * in place, since a new map would leave the two sides with different records.
   */
  readonly browserViews = new Map<string, FakeView>();
  readonly anchorBySession = new Map<string, string>();
  readonly deletedBrowserSessionIds = new Set<string>();
  /**
   * Goes up by one with each commit and outlives the view, so a rebuilt view continues from the
   * tab's last number.
   */
  readonly documentRevisionByView = new Map<string, number>();
  readonly faviconByView = new Map<string, string>();
  readonly lastHostRect = new Map<string, SurfaceRect>();
  /**
   * Set at each commit. It stands in for the address while a page is blank, and is the first
   * choice when a crashed tab is rebuilt.
   */
  readonly lastUrlByView = new Map<string, string>();
  readonly overviewTileIds = new Set<string>();
  readonly overviewTileRects = new Map<string, SurfaceRect>();
  readonly recoveringSessions = new Set<string>();
  /**
   * Filled with zeros in pageCrashed(), where just the number of entries counts.
   */
  readonly viewCrashTimes = new Map<string, number[]>();
  readonly viewEpochById = new Map<string, number>();

  /** Every view ever built, in order. */
  readonly views: FakeView[] = [];
  /**
   * In stacking order: a view that is added again moves to the end.
   */
  readonly children: FakeView[] = [];
  readonly operating = new Set<string>();
  readonly reaped: string[] = [];
  readonly interventions: unknown[] = [];
  /** Everything that the UI was sent, as it was at that moment. */
  readonly sent: { type: string; payload: Record<string, unknown> }[] = [];
  readonly log: string[] = [];
  /** The runtime's tab records and its copy of the topology. */
  readonly registered = new Map<string, FakeView>();
  readonly mirror = new Map<string, SessionTabGroup>();
  /** What settles later: promises, dying pages, next turns. A test runs them in any order. */
  readonly tasks: (() => void)[] = [];
  foreground: string | null = null;

  /**
   * Made as a field so that it exists before the constructor body hands it to the other
   * controllers.
   */
  readonly sessions = new BrowserSessionController();
  readonly governor: BrowserResourceGovernor;
  readonly lifecycle: BrowserViewLifecycle;
  readonly presentation: BrowserPresentationController;
  readonly navigation: BrowserNavigationController;
  readonly popups: BrowserPopupController<FakeView>;
  readonly projector: BrowserSessionProjector;
  readonly tabs: BrowserTabManager;

  /**
   * Keyed by view rather than tab id, so a replaced view can't pick up its successor's state, and
   * an entry can go once its view is no longer used.
   */
  private readonly pages = new WeakMap<FakeView, PageState>();
  private readonly initialLoads = new WeakMap<NativeView, Promise<void>>();
  /**
   * Reaps under way, by session. An entry is removed when its reap finishes.
   */
  private readonly reaps = new Map<string, Promise<void>>();
  private readonly maxTotalViews: number;

  /**
   * The controllers refer to each other in a circle. Those needed as objects are built first; the
   * rest are reached through arrow functions that look up this.tabs or this.projector when called.
   * Calling one of these before the constructor ends would find undefined.
   */
  constructor(private readonly options: ThinHostOptions = {}) {
    const { children, sessions } = this;
    const maxTabsPerSession = options.maxTabsPerSession ?? 20;
    const maxTotalViews = options.maxTotalViews ?? 40;
    this.maxTotalViews = maxTotalViews;
    const log = (line: string): number => this.log.push(line);
    const getView = (tabId: string): FakeView | null => this.browserViews.get(tabId) ?? null;
    const emit = (type: string, payload: object): void => {
      // Cloned at once, because the sender may go on changing the object and a shared reference
      // would rewrite what was recorded.
      this.sent.push({ type, payload: structuredClone(payload) as Record<string, unknown> });
    };
    const isSessionOperating = (id: string): boolean => this.operating.has(id);
    const runtime = {
      registerWorkbench: (tabId: string): void => {
        const view = getView(tabId);
        // A view whose page has gone is refused just like an injected failure, and with the same
        // message.
        if (!view?.webContents || options.fails?.('register', tabId)) throw new Error(`No page for ${tabId}`);
        this.registered.set(tabId, view);
      },
      unregisterWorkbench: (tabId: string): Promise<void> => {
        // The record is gone at once, while the returned promise waits for a task. Tests can
        // therefore run other work between the two.
        this.registered.delete(tabId);
        return this.later();
      },
      syncSessionTabs: (id: string, group: SessionTabGroup | null): void => {
        // A null group means that the session is gone, and takes its entry out.
        if (group) this.mirror.set(id, group);
        else this.mirror.delete(id);
      },
    };

    this.governor = new BrowserResourceGovernor({
      getLiveViewIds: () => this.browserViews.keys(),
      // A session's active tab gets a class of its own even when the session is in the background.
      getRetentionClass: (id) => (sessions.activeTabId(sessionOf(id)) === id ? 'background-active' : 'inactive'),
      canEvict: (id) => this.canEvict(id),
      evict: (id) => this.evictView(id),
      // Memory readings are fixed at zero so that results don't depend on the machine running the
      // test.
      getTotalRssMB: () => 0,
      getTotalMemoryBytes: () => 0,
      env: { QUOR_LIVE_VIEW_BUDGET: String(options.liveViewBudget ?? 100) },
      ...(options.now ? { now: options.now } : {}),
    });
    this.lifecycle = new BrowserViewLifecycle({
      log,
      getContentView: () => ({
        children,
        addChildView: (view) => {
          // Taking the view out first makes a second add a move to the top instead of a duplicate
          // entry.
          remove(children, view);
          children.push(view as FakeView);
        },
        removeChildView: (view) => remove(children, view),
      }),
    });
    this.presentation = new BrowserPresentationController({
      getActiveTabId: (id) => sessions.activeTabId(id),
      // Each change of the presentation goes straight on to the window, through present() and
      // reconcile().
      onChange: (snapshot) => this.present(snapshot),
    });
    this.navigation = new BrowserNavigationController({
      getView,
      // 0 stands for a tab that has had no view, as the first view gets epoch 1.
      getViewEpoch: (tabId) => this.viewEpochById.get(tabId) ?? 0,
      sessions,
    });
    this.popups = new BrowserPopupController<FakeView>({
      sessions,
      resourceGovernor: this.governor,
      getView,
      getViewCount: () => this.browserViews.size,
      createView: (page) => this.newView(page),
      createTabView: (...args) => this.createTabView(...args),
      ensureRuntime: () => runtime,
      setActiveTab: (...args) => this.tabs.setActiveTab(...args),
      cleanupFailedTabCreation: (...args) => this.tabs.cleanupFailedTabCreation(...args),
      syncTopology: (id, extra) => this.projector.sync(id, extra),
      isSessionOperating,
      log,
      maxTabsPerSession,
      maxTotalViews,
    });
    this.projector = new BrowserSessionProjector({
      sessions,
      getView,
      getFavicon: (tabId) => this.faviconByView.get(tabId) ?? '',
      getFaviconPending: (id, tabId) => {
        const tab = this.presentation.tabSnapshot(id, tabId);
        // A failed load has no favicon to wait for, so an error ends the pending state even if the
        // tab still counts as loading.
        return Boolean(tab?.loading && !tab.error);
      },
      getLoadFailed: (id, tabId) => this.presentation.tabSnapshot(id, tabId)?.phase === 'failed',
      getRuntime: () => runtime,
      emit,
      syncThrottling: () => undefined,
      log,
    });
    this.tabs = new BrowserTabManager({
      sessions,
      presentation: this.presentation,
      resourceGovernor: this.governor,
      viewLifecycle: this.lifecycle,
      popupController: this.popups,
      browserViews: this.browserViews,
      browserViewInitialLoads: this.initialLoads,
      anchorBySession: this.anchorBySession,
      deletedBrowserSessionIds: this.deletedBrowserSessionIds,
      documentRevisionByView: this.documentRevisionByView,
      faviconByView: this.faviconByView,
      lastHostRect: this.lastHostRect,
      lastUrlByView: this.lastUrlByView,
      overviewTileIds: this.overviewTileIds,
      overviewTileRects: this.overviewTileRects,
      recoveringSessions: this.recoveringSessions,
      viewCrashTimes: this.viewCrashTimes,
      viewEpochById: this.viewEpochById,
      createTabView: (tabId, id, url, viewOptions) => this.createTabView(tabId, id, url, viewOptions),
      ensureRuntime: () => runtime,
      getRuntime: () => runtime,
      isSessionOperating,
      // push() returns the new length, which is at least 1, so the caller is told that the
      // intervention was flagged.
      flagSessionIntervention: (id, meta) => this.interventions.push({ id, ...meta }) > 0,
      getForegroundSession: () => this.foreground,
      setForegroundSession: (id) => {
        this.foreground = id;
      },
      getNavState: () => null,
      emit,
      syncTopology: (id, extra) => this.projector.sync(id, extra),
      refreshOverviewTile: () => undefined,
      reconcilePresentation: (id) => this.reconcile(id),
      evictView: (tabId) => this.evictView(tabId),
      destroyOverviewCatcher: () => undefined,
      reapPartition: (id, after) => this.reap(id, after),
      // With no reap under way this resolves to undefined without waiting for a task.
      waitForPartitionReap: async (id) => this.reaps.get(id),
      log,
      maxTabsPerSession,
      maxTotalViews,
    });
  }

  /** Runs what is due until nothing is left. */
  async settle(): Promise<void> {
    // A task can queue more tasks, and the inner loop takes those too. The pause then lets promise
    // callbacks run; if they queue anything, another round starts. A task that keeps queueing
    // itself would keep this from ending.
    do {
      for (let task = this.tasks.shift(); task; task = this.tasks.shift()) task();
      await new Promise(setImmediate);
    } while (this.tasks.length);
  }

  /** Brings a session to the front, as when the user opens it. */
  show(sessionId: string, rect: SurfaceRect = { x: 0, y: 0, width: 800, height: 600 }): void {
    const left = this.foreground;
    // Changed before the old session is hidden, so that a reconcile set off by the hiding already
    // finds the old session out of front and detaches its view.
    this.foreground = sessionId;
    this.lastHostRect.set(sessionId, rect);
    if (left && left !== sessionId) this.presentation.setPrimarySurface({ workbenchId: left, visible: false });
    const active = this.sessions.activeTabId(sessionId);
    // Without an active tab the session still comes to the front, but nothing is activated.
    if (active) this.tabs.setActiveTab(sessionId, active);
  }

  /** One event of the tab's page. An event of a tab without a view is dropped, as the engine can't raise it. */
  pageEvent<Name extends keyof PageEvents>(tabId: string, name: Name, detail: PageEvents[Name]): void {
    const view = this.browserViews.get(tabId);
    const page = view?.webContents;
    if (!view || !page) return;
    // Built anew for each event, so the handlers close over the view that the tab has at that
    // moment.
    const handlers: { [Event in keyof PageEvents]: (detail: PageEvents[Event]) => void } = {
      ...this.documentHandlers(tabId, view, page),
      'render-process-gone': () => this.pageCrashed(tabId, view),
      // Only destroys the page. The tab's own cleanup follows from the listener that
      // createTabView() put on the page.
      destroyed: () => page.destroy(),
    };
    handlers[name](detail);
  }

  private documentHandlers(tabId: string, view: FakeView, page: FakePage) {
    // Present for a registered view because createTabView() stores the state before it registers
    // the view.
    const state = this.pages.get(view)!;
    const { presentation } = this;
    const workbenchId = state.sessionId;
    const tab = { workbenchId, tabId, epoch: state.viewEpoch };
    // Read at each call and not kept, since a commit raises it halfway through its own handler.
    const revision = (): number => this.documentRevisionByView.get(tabId) ?? 0;
    const identity = () => ({
      documentRevision: revision(),
      navigationEpoch: state.navigationEpoch,
      viewEpoch: state.viewEpoch,
    });
    // The icon lives in the map and in the tab's metadata, and both must be emptied. The gate is
    // invalidated as well, because an inspection may still be running for the old document.
    const dropFavicon = (): void => {
      state.gate.invalidate();
      this.faviconByView.delete(tabId);
      this.sessions.patchTabMeta(workbenchId, tabId, { favicon: '' });
    };
    return {
      'did-start-loading': () => void presentation.markLoading({ ...tab, navigationEpoch: state.navigationEpoch }),
      'did-start-navigation': ({ url }: { url: string }) => {
        // Raised first, so that the attempt and the presentation are given the same number; the
        // first navigation of a view is 1.
        state.navigationEpoch += 1;
        state.attempts.begin({ epoch: state.navigationEpoch, url });
        presentation.beginNavigation({ ...tab, navigationEpoch: state.navigationEpoch });
        dropFavicon();
        this.projector.emit(workbenchId);
      },
      'did-redirect-navigation': ({ url }: { url: string }) => void state.attempts.addAlias(state.navigationEpoch, url),
      'did-navigate': ({ url, status = 200 }: { url: string; status?: number }) => {
        page.url = url;
        this.lastUrlByView.set(tabId, url);
        state.attempts.consumeEpoch(state.navigationEpoch);
        dropFavicon();
        // Must come before identity() is read below. If the revision was 2, the commit is reported
        // and the gate bound with 3; in the other order both would carry the old document's
        // number.
        this.documentRevisionByView.set(tabId, revision() + 1);
        // The gate follows the presentation: a commit that it turns down doesn't open the gate for
        // icons.
        if (presentation.markCommitted({ ...tab, ...identity(), url })) state.gate.bind(identity());
        const error = { code: status, description: `HTTP ERROR ${status}`, url };
        // A server error still commits a document, so the tab is first committed and then failed.
        // A 404 stays an ordinary commit.
        if (status >= 500) presentation.markFailed({ ...tab, navigationEpoch: state.navigationEpoch, error });
        this.refreshMeta(tabId, page);
      },
      'did-navigate-in-page': ({ url }: { url: string }) => {
        // The document stays the same, so the navigation epoch, the revision and the favicon are
        // left alone.
        page.url = url;
        presentation.markInPage({ ...tab, url });
        this.refreshMeta(tabId, page);
      },
      'did-fail-provisional-load': (failure: PageEvents['did-fail-provisional-load']) => {
        const currentEpoch = presentation.tabSnapshot(workbenchId, tabId)?.navigationEpoch;
        const aborted = isAbortedNavigationFailure(failure.code);
        // Called for aborted failures too, before they are dismissed below. An epoch of 0 or none
        // is left out of the options.
        const attempt = state.attempts.consumeFailure(failure.url, {
          aborted,
          ...(currentEpoch ? { currentEpoch } : {}),
        });
        // A failure counts only for the navigation now in progress: if the attempt found has epoch
        // 3 and the presentation is already at 4, it is dropped and the newer load is not marked
        // failed.
        if (!attempt || aborted || attempt.epoch !== currentEpoch) return;
        dropFavicon();
        presentation.markFailed({ ...tab, navigationEpoch: attempt.epoch, error: failure });
        this.projector.emit(workbenchId);
      },
      'did-stop-loading': () => void presentation.markStopped(tab),
      'page-title-updated': ({ title }: { title: string }) => {
        page.title = title;
        this.refreshMeta(tabId, page);
      },
      'page-favicon-updated': ({ candidates, inspection }: PageEvents['page-favicon-updated']) => {
        // Taken when the event arrives, not when the inspection ends, so that a result for a
        // document since replaced can be recognised.
        const documentIdentity = identity();
        // The inspection ends as a task, which leaves room for a navigation to come in between.
        const inspectDocument = async (): Promise<FaviconInspection> => this.later().then(() => inspection);
        resolveCurrentDocumentFavicon({ candidates, documentIdentity, gate: state.gate, inspectDocument }).then(
          ({ accepted, favicon }) => {
            if (!accepted) return;
            this.faviconByView.set(tabId, favicon);
            this.sessions.patchTabMeta(workbenchId, tabId, { favicon });
            this.projector.emit(workbenchId);
          },
        );
      },
      'first-frame': () => {
        // A frame that the presentation accepts also binds the gate, so icons can be taken in for
        // a page that became ready this way.
        if (presentation.markReady({ ...tab, ...identity(), url: page.url })) state.gate.bind(identity());
      },
    };
  }

  private refreshMeta(tabId: string, page: FakePage): void {
    const id = sessionOf(tabId);
    // A blank page doesn't overwrite a known address: the last committed one is used, or undefined
    // if there was none.
    const url = page.url && page.url !== 'about:blank' ? page.url : this.lastUrlByView.get(tabId);
    // The topology is sent on only if the patch changed something, so repeated titles and
    // addresses cause no traffic.
    if (this.sessions.patchTabMeta(id, tabId, { url, title: page.title || undefined }).changed) {
      this.projector.sync(id, { source: 'system' });
    }
  }

  private createTabView(tabId: string, sessionId: string, url: string, options: TabViewOptions = {}): FakeView {
    // Room is made before the limit is checked, unless the caller says that the view has already
    // been admitted.
    if (!options.admitted) this.governor.evictToAdmit();
    // Pending views take up room as well: with a limit of 9, eight registered and one pending are
    // enough to refuse.
    if (this.browserViews.size + this.lifecycle.pendingViews().length >= this.maxTotalViews) {
      throw new Error(`Browser view limit reached (${this.maxTotalViews})`);
    }
    // Thrown before the epoch, the page state and the registration are touched, so a failed build
    // leaves none of these to undo.
    if (this.options.fails?.('build', tabId)) throw new Error(`No view for ${tabId}`);
    const view = (options.view as FakeView | undefined) ?? this.newView();
    // Has to be worked out before the new epoch is stored below, or a new tab would look like a
    // known one and be replaced instead of registered.
    const known = this.viewEpochById.has(tabId) || this.presentation.tabSnapshot(sessionId, tabId) !== null;
    const viewEpoch = (this.viewEpochById.get(tabId) ?? 0) + 1;
    const documentRevision = this.documentRevisionByView.get(tabId) ?? 0;
    this.viewEpochById.set(tabId, viewEpoch);
    this.pages.set(view, {
      sessionId,
      viewEpoch,
      navigationEpoch: 0,
      attempts: new PendingNavigationAttempts(),
      gate: createFaviconDocumentGate({ documentRevision, navigationEpoch: 0, viewEpoch }),
    });
    this.presentation[known ? 'replaceTabView' : 'registerTab']({
      workbenchId: sessionId,
      tabId,
      epoch: viewEpoch,
      documentRevision,
      url,
      ...(options.allowBlankReady ? { allowBlankReady: true } : {}),
    });
    // Closes over this very view, so that pageDestroyed() can tell a late death of an old view
    // from that of the current one.
    view.page.once('destroyed', () => this.pageDestroyed(tabId, view));
    this.lifecycle.prepare(view);
    this.tabs.registerView(tabId, view);
    this.governor.touch(tabId, 'created');
    // The initial load is a promise that a task settles; it is left out only when the option is
    // explicitly false.
    if (options.loadInitial !== false) this.initialLoads.set(view, this.later());
    return view;
  }

  /**
   * Takes the view away but leaves the tab in its session, with its last address kept for a later
   * rebuild. Returns false if there was no view to take.
   */
  private evictView(tabId: string): boolean {
    const view = this.browserViews.get(tabId);
    if (!view) return false;
    this.navigation.cancelTab(tabId);
    // The address and title are read from the page, so this has to happen before the view is
    // dropped.
    if (view.webContents) this.refreshMeta(tabId, view.webContents);
    this.tabs.unregisterFromRuntime(tabId);
    this.presentation.suspendTab({ workbenchId: sessionOf(tabId), tabId });
    this.dropView(tabId, view);
    this.governor.forget(tabId);
    this.viewCrashTimes.delete(tabId);
    return true;
  }

  private canEvict(tabId: string): boolean {
    const id = sessionOf(tabId);
    // The active tab is protected while its session is in front or being operated; other tabs are
    // kept just for as long as the keepalive lasts.
    const shown = this.sessions.activeTabId(id) === tabId && (this.foreground === id || this.operating.has(id));
    return !shown && !this.governor.isWithinKeepalive(tabId);
  }

  private pageCrashed(tabId: string, view: FakeView): void {
    const id = sessionOf(tabId);
    this.navigation.cancelTab(tabId);
    // The list is copied and extended by one entry; the value 0 is a filler, as no time is
    // compared here.
    const crashes = [...(this.viewCrashTimes.get(tabId) ?? []), 0];
    this.viewCrashTimes.set(tabId, crashes);
    if (crashes.length > MAX_CRASHES) {
      // Also clears the crash count, so a later view of the tab starts with its full number of
      // tries.
      this.evictView(tabId);
      this.tabs._recoverCrashLoopTab(id, tabId);
      return;
    }
    const wasActive = this.sessions.activeTabId(id) === tabId;
    const url = this.lastUrlByView.get(tabId) || this.sessions.tabMeta(id, tabId)?.url || 'about:blank';
    // The dead view goes first: it would otherwise still count towards the limit when its
    // replacement is built.
    this.dropView(tabId, view);
    this.tabs.unregisterFromRuntime(tabId);
    // Remembered for the cleanup, so that it can tell this session from one recreated under the
    // same id.
    const instanceId = this.sessions.sessionInstanceId(id);
    let rebuilt: FakeView | null = null;
    try {
      rebuilt = this.createTabView(tabId, id, url);
      this.tabs.options.ensureRuntime().registerWorkbench(tabId);
      if (wasActive) this.tabs.setActiveTab(id, tabId);
    } catch {
      // If rebuilt is null the build itself was refused and there is nothing to clean up.
      // Otherwise registration or activation failed after the view was made.
      if (rebuilt) this.tabs.cleanupFailedTabMaterialization(id, tabId, rebuilt, instanceId);
    }
    if (this.browserViews.get(tabId)?.webContents) return;
    // Activation can have moved on in the meantime, so recovery is for a tab that was active at
    // the crash and still is.
    if (wasActive && this.sessions.activeTabId(id) === tabId) {
      this.tabs._recoverActiveTab(id, tabId);
      return;
    }
    // A tab in the background may stay without a view: it is suspended and the UI is told.
    this.presentation.suspendTab({ workbenchId: id, tabId });
    this.projector.sync(id, { source: 'system' });
  }

  private pageDestroyed(tabId: string, view: FakeView): void {
    // A view that was dropped or replaced is no longer registered here, so the death of its page
    // must not touch the tab.
    if (this.browserViews.get(tabId) !== view) return;
    const id = sessionOf(tabId);
    this.navigation.cancelTab(tabId);
    // With other tabs left, the closed one is removed. The last tab is kept instead and turned
    // into a blank one, so the session doesn't end up empty.
    if (this.sessions.tabIds(id).length > 1) {
      this.tabs.removeTab(id, tabId, { sourceAlreadyDestroyed: true });
      return;
    }
    this.dropView(tabId, view);
    this.tabs.unregisterFromRuntime(tabId);
    for (const map of [this.faviconByView, this.lastUrlByView, this.viewCrashTimes]) map.delete(tabId);
    this.governor.forget(tabId);
    this.sessions.patchTabMeta(id, tabId, { url: 'about:blank', title: '', favicon: '' });
    this.presentation.suspendTab({ workbenchId: id, tabId });
    this.projector.sync(id, { source: 'page' });
    const instanceId = this.sessions.sessionInstanceId(id);
    this.tasks.push(() => {
      // Much can happen before this task runs: the session may be recreated, another tab activated
      // or a view built. The tab is brought back only if none of that has happened.
      const same = this.sessions.sessionInstanceId(id) === instanceId && this.sessions.activeTabId(id) === tabId;
      if (same && !this.browserViews.has(tabId)) this.tabs.setActiveTab(id, tabId);
    });
  }

  private dropView(tabId: string, view: FakeView): void {
    // The order matters: disposing can destroy the page within the call, and pageDestroyed() must
    // by then find the view unregistered, or it would treat the tab as closed by its own page.
    this.tabs.unregisterView(tabId, view);
    this.lifecycle.dispose(view);
  }

  private newView(page = new FakePage((closing) => this.closePage(closing))): FakeView {
    const view = new FakeView(page);
    this.views.push(view);
    return view;
  }

  private closePage(page: FakePage): void {
    // Without the option a page dies at once; otherwise each close asks anew, so both ways can
    // occur in one run.
    if (this.options.closesAtOnce?.() ?? true) page.destroy();
    else this.tasks.push(() => page.destroy());
  }

  private present(snapshot: PresentationSnapshot): void {
    // The UI is told that the tab is visible only if the view was really shown, not merely
    // permitted. Without a usable rectangle the state goes out as not visible.
    const nativeVisible = this.reconcile(snapshot.workbenchId) && snapshot.nativeVisible;
    this.sent.push({ type: 'presentation.state', payload: structuredClone({ ...snapshot, nativeVisible }) });
  }

  private reconcile(sessionId: string): boolean {
    const snapshot = this.presentation.snapshot(sessionId);
    const active = this.browserViews.get(snapshot.activeTabId ?? this.sessions.activeTabId(sessionId) ?? '');
    // A session that is not in front can take down its own view but must leave the others alone,
    // as one of them may be on screen.
    if (this.foreground !== sessionId) {
      if (active) this.lifecycle.detach(active);
      return false;
    }
    // The other views are detached before the active one is shown, so two are not visible
    // together.
    for (const view of this.browserViews.values()) if (view !== active) this.lifecycle.detach(view);
    if (!active) return false;
    const rect = this.presentation.surfaceRect(sessionId) ?? this.lastHostRect.get(sessionId);
    // A rectangle without width or height counts as no place to show the view, and the phase then
    // decides whether it stays attached.
    if (snapshot.nativeVisible && rect && rect.width > 0 && rect.height > 0) return this.lifecycle.show(active);
    if (ATTACHED_PHASES.includes(snapshot.phase)) this.lifecycle.prepare(active);
    else this.lifecycle.detach(active);
    return false;
  }

  private reap(sessionId: string, after: Promise<unknown>): Promise<void> {
    // A second request for the same session joins the reap under way, and its own "after" is not
    // waited for. A new reap waits for "after" and then for one task.
    const reap = this.reaps.get(sessionId) ?? after.then(() => this.later()).then(() => this.finishReap(sessionId));
    this.reaps.set(sessionId, reap);
    return reap;
  }

  private finishReap(sessionId: string): void {
    this.reaped.push(sessionId);
    // Removed at the end so that the next request starts a new reap instead of getting this
    // finished one.
    this.reaps.delete(sessionId);
  }

  private later(): Promise<void> {
    // The promise settles when a test runs the queued task, which puts the order of late work in
    // the test's hands.
    return new Promise((resolve) => this.tasks.push(resolve));
  }
}

export function sessionOf(tabId: string): string {
  // "a0#t99" gives "a0"; an id without "#" comes back whole.
  return tabId.split('#')[0]!;
}

function remove(list: unknown[], item: unknown): void {
  const index = list.indexOf(item);
  // An item that isn't in the list is ignored. Without the test, an index of -1 would make
  // splice() take out the last entry.
  if (index >= 0) list.splice(index, 1);
}
