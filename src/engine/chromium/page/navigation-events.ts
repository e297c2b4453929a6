import type { Protocol } from 'devtools-protocol';
import type { HostReport } from '../host/host.page.js';
import { isFailing, isForMailProgram, isStart, toInner, toOuter } from '../protocol/addresses.js';
import type { EventName, EventParams, ProtocolSession } from '../protocol/connection.js';
import { createCancellableEvent } from '../protocol/emitter.js';
import type { EventOrder } from '../protocol/event-order.js';
import { networkErrorName } from '../protocol/network-errors.js';
import type { Navigation, NavigationPage } from './navigation.js';

export interface NavigatingPage extends NavigationPage {
  /** Whether a frame is the engine's own, and no part of what the page loads. */
  hides(frameId: string): boolean;
}

/**
 * Takes what Chromium tells of a page's navigations, and makes steps of it that agree with each other: one that needs
 * an answer first holds back those behind it.
 */
export class NavigationEvents {
  /** Where the latest navigation leads when it is a reload or a step in the history. */
  revisited = '';
  readonly #navigation: Navigation;
  readonly #order: EventOrder;
  readonly #page: NavigatingPage;
  #mainFrame = '';
  /** The page is at the empty document that it begins with, or goes to another one of that kind. */
  #isAtStart = true;
  /** A document of the shell's has been there. */
  #hasBegun = false;
  /** By loader id: what the answers said, until the document commits or fails. */
  readonly #answers = new Map<string, { status: number; text: string } | { error: string }>();
  /** The address of a navigation that `will-navigate` refused. */
  #refused: string | null = null;
  /** The request hook has cancelled the load under way. */
  #isCancelled = false;
  #byFrame = false;
  /** A popup's frame has told all of a document, and what its session tells isn't whole yet. */
  #isLeaving = false;
  #hasAnswered = false;
  /** What the session has told meanwhile: a popup can be on its way to the next document before its frame tells of any. */
  #kept: { name: EventName; event: unknown; run: () => void }[] = [];
  /** Where navigations lead that the frame has told of. */
  readonly #toldByFrame: string[] = [];
  /** What a popup's first document told of itself before its frame told of the document. */
  #early: (() => void)[] | null = null;
  #abortedPopup: string | null = null;
  /** The document that a popup's frame told of last. */
  #popupUrl = '';
  /** Stands for the loader of its latest navigation, of which a frame tells nothing. */
  #popupLoader = '';

  constructor(navigation: Navigation, page: NavigatingPage) {
    this.#navigation = navigation;
    this.#order = navigation.order;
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
      if (!this.#isAtStart || frameId !== mainFrame) this.#order.add(() => this.#navigation.frameLoading(frameId));
    });
    on('Page.frameStoppedLoading', ({ frameId }) => {
      if (!this.#isAtStart || frameId !== mainFrame)
        this.#order.add(() => this.#navigation.frameStopped(frameId, frameId === mainFrame));
    });
    on('Page.frameDetached', ({ frameId }) =>
      this.#order.add(() => this.#navigation.frameStopped(frameId, frameId === mainFrame)),
    );
    on('Page.frameNavigated', ({ frame }) => {
      if (!frame.parentId) this.#committed(frame);
    });
    on('Page.navigatedWithinDocument', ({ frameId, url }) => this.#movedWithin(frameId, toOuter(url)));
    on('Page.domContentEventFired', () => {
      if (!this.#isAtStart) this.#order.add(() => this.#navigation.domReady());
    });
    on('Page.loadEventFired', () => {
      if (!this.#isAtStart) this.#order.add(() => this.#navigation.loaded());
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
    if (url === '' || url === 'about:blank') this.#navigation.url = 'about:blank';
  }

  /** The page's process has taken up the session, which tells of every document from now on. */
  answered(): void {
    this.#hasAnswered = true;
    if (this.#isLeaving) this.#leaveToSession();
  }

  get isFirstOfPopup(): boolean {
    return this.#byFrame;
  }

  hearFrame(report: HostReport): void {
    if (!this.#byFrame) return;
    if (report.report === 'loadstart') {
      this.#isLeaving = false;
      this.#toldByFrame.push(report.url);
      this.#popupStarted(toOuter(report.url));
    } else if (report.report === 'loadredirect') this.#redirectedTo(report.url, true);
    else if (report.report === 'loadcommit') {
      // The error page bears the address that failed.
      if (report.url !== this.#abortedPopup) this.#popupCommitted(toOuter(report.url));
    } else if (report.report === 'contentload') this.#popupReady();
    else if (report.report === 'loadabort' && report.reason !== 'ERR_ABORTED') {
      this.#abortedPopup = report.url;
      const loader = this.#popupLoader;
      this.#refresh(toOuter(report.url), () => this.#failed(toOuter(report.url), loader, report.reason));
    } else if (report.report === 'loadstop') {
      this.#order.add(() => {
        this.#navigation.loaded();
        this.#navigation.frameStopped(this.#mainFrame, true);
      });
      if (this.#hasAnswered) this.#leaveToSession();
      else this.#isLeaving = true;
    }
  }

  /** The session tells of everything from the first navigation on that the frame did not tell of. */
  #leaveToSession(): void {
    this.#isLeaving = false;
    this.#byFrame = false;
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
    const loader = `popup's ${this.#toldByFrame.length}`;
    this.#popupLoader = loader;
    this.#order.add(() => {
      this.#navigation.began(toInner(url), loader);
      this.#navigation.started(url, false, true);
      this.#navigation.frameLoading(this.#mainFrame);
    });
  }

  #popupCommitted(url: string): void {
    // The request of a link without an opener began before the popup had a frame.
    if (!this.#navigation.hasStarted) this.#popupStarted(url);
    const loader = this.#popupLoader;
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
      if (this.#navigation.isUnderWay) this.#documentCommitted(url, loader, status, '');
      else this.#navigation.moved(url, true);
    };
    this.#popupUrl = url;
    // A page that is about to leave doesn't answer before it has.
    this.#refresh(url, committed, /^https?:/.test(url) ? asked : undefined);
  }

  /** The engine's own script may reach a popup's first document late, but the browser knows its title by now. */
  #popupReady(): void {
    this.#refresh(this.#popupUrl, () => {
      const { current } = this.#page.history;
      if (current?.url === toInner(this.#navigation.url)) this.#navigation.setTitle(current.title);
      this.#navigation.domReady();
    });
  }

  /** Tells whether this document request is one that the shell refused, once. */
  takeRefused(url: string): boolean {
    if (this.#refused === null || this.#refused !== url) return false;
    this.#refused = null;
    return true;
  }

  cancelled(): void {
    this.#isCancelled = true;
  }

  /** The true reason, where Chromium was given another one. */
  errorName(error: string, url: string): string {
    const name = networkErrorName(error);
    if (this.#isCancelled && name !== 'ERR_ABORTED') return 'ERR_BLOCKED_BY_CLIENT';
    return url.startsWith('file:') && name === 'ERR_ADDRESS_UNREACHABLE' ? 'ERR_FILE_NOT_FOUND' : name;
  }

  titleChanged(title: string): void {
    this.#tell(() => this.#navigation.setTitle(title));
  }

  iconsChanged(urls: string[]): void {
    this.#tell(() => this.#navigation.setIcons(urls));
  }

  #documentCommitted(url: string, loader: string, status: number, text: string): void {
    this.#navigation.committed(url, loader, status, text);
    const early = this.#early ?? [];
    this.#early = null;
    for (const tell of early) tell();
  }

  #failed(url: string, loader: string, error: string): void {
    this.#navigation.failed(url, loader, this.errorName(error, url));
  }

  #tell(run: () => void): void {
    this.#order.add(() => {
      if (this.#early) this.#early.push(run);
      else run();
    });
  }

  #requested({ frameId, reason, url, disposition }: Protocol.Page.FrameRequestedNavigationEvent): void {
    if (frameId !== this.#mainFrame || disposition !== 'currentTab' || reason === 'initialFrameNavigation') return;
    const event = createCancellableEvent();
    this.#page.events.emit('will-navigate', event, toOuter(url));
    if (!event.defaultPrevented) {
      this.#navigation.overtake();
      return;
    }
    this.#refused = url;
    // Addresses that need no request are stopped here; the request hook fails the others.
    if (!/^https?:/.test(url)) this.#page.run((session) => session.post('Page.stopLoading'));
  }

  #started({ frameId, url, loaderId, navigationType }: Protocol.Page.FrameStartedNavigatingEvent): void {
    const isMainFrame = frameId === this.#mainFrame;
    const leadsToStart = isMainFrame && isStart(url);
    // A script that went back there is kept in its document.
    if (isMainFrame && !this.#hasBegun) this.#isAtStart = leadsToStart;
    if (leadsToStart) return;
    const refused = isMainFrame && this.#refused === url;
    const isSameDocument = /sameDocument/i.test(navigationType);
    if (refused || isSameDocument) return;
    if (isMainFrame) {
      this.#isCancelled = false;
      this.revisited = navigationType === 'differentDocument' ? '' : toOuter(url);
    }
    this.#tell(() => {
      if (isMainFrame) this.#navigation.began(url, loaderId);
      this.#navigation.started(toOuter(url), false, isMainFrame);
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
    if (!isFailing(redirectResponse.url)) {
      this.#redirectedTo(request.url + (request.urlFragment ?? ''), frameId === this.#mainFrame);
    }
  }

  #redirectedTo(inner: string, isMainFrame: boolean): void {
    const url = toOuter(inner);
    if (isFailing(inner)) this.cancelled();
    // That is refused, and no place where the page could get to.
    else if (!isForMailProgram(inner)) this.#order.add(() => this.#navigation.redirected(url, isMainFrame));
  }

  #committed(frame: Protocol.Page.Frame): void {
    const answer = this.#answers.get(frame.loaderId);
    this.#answers.clear();
    const url = toOuter(frame.url + (frame.urlFragment ?? ''));
    if (isStart(url)) return;
    this.#hasBegun = true;
    if (frame.unreachableUrl) {
      const error = answer && 'error' in answer ? answer.error : 'net::ERR_FAILED';
      this.#refresh(frame.unreachableUrl, () => {
        this.#failed(toOuter(frame.unreachableUrl!), frame.loaderId, error);
      });
      return;
    }
    const { status, text } = answer && 'status' in answer ? answer : { status: -1, text: '' };
    this.#refresh(url, () => {
      this.#documentCommitted(url, frame.loaderId, /^https?:/.test(url) ? status : -1, text);
    });
  }

  #movedWithin(frameId: string, url: string): void {
    const isMainFrame = frameId === this.#mainFrame;
    this.#refresh(isMainFrame && url ? url : this.#navigation.url, () => {
      // One that is too long isn't told.
      this.#navigation.moved(url || this.#navigation.url, isMainFrame);
      if (isMainFrame) this.#navigation.endJump();
    });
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
