import type { Listener, WebContents, WebContentsEvents } from '../../engine/contract.js';
import type { BrowserRuntimeEventBus } from '../events/event-bus.js';
import type { CdpMessage } from '../events/event-payloads.js';
import { EVENT_TYPES } from '../events/event-types.js';
import { installOperations } from '../install-operations.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { type DialogWatchOperations, dialogWatchOperations } from './dialog-watch.js';
import { type NavigationWatchOperations, navigationWatchOperations } from './navigation-watch.js';
import { PendingRequests } from './pending-requests.js';
import { type WindowOpenWatchOperations, windowOpenWatchOperations } from './window-open-watch.js';

/** One run of a watchdog, compared by identity: a callback that outlives its run finds another record, or none. */
export interface WatchdogLifecycle {
  readonly entry: WorkbenchEntry;
  readonly webContents: WebContents;
}

export interface DownloadRecord {
  phase: 'started' | 'updated' | 'done';
  /** Milliseconds since the epoch. */
  doneAt?: number;
  download: Record<string, unknown>;
}

/** Watches one tab's page and reports what happens in it. Everything runs inside the callback that brought it. */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the families installed below complete the class
export class ElectronWatchdog {
  readonly entry: WorkbenchEntry;
  readonly eventBus: BrowserRuntimeEventBus;
  readonly runtime: ElectronBrowserRuntime;
  /** Undo what the start installed, in its order. */
  readonly disposers: (() => void)[] = [];
  readonly pendingRequests = new PendingRequests();
  /** Oldest first. */
  readonly downloads: DownloadRecord[] = [];
  lifecycle: WatchdogLifecycle | null = null;
  started = false;

  constructor(options: { entry: WorkbenchEntry; eventBus: BrowserRuntimeEventBus; runtime: ElectronBrowserRuntime }) {
    this.entry = options.entry;
    this.eventBus = options.eventBus;
    this.runtime = options.runtime;
  }

  start(): void {
    if (this.started) return;
    this.started = true;
    const { id, webContents } = this.entry;
    this.lifecycle = { entry: this.entry, webContents };
    this.disposers.push(
      this.eventBus.on(EVENT_TYPES.CDP_MESSAGE, ({ payload }) => {
        if (payload.id === id) this.#receive(payload);
      }),
    );
    this._watchNavigations();
    this._watchWindowOpens();
    const report = (type: string, facts: object = {}) => this.eventBus.emit(type, { id, ...facts });
    this._on('render-process-gone', (_event, details) => {
      report(EVENT_TYPES.RENDER_PROCESS_GONE, { details: details ?? {} });
    });
    this._on('user-input', (event) => {
      // Nothing of the agent's may follow, not even what is on its way.
      if (this.runtime._noteUserInput(this.entry)) event.preventDefault();
    });
    this._on('unresponsive', () => void report(EVENT_TYPES.RENDER_PROCESS_UNRESPONSIVE));
    this._on('responsive', () => void report(EVENT_TYPES.RENDER_PROCESS_RESPONSIVE));
  }

  /** Leaves what was written into the tab's record. */
  stop(): void {
    this.started = false;
    this.lifecycle = null;
    this.pendingRequests.clear();
    this.downloads.length = 0;
    Object.assign(this.entry.screencast, { active: false, frames: [] });
    for (const dispose of this.disposers.splice(0)) {
      try {
        dispose();
      } catch {
        // A page that is going away may refuse; the others still have to be undone.
      }
    }
  }

  /** How many requests can still change the page. */
  pendingSettleCount(): number {
    return this.pendingRequests.settleCount(this.entry.documentState);
  }

  _on<Name extends keyof WebContentsEvents>(name: Name, listener: Listener<WebContentsEvents[Name]>): void {
    const { webContents } = this.entry;
    webContents.on(name, listener);
    this.disposers.push(() => webContents.removeListener(name, listener));
  }

  /** Messages of the tab's frames of other sites come here too, with their session. */
  #receive({ method, params, sessionId }: CdpMessage): void {
    switch (method) {
      case 'Page.frameNavigated':
        this._frameNavigated(params.frame, sessionId);
        break;
      case 'DOM.documentUpdated':
        this._documentUpdated(sessionId);
        break;
      case 'Page.javascriptDialogOpening':
        this._dialogOpened(params);
        break;
      case 'Page.javascriptDialogClosed':
        this._dialogClosed(params);
        break;
      case 'Network.requestWillBeSent':
        this.pendingRequests.announced(params);
        break;
      case 'Network.responseReceived':
        this.pendingRequests.answered(params);
        break;
      case 'Network.loadingFinished':
      case 'Network.loadingFailed':
        this.pendingRequests.ended(params);
        break;
      case 'Target.attachedToTarget':
        this.pendingRequests.frameAttached(params.targetInfo);
        break;
    }
  }
}

export interface ElectronWatchdog extends NavigationWatchOperations, DialogWatchOperations, WindowOpenWatchOperations {}

installOperations(ElectronWatchdog, navigationWatchOperations);
installOperations(ElectronWatchdog, dialogWatchOperations);
installOperations(ElectronWatchdog, windowOpenWatchOperations);
