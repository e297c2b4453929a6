import { EVENT_TYPES } from '../events/event-types.js';
import { firstText, sessionKey } from '../rpc-request.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { TabController } from '../runtime-options.js';
import { livePage, type WorkbenchEntry } from '../workbench-entry.js';
import type { LiveState, TabGroup, TabList, TabSummary } from './session-state.js';

type Params = Record<string, unknown>;

/** The agent's tab actions, which the shell carries out, and what can be told of a session without asking its pages. */
export const tabActionOperations = {
  listTabs(sessionId: string): TabList {
    const session = sessionKey(sessionId);
    const group = this.sessionTabs.get(session);
    if (!group) return { active: 0, tabs: [] };
    const active = this._activeTabIndex(session, group);
    return { active, tabs: group.tabs.map((tabId, at) => summarize(this, { session, group, tabId, at, active })) };
  },

  /** For an observation: a session with one tab has nothing to tell. */
  _tabsSummary(entry: Pick<WorkbenchEntry, 'id'>): TabSummary[] {
    try {
      const { tabs } = this.listTabs(sessionKey(entry.id));
      return tabs.length > 1 ? tabs : [];
    } catch {
      return []; // An observation does without the list.
    }
  },

  async newTab(sessionId: string, params: Params = {}) {
    const openTab = tabOperation(this, 'openTab');
    const url = firstText(params.url, 'about:blank');
    const decision = this.urlPolicyDecision({ urlPolicy: this._defaultUrlPolicy }, url);
    if (!decision.allowed) {
      const { reason } = decision;
      const message = `New tab to ${url} blocked by URL policy: ${reason}`;
      const failure = { id: sessionId, url, errorDescription: message, reason, source: 'newTab' };
      this.eventBus.emit(EVENT_TYPES.NAVIGATION_FAILED, failure);
      throw new BrowserRuntimeError('URL_POLICY_BLOCKED', message, { decision });
    }
    const tabId = await openTab(sessionId, url);
    if (!tabId) {
      const message = `Failed to open new tab to ${url}: host rejected (tab limit reached?)`;
      throw new BrowserRuntimeError('TAB_OPEN_REJECTED', message);
    }
    return { opened: true, tabId, tabs: this.listTabs(sessionId).tabs };
  },

  async switchTab(sessionId: string, params: Params = {}) {
    const switchTab = tabOperation(this, 'switchTab');
    const tabId = findTab(this, sessionId, params, 'switchTab');
    const switched = Boolean(await switchTab(sessionId, tabId));
    return { switched, tabId, tabs: this.listTabs(sessionId).tabs };
  },

  async closeTab(sessionId: string, params: Params = {}) {
    const closeTab = tabOperation(this, 'closeTab');
    const tabId = findTab(this, sessionId, params, 'closeTab');
    const closed = Boolean(await closeTab(sessionId, tabId));
    return { closed, tabId, tabs: this.listTabs(sessionId).tabs };
  },

  /** Answers while an action runs: it reads memory only. */
  liveState(sessionId: string): LiveState {
    const session = sessionKey(sessionId);
    const { active, tabs } = this.listTabs(session);
    const activeTabId = tabs.length ? this._activeTabId(session) : null;
    const entry = this.workbenches.get(this._activeTabId(session));
    const token = this._browserDecisionToken(session);
    const dialog = entry?.pendingDialog;
    return {
      sessionId: session,
      active,
      activeTabId,
      activeGeneration: token?.pageGeneration ?? 0,
      viewEpoch: token?.viewEpoch ?? null,
      documentRevision: token?.documentRevision ?? null,
      pageGeneration: token?.pageGeneration ?? null,
      selectorGeneration: token?.selectorGeneration ?? null,
      tabListGeneration: this._tabListGeneration.get(session) ?? 0,
      tabs,
      pendingDialog: dialog ? { type: dialog.type ?? '', message: dialog.message ?? '' } : null,
      recentDownload: findRecentDownload(entry),
      lastUserInterventionTs: findLastIntervention(this, session),
    };
  },

  /** The shell alone knows what a reference names: its tabs may have changed since the last push. */
  _resolveTabId(sessionId: string, reference: unknown): string | null {
    return this.tabController?.resolveTab?.(sessionId, reference) || null;
  },

  _tabNotFoundError(reference: unknown, action: string): BrowserRuntimeError {
    return new BrowserRuntimeError('TAB_NOT_FOUND', `tab not found: ${reference ?? ''}`, {
      details: { retryable: true, replanRequired: true, action, reason: 'tab-reference-not-found' },
    });
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type TabActionOperations = typeof tabActionOperations;

function summarize(
  runtime: ElectronBrowserRuntime,
  row: { session: string; group: TabGroup; tabId: string; at: number; active: number },
): TabSummary {
  const { session, group, tabId, at, active } = row;
  const page = livePage(runtime.workbenches.get(tabId));
  // A page that was given up has no address yet while it comes back.
  const shown = page?.getURL() ? { url: page.getURL(), title: page.getTitle() } : group.tabMeta?.[tabId];
  return {
    tabId: String(at),
    targetId: tabId,
    stableId: runtime._stableTabId(tabId, session),
    url: shown?.url ?? '',
    title: shown?.title ?? '',
    current: at === active,
    loading: page?.isLoading() ?? false,
    crashed: page?.isCrashed() ?? false,
  };
}

function tabOperation<Name extends 'openTab' | 'switchTab' | 'closeTab'>(
  { tabController }: ElectronBrowserRuntime,
  name: Name,
): NonNullable<TabController[Name]> {
  const operation = tabController?.[name];
  if (!operation) throw new Error('multi-tab not supported in this host');
  return operation.bind(tabController) as NonNullable<TabController[Name]>;
}

function findTab(runtime: ElectronBrowserRuntime, sessionId: string, params: Params, action: string): string {
  const reference = params.tabId ?? params.tab_id ?? params.index;
  const tabId = runtime._resolveTabId(sessionId, reference);
  if (!tabId) throw runtime._tabNotFoundError(reference, action);
  return tabId;
}

/** The newest finished download of the tab. */
function findRecentDownload(entry: WorkbenchEntry | undefined): LiveState['recentDownload'] {
  for (const { phase, doneAt, download } of (entry?.watchdog.downloads ?? []).toReversed()) {
    if (phase !== 'done' && !doneAt) continue;
    const { filename, savePath: path } = download;
    if (filename || path) return { filename, path };
  }
  return null;
}

function findLastIntervention({ eventBus }: ElectronBrowserRuntime, session: string): number | null {
  const event = eventBus.history.findLast(
    ({ type, payload }) => type === EVENT_TYPES.USER_INTERVENED && (!payload.id || sessionKey(payload.id) === session),
  );
  return typeof event?.timestamp === 'number' ? event.timestamp : null;
}
