import { errorText, textOf } from '../../base/text.js';
import {
  createSession,
  destroySession,
  forgetSession,
  type HibernateResult,
  hibernateSession,
} from './session-views.js';
import { numberedTabId } from './tab-id.js';
import type { TabManagerOptions } from './tab-manager-options.js';
import { recoverActiveTab, recoverCrashLoopTab } from './tab-recovery.js';
import type { NativeView, SessionTabGroup, TabMeta, TabOperationSource, TabViewOptions } from './types.js';

/** The UI event that carries the navigation state of a session's active tab. */
export const NAV_STATE_EVENT = 'nav.state';

/** The tab strip that the UI keeps for a session and sends back to have it restored. */
export interface PersistedTabsState {
  tabs?: readonly (Partial<TabMeta> | null | undefined)[];
  /** Index of the active tab among those that are kept. */
  active?: number;
}

/**
 * Every tab and session operation of the workbench: in which order the topology, the native views, the presentation and
 * the runtime are changed, what is checked first, and what is undone when a step fails. It keeps no state of its own.
 *
 * A tab is live while the registry holds a view for it whose page lives, else lazy; its view is then built when it is
 * next activated. Callbacks re-enter the host synchronously, so clean-ups compare the session's instance and the view,
 * and leave newer state alone.
 */
export class BrowserTabManager {
  readonly options: TabManagerOptions;

  constructor(options: TabManagerOptions) {
    for (const name of ['sessions', 'presentation', 'resourceGovernor', 'viewLifecycle'] as const) {
      if (!options[name]) throw new TypeError(`${name} is required`);
    }
    this.options = options;
  }

  _sessionSnapshot(sessionId: string): SessionTabGroup | null {
    return this.options.sessions.runtimeSnapshot(sessionId);
  }

  registerView(tabId: string, view: NativeView): NativeView {
    const id = textOf(tabId);
    if (!id || !view) throw new TypeError('tabId and view are required');
    this.options.browserViews.set(id, view);
    return view;
  }

  /** With an expected view, an entry that holds another one is left alone. */
  unregisterView(tabId: string, expectedView?: NativeView | null): boolean {
    const id = textOf(tabId);
    if (expectedView && this.options.browserViews.get(id) !== expectedView) return false;
    return this.options.browserViews.delete(id);
  }

  _clearViewBookkeeping(tabId: string, clearDisplayState = true): void {
    const { options } = this;
    if (clearDisplayState) options.faviconByView.delete(tabId);
    options.resourceGovernor.forget(tabId);
    options.documentRevisionByView?.delete(tabId);
    options.viewEpochById.delete(tabId);
    options.lastUrlByView.delete(tabId);
    options.viewCrashTimes.delete(tabId);
  }

  /** For a tab that keeps crashing: it becomes a blank placeholder and is not rebuilt. */
  _recoverCrashLoopTab(sessionId: string, tabId: string): boolean {
    return recoverCrashLoopTab(this, textOf(sessionId), textOf(tabId));
  }

  /** For an active tab that crashed and could not be rebuilt in place. */
  _recoverActiveTab(sessionId: string, failedTabId?: string | null): void {
    recoverActiveTab(this, textOf(sessionId), textOf(failedTabId));
  }

  /** Sees to it that the tab is live, and answers whether it is. */
  ensureTabMaterialized(sessionId: string, tabId: string): boolean {
    const id = textOf(sessionId);
    const tab = textOf(tabId);
    if (this.isLive(tab)) return true;
    const meta = this.options.sessions.tabMeta(id, tab);
    if (!meta) return false;
    const instanceId = this.options.sessions.sessionInstanceId(id);
    let view: NativeView | null = null;
    try {
      view = this.buildView(tab, id, meta.url || 'about:blank');
      this.options.ensureRuntime().registerWorkbench(tab);
      return true;
    } catch (error) {
      if (view) this.cleanupFailedTabMaterialization(id, tab, view, instanceId);
      this.log(`materialize failed for ${tab}: ${errorText(error)}`);
      return false;
    }
  }

  /** Undoes a failed build and keeps the tab. False when newer state owns the id: then only the given view goes. */
  cleanupFailedTabMaterialization(
    sessionId: string,
    tabId: string,
    view: NativeView | null = null,
    expectedInstanceId: number | null = null,
  ): boolean {
    if (this.disposeIfStale(textOf(sessionId), textOf(tabId), view, expectedInstanceId)) return false;
    this.dropTab(textOf(sessionId), textOf(tabId), view).catch(() => {
      // The runtime forgets the tab at once; how its connection ends changes nothing here.
    });
    return true;
  }

  /** As {@link cleanupFailedTabMaterialization}, and removes the tab, and the session when it was its last one. */
  cleanupFailedTabCreation(
    sessionId: string,
    tabId: string,
    view: NativeView | null = null,
    expectedInstanceId: number | null = null,
  ): boolean {
    const id = textOf(sessionId);
    const tab = textOf(tabId);
    if (this.disposeIfStale(id, tab, view, expectedInstanceId)) return false;
    // First, so that the events of the dying view already find the tab gone.
    const removal = this.options.sessions.removeTab(id, tab);
    if (!removal.ok && removal.reason === 'last-tab') {
      this.options.sessions.deleteSession(id);
      this.options.presentation.destroyWorkbench(id);
    }
    this.dropTab(id, tab, view).catch(() => {
      // As above.
    });
    this.options.syncTopology(id, { source: 'system' });
    return true;
  }

  /** The one way to activate a tab, also one that is active already. False leaves everything as it was. */
  setActiveTab(sessionId: string, tabId: string, source: TabOperationSource = 'system'): boolean {
    const { options } = this;
    const id = textOf(sessionId);
    const active = textOf(tabId);
    const group = this._sessionSnapshot(id);
    if (!group?.tabs.includes(active)) return false;
    const outgoing = group.tabs[group.active] ?? null;
    if (!this.ensureTabMaterialized(id, active)) return false;
    if (!options.sessions.activateTab(id, active).ok) return false;

    if (outgoing && outgoing !== active && options.browserViews.has(outgoing)) {
      options.resourceGovernor.touch(outgoing, 'tab-deactivated');
    }
    if (options.browserViews.has(active)) options.resourceGovernor.touch(active, 'tab-activated');

    let interventionPending = false;
    if (options.isSessionOperating(id)) {
      if (source === 'agent') options.anchorBySession.set(id, active);
      if (source === 'user' && outgoing !== active && options.getRuntime()) {
        interventionPending = this.flagIntervention(id, outgoing, active);
      }
    }

    options.presentation.refreshActiveTab({ workbenchId: id, tabId: active });
    this.surface(id, active);
    options.syncTopology(id, { source, interventionPending });
    const navState = options.getNavState?.(id);
    if (navState) options.emit(NAV_STATE_EVENT, { id, ...navState });
    return true;
  }

  /** Answers the new tab's id, or null when it is refused. Rejects when the tab could not be built or activated. */
  async addTab(sessionId: string, url: string, source: TabOperationSource = 'system'): Promise<string | null> {
    const { options } = this;
    const id = textOf(sessionId);
    if (!id) return null;
    const group = this._sessionSnapshot(id);
    if (!group) {
      const created = await this.createBrowserView(id, url);
      return created && (options.sessions.activeTabId(id) ?? id);
    }
    if (source === 'page' && group.tabs.length >= options.maxTabsPerSession) {
      this.log(`addTab: session ${id} page-initiated window.open rejected at cap (${options.maxTabsPerSession})`);
      return null;
    }
    options.resourceGovernor.evictToAdmit();
    const size = options.browserViews.size;
    if (size >= options.maxTotalViews) {
      this.log(
        `addTab: refused new tab for ${id} — total live view cap ${options.maxTotalViews} reached (size=${size})`,
      );
      return null;
    }
    // Not active before it has a view.
    const appended = options.sessions.appendTab(id, { url: textOf(url), activate: false });
    if (!appended.ok) return null;

    const { tabId } = appended;
    const instanceId = options.sessions.sessionInstanceId(id);
    let view: NativeView | null = null;
    try {
      view = this.buildView(tabId, id, textOf(url) || 'about:blank', { admitted: true });
      options.ensureRuntime().registerWorkbench(tabId);
      if (!this.setActiveTab(id, tabId, source)) throw new Error(`Unable to activate browser tab ${tabId}`);
      return tabId;
    } catch (error) {
      this.cleanupFailedTabCreation(id, tabId, view, instanceId);
      throw error;
    }
  }

  /**
   * The next tab comes up before the removed one is torn down. False, with nothing changed, for a session's last tab and
   * when the next one can't be built; `sourceAlreadyDestroyed` says that the page is gone anyway.
   */
  async removeTab(
    sessionId: string,
    tabId: string,
    { sourceAlreadyDestroyed = false }: { sourceAlreadyDestroyed?: boolean } = {},
  ): Promise<boolean> {
    const { options } = this;
    const id = textOf(sessionId);
    const tab = textOf(tabId);
    const group = this._sessionSnapshot(id);
    if (!group) {
      this.log(`[tabdiag] removeTab NO-GROUP key=${id} tabId=${tab}`);
      return false;
    }
    const { tabs, active } = group;
    const index = tabs.indexOf(tab);
    this.log(
      `[tabdiag] removeTab enter key=${id} tabId=${tab} idx=${index} ` +
        `tabs=[${tabs.join(',')}] active=${active} len=${tabs.length}`,
    );
    if (index < 0 || tabs.length <= 1) {
      this.log(
        `[tabdiag] removeTab REFUSE tabId=${tab} idx=${index} len=${tabs.length} (idx<0=notInGroup, len<=1=lastTab)`,
      );
      return false;
    }
    const next = index === active ? (tabs[index + 1] ?? tabs[index - 1]) : tabs[active];
    if (!sourceAlreadyDestroyed && !(next && this.ensureTabMaterialized(id, next))) return false;
    const removal = options.sessions.removeTab(id, tab);
    if (!removal.ok) return false;

    const newActive = textOf(removal.activeTabId);
    this.log(`[tabdiag] removeTab removed tabId=${tab}; active=${newActive}; calling setActiveTab`);
    const failed = (error: unknown): void => this.log(`removeTab failed: ${errorText(error)}`);
    let activated = false;
    try {
      activated = this.setActiveTab(id, newActive);
    } catch (error) {
      // The tab is gone from the topology, so its view must go in any case.
      failed(error);
    }
    const released = this.dropTab(id, tab).catch(failed);
    if (!activated) options.syncTopology(id, { source: 'system' });
    await released;
    const left = this._sessionSnapshot(id);
    this.log(
      `[tabdiag] removeTab DONE tabId=${tab} finalTabs=[${left?.tabs.join(',') ?? ''}] active=${left?.active ?? 0}`,
    );
    return true;
  }

  /** Always the user's doing. True also when the tab already stands there. */
  reorderTab(sessionId: string, tabId: string, toIndex: number): boolean {
    const id = textOf(sessionId);
    if (!id) return false;
    const move = this.options.sessions.reorderTab(id, tabId, toIndex);
    if (!move.ok) return false;
    if (move.changed) {
      const active = textOf(move.activeTabId);
      const interventionPending = this.options.isSessionOperating(id) && this.flagIntervention(id, active, active);
      this.options.syncTopology(id, { source: 'user', interventionPending });
    }
    return true;
  }

  /** Brings back a tab strip; only its active tab gets a view. A live session only has its active tab activated again. */
  async restoreTabs(sessionId: string, state: PersistedTabsState): Promise<boolean> {
    const { options } = this;
    const id = textOf(sessionId);
    if (!id) return false;
    await options.waitForPartitionReap(id);
    if (options.deletedBrowserSessionIds.has(id)) return false;
    const activeTabId = options.sessions.activeTabId(id);
    if (activeTabId) return this.setActiveTab(id, activeTabId);

    const restorable = restorableTabs(state);
    const cap = options.maxTabsPerSession;
    if (restorable.length > cap) {
      this.log(`restoreTabs: session ${id} had ${restorable.length} persisted tabs — capping to ${cap}`);
    }
    const kept = restorable.slice(0, cap);
    const wanted = Math.trunc(Number(state?.active)) || 0;
    const active = Math.min(Math.max(wanted, 0), kept.length - 1);
    const tabs = kept.map((tab, index) => ({ id: index ? numberedTabId(id, index) : id, ...tab }));
    const target = tabs[active];
    if (!target || !options.sessions.restoreSession(id, { tabs, active }).ok) return false;
    if (this.setActiveTab(id, target.id)) return true;
    await this.destroyBrowserView(id, false);
    return false;
  }

  /** Creates the session with its first tab live, and answers its id; null when it is refused or fails. */
  createBrowserView(sessionId?: string, url?: string): Promise<string | null> {
    return createSession(this, textOf(sessionId) || 'main', textOf(url) || 'about:blank');
  }

  clearBrowserSessionBookkeeping(sessionId: string): void {
    forgetSession(this, textOf(sessionId));
  }

  /** Only `reapPartition` deletes the session's stored browsing data, and then its id can't be used again. */
  destroyBrowserView(sessionId?: string, reapPartition = false): Promise<boolean> {
    return destroySession(this, textOf(sessionId) || 'main', reapPartition === true);
  }

  /** Gives up every view of the session and keeps its tabs. */
  hibernateBrowserSession(sessionId: string): HibernateResult {
    return hibernateSession(this, textOf(sessionId));
  }

  isLive(tabId: string): boolean {
    const page = this.options.browserViews.get(tabId)?.webContents;
    return Boolean(page && !page.isDestroyed());
  }

  /** Builds and registers the tab's view. A dead one in its place, which nobody else would dispose of, goes. */
  buildView(tabId: string, sessionId: string, url: string, options?: TabViewOptions): NativeView {
    const replaced = this.options.browserViews.get(tabId);
    const view = this.options.createTabView(tabId, sessionId, url, options);
    if (replaced && replaced !== view) this.options.viewLifecycle.dispose(replaced);
    return view;
  }

  /** Rejects also when the runtime fails at once. */
  async unregisterFromRuntime(tabId: string): Promise<void> {
    await this.options.getRuntime()?.unregisterWorkbench(tabId);
  }

  log(message: string): void {
    this.options.log?.(message);
  }

  /** All that belongs to a tab but its place in the session goes at once; resolves when the runtime has let go of it. */
  private async dropTab(sessionId: string, tabId: string, supplied: NativeView | null = null): Promise<void> {
    const { options } = this;
    const view = supplied ?? options.browserViews.get(tabId);
    const unregistered = this.unregisterFromRuntime(tabId);
    try {
      if (view) this.unregisterView(tabId, view);
      options.faviconByView.delete(tabId);
      options.presentation.unregisterTab({ workbenchId: sessionId, tabId });
      this._clearViewBookkeeping(tabId, false);
      if (view) options.viewLifecycle.dispose(view);
    } finally {
      await unregistered;
    }
  }

  /** Whether a newer session or view owns the ids by now; then only the view that was given goes. */
  private disposeIfStale(
    sessionId: string,
    tabId: string,
    view: NativeView | null,
    expectedInstanceId: number | null,
  ): boolean {
    const { options } = this;
    const registered = options.browserViews.get(tabId);
    const replaced =
      expectedInstanceId !== null && options.sessions.sessionInstanceId(sessionId) !== expectedInstanceId;
    if (!replaced && !(view && registered && view !== registered)) return false;
    if (view) options.viewLifecycle.dispose(view);
    return true;
  }

  private flagIntervention(sessionId: string, fallbackAnchor: string | null, userTabId: string): boolean {
    const anchorTabId = this.options.anchorBySession.get(sessionId) ?? fallbackAnchor;
    return this.options.flagSessionIntervention(sessionId, { kind: 'tab', anchorTabId, userTabId }) === true;
  }

  /** Puts a newly active tab where its session is shown. */
  private surface(sessionId: string, tabId: string): void {
    const { options } = this;
    if (options.getForegroundSession() === sessionId) {
      const rect = options.lastHostRect.get(sessionId);
      options.presentation.setPrimarySurface({ workbenchId: sessionId, rect, visible: true });
    } else if (options.overviewTileIds.has(sessionId)) {
      options.refreshOverviewTile(sessionId);
    } else {
      // A session in the background must not paint over the one in front.
      const view = options.browserViews.get(tabId);
      if (view) options.viewLifecycle.detach(view);
    }
  }
}

/** The tabs of a persisted strip that have an address, each address once. */
function restorableTabs(state: PersistedTabsState | null | undefined): TabMeta[] {
  const byUrl = new Map<string, TabMeta>();
  for (const tab of Array.isArray(state?.tabs) ? state.tabs : []) {
    const url = textOf(tab?.url);
    if (url && !byUrl.has(url)) byUrl.set(url, { url, title: textOf(tab?.title), favicon: textOf(tab?.favicon) });
  }
  return [...byUrl.values()];
}
