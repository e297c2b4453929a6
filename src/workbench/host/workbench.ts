import { textOf } from '../../base/text.js';
import type { SendToPage } from '../../bridge/index.js';
import type { ElectronBrowserRuntime, RequestGuardOptions } from '../../browser-runtime/index.js';
import type { BrowserWindow, Engine, WebContents, WebContentsView } from '../../engine/contract.js';
import {
  type BrowserNavigationController,
  type BrowserPopupController,
  type BrowserPresentationController,
  type BrowserResourceGovernor,
  BrowserSessionController,
  type BrowserSessionProjector,
  type BrowserTabManager,
  type BrowserViewLifecycle,
  type SessionTabGroup,
  type SurfaceRect,
  type TabsStateExtra,
  type TouchReason,
} from '../model/index.js';
import { buildControllers } from './controllers.js';
import { readWorkbenchLimits, type WorkbenchLimits } from './limits.js';
import type { OperatingRecord } from './operating-state.js';
import type { RunningServer } from './runtime.js';

export interface WorkbenchOptions {
  engine: Pick<Engine, 'app' | 'session' | 'WebContentsView'>;
  getMainWindow(): BrowserWindow | null;
  /** Reaches the main window's page while there is one. */
  send: SendToPage;
  log(text: string): void;
  isAppQuitting(): boolean;
  /** What no visited page may read from the disk. */
  protectedFiles: Pick<RequestGuardOptions, 'protectedFileRoots' | 'sensitiveFileBlockReason'>;
}

/**
 * What the parts of the browser workbench share: the registry of native page views, what is remembered of each tab and
 * session, and the model's controllers, which read and change these maps in place. The modules beside this one hold the
 * operations; each takes the workbench first.
 */
export class BrowserWorkbench {
  readonly options: WorkbenchOptions;
  readonly limits: WorkbenchLimits = readWorkbenchLimits();

  /** The registry: tab id to live view. Only the tab manager's `registerView` and `unregisterView` write it. */
  readonly browserViews = new Map<string, WebContentsView>();
  /** Resolves whether the view's first load succeeded. */
  readonly browserViewInitialLoads = new WeakMap<object, Promise<boolean>>();

  // By tab id.
  readonly viewEpochById = new Map<string, number>();
  readonly documentRevisionByView = new Map<string, number>();
  /** The last address that was not blank. */
  readonly lastUrlByView = new Map<string, string>();
  readonly faviconByView = new Map<string, string>();
  readonly viewCrashTimes = new Map<string, number[]>();

  // By session id.
  /** Where the UI last wanted the session's page, as it said so. */
  readonly lastHostRect = new Map<string, SurfaceRect | null>();
  /** The tab that the agent works in, to return to after a takeover. */
  readonly anchorBySession = new Map<string, string>();
  /** What the UI was last told. Never removed, so that revisions keep rising. */
  readonly operatingStateBySession = new Map<string, OperatingRecord>();
  readonly recoveringSessions = new Set<string>();
  readonly deletedBrowserSessionIds = new Set<string>();
  readonly partitionReapPromises = new Map<string, Promise<void>>();
  readonly overviewTileIds = new Set<string>();
  readonly overviewTileRects = new Map<string, SurfaceRect>();
  /** The clear views that take the clicks meant for live tiles, by session. */
  readonly overviewCatchers = new Map<string, WebContentsView>();
  /** What a click on a catcher opens, by the id of the catcher's page. */
  readonly overviewCatcherOpenTarget = new Map<number, string>();
  /** The UI component that a session's page lies over. */
  readonly browserSurfaceOwnerBySession = new Map<string, string>();
  /** The session that the user looks at. */
  foregroundSessionKey: string | null = null;

  /** Views of the shell's own above the visited pages. */
  readonly overlayViews = new WeakSet<object>();
  scrimView: WebContentsView | null = null;
  scrimVisible = false;

  browserRuntime: ElectronBrowserRuntime | null = null;
  browserRuntimeServerPromise: Promise<RunningServer> | null = null;
  browserRuntimeServerInfo: RunningServer | null = null;

  readonly browserSessionController = new BrowserSessionController();
  readonly browserResourceGovernor: BrowserResourceGovernor;
  readonly browserViewLifecycle: BrowserViewLifecycle;
  readonly browserPresentation: BrowserPresentationController;
  readonly browserNavigationController: BrowserNavigationController;
  readonly browserPopupController: BrowserPopupController<WebContentsView>;
  readonly browserSessionProjector: BrowserSessionProjector;
  readonly browserTabManager: BrowserTabManager;

  constructor(options: WorkbenchOptions) {
    this.options = options;
    const controllers = buildControllers(this);
    this.browserResourceGovernor = controllers.governor;
    this.browserViewLifecycle = controllers.viewLifecycle;
    this.browserPresentation = controllers.presentation;
    this.browserNavigationController = controllers.navigation;
    this.browserPopupController = controllers.popups;
    this.browserSessionProjector = controllers.projector;
    this.browserTabManager = controllers.tabManager;
  }

  get mainWindow(): BrowserWindow | null {
    const window = this.options.getMainWindow();
    return window && !window.isDestroyed() ? window : null;
  }

  /** The tab's page while it lives; a crashed one counts until its tab gets a new view. */
  livePage(tabId: string): WebContents | null {
    const page = this.browserViews.get(tabId)?.webContents;
    return page && !page.isDestroyed() ? page : null;
  }

  /** For an id that names no session, the id itself. */
  activeViewId(sessionId: string): string {
    return this.browserSessionController.activeTabId(sessionId) ?? textOf(sessionId);
  }

  /** Never builds the runtime: without one nobody operates. */
  isSessionOperating(sessionId: string): boolean {
    return Boolean(sessionId) && this.browserRuntime?.isOperating(sessionId) === true;
  }

  hasOperatingBrowserSessions(): boolean {
    return this.browserSessionController.sessionIds().some((sessionId) => this.isSessionOperating(sessionId));
  }

  /** Renews the retention of a tab that has a view; answers whether it has. */
  _touchMaterializedView(tabId: string, reason: TouchReason): boolean {
    if (!this.browserViews.has(tabId)) return false;
    this.browserResourceGovernor.touch(tabId, reason);
    return true;
  }

  _browserLog(message: string): void {
    this.options.log(`[browser] ${message}`);
  }

  _sendBrowserEvent(type: string, payload: object): void {
    this.options.send('quor:browser:event', { type, payload });
  }

  /** To be called after every change of a session's tabs. */
  _syncSessionTopology(sessionId: string, extra?: TabsStateExtra): SessionTabGroup | null {
    return this.browserSessionProjector.sync(sessionId, extra);
  }

  /** A page that the agent was sent to in this tab must not be reported any more, also when the tab then stays. */
  removeTab(sessionId: string, tabId: string, options?: { sourceAlreadyDestroyed?: boolean }): Promise<boolean> {
    this.browserNavigationController.cancelTab(tabId);
    return this.browserTabManager.removeTab(sessionId, tabId, options);
  }

  async destroyBrowserView(sessionId: string, reapPartition = false): Promise<boolean> {
    this.browserNavigationController.cancelSession(sessionId);
    try {
      return await this.browserTabManager.destroyBrowserView(sessionId, reapPartition);
    } finally {
      this.browserSurfaceOwnerBySession.delete(sessionId);
    }
  }
}

/** The session that a tab id belongs to. */
export function sessionOf(tabId: string): string {
  return tabId.split('#', 1)[0] ?? '';
}
