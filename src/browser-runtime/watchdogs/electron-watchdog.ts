import { errorText, textOf } from '../../base/text.js';
import type { Listener, WebContentsEvents } from '../../engine/contract.js';
import type { BrowserRuntimeEventBus } from '../events/event-bus.js';
import type { CdpMessage } from '../events/event-payloads.js';
import { EVENT_TYPES } from '../events/event-types.js';
import { installOperations } from '../install-operations.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { type AutoDownloadOperations, autoDownloadOperations } from './auto-downloads.js';
import { capFromEnvironment } from './caps.js';
import { type DialogWatchOperations, dialogWatchOperations } from './dialog-watch.js';
import { type DownloadRuleOperations, downloadRuleOperations } from './download-rules.js';
import { type HarLogOperations, harLogOperations } from './har-log.js';
import { type HarRecorderOperations, harRecorderOperations } from './har-recorder.js';
import { type NativeDownloadOperations, nativeDownloadOperations } from './native-downloads.js';
import { type NavigationWatchOperations, navigationWatchOperations } from './navigation-watch.js';
import { type PendingRequestOperations, pendingRequestOperations } from './pending-requests.js';
import { type ScreencastFrameOperations, screencastFrameOperations } from './screencast-frames.js';
import { ensureSessionRoute, releaseSessionRoute, type SessionRoute } from './session-routes.js';
import type {
  AwaitedDocument,
  DownloadRecord,
  HarEntryRecord,
  HarPageRecord,
  RequestInfo,
  RequestMarks,
  WatchdogLifecycle,
} from './watchdog-types.js';
import { type WindowOpenWatchOperations, windowOpenWatchOperations } from './window-open-watch.js';

export interface WatchdogOptions {
  entry: WorkbenchEntry;
  eventBus: BrowserRuntimeEventBus;
  runtime: ElectronBrowserRuntime;
}

/**
 * Watches one tab's page and reports what happens in it. Everything runs inside the callback that brought it. What grows
 * with the page has a cap, since nothing else empties it while the tab lives.
 */
export class ElectronWatchdog {
  readonly entry: WorkbenchEntry;
  readonly eventBus: BrowserRuntimeEventBus;
  readonly runtime: ElectronBrowserRuntime;
  /** Undo what the start installed, in its order. */
  readonly disposers: (() => void)[] = [];

  /** Requests that have been announced and not yet ended, by id, in the order of their first announcement. */
  readonly pendingRequests = new Map<string, RequestInfo>();
  /** What else is known of them; the requests themselves travel in events. */
  readonly _requestMarks = new Map<string, RequestMarks>();
  /** By entry key, oldest first. */
  readonly harEntries = new Map<string, HarEntryRecord>();
  /** By frame id, oldest first. */
  readonly harPages = new Map<string, HarPageRecord>();
  /** The key of the present hop, by request id. */
  readonly activeHarEntryKeys = new Map<string, string>();
  /** How many hops were announced, by request id. */
  readonly harEntryRedirectCounts = new Map<string, number>();
  /** Oldest first. */
  readonly downloads: DownloadRecord[] = [];
  /** By the id of their frame. */
  readonly _awaitedDocuments = new Map<string, AwaitedDocument>();
  /** Addresses that are being saved. */
  readonly detectedDownloadUrls = new Set<string>();
  /** The file that was saved from an address. */
  readonly downloadedUrlPaths = new Map<string, string>();
  /** Whether an address that looked like a document of the PDF viewer led to one. */
  readonly pdfViewerCache = new Map<string, boolean>();
  /** Those in which a document has come since their accessibility was last read; the tab's own is the empty text. */
  readonly loadedSessions = new Set<string>();

  readonly maxHarBodyBytes = capFromEnvironment('ELECTRON_BROWSER_HAR_BODY_LIMIT_BYTES', {
    standard: 256 * 1024,
    floor: 0,
  });
  readonly maxHarEntries = capFromEnvironment('ELECTRON_BROWSER_HAR_MAX_ENTRIES', { standard: 100, floor: 1 });
  readonly maxHarPages = capFromEnvironment('ELECTRON_BROWSER_HAR_MAX_PAGES', { standard: 100, floor: 1 });
  /** Of addresses in each of the two maps. */
  readonly maxDownloadCacheEntries = capFromEnvironment('ELECTRON_BROWSER_DOWNLOAD_CACHE_ENTRIES', {
    standard: 100,
    floor: 1,
  });

  sessionRoute: SessionRoute | null = null;
  lifecycle: WatchdogLifecycle | null = null;
  /** Each lets go of a download that is still under way. */
  readonly downloadItemDisposers = new Set<() => void>();
  started = false;

  constructor({ entry, eventBus, runtime }: WatchdogOptions) {
    this.entry = entry;
    this.eventBus = eventBus;
    this.runtime = runtime;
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
    this._watchRenderProcess();
    this._watchLoading();
    this._watchWindowOpens();
    // Nothing of the agent's may follow the user's click or key, not even what is on its way.
    this._on('user-input', (event) => {
      if (this.runtime._noteUserInput(this.entry)) event.preventDefault();
    });
    ensureSessionRoute(this, webContents.session);
  }

  /** Leaves what was written into the tab's record. */
  stop(): void {
    this.started = false;
    this.lifecycle = null;
    releaseSessionRoute(this);
    callAll([...this.downloadItemDisposers]);
    this.downloadItemDisposers.clear();
    const collections = [
      this.pendingRequests,
      this._requestMarks,
      this.harEntries,
      this.activeHarEntryKeys,
      this.harEntryRedirectCounts,
      this.harPages,
      this._awaitedDocuments,
      this.detectedDownloadUrls,
      this.downloadedUrlPaths,
      this.pdfViewerCache,
      this.loadedSessions,
    ];
    for (const collection of collections) collection.clear();
    this.downloads.length = 0;
    Object.assign(this.entry.screencast, { active: false, frames: [] });
    callAll(this.disposers.splice(0));
  }

  _on<Name extends keyof WebContentsEvents>(name: Name, listener: Listener<WebContentsEvents[Name]>): void {
    const { webContents } = this.entry;
    webContents.on(name, listener);
    this.disposers.push(() => webContents.removeListener(name, listener));
  }

  _isPermissionGranted(permission: string): boolean {
    const { granted } = this.entry.permissionPolicy;
    return granted.has('*') || granted.has(textOf(permission).toLowerCase());
  }

  /**
   * Whether a callback of that run may still act. The engine can call it after a stop, or after the tab has got another
   * record. At the start the runtime doesn't know the record yet.
   */
  _isLifecycleActive(lifecycle: WatchdogLifecycle | null): boolean {
    if (!this.started || !lifecycle || lifecycle !== this.lifecycle) return false;
    const { entry, webContents } = lifecycle;
    const registered = this.runtime.workbenches.get(entry.id);
    return entry.webContents === webContents && (!registered || registered === entry);
  }

  /** Messages of the tab's frames of other sites come here too, with their session. */
  #receive({ method, params, sessionId }: CdpMessage): void {
    switch (method) {
      case 'Page.javascriptDialogOpening':
        this._dialogOpened(params);
        break;
      case 'Page.javascriptDialogClosed':
        this._dialogClosed(params);
        break;
      case 'DOM.documentUpdated':
        this._documentUpdated(sessionId);
        break;
      case 'Network.requestWillBeSent':
        this._requestAnnounced(params, sessionId);
        break;
      case 'Network.responseReceived':
        this._requestAnswered(params);
        this._recordHarResponse(params);
        this._examineForDownload(params.response?.url, this._handleDownloadableResponse(params, sessionId));
        break;
      case 'Network.dataReceived':
        this._appendHarData(params);
        break;
      case 'Network.loadingFinished':
        this._requestFinished(params, sessionId);
        break;
      case 'Network.loadingFailed':
        this._requestFailed(params);
        this._documentCutOff(params);
        this._forgetFrameDocument(params.requestId);
        break;
      case 'Security.securityStateChanged':
        this._reportSecurityState(params);
        break;
      case 'Page.lifecycleEvent':
        this._updateHarPageLifecycle(params);
        if (params.name === 'DOMContentLoaded' || params.name === 'load') this.loadedSessions.add(sessionId ?? '');
        break;
      case 'Page.frameNavigated':
        this._frameNavigated(params.frame, sessionId);
        this._saveFrameDocument(params.frame.id, sessionId, false);
        break;
      case 'Page.screencastFrame':
        this._handleScreencastFrame(params, sessionId);
        break;
      case 'Target.attachedToTarget':
        // A page that this one opens is a tab of its own.
        if (params.targetInfo.type === 'iframe') this.runtime._applyExtraHeaders(this.entry, params.sessionId);
        this._frameAttached(params.targetInfo);
        this._saveFrameDocument(params.targetInfo.targetId, params.sessionId, true);
        break;
      case 'Target.detachedFromTarget':
        this._sessionEnded(params.sessionId);
        this.loadedSessions.delete(params.sessionId);
        break;
    }
  }

  /**
   * Nobody waits for a look at what a page shows or was sent. Its failure is marked like a file that the watchdog saves
   * by itself, so that a click doesn't take it for its own download.
   */
  _examineForDownload(url: string | undefined, examination: Promise<void>): void {
    examination.catch((error) => {
      const download = { url: url ?? '', error: errorText(error), autoDownload: true };
      this.eventBus.emit(EVENT_TYPES.DOWNLOAD_UPDATED, { id: this.entry.id, state: 'failed', download });
    });
  }
}

export interface ElectronWatchdog
  extends AutoDownloadOperations,
    DialogWatchOperations,
    DownloadRuleOperations,
    HarLogOperations,
    HarRecorderOperations,
    NativeDownloadOperations,
    NavigationWatchOperations,
    PendingRequestOperations,
    ScreencastFrameOperations,
    WindowOpenWatchOperations {}

installOperations(ElectronWatchdog, autoDownloadOperations);
installOperations(ElectronWatchdog, dialogWatchOperations);
installOperations(ElectronWatchdog, downloadRuleOperations);
installOperations(ElectronWatchdog, harLogOperations);
installOperations(ElectronWatchdog, harRecorderOperations);
installOperations(ElectronWatchdog, nativeDownloadOperations);
installOperations(ElectronWatchdog, navigationWatchOperations);
installOperations(ElectronWatchdog, pendingRequestOperations);
installOperations(ElectronWatchdog, screencastFrameOperations);
installOperations(ElectronWatchdog, windowOpenWatchOperations);

function callAll(disposers: readonly (() => void)[]): void {
  for (const dispose of disposers) {
    try {
      dispose();
    } catch {
      // A page that is going away may refuse; the others still have to be undone.
    }
  }
}
