import type { Protocol } from 'devtools-protocol';
import type {
  CaptureOptions,
  LoadOptions,
  NavigationHistory,
  Picture,
  ProcessGoneReason,
  Rectangle,
  WebContents,
  WebContentsEvents,
  WebFrame,
  WebPreferences,
  WindowOpenHandler,
} from '../../contract.js';
import type { Browser } from '../browser.js';
import type { KeyReport } from '../host/glass.page.js';
import type { HostReport } from '../host/host.page.js';
import { paintUnseen } from '../host/host-window.js';
import { Surface } from '../host/surface.js';
import { CLIENT_PRESSURE } from '../input/client-input.js';
import { KeyEntrance } from '../input/key-entrance.js';
import { PageFocus } from '../input/page-focus.js';
import { PageInput } from '../input/page-input.js';
import type { RequestingPage } from '../partition/known-frames.js';
import type { Partition } from '../partition/partition.js';
import { isStart, startAddress, toOuter, withoutFragment } from '../protocol/addresses.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { createEvent, TypedEmitter } from '../protocol/emitter.js';
import { callText, evaluate, evaluateApart } from '../protocol/page-script.js';
import { capture } from './capture.js';
import { overrideUserAgent } from './client-hints.js';
import { translateCommand, translateMessage } from './commands.js';
import { followConsole } from './console-messages.js';
import { PageDebugger } from './debugger.js';
import { PageDialog } from './dialog.js';
import { DocumentEvents, sendHeadersAtFirst } from './document-events.js';
import { Frames } from './frames.js';
import { PageHistory } from './history.js';
import { endHungScript } from './hung-script.js';
import { PageBridge } from './ipc.js';
import { leaveDocument } from './leave-document.js';
import { Loads } from './loads.js';
import { reachLocalFiles } from './local-addresses.js';
import { Navigation } from './navigation.js';
import { NavigationEvents } from './navigation-events.js';
import { PageLink } from './page-link.js';
import { Painting } from './painting.js';
import { nextFrameDrawn } from './painting.page.js';
import { hearWorld, tellUserInput } from './world-reports.js';

/** Each level makes a page a fifth larger. */
const ZOOM_STEP = 1.2;
const GONE_REASONS: Record<string, ProcessGoneReason> = {
  crashed: 'crashed',
  oom: 'oom',
  killed: 'killed',
  'abnormal-exit': 'abnormal-exit',
  'normal-exit': 'clean-exit',
  'launch-failed': 'launch-failed',
  'integrity-failure': 'integrity-failure',
};

export class Page extends TypedEmitter<WebContentsEvents> implements WebContents, RequestingPage {
  readonly id: number;
  readonly partition: Partition;
  readonly debugger: PageDebugger;
  readonly surface = new Surface();
  readonly mainFrame: WebFrame;
  readonly navigationHistory: NavigationHistory;
  readonly isTrusted: boolean;
  readonly shownFiles = new Set<string>();
  readonly navigation: Navigation;
  readonly navigationEvents: NavigationEvents;
  readonly entrance = new KeyEntrance(this);
  readonly input: PageInput;
  readonly inputFocus: PageFocus;
  readonly dialog: PageDialog;
  readonly painting: Painting;
  readonly loads: Loads;
  openHandler: WindowOpenHandler | null = null;
  /** Its own script wants to close it. */
  onClose: () => void = () => this.destroy();
  /** Targets that the shell's debugger has heard of. */
  readonly toldTargets = new Set<string>();
  /** One that isn't as large as the view, as the page's client has set it. */
  emulatedViewport: Protocol.Emulation.SetDeviceMetricsOverrideRequest | null = null;
  /** What the page's client adds to its requests. */
  extraHeaders: Protocol.Network.Headers = {};
  readonly #browser: Browser;
  readonly #bridge: PageBridge | null;
  readonly frames: Frames;
  readonly #link: PageLink;
  #destroyed = false;
  #crashed = false;
  /** Its document has crashed, and the next one is not there yet. */
  #isEmpty = false;
  #restarted: (() => void) | null = null;
  #session: ProtocolSession | null = null;
  #zoom = 1;
  #userAgent: string;
  #devTools = false;

  constructor(
    browser: Browser,
    preferences: WebPreferences,
    /** What there is to tell of the page waits for `filled`. */
    popup?: { number: number; path: string; targetId: string; url: string; filled: Promise<unknown> | null },
  ) {
    super();
    this.#browser = browser;
    this.partition =
      (preferences.session as Partition | undefined) ?? browser.options.partition(preferences.partition ?? '');
    const spare = popup ? null : browser.spareViews.take(this.partition);
    const hasNeighbours = browser.spareViews.pageOpened(this);
    this.id = spare ?? browser.nextId();
    this.#userAgent = browser.userAgent;
    this.isTrusted = preferences.preload !== undefined;
    this.surface.throttled = preferences.backgroundThrottling ?? true;
    const page = this;
    this.mainFrame = {
      get url() {
        return page.getURL();
      },
    };
    this.#link = new PageLink({
      connection: browser.connection,
      found: (targetId) => {
        browser.pages.set(targetId, this);
        browser.requests.frames.add(targetId, this);
      },
      prepare: (session, targetId) =>
        Promise.all([
          this.#prepare(session, targetId, popup !== undefined),
          browser.guarded,
          this.isTrusted || browser.strayGuarded,
        ]),
      lost: () => this.destroy(),
    });
    this.dialog = new PageDialog({
      // Commands that wait may be waiting for the answer.
      run: (command) => this.#session && command(this.#session),
      isLeftToClient: () => this.debugger.isAttached() && !preferences.disableDialogs,
      ask: (question) => {
        const isSeen =
          !this.#destroyed && this.surface.shown && !browser.options.headless && !preferences.disableDialogs;
        return isSeen ? browser.host.draw('box', question) : null;
      },
    });
    this.painting = new Painting(this, browser);
    const history = new PageHistory((entry) => this.loads.goTo(entry));
    this.loads = new Loads(this, browser, history);
    this.navigationHistory = history;
    const navigating = { events: this, history, run: this.run.bind(this) };
    this.navigation = new Navigation(navigating);
    this.navigationEvents = new NavigationEvents(this.navigation, {
      ...navigating,
      hides: (frameId) => this.entrance.has(frameId),
    });
    this.#bridge = preferences.preload
      ? new PageBridge(
          browser.options.ipc,
          { contents: this, frame: this.mainFrame, frameId: () => this.targetId, isGone: () => this.#isGone },
          preferences.preload,
        )
      : null;
    this.debugger = new PageDebugger(browser.connection, {
      whenTarget: (use) => this.whenTarget(use),
      showsFiles: () => this.getURL().startsWith('file:'),
      isAtStart: () => !this.getURL(),
      isDestroyed: () => this.#destroyed,
      isTaken: () => browser.options.settings.debuggerTaken,
      translate: (method, params, session, isRoot) => translateCommand(this, browser, method, params, session, isRoot),
      filter: (method, params) => translateMessage(this, browser, method, params),
    });
    this.debugger.on('detach', () => {
      this.dialog.answer();
      this.painting.film(false);
      this.emulatedViewport = null;
      this.extraHeaders = {};
    });
    // Chromium forgets it at each document. Without need it would only be laid out anew, and lose clicks meanwhile.
    this.on('did-navigate', (_event, url) => {
      // For one that crashed before it could tell anything, the host page has told of this.
      this.#isEmpty = false;
      browser.requests.documentCame(this.targetId, url);
      if (this.#zoom !== 1 || browser.window.isZoomed) this.setZoomFactor(this.#zoom);
    });
    this.on('did-stop-loading', () => {
      if (this.#isEmpty && !this.isLoadingMainFrame() && !this.#isGone) this.#emptied();
    });
    this.on('did-start-navigation', (_event, _url, isSameDocument, isMainFrame) => {
      if (this.#crashed && isMainFrame && !isSameDocument) this.revive();
    });
    this.run((session) =>
      session.on('Page.frameNavigated', ({ frame }) => {
        if (frame.parentId) return;
        this.#isEmpty = false;
        browser.popups.navigated(this);
      }),
    );
    browser.permissions.watch(this);
    this.input = new PageInput(this, browser);
    this.frames = new Frames({
      entrance: this.entrance,
      isWindows: () => this.surface.fills,
      install: (session, world) => {
        browser.permissions.install(this, session, world);
        if (session !== this.#session) {
          browser.requests.frameFound(session, this.targetId);
          sendHeadersAtFirst(session, this.extraHeaders);
        }
        overrideUserAgent(session, this.#userAgent, browser.clientHints);
      },
      removed: (frameId) => {
        const asking = this.dialog.frameId;
        if (asking !== undefined && browser.requests.frames.isWithin(asking, frameId)) this.dialog.forget();
        this.input.lostFocus.removed(frameId);
      },
      serviceWorkerFound: (target, go) => browser.requests.workers.whenFollowed(target, go),
      connection: browser.connection,
      known: browser.requests.frames,
      forgotten: browser.popups.forgotten,
      page: this,
      hear: (report, session, contextId) =>
        hearWorld(this, browser, report, { session, contextId, isRoot: session === this.#session }),
    });
    this.inputFocus = new PageFocus(this, this.frames, this.entrance, () => browser.window.isMinimized);
    this.once('did-stop-loading', () => {
      this.surface.isNew = false;
      this.restyle();
    });
    if (!this.isTrusted) browser.spareViews.follow(this);
    const owner = { report: (report: HostReport) => this.#hear(report) };
    if (popup) {
      const { filled } = popup;
      if (filled) owner.report = (report) => void filled.then(() => this.#hear(report));
      this.navigationEvents.beginAsPopup(popup.url);
      browser.host.adoptPopup(this.id, this.partition.name, this.surface.style, popup, owner);
      this.#link.attach(popup.targetId, true);
      return;
    }
    browser.onViewTarget(this.id, this.#link);
    if (spare !== null) browser.host.ownView(this.id, owner);
    else {
      // By then the shell has usually said where the page is to go.
      queueMicrotask(() => {
        if (this.#destroyed) return;
        const start = startAddress(this.id, this.navigation.destination, hasNeighbours);
        browser.host.createView(this.id, this.partition.name, this.surface.style, start, owner);
      });
    }
  }

  get session(): Partition {
    return this.partition;
  }

  get #isGone(): boolean {
    return this.#destroyed || this.#crashed;
  }

  /** Chromium as a whole would end with the first frame that is put into what is there instead. */
  get hasDocument(): boolean {
    return !this.#isEmpty && this.getURL() !== '';
  }

  get targetId(): string {
    return this.#link.targetId;
  }

  run(command: (session: ProtocolSession) => void): void {
    this.#link.run(command);
  }

  ask<T>(command: (session: ProtocolSession) => Promise<T>): Promise<T> {
    return this.#link.ask(command);
  }

  /** Runs a command that those behind it wait for. */
  hold(command: (session: ProtocolSession) => Promise<unknown>): void {
    this.#link.hold(command);
  }

  whenTarget(use: (targetId: string) => void): void {
    this.#link.whenTarget(use);
  }

  /** Resolves when the page's process has taken up what every document needs. */
  #prepare(session: ProtocolSession, targetId: string, isPopup: boolean): Promise<unknown> {
    this.#session = session;
    this.navigationEvents.listen(session, targetId);
    session.on('Inspector.targetReloadedAfterCrash', () => {
      this.#crashed = false;
      this.#showAgain().catch(() => {
        // The window has gone.
      });
    });
    session.on('Page.windowOpen', (event) => this.#browser.popups.announced(this, event));
    this.dialog.listen(session);
    followConsole(session, this);
    session.send('Page.enable').then(
      () => this.#followPopup(() => this.navigationEvents.answered()),
      () => {
        // The page has gone already.
      },
    );
    // Bindings come only into worlds that are made while this is on.
    session.post('Runtime.enable');
    new DocumentEvents(session, targetId, this.partition.isCached);
    if (this.#browser.window.isMinimized) paintUnseen(session, true);
    this.partition.protocol.install(session);
    reachLocalFiles(session, targetId, this.isTrusted);
    this.#bridge?.install(session);
    return this.frames.enter(session, !isPopup);
  }

  #hear(report: HostReport): void {
    if (report.report === 'close') this.onClose();
    else if (report.report === 'exit' && !this.targetId) this.#beginAgain();
    else if (report.report === 'glass') this.input.glass.hear(report);
    else if (report.report === 'key') this.#hearKey(report.event);
    else if (report.report === 'popup') this.#browser.popups.requested(this, report);
    else if (report.report === 'permission') this.#browser.permissions.requested(this, report);
    else if (report.report === 'missed') this.#hearMissed(report);
    else if (report.report === 'unresponsive' || report.report === 'responsive')
      this.emit(report.report, createEvent());
    else this.#followPopup(() => this.navigationEvents.hearFrame(report));
  }

  #followPopup(hear: () => void): void {
    const wasFirst = this.navigationEvents.isFirstOfPopup;
    hear();
    if (wasFirst && !this.navigationEvents.isFirstOfPopup) this.run((session) => this.frames.catchUp(session));
  }

  /** One that went to the host page. A page that gives way to the next may never get it, so it can't be the one to tell. */
  #hearKey(event: KeyReport['event']): void {
    if (event.type !== 'keyUp') tellUserInput(this, 'key');
    this.input.glass.type(event);
  }

  /** What the page itself could not hear. */
  #hearMissed({ input, pressure }: Extract<HostReport, { report: 'missed' }>): void {
    if (pressure === CLIENT_PRESSURE) return;
    if (input === 'key' && !this.#crashed) {
      this.input.lostFocus.missed();
      if (!this.isFocused()) return;
    }
    // It went to the host page, and so would the next key. A press is passed on, and has the keyboard follow it.
    if (input === 'key' || this.#crashed) this.focus();
    tellUserInput(this, input);
  }

  /** The process in which its frame was made has crashed before the page began. */
  #beginAgain(): void {
    const { host } = this.#browser;
    host.removeView(this.id);
    const owner = { report: (report: HostReport) => this.#hear(report) };
    const start = startAddress(this.#browser.renumber(this.#link), null, true);
    host.createView(this.id, this.partition.name, this.surface.style, start, owner);
  }

  revive(): void {
    this.#crashed = false;
    this.#link.revive();
    this.debugger.revive();
  }

  /** The load that was to bring it back after a crash has ended without a document. */
  #emptied(): void {
    this.#crashed = true;
    this.#restarted?.();
    this.#link.emptied();
    this.debugger.emptied();
  }

  /** Ends the page's process, which holds it in its document, and takes commands for a new one. */
  async restart(session: ProtocolSession): Promise<void> {
    const gone = new Promise<void>((resolve) => {
      this.#restarted = resolve;
    });
    // One that is on its way elsewhere would not be ended.
    session.post('Page.stopLoading');
    const answer = await session.send('Page.crash').catch(({ message }: Error) => message);
    if (answer === 'Target crashed' && !this.#crashed) await gone;
    this.#restarted = null;
  }

  processGone(status: string, exitCode: number): void {
    this.#isEmpty = true;
    this.#restarted?.();
    if (this.#isGone || this.#restarted) return;
    this.#crashed = true;
    this.dialog.forget();
    this.navigation.crashed();
    const reason = GONE_REASONS[status] ?? 'crashed';
    const isComing = this.#browser.popups.isComing(this);
    this.emit('render-process-gone', createEvent(), { reason, exitCode });
    // Chromium as a whole would end when such a popup is loaded anew. Whoever hears of its end can still take its place.
    if (isComing) queueMicrotask(() => this.destroy());
  }

  /** Its process will never answer. */
  giveUp(): void {
    this.processGone('crashed', 0);
    queueMicrotask(() => this.destroy());
  }

  /** The page is gone for good; everything that waits on it fails now. */
  destroy(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#browser.pages.delete(this.targetId);
    this.#link.end();
    const removed = this.#removeView();
    this.debugger.lose('target closed');
    this.navigation.destroyed(new Error('The page is destroyed'));
    this.#browser.spareViews.pageClosed(this, removed);
    this.#browser.keyboard.left(this);
    this.emit('destroyed', createEvent());
    this.removeListeners();
  }

  /** Chromium doesn't tell a page's new process that the page can be seen, unless that changes. */
  async #showAgain(): Promise<void> {
    const { host } = this.#browser;
    host.order({ order: 'style', view: this.id, style: { display: 'none' } });
    await host.ask('drawn');
    this.restyle();
  }

  /** Frames of other pages can live in its process, where a script that went on would hold them up for ever. */
  async #removeView(): Promise<void> {
    const { comingDownloads, host, popups, requests } = this.#browser;
    // One that hasn't begun answers nothing yet, and one that has no frame must not leave its document.
    const session = this.targetId && !popups.isComing(this) ? this.#session : null;
    if (session && !this.#crashed && (this.getURL() || this.navigation.isUnderWay)) {
      host.order({ order: 'style', view: this.id, style: { display: 'none' } });
      this.dialog.answer();
      const downloadsRequested = comingDownloads.settled(this);
      if (downloadsRequested) await downloadsRequested;
      const answers = this.navigation.isUnderWay || (await endHungScript(session));
      // Its last script can hang as well.
      if (answers && !(await leaveDocument(session, this.frames.inner))) await endHungScript(session);
    }
    requests.refuseAll(this.targetId);
    requests.frames.removePage(this);
    host.removeView(this.id);
  }

  close(): void {
    this.destroy();
  }

  isDestroyed(): boolean {
    return this.#destroyed;
  }

  isCrashed(): boolean {
    return this.#crashed;
  }

  getURL(): string {
    return this.navigation.url;
  }

  getTitle(): string {
    return this.navigation.title;
  }

  isLoading(): boolean {
    return this.navigation.isLoading;
  }

  isLoadingMainFrame(): boolean {
    return this.navigation.isLoadingMainFrame;
  }

  loadURL(url: string, options: LoadOptions = {}): Promise<void> {
    if (!this.#destroyed && options.userAgent) this.setUserAgent(options.userAgent);
    if (this.isTrusted) this.#browser.permissions.letReachLocalServers(url);
    const done = this.#destroyed ? Promise.reject(new Error('The page is destroyed')) : this.loads.load(url, options);
    // Callers follow the page's events; the promise is theirs to use or to leave.
    done.catch(() => {});
    return done;
  }

  reload(): void {
    this.loads.reload();
  }

  stop(): void {
    this.run((session) => session.post('Page.stopLoading'));
  }

  canGoBack(): boolean {
    return this.navigationHistory.canGoBack();
  }

  canGoForward(): boolean {
    return this.navigationHistory.canGoForward();
  }

  goBack(): void {
    this.navigationHistory.goBack();
  }

  goForward(): void {
    this.navigationHistory.goForward();
  }

  /** Calls back once, when a document has painted for the first time. */
  onFirstPaint(painted: () => void): void {
    this.run((session) => {
      let hasBegun = false;
      session.on('Page.frameNavigated', ({ frame }) => {
        if (!frame.parentId) hasBegun = !isStart(frame.url);
      });
      let told = false;
      session.on('Page.lifecycleEvent', ({ frameId, name }) => {
        if (told || name !== 'firstPaint' || frameId !== this.targetId || !hasBegun) return;
        told = true;
        // The news of the document can come later than its picture.
        if (this.getURL()) painted();
        else this.once('did-navigate', painted);
      });
      session.post('Page.setLifecycleEventsEnabled', { enabled: true });
    });
  }

  takeRefused(url: string): boolean {
    return this.navigationEvents.takeRefused(url);
  }

  loadCancelled(): void {
    this.navigationEvents.cancelled();
  }

  get isLeaving(): boolean {
    return this.navigation.isLeaving;
  }

  isRevisiting(url: string): boolean {
    return withoutFragment(this.navigationEvents.revisited) === withoutFragment(toOuter(url));
  }

  takeLoad(url: string): LoadOptions | undefined {
    return this.loads.take(url);
  }

  setWindowOpenHandler(handler: WindowOpenHandler | null): void {
    this.openHandler = handler;
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    if (this.#destroyed) throw new Error('The page is destroyed');
    await this.navigation.whenIdle();
    return this.ask((session) => evaluate(session, code, { userGesture }));
  }

  send(channel: string, ...args: unknown[]): void {
    if (this.#destroyed) throw new Error('The page is destroyed');
    this.#bridge?.send(channel, args);
  }

  getUserAgent(): string {
    return this.#userAgent;
  }

  setUserAgent(text: string): void {
    this.#userAgent = text;
    this.run((session) => overrideUserAgent(session, text, this.#browser.clientHints));
  }

  getZoomFactor(): number {
    return this.#zoom;
  }

  setZoomFactor(factor: number): void {
    if (!(factor > 0)) throw new Error('The zoom factor must be greater than 0');
    this.#zoom = factor;
    this.whenTarget(() => {
      const { host, window } = this.#browser;
      const zoom = (mode: string, to: number) => {
        host.order({ order: 'call', view: this.id, method: 'setZoomMode', args: [mode] });
        host.order({ order: 'call', view: this.id, method: 'setZoom', args: [to] });
      };
      // By itself Chromium keeps one zoom for all views of a site's host, and has them follow that of the whole window.
      // What it has kept so would come back with the next document there, and after the next start.
      if (window.isZoomed) zoom('per-origin', 1);
      zoom('per-view', factor);
    });
  }

  getZoomLevel(): number {
    return Math.log(this.#zoom) / Math.log(ZOOM_STEP);
  }

  setZoomLevel(level: number): void {
    this.setZoomFactor(ZOOM_STEP ** level);
  }

  setBackgroundThrottling(on: boolean): void {
    // Asked at every step of the agent, and each new style makes the window lay itself out.
    const { display } = this.surface.style;
    this.surface.throttled = on;
    if (this.surface.style.display !== display) this.restyle();
  }

  setAudioMuted(on: boolean): void {
    this.whenTarget(() =>
      this.#browser.host.order({ order: 'call', view: this.id, method: 'setAudioMuted', args: [on] }),
    );
  }

  /** Chromium repaints by itself whatever changed. */
  async invalidate(): Promise<void> {
    const paint = (session: ProtocolSession) => evaluateApart(session, this.targetId, callText(nextFrameDrawn));
    await this.painting.during(() => this.ask(paint));
  }

  restyle(): void {
    const { keyboard } = this.#browser;
    if (this.surface.shown) keyboard.appeared(this);
    else keyboard.left(this);
    if (!this.#destroyed) this.#browser.host.order({ order: 'style', view: this.id, style: this.surface.style });
  }

  setBackgroundColor(color: string): void {
    const [a, r, g, b] = /^#[0-9a-f]{8}$/i.test(color)
      ? [1, 3, 5, 7].map((at) => Number.parseInt(color.slice(at, at + 2), 16))
      : [255, ...[1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16))];
    if ([a, r, g, b].some((part) => part === undefined || Number.isNaN(part))) return;
    const value = { r: r!, g: g!, b: b!, a: a! / 255 };
    this.run((session) => session.post('Emulation.setDefaultBackgroundColorOverride', { color: value }));
  }

  async clearData(types: Record<string, boolean>): Promise<void> {
    await new Promise<void>((resolve) => this.whenTarget(() => resolve()));
    await this.#browser.host.ask('clearData', this.id, types);
    if (!types.cookies) return;
    // The frame leaves these alone.
    const storageTypes = 'service_workers,cache_storage';
    await this.ask((session) => session.send('Storage.clearDataForOrigin', { origin: '*', storageTypes }));
  }

  async capturePage(area?: Rectangle, options: CaptureOptions = {}): Promise<Picture> {
    return capture(this, this.#browser.host, area, options);
  }

  focus(): void {
    const { host, keyboard } = this.#browser;
    keyboard.movedTo(this);
    keyboard.give(this);
    // Chromium gives nothing to a page that is only about to be shown.
    host.ask('drawn').then(
      () => keyboard.give(this),
      () => {
        // The window has gone.
      },
    );
  }

  isFocused(): boolean {
    return this.#browser.keyboard.owner === this;
  }

  focusChanged(on: boolean): void {
    if (!this.#destroyed) this.emit(on ? 'focus' : 'blur', createEvent());
  }

  // The developer tools are Chromium's own and can't be opened from here; the flag follows the calls.

  openDevTools(): void {
    this.#devTools = true;
  }

  closeDevTools(): void {
    this.#devTools = false;
  }

  isDevToolsOpened(): boolean {
    return this.#devTools;
  }

  replaceMisspelling(): void {}
}
