import { errorText } from '../../../base/text.js';
import { isAbortedNavigationFailure } from '../../model/index.js';
import { evictView } from '../eviction.js';
import { ensureBrowserRuntime } from '../runtime.js';
import type { BrowserWorkbench } from '../workbench.js';
import type { TabPage } from './tab-page.js';

/** Losses of a tab's page process within the window that are made good; one more means that it would go on so. */
const RENDERER_RELOAD_MAX = 3;
const RENDERER_RELOAD_WINDOW_MS = 60_000;

/** The tab gets a new page at the address that it had. */
export function pageProcessGone({ host, view, options }: TabPage, reason: string): void {
  const { tabId, sessionId } = options;
  const { browserSessionController: sessions, browserTabManager: tabs } = host;
  host.browserNavigationController.cancelTab(tabId);
  const losses = recordLoss(host, tabId);
  // A closing shell loses its pages one after the other.
  if (host.options.isAppQuitting()) return;
  if (losses > RENDERER_RELOAD_MAX) {
    host._browserLog(
      `render-process-gone ${tabId}: suppressing rebuild ` +
        `(${losses} crashes in ${RENDERER_RELOAD_WINDOW_MS}ms — crash loop)`,
    );
    evictView(host, tabId, 'crash-loop');
    tabs._recoverCrashLoopTab(sessionId, tabId);
    return;
  }
  host._browserLog(`render-process-gone ${tabId} (${reason}); rebuilding view`);
  const url = host.lastUrlByView.get(tabId) || sessions.tabMeta(sessionId, tabId)?.url || 'about:blank';
  const wasActive = sessions.activeTabId(sessionId) === tabId;
  tabs.unregisterView(tabId, view);
  host.browserViewLifecycle.dispose(view);
  forgetInRuntime(host, tabId);
  rebuild(host, sessionId, tabId, url);

  // Shows the new page or, when there is none, tries once more to build one.
  if (sessions.activeTabId(sessionId) === tabId) tabs.setActiveTab(sessionId, tabId);
  if (host.livePage(tabId)) return;
  if (wasActive && sessions.activeTabId(sessionId) === tabId) {
    tabs._recoverActiveTab(sessionId, tabId);
    return;
  }
  host.browserPresentation.suspendTab({ workbenchId: sessionId, tabId });
  host._syncSessionTopology(sessionId, { source: 'system' });
}

/** The page closed itself: so does its tab, but a session's last tab starts afresh. */
export function pageDestroyed({ host, view, options }: TabPage): void {
  const { tabId, sessionId } = options;
  const { browserSessionController: sessions, browserTabManager: tabs } = host;
  host.browserNavigationController.cancelTab(tabId);
  const tabIds = sessions.tabIds(sessionId);
  if (!tabIds.includes(tabId)) return;
  if (tabIds.length > 1) {
    host.removeTab(sessionId, tabId, { sourceAlreadyDestroyed: true }).catch((error) => {
      host._browserLog(`native tab close failed for ${tabId}: ${errorText(error)}`);
    });
    return;
  }
  const instanceId = sessions.sessionInstanceId(sessionId);
  host.browserViewLifecycle.dispose(view);
  tabs.unregisterView(tabId, view);
  forgetInRuntime(host, tabId);
  for (const map of [host.faviconByView, host.lastUrlByView, host.viewCrashTimes]) map.delete(tabId);
  host.browserResourceGovernor.forget(tabId);
  sessions.patchTabMeta(sessionId, tabId, { url: 'about:blank', title: '', favicon: '' });
  host.browserPresentation.suspendTab({ workbenchId: sessionId, tabId });
  host._syncSessionTopology(sessionId, { source: 'page' });
  setImmediate(() => {
    const isStillWanted =
      !host.options.isAppQuitting() &&
      sessions.sessionInstanceId(sessionId) === instanceId &&
      sessions.activeTabId(sessionId) === tabId &&
      !host.browserViews.has(tabId);
    if (isStillWanted && tabs.ensureTabMaterialized(sessionId, tabId)) tabs.setActiveTab(sessionId, tabId);
  });
}

/** The failure counts for the navigation that this load began, never for a newer one, and only once. */
export function initialLoadFailed(tab: TabPage, failure: unknown): void {
  const { host, options, presented } = tab;
  tab.isInitialLoadPending = false;
  if (!tab.isCurrent) return;
  // Epoch 0: the load failed before any navigation began.
  const epoch = tab.initialLoadAttemptEpoch ?? (presented?.navigationEpoch === 0 ? 0 : null);
  if (epoch === null) return;
  tab.attempts.consumeEpoch(epoch);
  if (isAbortedNavigationFailure(failure)) return;
  host._browserLog(`loadURL failed: ${errorText(failure)}`);
  if (presented?.navigationEpoch !== epoch || presented.error) return;
  tab.favicon.invalidate();
  const { errno, code, message } = (failure ?? {}) as { errno?: unknown; code?: unknown; message?: unknown };
  const error = { code: errno, description: code || message || 'ERR_FAILED', url: options.initialUrl };
  if (host.browserPresentation.markFailed({ ...tab.address, navigationEpoch: epoch, error })) tab.pushNavState();
}

/** Answers how many losses of late the tab has now. */
function recordLoss(host: BrowserWorkbench, tabId: string): number {
  const now = Date.now();
  const recent = (host.viewCrashTimes.get(tabId) ?? []).filter((time) => now - time < RENDERER_RELOAD_WINDOW_MS);
  host.viewCrashTimes.set(tabId, [...recent, now]);
  return recent.length + 1;
}

function rebuild(host: BrowserWorkbench, sessionId: string, tabId: string, url: string): void {
  const { browserTabManager: tabs, browserSessionController: sessions } = host;
  const instanceId = sessions.sessionInstanceId(sessionId);
  let view: ReturnType<typeof tabs.buildView> | null = null;
  try {
    view = tabs.buildView(tabId, sessionId, url);
    ensureBrowserRuntime(host).registerWorkbench(tabId);
  } catch (error) {
    if (view) tabs.cleanupFailedTabMaterialization(sessionId, tabId, view, instanceId);
    host._browserLog(`render-process-gone rebuild failed for ${tabId}: ${errorText(error)}`);
  }
}

function forgetInRuntime(host: BrowserWorkbench, tabId: string): void {
  host.browserTabManager.unregisterFromRuntime(tabId).catch(() => {
    // The runtime forgets the tab at once; how its connection ends changes nothing here.
  });
}
