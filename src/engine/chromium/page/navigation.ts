import type { LoadError, LoadOptions, WebContentsEvents } from '../../contract.js';
import { toInner, withoutFragment } from '../protocol/addresses.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { createEvent, type TypedEmitter } from '../protocol/emitter.js';
import { EventOrder } from '../protocol/event-order.js';
import { networkErrorName, networkErrorNumber } from '../protocol/network-errors.js';
import type { PageHistory } from './history.js';

/** Numbers of a frame that callers only pass on. */
const PROCESS = 1;
const ROUTING = 1;

interface Load {
  url: string;
  loader: string | null;
  /** The page that it leaves has sent itself elsewhere meanwhile. */
  isOvertaken: boolean;
  resolve(): void;
  reject(error: Error): void;
}

export interface NavigationPage {
  readonly events: TypedEmitter<WebContentsEvents>;
  readonly history: PageHistory;
  /** The page's own session; commands queue until it exists. */
  run(command: (session: ProtocolSession) => void): void;
}

/** `error` is a name such as "ERR_ABORTED", with or without "net::". */
export function loadError(error: string, url: string): LoadError {
  const code = networkErrorName(error);
  const number = networkErrorNumber(error);
  return Object.assign(new Error(`${code} (${number}) loading '${url}'`), { errno: number, code, url });
}

/** What a page shows and whether it is on its way elsewhere, with the events that tell of it. */
export class Navigation {
  url = '';
  title = '';
  /** All that changes this runs in here, one step after the other. */
  readonly order = new EventOrder();
  readonly #page: NavigationPage;
  readonly #loadingFrames = new Set<string>();
  /** A navigation of the main frame to a new document is under way. */
  #mainLoading = false;
  /** Such a navigation has not reached its document yet. */
  #isUnderWay = false;
  /** The main frame's navigation to a new document that began last. */
  #latest = { url: '', loader: '' };
  /** A command has been given that starts a navigation, which Chromium has not reported yet. */
  #expected = false;
  #load: Load | null = null;
  /** The loader of the document in place. */
  #document = '';
  #failed = false;
  /** The document has committed, and its load event is to come. */
  #incomplete = false;
  readonly #idleWaiters = new Set<() => void>();
  readonly #startWaiters = new Set<() => void>();

  constructor(page: NavigationPage) {
    this.#page = page;
  }

  /** Where the page is about to go, as Chromium sees it. */
  get destination(): string | null {
    return this.#load && toInner(this.#load.url);
  }

  get isLoading(): boolean {
    return this.#expected || this.#mainLoading || this.#loadingFrames.size > 0;
  }

  /** Whether Chromium has told of a navigation to a new document that hasn't ended. */
  get hasStarted(): boolean {
    return this.#mainLoading;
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
            // Only these end without an error page; a mail address is refused on the way to its program.
            if (errorText === 'net::ERR_ABORTED' || (errorText && /^mailto:/i.test(url)))
              this.order.add(() => this.#aborted(load, loaderId));
          },
          (error: Error) =>
            this.order.add(() => {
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

  crashed(): void {
    this.order.clear();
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
    this.order.clear();
    this.#load?.reject(reason);
    this.#load = null;
    this.#settled();
  }

  frameLoading(frame: string): void {
    const first = !this.#loadingFrames.size;
    this.#loadingFrames.add(frame);
    if (first) this.#page.events.emit('did-start-loading', createEvent());
  }

  frameStopped(frame: string, isMainFrame: boolean): void {
    if (!this.#loadingFrames.delete(frame)) return;
    if (isMainFrame) {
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

  /** The main frame's next document is on its way, which may be the one of the load under way. */
  began(url: string, loader: string): void {
    this.#latest = { url, loader };
    const load = this.#load;
    if (load && withoutFragment(toInner(load.url)) === withoutFragment(url)) load.loader = loader;
    // One that started before the load did is overtaken by it.
    else if (load?.loader) this.#abandonLoad('ERR_ABORTED');
  }

  /** The page has sent itself elsewhere. */
  overtake(): void {
    if (this.#load?.loader) this.#load.isOvertaken = true;
  }

  started(url: string, isSameDocument: boolean, isMainFrame: boolean): void {
    if (isMainFrame && !isSameDocument) {
      this.#mainLoading = true;
      this.#isUnderWay = true;
    }
    if (isMainFrame) this.#expected = false;
    const event = createEvent({ url, isSameDocument, isMainFrame });
    this.#page.events.emit('did-start-navigation', event, url, isSameDocument, isMainFrame, PROCESS, ROUTING);
    if (isMainFrame) release(this.#startWaiters);
  }

  /** A new document is in place. */
  committed(url: string, loader: string, status: number, text: string): void {
    this.#document = loader;
    this.url = url;
    this.title = '';
    this.#isUnderWay = false;
    this.#failed = false;
    this.#incomplete = true;
    this.#page.events.emit('did-navigate', createEvent(), url, status, text);
  }

  domReady(): void {
    if (this.#isBlank) return;
    this.#page.events.emit('dom-ready', createEvent());
  }

  loaded(): void {
    if (this.#isBlank) return;
    if (this.#failed) return;
    this.#incomplete = false;
    this.#page.events.emit('did-finish-load', createEvent());
    if (this.#load && this.#isOfLoad) this.#finishLoad(this.#load);
  }

  /** Whether the document in place is what the load under way is for. */
  get #isOfLoad(): boolean {
    return this.#load?.loader === this.#document;
  }

  setIcons(urls: string[]): void {
    if (!this.#isBlank && !this.#failed) this.#page.events.emit('page-favicon-updated', createEvent(), urls);
  }

  setTitle(title: string): void {
    if (this.#isBlank || this.#failed || title === this.title) return;
    this.title = title;
    this.#page.events.emit('page-title-updated', createEvent(), title);
  }

  get #isBlank(): boolean {
    return this.url === '' && !this.#failed;
  }

  /** An error page is in place. */
  failed(url: string, loader: string, description: string): void {
    this.#document = loader;
    this.url = url;
    this.title = '';
    this.#isUnderWay = false;
    this.#failed = true;
    this.#incomplete = false;
    const number = networkErrorNumber(description);
    this.#page.events.emit('did-fail-provisional-load', createEvent(), number, description, url, true);
    this.#page.events.emit('did-fail-load', createEvent(), number, description, url, true);
    if (this.#isOfLoad) this.#abandonLoad(description);
  }

  redirected(url: string, isMainFrame: boolean): void {
    const event = createEvent({ url, isSameDocument: false, isMainFrame });
    this.#page.events.emit('did-redirect-navigation', event, url, false, isMainFrame, PROCESS, ROUTING);
  }

  /** Within the document in place. */
  moved(url: string, isMainFrame: boolean): void {
    this.started(url, true, isMainFrame);
    if (isMainFrame) this.url = url;
    this.#page.events.emit('did-navigate-in-page', createEvent(), url, isMainFrame, PROCESS, ROUTING);
  }

  /** Such a move was all that the load under way was for. */
  endJump(): void {
    if (this.#load && !this.#load.loader) this.#finishLoad(this.#load);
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
}

function release(waiters: Set<() => void>): void {
  for (const resolve of waiters) resolve();
  waiters.clear();
}
