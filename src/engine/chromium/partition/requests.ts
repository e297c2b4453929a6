import type { Protocol } from 'devtools-protocol';
import type { LoadOptions, ResourceType } from '../../contract.js';
import { isForMailProgram, isInnerFile, isStart, toOuter } from '../protocol/addresses.js';
import type { Connection } from '../protocol/connection.js';
import { serveFile } from './local-files.js';
import type { Partition } from './partition.js';

export interface RequestingPage {
  readonly partition: Partition;
  readonly targetId: string;
  /** Whether the page's own attempt to go there was refused; true once. */
  takeRefused(url: string): boolean;
  /** Local files that were documents of this page. */
  readonly shownFiles: Set<string>;
  /** Whether the page is going there by a reload or a step in its history. */
  isRevisiting(url: string): boolean;
  /** The shell's own page; any other document from a file gets an origin of its own, as browsers do it. */
  readonly isTrusted: boolean;
  /** The hook has cancelled the request for the page's next document. */
  loadCancelled(): void;
  /** What the shell added to the load that this request begins; undefined for any other. */
  takeLoad(url: string): LoadOptions | undefined;
}

interface Frame {
  page: RequestingPage;
  url: string;
  /** None for a page's main frame. */
  parentId: string | undefined;
}

const TYPES: Partial<Record<Protocol.Network.ResourceType, ResourceType>> = {
  Stylesheet: 'stylesheet',
  Script: 'script',
  Image: 'image',
  Font: 'font',
  Media: 'media',
  XHR: 'xhr',
  Fetch: 'xhr',
  EventSource: 'xhr',
  Ping: 'ping',
  CSPViolationReport: 'cspReport',
  WebSocket: 'webSocket',
};

/** Without it every local document could read every local file. */
const OWN_ORIGIN = {
  name: 'Content-Security-Policy',
  value:
    'sandbox allow-scripts allow-forms allow-popups allow-popups-to-escape-sandbox allow-modals allow-downloads allow-pointer-lock allow-top-navigation',
};
const FOR_OWN_ORIGIN = { name: 'Access-Control-Allow-Origin', value: 'null' };

const EMPTY_PAGE = [{ name: 'Content-Type', value: 'text/html' }];
/** After that a frame's request is decided as a worker's is. */
const LONGEST_UNKNOWN_MS = 1000;

/** Of how many frames that have gone the partition is known: a page can send something as it goes. */
const MAX_GONE_FRAMES = 256;

/** Every request of every view passes here before a byte of it leaves. */
export class Requests {
  readonly #connection: Connection;
  readonly #frames = new Map<string, Frame>();
  readonly #gone = new Map<string, Partition>();
  /** Workers that several pages may share and that can outlive them, with the partitions that they may belong to. */
  readonly #workers = new Map<string, Partition[]>();
  /** Pages that the engine opened for itself. */
  readonly #own = new Set<string>();
  /** Pages that were given a local file as their document, until it is announced. */
  readonly #opening = new Set<string>();
  /** Requests of frames and documents that have not been announced yet. */
  readonly #unknown = new Map<string, (() => void)[]>();
  /** First requests of popups that nobody has adopted yet, by the popup's target. */
  readonly #held = new Map<string, (() => void)[]>();
  readonly #refused = new Set<string>();
  /** New views whose process crashed before they began. */
  readonly #stillborn = new Set<string>();
  #watchesAll = false;

  constructor(connection: Connection) {
    this.#connection = connection;
    connection.root.on('Fetch.requestPaused', (event) => this.#paused(event));
    // Nobody can be asked for a password; without an answer Chromium shows an error in place of the site's own page.
    connection.root.on('Fetch.authRequired', ({ requestId }) => {
      const authChallengeResponse = { response: 'CancelAuth' as const };
      connection.root.post('Fetch.continueWithAuth', { requestId, authChallengeResponse });
    });
  }

  start(): Promise<void> {
    const patterns = this.#watchesAll
      ? [{ urlPattern: '*' }]
      : [{ urlPattern: '*', resourceType: 'Document' as const }, { urlPattern: 'http://files.localhost/*' }];
    return this.#connection.root.send('Fetch.enable', { patterns, handleAuthRequests: true });
  }

  /** Once a partition listens, requests of every kind are held for its answer. */
  watchAll(): void {
    if (this.#watchesAll) return;
    this.#watchesAll = true;
    this.start().catch(() => {
      // Chromium has ended, and nothing is requested any more.
    });
  }

  addFrame(frameId: string, page: RequestingPage, url = '', parentId?: string): void {
    const known = this.#frames.get(frameId);
    this.#frames.set(frameId, { page, url: url || (known?.url ?? ''), parentId: parentId ?? known?.parentId });
    this.#opening.delete(frameId);
    this.#known(frameId);
  }

  addWorker(targetId: string, url: string): void {
    this.#workers.set(targetId, this.#partitionsShowing(url));
    this.#known(targetId);
  }

  addOwn(targetId: string): void {
    this.#own.add(targetId);
  }

  /** Whether a frame, or a target that is one, lies in this page. */
  owns(page: RequestingPage, frameId: string): boolean {
    return this.#frames.get(frameId)?.page === page;
  }

  removeFrame(frameId: string): void {
    const frame = this.#frames.get(frameId);
    if (!frame) return;
    this.#frames.delete(frameId);
    this.#gone.set(frameId, frame.page.partition);
    for (const oldest of this.#gone.keys()) {
      if (this.#gone.size <= MAX_GONE_FRAMES) return;
      this.#gone.delete(oldest);
    }
  }

  removePage(page: RequestingPage): void {
    this.#opening.delete(page.targetId);
    for (const [frameId, frame] of this.#frames) if (frame.page === page) this.removeFrame(frameId);
  }

  targetCrashed(targetId: string): void {
    if (!this.#frames.has(targetId)) this.#stillborn.add(targetId);
  }

  removeTarget(targetId: string): void {
    this.#stillborn.delete(targetId);
    this.#workers.delete(targetId);
    this.#own.delete(targetId);
    this.#refused.delete(targetId);
  }

  /** Keeps the requests of a new popup until it is released. */
  hold(targetId: string): void {
    if (!this.#held.has(targetId)) this.#held.set(targetId, []);
  }

  /** A refused popup sends nothing, now or later. */
  refuse(targetId: string): void {
    this.#refused.add(targetId);
    this.release(targetId);
  }

  release(targetId: string): void {
    const waiting = this.#held.get(targetId) ?? [];
    this.#held.delete(targetId);
    for (const go of waiting) go();
  }

  #paused(event: Protocol.Fetch.RequestPausedEvent): void {
    const { frameId, requestId, request } = event;
    if (isStart(request.url)) {
      // Chromium itself crashes when such a view is given its first document.
      if (this.#stillborn.has(frameId)) {
        this.#connection.root.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
        return;
      }
      this.#connection.root.post('Fetch.fulfillRequest', {
        requestId,
        responseCode: 200,
        responseHeaders: EMPTY_PAGE,
      });
      return;
    }
    if (isForMailProgram(request.url)) {
      this.#connection.root.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      return;
    }
    if (this.#own.has(frameId)) {
      this.#connection.root.post('Fetch.continueRequest', { requestId });
      return;
    }
    const decide = () => this.#decide(event);
    const held = this.#held.get(frameId);
    if (held) held.push(decide);
    else if ([this.#frames, this.#workers, this.#refused, this.#gone].some((known) => known.has(frameId))) decide();
    else this.#whenKnown(frameId, decide);
  }

  /** A new frame or document can ask for something before its page's session has told of it. */
  #whenKnown(frameId: string, decide: () => void): void {
    this.#unknown.set(frameId, [...(this.#unknown.get(frameId) ?? []), decide]);
    setTimeout(() => this.#known(frameId), LONGEST_UNKNOWN_MS).unref();
  }

  #known(frameId: string): void {
    const waiting = this.#unknown.get(frameId) ?? [];
    this.#unknown.delete(frameId);
    for (const decide of waiting) decide();
  }

  #decide(event: Protocol.Fetch.RequestPausedEvent): void {
    const { requestId, request, frameId, resourceType } = event;
    const url = request.url + (request.urlFragment ?? '');
    const frame = this.#frames.get(frameId);
    const page = frame?.page;
    const isMainFrame = page?.targetId === frameId && resourceType === 'Document';
    // Its document can ask for more before it is announced.
    if (frame && !isMainFrame && resourceType === 'Document') frame.url = url;
    const fail = (errorReason: Protocol.Network.ErrorReason) =>
      this.#connection.root.post('Fetch.failRequest', { requestId, errorReason });
    if (this.#refused.has(frameId) || (isMainFrame && page.takeRefused(url))) {
      fail('Aborted');
      return;
    }
    const load = isMainFrame ? page.takeLoad(url) : undefined;
    const type =
      resourceType === 'Document' ? (isMainFrame ? 'mainFrame' : 'subFrame') : (TYPES[resourceType] ?? 'other');
    // Chromium's own parts, such as its PDF viewer, come from itself.
    const isInternal = /^chrome(-extension)?:/.test(url);
    const partitions = isInternal ? [] : page ? [page.partition] : this.#partitionsFor(event);
    let waiting = partitions.length;
    let cancelled = false;
    const go = () => {
      if (cancelled && isMainFrame) {
        // For the true reason Chromium would leave the old document in place.
        page.loadCancelled();
        fail('AccessDenied');
      } else if (cancelled) fail('BlockedByClient');
      else if (isInnerFile(request.url)) {
        if (load || this.#mayReadFile(event)) this.#answerFile(event);
        else if (page && this.#opening.has(page.targetId)) {
          this.#whenKnown(page.targetId, () => {
            if (this.#mayReadFile(event)) this.#answerFile(event);
            else fail('AccessDenied');
          });
        } else fail('AccessDenied');
      } else
        this.#connection.root.post('Fetch.continueRequest', {
          requestId,
          ...(load ? overrides(request, load) : {}),
        });
    };
    if (!waiting) go();
    for (const partition of partitions) {
      partition.beforeRequest({ url: toOuter(url), resourceType: type }, (cancel) => {
        cancelled ||= cancel;
        waiting -= 1;
        if (!waiting) go();
      });
    }
  }

  /**
   * A worker's request names no view: every partition that shows something of its origin, or did when the worker began,
   * is asked, or else all.
   */
  #partitionsFor({ request, frameId }: Protocol.Fetch.RequestPausedEvent): Partition[] {
    const gone = this.#gone.get(frameId);
    if (gone) return [gone];
    const source = request.headers.Referer ?? request.headers.Origin ?? request.url;
    const found = [...(this.#workers.get(frameId) ?? []), ...this.#partitionsShowing(source)];
    return [...new Set(found.length ? found : [...this.#frames.values()].map(({ page }) => page.partition))];
  }

  #partitionsShowing(address: string): Partition[] {
    const origin = originOf(address);
    if (!origin || origin === 'null') return []; // Documents without an origin have nothing in common.
    return [...this.#frames.values()].filter(({ url }) => originOf(url) === origin).map(({ page }) => page.partition);
  }

  /**
   * Any page can name the files' host, so only loads by the shell and documents from there are answered, and the way
   * back to what they have shown.
   */
  #mayReadFile({ request, frameId, resourceType }: Protocol.Fetch.RequestPausedEvent): boolean {
    const page = this.#frames.get(frameId)?.page;
    if (page?.targetId === frameId && page.shownFiles.has(request.url) && page.isRevisiting(request.url)) return true;
    const document = this.#sourceOf(frameId, resourceType === 'Document');
    // No page can choose its own referrer.
    const isFromFile = isInnerFile(document) || isInnerFile(request.headers.Referer ?? '');
    return isFromFile && ((resourceType !== 'XHR' && resourceType !== 'Fetch') || page?.isTrusted === true);
  }

  /** The document that a frame's request comes from. A frame's own document is the doing of the one around it. */
  #sourceOf(frameId: string, isDocument: boolean): string {
    const parentOf = (frame?: Frame) => (frame?.parentId ? this.#frames.get(frame.parentId) : undefined);
    let frame = this.#frames.get(frameId);
    if (isDocument) frame = parentOf(frame) ?? frame;
    // Documents without an address belong to the one around them as well.
    while (frame && /^(?:about:|$)/.test(frame.url)) frame = parentOf(frame);
    return frame?.url.replace(/^blob:/, '') ?? '';
  }

  #answerFile({ requestId, request, frameId, resourceType: type }: Protocol.Fetch.RequestPausedEvent): void {
    const { root } = this.#connection;
    const page = this.#frames.get(frameId)?.page;
    // A local page in a frame there would otherwise have all the rights of the shell's page.
    const isShellsOwn = page?.isTrusted && page.targetId === frameId;
    if (type === 'Document' && page?.targetId === frameId) {
      page.shownFiles.add(request.url);
      this.#opening.add(frameId);
    }
    serveFile(toOuter(request.url), request.headers).then(
      (answer) => {
        if (!isShellsOwn) {
          if (type === 'Document') answer.responseHeaders.push(OWN_ORIGIN);
          if (type === 'Font' || type === 'Script') answer.responseHeaders.push(FOR_OWN_ORIGIN);
        }
        root.post('Fetch.fulfillRequest', { requestId, ...answer });
      },
      (errorReason: Protocol.Network.ErrorReason) => root.post('Fetch.failRequest', { requestId, errorReason }),
    );
  }
}

function originOf(url: string): string {
  return URL.canParse(url) ? new URL(url).origin : '';
}

function overrides(
  request: Protocol.Network.Request,
  load: LoadOptions,
): Partial<Protocol.Fetch.ContinueRequestRequest> {
  const headers = { ...request.headers };
  for (const line of (load.extraHeaders ?? '').split(/\r?\n/)) {
    const colon = line.indexOf(':');
    if (colon > 0) headers[line.slice(0, colon).trim()] = line.slice(colon + 1).trim();
  }
  const list = Object.entries(headers).map(([name, value]) => ({ name, value: String(value) }));
  if (!load.postData) return load.extraHeaders ? { headers: list } : {};
  const body = Buffer.concat(load.postData.map(({ bytes }) => bytes));
  if (!list.some(({ name }) => name.toLowerCase() === 'content-type')) {
    list.push({ name: 'Content-Type', value: 'application/x-www-form-urlencoded' });
  }
  return { method: 'POST', postData: body.toString('base64'), headers: list };
}
