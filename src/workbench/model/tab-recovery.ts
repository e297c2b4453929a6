import { errorText } from '../../base/text.js';
// What the tab manager does for a tab whose page process crashed and was not brought back in place.
import type { BrowserTabManager } from './tab-manager.js';
import type { NativeView } from './types.js';

/**
 * A tab that keeps crashing becomes a blank placeholder, so that nothing loads the same page into it again. When it was
 * the active one, the focus goes to a live sibling.
 */
export function recoverCrashLoopTab(manager: BrowserTabManager, sessionId: string, tabId: string): boolean {
  const { options } = manager;
  const group = manager._sessionSnapshot(sessionId);
  if (!group) return false;
  options.sessions.patchTabMeta(sessionId, tabId, { url: 'about:blank', title: '', favicon: '' });
  options.lastUrlByView.delete(tabId);
  options.faviconByView.delete(tabId);

  const active = group.tabs[group.active] === tabId;
  const survivor = active ? lastLiveTab(manager, group.tabs, tabId) : undefined;
  if (survivor) {
    manager.log(`_recoverCrashLoopTab(${sessionId}): focusing surviving tab ${survivor}`);
    return manager.setActiveTab(sessionId, survivor);
  }
  options.presentation.suspendTab({ workbenchId: sessionId, tabId });
  options.syncTopology(sessionId, { source: 'system' });
  if (active) options.reconcilePresentation(sessionId);
  manager.log(
    active
      ? `_recoverCrashLoopTab(${sessionId}): left ${tabId} as a lazy placeholder`
      : `_recoverCrashLoopTab(${sessionId}): kept inactive failed tab ${tabId} as a lazy placeholder`,
  );
  return true;
}

/**
 * When the active tab was left without a live view, the focus goes to a live sibling, or the tab is built once more at
 * the address that it had.
 */
export function recoverActiveTab(manager: BrowserTabManager, sessionId: string, failedTabId: string): void {
  const { recoveringSessions } = manager.options;
  if (recoveringSessions.has(sessionId)) return;
  recoveringSessions.add(sessionId);
  try {
    const group = manager._sessionSnapshot(sessionId);
    const tabId = group?.tabs[group.active];
    if (!group || !tabId || (failedTabId && failedTabId !== tabId)) return;
    const survivor = lastLiveTab(manager, group.tabs, tabId);
    if (survivor) {
      manager.log(`_recoverActiveTab(${sessionId}): focusing surviving tab ${survivor}`);
      try {
        manager.setActiveTab(sessionId, survivor);
      } finally {
        // It would count as shown once it is the active one again, before it has a page.
        manager.options.presentation.suspendTab({ workbenchId: sessionId, tabId });
      }
    } else {
      rebuild(manager, sessionId, tabId, group.tabMeta[tabId]?.url);
    }
  } catch (error) {
    manager.log(`_recoverActiveTab(${sessionId}) failed: ${errorText(error)}`);
  } finally {
    recoveringSessions.delete(sessionId);
  }
}

function rebuild(manager: BrowserTabManager, sessionId: string, tabId: string, storedUrl: string | undefined): void {
  const { options } = manager;
  const url = options.lastUrlByView.get(tabId) || storedUrl || 'about:blank';
  manager.log(`_recoverActiveTab(${sessionId}): no survivor, rebuilding ${tabId} at ${url}`);
  manager.unregisterFromRuntime(tabId).catch(() => {
    // The tab gets a new record below, which the end of the old one leaves alone.
  });
  const dead = options.browserViews.get(tabId);
  if (dead) {
    manager.unregisterView(tabId, dead);
    options.viewLifecycle.dispose(dead);
  }

  const instanceId = options.sessions.sessionInstanceId(sessionId);
  let view: NativeView | null = null;
  try {
    view = manager.buildView(tabId, sessionId, url);
    options.ensureRuntime().registerWorkbench(tabId);
  } catch (error) {
    if (view) manager.cleanupFailedTabMaterialization(sessionId, tabId, view, instanceId);
    // The dead page still counts as shown, and nothing else would tell the UI.
    options.presentation.suspendTab({ workbenchId: sessionId, tabId });
    options.syncTopology(sessionId, { source: 'system' });
    throw error;
  }
  manager.setActiveTab(sessionId, tabId);
}

/** The right-most live tab but the given one. */
function lastLiveTab(manager: BrowserTabManager, tabIds: readonly string[], but: string): string | undefined {
  return tabIds.findLast((tabId) => tabId !== but && manager.isLive(tabId));
}
