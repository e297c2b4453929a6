import type { BrowserPresentationController } from './presentation-controller.js';
import type { BrowserResourceGovernor } from './resource-governor.js';
import type { BrowserSessionController } from './session-controller.js';
import type { TabsStateExtra } from './session-projector.js';
import type { InterventionMeta, NativeView, NavState, SurfaceRect, TabViewOptions, WorkbenchRuntime } from './types.js';
import type { BrowserViewLifecycle } from './view-lifecycle.js';

/**
 * What the host hands to the tab manager. The maps and sets are the host's own and are changed in place; a callback that
 * names a host operation is looked up when it is called.
 */
export interface TabManagerOptions {
  sessions: Pick<
    BrowserSessionController,
    | 'runtimeSnapshot'
    | 'tabIds'
    | 'tabMeta'
    | 'activeTabId'
    | 'sessionInstanceId'
    | 'hasSession'
    | 'ensureSession'
    | 'restoreSession'
    | 'appendTab'
    | 'activateTab'
    | 'removeTab'
    | 'reorderTab'
    | 'patchTabMeta'
    | 'deleteSession'
  >;
  presentation: Pick<
    BrowserPresentationController,
    | 'refreshActiveTab'
    | 'setPrimarySurface'
    | 'registerTab'
    | 'unregisterTab'
    | 'suspendTab'
    | 'destroyWorkbench'
    | 'tabSnapshot'
  >;
  resourceGovernor: Pick<BrowserResourceGovernor, 'touch' | 'forget' | 'evictToAdmit'>;
  viewLifecycle: Pick<BrowserViewLifecycle, 'detach' | 'dispose'>;
  popupController: { clearSession(sessionId: string): void };

  /** The registry: tab id to native view. */
  browserViews: Map<string, NativeView>;
  /** The first load of each view that the host started. */
  browserViewInitialLoads: Pick<WeakMap<NativeView, Promise<unknown>>, 'get'>;
  /** Session id to the tab that the agent works in. */
  anchorBySession: Map<string, string>;
  /** Sessions deleted for good in this process; never removed. */
  deletedBrowserSessionIds: Set<string>;
  documentRevisionByView?: Map<string, number>;
  faviconByView: Map<string, string>;
  /** Session id to the placeholder rectangle that the UI last reported, null included. */
  lastHostRect: Map<string, SurfaceRect | null>;
  lastUrlByView: Map<string, string>;
  overviewTileIds: Set<string>;
  overviewTileRects: Map<string, SurfaceRect>;
  /** Sessions whose active tab is being recovered. */
  recoveringSessions: Set<string>;
  viewCrashTimes: Map<string, number[]>;
  viewEpochById: Map<string, number>;

  /**
   * Builds a tab's native view, enters it with `registerView`, attaches it hidden and starts its load. Throws on
   * failure, with everything undone. Makes room first, unless the options say that the caller has.
   */
  createTabView(tabId: string, sessionId: string, url: string, options?: TabViewOptions): NativeView;
  /** The runtime, built on first use. */
  ensureRuntime(): Pick<WorkbenchRuntime, 'registerWorkbench'>;
  getRuntime(): Pick<WorkbenchRuntime, 'unregisterWorkbench'> | null | undefined;
  isSessionOperating(sessionId: string): boolean;
  /** True only when the runtime was told of the takeover. */
  flagSessionIntervention(sessionId: string, meta: InterventionMeta): boolean;
  getForegroundSession(): string | null;
  setForegroundSession(sessionId: string | null): void;
  getNavState?(sessionId: string): NavState | null;
  emit(type: string, payload: object): void;
  /** The projector's `sync`; to be called after every change of a session's tabs. */
  syncTopology(sessionId: string, extra: TabsStateExtra): unknown;
  refreshOverviewTile(sessionId: string): void;
  reconcilePresentation(sessionId: string): unknown;
  /** Gives up a tab's view and keeps the tab; false when there was none. */
  evictView(tabId: string, reason: 'hibernate'): boolean;
  destroyOverviewCatcher(sessionId: string): void;
  /** Deletes the session's stored browsing data once `after` has settled. */
  reapPartition(sessionId: string, after: Promise<unknown>): Promise<unknown>;
  /** Settles when no such deletion is pending. */
  waitForPartitionReap(sessionId: string): Promise<unknown>;
  log?(message: string): void;

  /** For tabs that pages open and for restored strips; the user and the agent are not bound by it. */
  maxTabsPerSession: number;
  maxTotalViews: number;
}
