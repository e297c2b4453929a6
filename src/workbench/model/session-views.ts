import { errorText } from '../../base/text.js';
// The tab manager's operations on whole sessions: create, forget, destroy, hibernate.
import { TABS_STATE_EVENT, type TabsStatePayload } from './session-projector.js';
import type { BrowserTabManager } from './tab-manager.js';

export interface HibernateResult {
  /** The views that were given up. */
  count: number;
  ok: boolean;
  /** The agent works in the session; nothing was changed. */
  blocked?: 'operating';
}

/**
 * A new session starts with its first tab live and, when blank, loaded, so that the runtime never meets a page without
 * a process. For a session that exists its first tab is brought back at its own address.
 */
export async function createSession(
  manager: BrowserTabManager,
  sessionId: string,
  requestedUrl: string,
): Promise<string | null> {
  const { options } = manager;
  const { sessions, browserViews } = options;
  // A deletion that is still clearing the id's storage would take the new session's with it.
  await options.waitForPartitionReap(sessionId);
  if (options.deletedBrowserSessionIds.has(sessionId)) return null;

  const existed = sessions.hasSession(sessionId);
  const meta = sessions.tabMeta(sessionId, sessionId);
  if (existed && !meta) {
    // Its first tab was closed: a view under the session's id would belong to no tab.
    const activeTabId = sessions.activeTabId(sessionId);
    if (!activeTabId || !manager.setActiveTab(sessionId, activeTabId)) {
      options.syncTopology(sessionId, { source: 'system' });
    }
    return sessionId;
  }

  let view = manager.isLive(sessionId) ? browserViews.get(sessionId) : undefined;
  if (!view) {
    options.resourceGovernor.evictToAdmit();
    if (browserViews.size >= options.maxTotalViews) {
      manager.log(`createBrowserView: refused ${sessionId} — total live view cap ${options.maxTotalViews} reached`);
      return null;
    }
  }
  if (!existed) {
    sessions.ensureSession(sessionId, { tabId: sessionId, url: requestedUrl });
    if (view && !options.presentation.tabSnapshot(sessionId, sessionId)) {
      options.presentation.registerTab({ workbenchId: sessionId, tabId: sessionId, url: requestedUrl });
    }
  }
  const instanceId = sessions.sessionInstanceId(sessionId);

  // A tab that exists keeps its address, whatever this call asks for.
  const url = meta ? meta.url || 'about:blank' : requestedUrl;
  if (!view) {
    try {
      view = manager.buildView(sessionId, sessionId, url, { admitted: true });
    } catch (error) {
      if (!existed) manager.cleanupFailedTabCreation(sessionId, sessionId, null, instanceId);
      manager.log(`createBrowserView(${sessionId}) failed: ${errorText(error)}`);
      return null;
    }
  }
  // Only until it has settled: a failed load is the page's own matter.
  if (url === 'about:blank') await Promise.allSettled([options.browserViewInitialLoads.get(view)]);
  // Whoever replaced the session or its view meanwhile owns the id.
  if (sessions.sessionInstanceId(sessionId) !== instanceId || browserViews.get(sessionId) !== view) return null;

  try {
    options.ensureRuntime().registerWorkbench(sessionId);
    options.syncTopology(sessionId, { source: 'system' });
    return sessionId;
  } catch (error) {
    manager.log(`runtime register failed for ${sessionId}: ${errorText(error)}`);
    if (existed) manager.cleanupFailedTabMaterialization(sessionId, sessionId, view, instanceId);
    else manager.cleanupFailedTabCreation(sessionId, sessionId, view, instanceId);
    return null;
  }
}

/** Drops all that is known of a session, and tells the runtime and the UI that it is gone. */
export function forgetSession(manager: BrowserTabManager, sessionId: string): void {
  if (!sessionId) return;
  const { options } = manager;
  options.sessions.deleteSession(sessionId);
  options.lastHostRect.delete(sessionId);
  options.popupController.clearSession(sessionId);
  options.anchorBySession.delete(sessionId);
  options.recoveringSessions.delete(sessionId);
  leaveScreen(manager, sessionId);
  options.presentation.destroyWorkbench(sessionId);
  options.syncTopology(sessionId, { source: 'system' });
  const tombstone: TabsStatePayload = { id: sessionId, active: 0, tabs: [], destroyed: true };
  try {
    options.emit(TABS_STATE_EVENT, tombstone);
  } catch (error) {
    manager.log(`renderer session tombstone failed for ${sessionId}: ${errorText(error)}`);
  }
}

/** Every change is made and every teardown started before the first await. True when the session had tabs or a view. */
export async function destroySession(
  manager: BrowserTabManager,
  sessionId: string,
  reapPartition: boolean,
): Promise<boolean> {
  const { options } = manager;
  // First of all: a create or restore that is waiting must find the id dead.
  if (reapPartition) options.deletedBrowserSessionIds.add(sessionId);
  const tabIds = tabIdsOf(manager, sessionId);
  const views = tabIds.map((tabId) => options.browserViews.get(tabId));
  forgetSession(manager, sessionId);

  const unregistrations = tabIds.map((tabId, index) => {
    const unregistered = manager.unregisterFromRuntime(tabId).catch((error: unknown) => {
      manager.log(`runtime unregister failed for ${tabId}: ${errorText(error)}`);
    });
    const view = views[index];
    if (view) manager.unregisterView(tabId, view);
    manager._clearViewBookkeeping(tabId);
    try {
      if (view) options.viewLifecycle.dispose(view);
    } catch (error) {
      manager.log(`destroy failed: ${errorText(error)}`);
    }
    return unregistered;
  });

  const released = Promise.all(unregistrations);
  if (reapPartition) {
    try {
      await options.reapPartition(sessionId, released);
    } catch (error) {
      // The session is gone all the same, and that is what the answer says.
      manager.log(`destroy failed: ${errorText(error)}`);
    }
  }
  await released;
  return tabIds.length > 0;
}

/** Its tabs and stored data stay; a tab comes back when it is next activated. */
export function hibernateSession(manager: BrowserTabManager, sessionId: string): HibernateResult {
  if (!sessionId) return { count: 0, ok: false };
  if (manager.options.isSessionOperating(sessionId)) return { blocked: 'operating', count: 0, ok: false };
  const evicted = tabIdsOf(manager, sessionId).filter((tabId) => manager.options.evictView(tabId, 'hibernate'));
  leaveScreen(manager, sessionId);
  return { count: evicted.length, ok: true };
}

function leaveScreen({ options }: BrowserTabManager, sessionId: string): void {
  options.overviewTileIds.delete(sessionId);
  options.overviewTileRects.delete(sessionId);
  if (options.getForegroundSession() === sessionId) options.setForegroundSession(null);
  options.destroyOverviewCatcher(sessionId);
}

/** A session that the controller does not hold may still have a view under its own id. */
function tabIdsOf({ options }: BrowserTabManager, sessionId: string): string[] {
  if (options.sessions.hasSession(sessionId)) return options.sessions.tabIds(sessionId);
  return options.browserViews.has(sessionId) ? [sessionId] : [];
}
