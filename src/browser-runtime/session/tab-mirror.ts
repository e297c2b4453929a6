import { EVENT_TYPES } from '../events/event-types.js';
import { sessionKey } from '../rpc-request.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { ControlSnapshot } from '../visual/control-state.js';
import { livePage } from '../workbench-entry.js';
import type { TabGroup } from './session-state.js';

const SYNCED = 'tabs.synced';

/** The runtime's copy of the shell's tabs. The shell owns them; where the two differ, the shell is right. */
export const tabMirrorOperations = {
  /**
   * Takes over the shell's present tab group; none says that the session is gone. Answers the agent's turn when it moved
   * to another tab.
   */
  syncSessionTabs(sessionId: string, pushed: TabGroup | null | undefined): ControlSnapshot | null {
    const session = sessionKey(sessionId);
    logPush(this, session, pushed);
    const previous = this.sessionTabs.get(session);
    const previousTabId = previous?.tabs[previous.active] ?? null;
    const group = normalizeGroup(pushed);
    if (group) this.sessionTabs.set(session, group);
    else this.sessionTabs.delete(session);
    const activeTabId = group ? this._activeTabId(session) : null;

    const context = this._contextForSession(session);
    const requirements = [...context.observeRequirements].filter(([tabId]) => group?.tabs.includes(tabId));
    const { pendingTabOpen } = context;
    const isStillPending = activeTabId && (!pendingTabOpen?.sourceTabId || pendingTabOpen.sourceTabId === activeTabId);
    const patch = {
      previousActiveTabId: previousTabId,
      pendingTabOpen: isStillPending ? pendingTabOpen : null,
      ...this._observeRequirementAggregatePatch(session, new Map(requirements)),
    };
    this._updateBrowserContext(session, patch, SYNCED);

    publishTabChanges(this, session, { previous: previous?.tabs ?? [], tabs: group?.tabs ?? [], previousTabId });
    if (previousTabId && activeTabId && previousTabId !== activeTabId) {
      const record = { ...tabRecord(this, session, activeTabId), previousTabId };
      this.eventBus.emit(EVENT_TYPES.TAB_ACTIVATED, record);
      // An index means another element on each tab, so none from before the switch may count on this one.
      const entry = this.workbenches.get(activeTabId);
      if (entry) this._clearSelectorMap(entry, 'switch-target', { previousTabId });
    }
    const turn = this._controlStates.get(session);
    const moved =
      activeTabId && turn?.active && turn.activeTabId !== activeTabId
        ? this._refreshControlActiveTab(session, 'active-tab-changed')
        : null;
    if (!group) forgetSession(this, session);
    return moved;
  },

  /** The tab that the session's actions go to. */
  _activeTabId(sessionId: string): string {
    const session = sessionKey(sessionId);
    const group = this.sessionTabs.get(session);
    return this.resolveActiveTab?.(session) || group?.tabs[group.active] || session;
  },

  /** Where that tab stands in the group; the group's own position when it isn't in there yet. */
  _activeTabIndex(sessionId: string, group: TabGroup): number {
    const at = group.tabs.indexOf(this._activeTabId(sessionId));
    return at < 0 ? group.active : at;
  },

  /** A name that the tab keeps while it lives: "t0" for the session's own first tab, then "t1" and so on. */
  _stableTabId(tabId: string, sessionId: string): string {
    const session = sessionKey(sessionId);
    if (tabId === session) return 't0';
    const number = tabId.startsWith(`${session}#t`) ? tabId.slice(session.length + 2) : '';
    return /^\d+$/.test(number) ? `t${number}` : tabId;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type TabMirrorOperations = typeof tabMirrorOperations;

/** Null for a group that holds no tab: its session is gone. */
function normalizeGroup(group: TabGroup | null | undefined): TabGroup | null {
  const tabs = Array.isArray(group?.tabs) ? group.tabs.map((tabId) => String(tabId ?? '')).filter(Boolean) : [];
  if (!group || !tabs.length) return null;
  const position = Number(group.active);
  const active = Number.isFinite(position) ? Math.min(Math.max(Math.trunc(position), 0), tabs.length - 1) : 0;
  const { tabMeta } = group;
  return { tabs, active, ...(tabMeta && typeof tabMeta === 'object' && { tabMeta }) };
}

function logPush(runtime: ElectronBrowserRuntime, session: string, group: TabGroup | null | undefined): void {
  try {
    const tabs = Array.isArray(group?.tabs) ? group.tabs.join(',') : '';
    runtime.log(`[tabdiag] syncSessionTabs recv key=${session} tabs=[${tabs}] active=${group?.active}`);
  } catch {
    // A failing log must not keep the mirror from the shell's state.
  }
}

interface TabChange {
  previous: readonly string[];
  tabs: readonly string[];
  previousTabId: string | null;
}

function publishTabChanges(runtime: ElectronBrowserRuntime, session: string, change: TabChange): void {
  const { previous, tabs, previousTabId } = change;
  const added = tabs.filter((tabId) => !previous.includes(tabId));
  const removed = previous.filter((tabId) => !tabs.includes(tabId));
  for (const tabId of added) runtime.eventBus.emit(EVENT_TYPES.TAB_CREATED, tabRecord(runtime, session, tabId));
  for (const tabId of removed) {
    runtime.eventBus.emit(EVENT_TYPES.TAB_CLOSED, {
      sessionId: session,
      tabId,
      activeTabId: tabs.length ? runtime._activeTabId(session) : null,
      previousActiveTabId: previousTabId,
      reason: SYNCED,
    });
  }
  const isReordered = tabs.length === previous.length && tabs.some((tabId, at) => tabId !== previous[at]);
  if (!added.length && !removed.length && !isReordered) return;
  runtime._tabListGeneration.set(session, (runtime._tabListGeneration.get(session) ?? 0) + 1);
}

function tabRecord(runtime: ElectronBrowserRuntime, session: string, tabId: string) {
  const activeTabId = runtime._activeTabId(session);
  const page = livePage(runtime.workbenches.get(tabId));
  return {
    sessionId: session,
    tabId,
    activeTabId,
    current: tabId === activeTabId,
    url: page?.getURL() ?? '',
    title: page?.getTitle() ?? '',
    reason: SYNCED,
  };
}

/** Last, because everything before it makes an empty context again. */
function forgetSession(runtime: ElectronBrowserRuntime, session: string): void {
  runtime.sessionContexts.delete(session);
  runtime._tabListGeneration.delete(session);
  runtime._deleteControlState(session, 'session-deleted');
  runtime._activeActionCounts.delete(session);
  runtime._interventions.delete(session);
}
