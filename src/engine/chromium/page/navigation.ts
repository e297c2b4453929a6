import type { Protocol } from 'devtools-protocol';
import type { LoadError, LoadOptions, WebContentsEvents } from '../../contract.js';
import type { HostReport } from '../host/host.page.js';
import { isStart, toInner, toOuter, withoutFragment } from '../protocol/addresses.js';
import type { EventName, EventParams, ProtocolSession } from '../protocol/connection.js';
import { createCancellableEvent, createEvent, type TypedEmitter } from '../protocol/emitter.js';
import { EventOrder } from '../protocol/event-order.js';
import { networkErrorName, networkErrorNumber } from '../protocol/network-errors.js';
import type { PageHistory } from './history.js';

/** Numbers of a frame that callers only pass on. */
const PROCESS = 1;
const ROUTING = 1;
/** Why a request fails that the host page has cancelled. */
const CANCELLED = 'ERR_BLOCKED_BY_CLIENT';

interface Load {
  url: string;
  loader: string | null;
  /** The page that it leaves has sent itself elsewhere meanwhile. */
  isOvertaken: boolean;
  resolve(): void;
  reject(error: Error): void;
}

export interface NavigationPage {
  /** Whether a frame is the engine's own, and no part of what the page loads. */
  hides(frameId: string): boolean;
  readonly events: TypedEmitter<WebContentsEvents>;
  readonly history: PageHistory;
  /** The page's own session; commands queue until it exists. */
  run(command: (session: ProtocolSession) => void): void;
}

/** `error` is a name such as "ERR_ABORTED", with or without "net::". */
function loadError(error: string, url: string): LoadError {
  const code = networkErrorName(error);
  const number = networkErrorNumber(error);
  return Object.assign(new Error(`${code} (${number}) loading '${url}'`), { errno: number, code, url });
}

/**
 * What a page shows and where it can go, kept in step with its events: a step that needs Chromium's answer first holds
 * back those behind it.
 */
export class Navigation {
  url = '';
  title = '';
  /** Where the latest navigation leads when it is a reload or a step in the history. */
  revisited = '';
  readonly #page: NavigationPage;
  #mainFrame = '';
  readonly #loadingFrames = new Set<string>();
  /** A navigation of the main frame to a new document is under way. */
  #mainLoading = false;
  /** Such a navigation has not reached its document yet. */
  #isUnderWay = false;
  /** The page is at the empty document that it begins with, or goes to another one of that kind. */
  #isAtStart = true;
  /** The main frame's navigation to a new document that began last. */
  #latest = { url: '', loader: '' };
  /** A command has been given that starts a navigation, which Chromium has not reported yet. */
  #expected = false;
  #load: Load | null = null;
  /** The loader of the document in place; null for a popup's first, which only its frame tells of. */
  #document: string | null = null;
  readonly #order = new EventOrder();
  /** By loader id: what the answers said, until the document commits or fails. */
  readonly #answers = new Map<string, { status: number; text: string } | { error: string }>();
  /** The address of a navigation that `will-navigate` refused. */
  #refused: string | null = null;
  #failed = false;
  /** The document has committed, and its load event is to come. */
  #incomplete = false;
  /** Why the request for the load under way was cancelled. */
  #cancelled: string | null = null;
  /** Where a form leads that is not sent. */
  #tooLarge: string | null = null;
  #byFrame = false;
  /** What the session has told meanwhile: a popup can be on its way to the next document before its frame tells of any. */
  #kept: { name: EventName; event: unknown; run: () => void }[] = [];
  /** Where navigations lead that the frame has told of. */
  readonly #toldByFrame: string[] = [];
  /** What a popup's first document told of itself before its frame told of the document. */
  #early: (() => void)[] | null = null;
  #abortedPopup: string | null = null;
  /** The document that a popup's frame told of last. */
  #popupUrl = '';
  readonly #idleWaiters = new Set<() => void>();
  readonly #startWaiters = new Set<() => void>();

  constructor(page: NavigationPage) {
    this.#page = page;
  }

  listen(session: ProtocolSession, mainFrame: string): void {
    this.#mainFrame = mainFrame;
    const on = <E extends EventName>(name: E, handler: (event: EventParams<E>) => void) =>
      session.on(name, (event) => {
        const { frameId } = event as { frameId?: string };
        if (frameId && this.#page.hides(frameId)) return;
        if (this.#byFrame) this.#kept.push({ name, event, run: () => handler(event) });
        else handler(event);
      });
    on('Page.frameRequestedNavigation', (event) => this.#requested(event));
    on('Page.frameStartedNavigating', (event) => this.#started(event));
    // Of the frames in it, a popup's own frame tells nothing.
    session.on('Page.frameStartedNavigating', (event) => {
      if (this.#byFrame && event.frameId !== mainFrame && !this.#page.hides(event.frameId)) this.#started(event);
    });
    on('Page.frameStartedLoading', ({ frameId }) => {
      if (!this.#isAtStart || frameId !== mainFrame) this.#order.add(() => this.#frameLoading(frameId));
    });
    on('Page.frameStoppedLoading', ({ frameId }) => {
      if (!this.#isAtStart || frameId !== mainFrame) this.#order.add(() => this.#frameStopped(frameId));
    });
    on('Page.frameDetached', ({ frameId }) => this.#order.add(() => this.#frameStopped(frameId)));
    on('Page.frameNavigated', ({ frame }) => {
      if (!frame.parentId) this.#committed(frame);
    });
    on('Page.navigatedWithinDocument', ({ frameId, url }) => this.#movedWithin(frameId, toOuter(url)));
    on('Page.domContentEventFired', () => {
      if (!this.#isAtStart) this.#order.add(() => this.#domReady());
    });
    on('Page.loadEventFired', () => {
      if (!this.#isAtStart) this.#order.add(() => this.#loaded());
    });
    on('Network.requestWillBeSent', (event) => this.#redirected(event));
    on('Network.responseReceived', ({ requestId, loaderId, response }) => {
      if (requestId === loaderId) {
        this.#answers.set(loaderId, { status: response.status || -1, text: response.statusText });
      }
    });
    on('Network.loadingFailed', ({ requestId, errorText, type }) => {
      if (type === 'Document') this.#answers.set(requestId, { error: errorText });
    });
  }

  /** A popup's first document has begun before its session hears anything, so its frame tells of it instead. */
  beginAsPopup(url: string): void {
    this.#byFrame = true;
    this.#isAtStart = false;
    this.#early = [];
    if (url === '' || url === 'about:blank') this.url = 'about:blank';
  }

  get isFirstOfPopup(): boolean {
    return this.#byFrame;
  }

  hearFrame(report: HostReport): void {
    if ('isTopLevel' in report && !report.isTopLevel) return;
    if (!this.#byFrame) {
      if (report.report === 'loadabort' && report.reason === CANCELLED) this.#formCancelled(report.url);
      return;
    }
    if (report.report === 'loadstart') {
      this.#toldByFrame.push(report.url);
      this.#popupStarted(toOuter(report.url));
    } else if (report.report === 'loadredirect') this.#redirectedTo(toOuter(report.url), true);
    else if (report.report === 'loadcommit') {
      // The error page bears the address that failed.
      if (report.url !== this.#abortedPopup) this.#popupCommitted(toOuter(report.url));
    } else if (report.report === 'contentload') this.#popupReady();
    else if (report.report === 'loadabort' && report.reason !== 'ERR_ABORTED') {
      this.#abortedPopup = report.url;
      this.#refresh(toOuter(report.url), () => this.#failedWith(toOuter(report.url), report.reason));
    } else if (report.report === 'loadstop') {
      this.#byFrame = false;
      this.#order.add(() => {
        this.#loaded();
        this.#frameStopped(this.#mainFrame);
      });
      this.#leaveToSession();
    }
  }

  /**
   * The host page lets no form pass that is too large. Chromium then leaves the old document in place without a word: so
   * the page goes there once more, with nothing to send, and fails. Chromium cancels loads of extensions' pages by itself.
   */
  #formCancelled(url: string): void {
    if (!/^https?:/.test(url) || withoutFragment(this.#latest.url) !== withoutFragment(url)) return;
    this.#tooLarge = url;
    this.#expected = true;
    this.#page.run((session) => session.post('Page.navigate', { url }));
  }

  /** The session tells of everything from the first navigation on that the frame did not tell of. */
  #leaveToSession(): void {
    const kept = this.#kept;
    this.#kept = [];
    const next = kept.findIndex(({ name, event }) => {
      if (name !== 'Page.frameStartedNavigating') return false;
      const { frameId, url } = event as Protocol.Page.FrameStartedNavigatingEvent;
      if (frameId !== this.#mainFrame) return false;
      const told = this.#toldByFrame.indexOf(url);
      if (told >= 0) this.#toldByFrame.splice(told, 1);
      return told < 0;
    });
    if (next < 0) return;
    for (const { name, event, run } of kept.slice(next)) {
      const isTold =
        name === 'Page.frameStartedNavigating' && (event as { frameId: string }).frameId !== this.#mainFrame;
      if (!isTold) run();
    }
  }

  #popupStarted(url: string): void {
    this.#order.add(() => {
      this.#navigationStarted(url, false, true);
      this.#frameLoading(this.#mainFrame);
    });
  }

  #popupCommitted(url: string): void {
    // The request of a link without an opener began before the popup had a frame.
    if (!this.#mainLoading) this.#popupStarted(url);
    let status = -1;
    const asked = (session: ProtocolSession) =>
      session
        .send('Runtime.evaluate', {
          expression: "performance.getEntriesByType('navigation')[0]?.responseStatus",
          returnByValue: true,
        })
        .then(({ result }) => {
          status = (result.value as number | undefined) || -1;
        });
    const committed = () => {
      // Moves within the document are told in the same way.
      if (this.#isUnderWay) this.#documentCommitted(url, status, '');
      else this.#moved(url, true);
    };
    this.#popupUrl = url;
    // A page that is about to leave doesn't answer before it has.
    this.#refresh(url, committed, /^https?:/.test(url) ? asked : undefined);
  }

  /** The engine's own script may reach a popup's first document late, but the browser knows its title by now. */
  #popupReady(): void {
    this.#refresh(this.#popupUrl, () => {
      const { current } = this.#page.history;
      if (current?.url === toInner(this.url)) this.#setTitle(current.title);
      this.#domReady();
    });
  }

  /** Where the page is about to go, as Chromium sees it. */
  get destination(): string | null {
    return this.#load && toInner(this.#load.url);
  }

  get isLoading(): boolean {
    return this.#expected || this.#mainLoading || this.#loadingFrames.size > 0;
  }

  get isLoadingMainFrame(): boolean {
    return this.#expected || this.#mainLoading;
  }

  load(url: string, options: LoadOptions): Promise<void> {
    return new Promise((resolve, reject) => {
      if (!URL.canParse(url)) {
        reject(loadError('ERR_INVALID_URL', url));
        return;
      }
      this.#abandonLoad('ERR_ABORTED');
      const load: Load = { url, loader: null, isOvertaken: false, resolve, reject };
      this.#load = load;
      // A jump to a place in the page loads nothing.
      const isJump = url.includes('#') && !this.#failed && withoutFragment(url) === withoutFragment(this.url);
      this.#expected = !isJump;
      const referrer = typeof options.httpReferrer === 'string' ? options.httpReferrer : options.httpReferrer?.url;
      this.#page.run((session) => {
        session.send('Page.navigate', { url: toInner(url), ...(referrer ? { referrer } : {}) }).then(
          ({ errorText, loaderId }) => {
            if (loaderId) load.loader ??= loaderId;
            // Only these end without an error page.
            if (errorText === 'net::ERR_ABORTED') this.#order.add(() => this.#aborted(load, loaderId));
          },
          (error: Error) =>
            this.#order.add(() => {
              const invalid = /invalid URL/i.test(error.message);
              this.#failLoad(load, invalid ? loadError('ERR_INVALID_URL', url) : error);
            }),
        );
      });
    });
  }

  #aborted(load: Load, loaderId: string | undefined): void {
    const { url, loader } = this.#latest;
    // Chromium drops a load to where the page is on its way already, and goes on with that one.
    const goesOn = !loaderId && this.#mainLoading && withoutFragment(url) === withoutFragment(toInner(load.url));
    if (goesOn) load.loader = loader;
    else this.#failLoad(load, loadError(load.isOvertaken ? 'ERR_ABORTED' : 'ERR_FAILED', load.url));
  }

  /** For commands that start a navigation whose events come later. */
  expect(): void {
    this.#expected = true;
  }

  /** Resolves once a navigation has started, so that `isLoading` shows it. */
  whenStarted(): Promise<void> {
    return new Promise((resolve) => this.#startWaiters.add(resolve));
  }

  /** An error page is in place. */
  get hasFailed(): boolean {
    return this.#failed;
  }

  /** Until the next document is there, the page answers nobody. */
  get isUnderWay(): boolean {
    return this.#isUnderWay;
  }

  /** The page is about to go to another document, or has been told to. */
  get isLeaving(): boolean {
    return this.#expected || this.#isUnderWay;
  }

  /** Resolves when the main frame is not loading. */
  whenIdle(): Promise<void> {
    if (!this.isLoadingMainFrame) return Promise.resolve();
    return new Promise((resolve) => this.#idleWaiters.add(resolve));
  }

  /** Tells whether this document request is one that the shell refused, once. */
  takeRefused(url: string): boolean {
    if (this.#refused === null || this.#refused !== url) return false;
    this.#refused = null;
    return true;
  }

  /** Tells whether this document request stands for a form that was too large, once. */
  takeTooLarge(url: string): boolean {
    const isMeant = this.#tooLarge !== null && withoutFragment(this.#tooLarge) === withoutFragment(url);
    this.#tooLarge = null;
    if (isMeant) this.#cancelled = 'ERR_FILE_TOO_BIG';
    return isMeant;
  }

  cancelled(): void {
    this.#cancelled = CANCELLED;
  }

  /** What Chromium was told in place of reasons that it can't be given, or shows no error page for. */
  errorName(error: string, url: string): string {
    const name = networkErrorName(error);
    if (this.#cancelled && name === 'ERR_ACCESS_DENIED') return this.#cancelled;
    return url.startsWith('file:') && name === 'ERR_ADDRESS_UNREACHABLE' ? 'ERR_FILE_NOT_FOUND' : name;
  }

  crashed(): void {
    this.#order.clear();
    this.#answers.clear();
    this.#expected = false;
    this.#mainLoading = false;
    this.#isUnderWay = false;
    this.#abandonLoad('ERR_FAILED');
    const wasLoading = this.#loadingFrames.size > 0;
    this.#loadingFrames.clear();
    this.#settled();
    if (wasLoading) this.#page.events.emit('did-stop-loading', createEvent());
  }

  destroyed(reason: Error): void {
    this.#order.clear();
    this.#load?.reject(reason);
    this.#load = null;
    this.#settled();
  }

  #frameLoading(frame: string): void {
    const first = !this.#loadingFrames.size;
    this.#loadingFrames.add(frame);
    if (first) this.#page.events.emit('did-start-loading', createEvent());
  }

  #frameStopped(frame: string): void {
    if (!this.#loadingFrames.delete(frame)) return;
    if (frame === this.#mainFrame) {
      this.#mainLoading = false;
      this.#isUnderWay = false;
      this.#expected = false;
      this.#page.history.settled();
      if (this.#incomplete) this.#brokenOff();
      // What stopped may be the document before.
      if (this.#load && !this.#load.loader) this.#expected = true;
    }
    if (!this.#loadingFrames.size) {
      this.#page.history.dropStart(this.#page.run);
      this.#page.events.emit('did-stop-loading', createEvent());
    }
    if (!this.#mainLoading) this.#settled();
  }

  #brokenOff(): void {
    this.#incomplete = false;
    const error = 'ERR_ABORTED';
    this.#page.events.emit('did-fail-load', createEvent(), networkErrorNumber(error), error, this.url, true);
    if (this.#isOfLoad) this.#abandonLoad(error);
  }

  #navigationStarted(url: string, isSameDocument: boolean, isMainFrame: boolean): void {
    if (isMainFrame && !isSameDocument) {
      this.#mainLoading = true;
      this.#isUnderWay = true;
    }
    if (isMainFrame) this.#expected = false;
    const event = createEvent({ url, isSameDocument, isMainFrame });
    this.#page.events.emit('did-start-navigation', event, url, isSameDocument, isMainFrame, PROCESS, ROUTING);
    if (isMainFrame) release(this.#startWaiters);
  }

  #documentCommitted(url: string, status: number, text: string): void {
    this.url = url;
    this.title = '';
    this.#isUnderWay = false;
    this.#failed = false;
    this.#incomplete = true;
    this.#page.events.emit('did-navigate', createEvent(), url, status, text);
    const early = this.#early ?? [];
    this.#early = null;
    for (const tell of early) tell();
  }

  #domReady(): void {
    if (this.#isBlank) return;
    this.#page.events.emit('dom-ready', createEvent());
  }

  #loaded(): void {
    if (this.#isBlank) return;
    if (this.#failed) return;
    this.#incomplete = false;
    this.#page.events.emit('did-finish-load', createEvent());
    if (this.#load && this.#isOfLoad) this.#finishLoad(this.#load);
  }

  /** Whether the document in place is what the load under way is for. */
  get #isOfLoad(): boolean {
    return this.#document === null || this.#load?.loader === this.#document;
  }

  titleChanged(title: string): void {
    this.#tell(() => this.#setTitle(title));
  }

  iconsChanged(urls: string[]): void {
    this.#tell(() => {
      if (!this.#isBlank && !this.#failed) this.#page.events.emit('page-favicon-updated', createEvent(), urls);
    });
  }

  #setTitle(title: string): void {
    if (this.#isBlank || this.#failed || title === this.title) return;
    this.title = title;
    this.#page.events.emit('page-title-updated', createEvent(), title);
  }

  #tell(run: () => void): void {
    this.#order.add(() => {
      if (this.#early) this.#early.push(run);
      else run();
    });
  }

  get #isBlank(): boolean {
    return this.url === '' && !this.#failed;
  }

  #requested({ frameId, reason, url, disposition }: Protocol.Page.FrameRequestedNavigationEvent): void {
    if (frameId !== this.#mainFrame || disposition !== 'currentTab' || reason === 'initialFrameNavigation') return;
    const event = createCancellableEvent();
    this.#page.events.emit('will-navigate', event, toOuter(url));
    if (!event.defaultPrevented) {
      if (this.#load?.loader) this.#load.isOvertaken = true;
      return;
    }
    this.#refused = url;
    // Addresses that need no request are stopped here; the request hook fails the others.
    if (!/^https?:/.test(url)) this.#page.run((session) => session.post('Page.stopLoading'));
  }

  #started({ frameId, url, loaderId, navigationType }: Protocol.Page.FrameStartedNavigatingEvent): void {
    const isMainFrame = frameId === this.#mainFrame;
    if (isMainFrame) this.#isAtStart = isStart(url);
    if (isMainFrame && this.#isAtStart) return;
    const refused = isMainFrame && this.#refused === url;
    const isSameDocument = /sameDocument/i.test(navigationType);
    if (refused || isSameDocument) return;
    if (isMainFrame) {
      this.#cancelled = null;
      this.revisited = navigationType === 'differentDocument' ? '' : toOuter(url);
    }
    this.#tell(() => {
      if (isMainFrame) {
        this.#latest = { url, loader: loaderId };
        const load = this.#load;
        if (load && withoutFragment(toInner(load.url)) === withoutFragment(url)) load.loader = loaderId;
        // One that started before the load did is overtaken by it.
        else if (load?.loader) this.#abandonLoad('ERR_ABORTED');
      }
      this.#navigationStarted(toOuter(url), false, isMainFrame);
    });
  }

  #redirected({
    requestId,
    loaderId,
    redirectResponse,
    request,
    type,
    frameId,
  }: Protocol.Network.RequestWillBeSentEvent) {
    if (!redirectResponse || type !== 'Document' || requestId !== loaderId) return;
    this.#redirectedTo(toOuter(request.url + (request.urlFragment ?? '')), frameId === this.#mainFrame);
  }

  #redirectedTo(url: string, isMainFrame: boolean): void {
    this.#order.add(() => {
      const event = createEvent({ url, isSameDocument: false, isMainFrame });
      this.#page.events.emit('did-redirect-navigation', event, url, false, isMainFrame, PROCESS, ROUTING);
    });
  }

  #committed(frame: Protocol.Page.Frame): void {
    const answer = this.#answers.get(frame.loaderId);
    this.#answers.clear();
    const url = toOuter(frame.url + (frame.urlFragment ?? ''));
    if (isStart(url)) return;
    if (frame.unreachableUrl) {
      const error = answer && 'error' in answer ? answer.error : 'net::ERR_FAILED';
      this.#refresh(toOuter(frame.unreachableUrl), () => {
        this.#document = frame.loaderId;
        this.#failedWith(toOuter(frame.unreachableUrl!), error);
      });
      return;
    }
    const { status, text } = answer && 'status' in answer ? answer : { status: -1, text: '' };
    this.#refresh(url, () => {
      this.#document = frame.loaderId;
      this.#documentCommitted(url, /^https?:/.test(url) ? status : -1, text);
    });
  }

  #failedWith(url: string, error: string): void {
    this.url = url;
    this.title = '';
    this.#isUnderWay = false;
    this.#failed = true;
    this.#incomplete = false;
    const description = this.errorName(error, url);
    const number = networkErrorNumber(description);
    this.#page.events.emit('did-fail-provisional-load', createEvent(), number, description, url, true);
    this.#page.events.emit('did-fail-load', createEvent(), number, description, url, true);
    if (this.#isOfLoad) this.#abandonLoad(description);
  }

  #movedWithin(frameId: string, url: string): void {
    const isMainFrame = frameId === this.#mainFrame;
    this.#refresh(isMainFrame ? url : this.url, () => {
      this.#moved(url, isMainFrame);
      if (isMainFrame && this.#load && !this.#load.loader) this.#finishLoad(this.#load);
    });
  }

  #moved(url: string, isMainFrame: boolean): void {
    this.#navigationStarted(url, true, isMainFrame);
    if (isMainFrame) this.url = url;
    this.#page.events.emit('did-navigate-in-page', createEvent(), url, isMainFrame, PROCESS, ROUTING);
  }

  #finishLoad(load: Load): void {
    if (this.#load !== load) return;
    this.#load = null;
    this.#expected = false;
    load.resolve();
    if (!this.#mainLoading) this.#settled();
  }

  #failLoad(load: Load, error: Error): void {
    if (this.#load !== load) return;
    this.#load = null;
    this.#expected = false;
    load.reject(error);
    if (!this.#mainLoading) this.#settled();
  }

  #abandonLoad(reason: string): void {
    if (this.#load) this.#failLoad(this.#load, loadError(reason, this.#load.url));
  }

  #settled(): void {
    release(this.#idleWaiters);
    release(this.#startWaiters);
  }

  /** Runs a step once the history shows this address, and what else the step needs is known. */
  #refresh(url: string, run: () => void, ask?: (session: ProtocolSession) => Promise<void>): void {
    this.#hold([(session) => this.#page.history.read(session, toInner(url)), ...(ask ? [ask] : [])], run);
  }

  /** Holds this step and those behind it until Chromium has answered. */
  #hold(questions: ((session: ProtocolSession) => Promise<void>)[], run: () => void): void {
    const known = new Promise<unknown>((resolve) => {
      this.#page.run((session) => resolve(Promise.allSettled(questions.map((ask) => ask(session)))));
    });
    this.#order.addAfter(known, run);
  }
}

function release(waiters: Set<() => void>): void {
  for (const resolve of waiters) resolve();
  waiters.clear();
}
