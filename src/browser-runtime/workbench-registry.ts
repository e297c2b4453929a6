import type { Protocol } from 'devtools-protocol';
import { DebuggerClient } from './cdp/debugger-client.js';
import { enablePageDomains } from './cdp/domains.js';
import { TargetManager } from './cdp/target-manager.js';
import { SelectorMap } from './dom/index.js';
import { EVENT_TYPES } from './events/event-types.js';
import type { KeyClient } from './input/keys.js';
import { sessionKey } from './rpc-request.js';
import { BrowserRuntimeError } from './runtime-error.js';
import type { ElectronBrowserRuntime } from './runtime-host.js';
import { ElectronWatchdog } from './watchdogs/electron-watchdog.js';
import type { DocumentState, WorkbenchEntry } from './workbench-entry.js';

const NO_DOCUMENT: DocumentState = { revision: 0, frameId: '', loaderId: '', url: '', committedAt: 0 };

/** The records of the tabs: one for each tab's present native view. */
export const workbenchRegistryOperations = {
  /** The record for the tab's present view, built when there is none yet. Throws without a live view. */
  registerWorkbench(tabId: string): WorkbenchEntry {
    const id = String(tabId || 'main');
    const webContents = this.getView?.(id)?.webContents;
    if (!webContents || webContents.isDestroyed()) {
      throw new BrowserRuntimeError('WORKBENCH_NOT_FOUND', `The native view of browser tab ${id} was not found`);
    }
    const held = this.workbenches.get(id);
    if (held?.webContents === webContents) return held;
    if (held) this.unregisterWorkbench(id).catch(ignoreRelease);

    const client = new DebuggerClient({
      id,
      webContents,
      eventBus: this.eventBus,
      aroundPicture: (take) => this._withoutVisuals(entry, take),
    });
    const entry = {
      id,
      sessionId: sessionKey(id),
      webContents,
      viewEpoch: this.getViewEpoch?.(id) ?? 0,
      client,
      targetManager: new TargetManager({ id, client, eventBus: this.eventBus }),
      selectorMap: new SelectorMap(),
      documentState: NO_DOCUMENT,
      mainFrameNavigationFailure: null,
      urlPolicy: this._defaultUrlPolicy,
      permissionPolicy: { granted: new Set() },
      popupPolicy: 'new-tab',
      downloadsPath: this.downloadsPath,
      screencast: { active: false, frames: [], maxFrames: 0, captureFrames: false },
      pendingDialog: null,
      recentDialogs: [],
      untoldDialogs: [],
      captchaState: { detected: false },
      interventionPending: false,
      retired: false,
    } as Omit<WorkbenchEntry, 'watchdog'> as WorkbenchEntry;
    const watchdog = new ElectronWatchdog({ entry, eventBus: this.eventBus, runtime: this });
    Object.assign(entry, { watchdog });
    watchdog.start();
    this.workbenches.set(id, entry);
    this.eventBus.emit(EVENT_TYPES.WORKBENCH_REGISTERED, { id });
    return entry;
  },

  /** Frees the tab id at once. Resolves when the page's debugger is released, false when there was no record. */
  async unregisterWorkbench(tabId: string): Promise<boolean> {
    const id = String(tabId || 'main');
    const entry = this.workbenches.get(id);
    if (!entry) return false;
    this.workbenches.delete(id);
    entry.retired = true;
    entry.watchdog.stop();
    entry.targetManager.stop();
    this.eventBus.emit(EVENT_TYPES.WORKBENCH_UNREGISTERED, { id });
    await entry.client.dispose();
    return true;
  },

  /** The tab's record, built on first use. Throws without a live view. */
  getWorkbench(tabId: string): WorkbenchEntry {
    const id = String(tabId || 'main');
    const entry = this.workbenches.get(id);
    if (entry && !entry.webContents.isDestroyed()) return entry;
    if (entry) this.unregisterWorkbench(id).catch(ignoreRelease);
    // The shell ends pages that nobody has used for a while, and gives the tab a new one when it is asked.
    if (!this.getView?.(id)?.webContents) this.tabController?.materializeTab?.(sessionKey(id), id);
    return this.registerWorkbench(id);
  },

  /** Before each operation that talks to the page. */
  async _prepare(entry: WorkbenchEntry): Promise<void> {
    await entry.client.attach();
    // Actions on the page itself do without its other targets, and the next one tries again.
    await entry.targetManager.start();
    // Not awaited: it stands before the next command, and a page that hangs or shows a dialog doesn't answer.
    if (this.operatingVisuals) this._armInterventionWatch(entry).catch(() => {});
  },

  /**
   * Before any other command of a new attachment, whoever caused it: the page's session starts with nothing switched on
   * and has lost every script and binding. Its answers are not awaited, since a session takes its commands in order.
   */
  _renewAttachment(tabId: string): void {
    const entry = this.workbenches.get(tabId);
    if (!entry) return;
    entry._interventionArmed = false;
    entry._operatingFrameScript = null;
    enablePageDomains(entry.client);
    this._applyExtraHeaders(entry);
    this._checkOperatingFrame(entry);
  },

  _sessionIdForEntry(entry: { id: string; sessionId?: string }): string {
    return sessionKey(entry.sessionId, entry.id);
  },

  /** The main frame of the tab's own page shows a new document. */
  _commitDocumentState(entry: WorkbenchEntry, frame: Partial<Protocol.Page.Frame>): void {
    entry.documentState = {
      revision: entry.documentState.revision + 1,
      frameId: frame.id ?? '',
      loaderId: frame.loaderId ?? '',
      url: frame.url ?? '',
      committedAt: Date.now(),
    };
    this._checkOperatingFrame(entry);
  },

  _documentStateSnapshot(entry: { documentState?: DocumentState }): DocumentState {
    return { ...NO_DOCUMENT, ...entry.documentState };
  },

  /** The key under which the page itself keeps an element. The agent may know the element by another index. */
  _selectorLookupIndex(element: { index?: unknown; selectorIndex?: unknown }): unknown {
    return typeof element.selectorIndex === 'number' ? element.selectorIndex : element.index;
  },

  /** Runs the callback on a page's object for a node, and lets go of the object afterwards. */
  async _usingResolvedBackendNode<Result>(
    entry: { client: KeyClient },
    backendNodeId: number,
    sessionId: string | undefined,
    callback: (objectId: string) => Promise<Result> | Result,
  ): Promise<Result> {
    const resolved = await entry.client.send('DOM.resolveNode', { backendNodeId }, sessionId);
    const objectId = resolved?.object?.objectId;
    if (!objectId) throw new Error(`failed to resolve backend node ${backendNodeId}`);
    try {
      return await callback(objectId);
    } finally {
      // Nobody waits for it, and the object is gone already when its page is.
      entry.client.send('Runtime.releaseObject', { objectId }, sessionId).catch(() => {});
    }
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type WorkbenchRegistryOperations = typeof workbenchRegistryOperations;

/** The page of a released record has usually gone, and its debugger with it. */
function ignoreRelease(): void {}
