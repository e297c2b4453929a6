/*
 * Creates the controllers that run tabs, popups, navigation, presentation and eviction, and joins
 * them to the host and to each other. They work on the host's own maps and reach its functions
 * through callbacks. The order of construction matters: the governor, the view lifecycle and the
 * presentation are passed on as values, so they come first. Popups, projector and tab manager need
 * one another in a circle, which is closed by arrow functions that look up the later constant when
 * called. No constructor may therefore call such a callback while this function is still building.
 */
import { totalmem } from 'node:os';
import type { WebContentsView } from '../../engine/contract.js';
import {
  BrowserNavigationController,
  BrowserPopupController,
  BrowserPresentationController,
  BrowserResourceGovernor,
  BrowserSessionProjector,
  BrowserTabManager,
  BrowserViewLifecycle,
} from '../model/index.js';
import { _canEvictView, _totalRssMB, evictView } from './eviction.js';
import { destroyOverviewCatcher } from './overlay/click-catchers.js';
import { refreshOverviewTileFor } from './overlay/overview-tiles.js';
import { _createTabView } from './page/tab-view.js';
import { _reapPartition, waitForPartitionReap } from './partitions.js';
import { presentationChanged, reconcileBrowserPresentation } from './presentation.js';
import { flagSessionIntervention } from './primary-surface.js';
import { ensureBrowserRuntime } from './runtime.js';
import { syncSessionBackgroundThrottling } from './throttling.js';
import { getBrowserViewNavState } from './user-navigation.js';
import { type BrowserWorkbench, sessionOf } from './workbench.js';

/** The model's controllers over the host's maps. What they call of the host is looked up when they call it. */
export function buildControllers(host: BrowserWorkbench) {
  // These references are taken once. The host must have its maps, sessions and limits before this
  // call, and must change the maps in place: a map replaced later would leave the controllers
  // working on the old one.
  const { browserViews, browserSessionController: sessions, limits } = host;
  const { maxTabsPerSession, maxTotalViews } = limits;
  const { WebContentsView: View } = host.options.engine;
  const log = (message: string) => host._browserLog(message);
  const getView = (tabId: string) => browserViews.get(tabId);
  // A tab without a recorded epoch counts as epoch 0.
  const getViewEpoch = (tabId: string) => host.viewEpochById.get(tabId) ?? 0;
  const ensureRuntime = () => ensureBrowserRuntime(host);
  // Gives whatever runtime the host has at the moment, possibly none, whereas `ensureRuntime` goes
  // through `ensureBrowserRuntime`.
  const getRuntime = () => host.browserRuntime;
  const isSessionOperating = (sessionId: string) => host.isSessionOperating(sessionId);
  const emit = (type: string, payload: object) => host._sendBrowserEvent(type, payload);

  const governor = new BrowserResourceGovernor({
    // Each call gives a fresh iterator over the live map, good for one pass. Views removed during
    // that pass are no longer visited.
    getLiveViewIds: () => browserViews.keys(),
    // The session is derived from the tab id, then its active view is compared with the tab. If a
    // session has tabs A and B and A is active, A is 'background-active' and B 'inactive'. Whether
    // A is on screen plays no part here.
    getRetentionClass: (tabId) => (host.activeViewId(sessionOf(tabId)) === tabId ? 'background-active' : 'inactive'),
    canEvict: (tabId) => _canEvictView(host, tabId),
    evict: (tabId, reason) => evictView(host, tabId, reason),
    getTotalRssMB: () => _totalRssMB(host),
    getTotalMemoryBytes: totalmem,
    log,
  });
  const viewLifecycle = new BrowserViewLifecycle({
    getContentView: () => host.mainWindow?.contentView ?? null,
    log,
  });
  const presentation = new BrowserPresentationController({
    getActiveTabId: (sessionId) => sessions.activeTabId(sessionId),
    onChange: (snapshot) => presentationChanged(host, snapshot),
  });
  const navigation = new BrowserNavigationController({ getView, getViewEpoch, sessions });
  const popups = new BrowserPopupController<WebContentsView>({
    // `tabManager` is declared further down, so naming its method directly here would throw a
    // ReferenceError. The arrow puts the lookup off until the call and also keeps `this` bound to
    // the manager.
    cleanupFailedTabCreation: (...args) => tabManager.cleanupFailedTabCreation(...args),
    createTabView: (tabId, sessionId, url, options) => _createTabView(host, tabId, sessionId, url, options),
    // A page that already exists is wrapped as it is, and `webPreferences` is then left out.
    // Without one, the view makes its own page from those preferences.
    createView: (page, webPreferences) => new View(page ? { webContents: page } : { webPreferences }),
    ensureRuntime,
    getView,
    getViewCount: () => browserViews.size,
    isSessionOperating,
    log,
    maxTabsPerSession,
    maxTotalViews,
    resourceGovernor: governor,
    sessions,
    setActiveTab: (...args) => tabManager.setActiveTab(...args),
    syncTopology: (sessionId, extra) => projector.sync(sessionId, extra),
  });
  const projector = new BrowserSessionProjector({
    emit,
    getFavicon: (tabId) => host.faviconByView.get(tabId) ?? '',
    getFaviconPending: (sessionId, tabId) => {
      const tab = presentation.tabSnapshot(sessionId, tabId);
      // Pending only during a load that has no error so far. A tab with `loading` true and an
      // error set gives false, as does a tab without a snapshot.
      return Boolean(tab?.loading && !tab.error);
    },
    getLoadFailed: (sessionId, tabId) => presentation.tabSnapshot(sessionId, tabId)?.phase === 'failed',
    getRuntime,
    getView,
    log,
    sessions,
    syncThrottling: (sessionId) => syncSessionBackgroundThrottling(host, sessionId),
  });
  // The type is written out because the initializer uses `popups` and `projector`, whose callbacks
  // refer back to this constant, and inference would go round in a circle. The maps are passed by
  // reference, so what the manager changes in them the host sees at once.
  const tabManager: BrowserTabManager = new BrowserTabManager({
    anchorBySession: host.anchorBySession,
    browserViewInitialLoads: host.browserViewInitialLoads,
    browserViews,
    deletedBrowserSessionIds: host.deletedBrowserSessionIds,
    documentRevisionByView: host.documentRevisionByView,
    faviconByView: host.faviconByView,
    lastHostRect: host.lastHostRect,
    lastUrlByView: host.lastUrlByView,
    overviewTileIds: host.overviewTileIds,
    overviewTileRects: host.overviewTileRects,
    recoveringSessions: host.recoveringSessions,
    viewCrashTimes: host.viewCrashTimes,
    viewEpochById: host.viewEpochById,
    // The cast takes its type from the fifth parameter of `_createTabView`, counting the host as
    // the first, so it follows that signature when it changes.
    createTabView: (tabId, sessionId, url, options) =>
      _createTabView(host, tabId, sessionId, url, options as Parameters<typeof _createTabView>[4]),
    destroyOverviewCatcher: (sessionId) => destroyOverviewCatcher(host, sessionId),
    emit,
    ensureRuntime,
    evictView: (tabId, reason) => evictView(host, tabId, reason),
    flagSessionIntervention: (sessionId, meta) => flagSessionIntervention(host, sessionId, meta),
    // The foreground session is a plain value and cannot be shared by reference like the maps.
    // This getter and the setter below keep the host's field as the one copy.
    getForegroundSession: () => host.foregroundSessionKey,
    getNavState: (sessionId) => getBrowserViewNavState(host, sessionId),
    getRuntime,
    isSessionOperating,
    log,
    maxTabsPerSession,
    maxTotalViews,
    popupController: popups,
    presentation,
    reapPartition: (sessionId, beforeReap) => _reapPartition(host, sessionId, beforeReap),
    reconcilePresentation: (sessionId) => reconcileBrowserPresentation(host, sessionId),
    refreshOverviewTile: (sessionId) => refreshOverviewTileFor(host, sessionId),
    resourceGovernor: governor,
    sessions,
    setForegroundSession: (sessionId) => {
      host.foregroundSessionKey = sessionId;
    },
    // Popups report through the same projector, so tab changes from either side go out by one
    // path.
    syncTopology: (sessionId, extra) => projector.sync(sessionId, extra),
    viewLifecycle,
    waitForPartitionReap: (sessionId) => waitForPartitionReap(host, sessionId),
  });
  return { governor, viewLifecycle, presentation, navigation, popups, projector, tabManager };
}
