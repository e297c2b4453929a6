import type { GovernorEvictionReason, TabMeta } from '../model/index.js';
import { destroyOverviewCatcher } from './overlay/click-catchers.js';
import { type BrowserWorkbench, sessionOf } from './workbench.js';

export type ProtectionReason = 'agent-action' | 'agent-session' | 'foreground' | 'overview-live' | 'keepalive';
export type EvictionReason = GovernorEvictionReason | 'hibernate' | 'crash-loop' | 'window-close';

/** Why a tab must keep its page now, or null. */
export function _viewProtectionReason(host: BrowserWorkbench, tabId: string): ProtectionReason | null {
  // Also after a tab switch, and after the action's time-out until its work has really ended.
  if (host.browserRuntime?.isWorkbenchBusy(tabId)) return 'agent-action';
  const sessionId = sessionOf(tabId);
  if (host.activeViewId(sessionId) === tabId) {
    if (host.isSessionOperating(sessionId)) return 'agent-session';
    if (host.foregroundSessionKey === sessionId) return 'foreground';
    if (host.overviewTileIds.has(sessionId)) return 'overview-live';
  }
  return host.browserResourceGovernor.isWithinKeepalive(tabId) ? 'keepalive' : null;
}

export function _canEvictView(host: BrowserWorkbench, tabId: string): boolean {
  return _viewProtectionReason(host, tabId) === null;
}

/**
 * Gives up a tab's page and its process. The tab stays, with its address, title and icon, and its next activation
 * brings the page back. Asks for no protection; false when the tab had no view.
 */
export function evictView(host: BrowserWorkbench, tabId: string, reason: EvictionReason): boolean {
  const { browserViews } = host;
  const view = browserViews.get(tabId);
  if (!view) return false;
  const sessionId = sessionOf(tabId);
  host.browserNavigationController.cancelTab(tabId);
  if (host.browserSessionController.hasSession(sessionId)) {
    const { changed } = host.browserSessionController.patchTabMeta(sessionId, tabId, metaToKeep(host, tabId));
    if (changed) host._syncSessionTopology(sessionId, { source: 'system' });
  }
  host.browserTabManager.unregisterFromRuntime(tabId).catch(() => {
    // The runtime forgets the tab at once; how its connection ends changes nothing here.
  });
  host.browserPresentation.suspendTab({ workbenchId: sessionId, tabId });
  host.browserTabManager.unregisterView(tabId, view);
  host.browserViewLifecycle.dispose(view);
  host.browserResourceGovernor.forget(tabId);
  host.viewCrashTimes.delete(tabId);
  if (![...browserViews.keys()].some((other) => sessionOf(other) === sessionId))
    destroyOverviewCatcher(host, sessionId);
  host._browserLog(`evictView(${reason}): ${tabId} (live=${browserViews.size})`);
  return true;
}

export function _totalRssMB(host: BrowserWorkbench): number {
  const kilobytes = host.options.engine.app
    .getAppMetrics()
    .reduce((total, { memory }) => total + (memory?.workingSetSize ?? 0), 0);
  return kilobytes / 1024;
}

/** What the tab comes back with. Absent fields keep what is stored. */
function metaToKeep(host: BrowserWorkbench, tabId: string): Partial<TabMeta> {
  const meta: Partial<TabMeta> = {};
  const favicon = host.faviconByView.get(tabId);
  if (favicon) meta.favicon = favicon;
  let url = '';
  try {
    const page = host.livePage(tabId);
    url = page?.getURL() ?? '';
    const title = page?.getTitle();
    if (title) meta.title = title;
  } catch {
    // A page that can't tell any more contributes nothing.
  }
  // A rebuilt page is blank until its load commits; the address that it is on its way to counts.
  const kept = url && url !== 'about:blank' ? url : host.lastUrlByView.get(tabId);
  if (kept) meta.url = kept;
  return meta;
}
