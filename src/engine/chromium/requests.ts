import type { Protocol } from 'devtools-protocol';
import type { LoadOptions, ResourceType } from '../contract.js';
import { isInnerFile, isStart, toOuter } from './addresses.js';
import type { Connection } from './connection.js';
import { serveFile } from './local-files.js';
import type { Partition } from './partition.js';

export interface RequestingPage {
  readonly partition: Partition;
  readonly targetId: string;
  /** The address of the document that the page shows. */
  currentURL(): string;
  /** Whether the page's own attempt to go there was refused; true once. */
  takeRefused(url: string): boolean;
  /** The shell's own page; any other document from a file gets an origin of its own, as browsers do it. */
  readonly isTrusted: boolean;
  /** The hook has cancelled the request for the page's next document. */
  loadCancelled(): void;
  /** What the shell added to the load that this request begins; undefined for any other. */
  takeLoad(url: string): LoadOptions | undefined;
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

/** Every request of every view passes here before a byte of it leaves. */
export class Requests {
  readonly #connection: Connection;
  readonly #frames = new Map<string, RequestingPage>();
  readonly #pages = new Set<RequestingPage>();
  /** First requests of popups that nobody has adopted yet, by the popup's target. */
  readonly #held = new Map<string, (() => void)[]>();
  readonly #refused = new Set<string>();
  #watchesAll = false;

  constructor(connection: Connection) {
    this.#connection = connection;
    connection.browser.on('Fetch.requestPaused', (event) => this.#paused(event));
  }

  start(): Promise<void> {
    const patterns = this.#watchesAll
      ? [{ urlPattern: '*' }]
      : [{ urlPattern: '*', resourceType: 'Document' as const }, { urlPattern: 'http://files.localhost/*' }];
    return this.#connection.browser.send('Fetch.enable', { patterns });
  }

  /** Once a partition listens, requests of every kind are held for its answer. */
  watchAll(): void {
    if (this.#watchesAll) return;
    this.#watchesAll = true;
    this.start().catch(() => {});
  }

  addPage(page: RequestingPage): void {
    this.#pages.add(page);
    this.addFrame(page.targetId, page);
  }

  addFrame(frameId: string, page: RequestingPage): void {
    this.#frames.set(frameId, page);
  }

  /** Whether a frame, or a target that is one, lies in this page. */
  owns(page: RequestingPage, frameId: string): boolean {
    return this.#frames.get(frameId) === page;
  }

  removeFrame(frameId: string): void {
    this.#frames.delete(frameId);
  }

  removePage(page: RequestingPage): void {
    this.#pages.delete(page);
    for (const [frameId, owner] of this.#frames) if (owner === page) this.#frames.delete(frameId);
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
    const held = this.#held.get(event.frameId);
    if (held) held.push(() => this.#decide(event));
    else this.#decide(event);
  }

  #decide({ requestId, request, frameId, resourceType }: Protocol.Fetch.RequestPausedEvent): void {
    const url = request.url + (request.urlFragment ?? '');
    const page = this.#frames.get(frameId);
    const isMainFrame = page?.targetId === frameId && resourceType === 'Document';
    const fail = (errorReason: Protocol.Network.ErrorReason) =>
      this.#connection.browser.post('Fetch.failRequest', { requestId, errorReason });
    if (isStart(url)) {
      this.#connection.browser.post('Fetch.fulfillRequest', {
        requestId,
        responseCode: 200,
        responseHeaders: EMPTY_PAGE,
      });
      return;
    }
    if (this.#refused.has(frameId) || (isMainFrame && page.takeRefused(url))) {
      fail('Aborted');
      return;
    }
    const load = isMainFrame ? page.takeLoad(url) : undefined;
    const type =
      resourceType === 'Document' ? (isMainFrame ? 'mainFrame' : 'subFrame') : (TYPES[resourceType] ?? 'other');
    // Chromium's own parts, such as its PDF viewer, come from itself.
    const isInternal = /^chrome(-extension)?:/.test(url);
    const partitions = isInternal ? [] : page ? [page.partition] : this.#partitionsFor(request);
    let waiting = partitions.length;
    let cancelled = false;
    const go = () => {
      if (cancelled && isMainFrame) {
        // For the true reason Chromium would leave the old document in place.
        page.loadCancelled();
        fail('AccessDenied');
      } else if (cancelled) fail('BlockedByClient');
      else if (isInnerFile(request.url)) this.#answerFile(requestId, request, resourceType, load !== undefined, page);
      else
        this.#connection.browser.post('Fetch.continueRequest', {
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

  /** A worker's request names no view: every partition that has a page of its origin is asked. */
  #partitionsFor(request: Protocol.Network.Request): Partition[] {
    const source = request.headers.Referer ?? request.headers.Origin ?? request.url;
    const origin = URL.canParse(source) ? new URL(source).origin : '';
    const found = [...this.#pages].filter((page) => originOf(page.currentURL()) === origin);
    return [...new Set(found.map((page) => page.partition))];
  }

  /** Any page can name the files' host, so only loads by the shell and documents from there are answered. */
  #answerFile(
    requestId: string,
    request: Protocol.Network.Request,
    type: Protocol.Network.ResourceType,
    byShell: boolean,
    page: RequestingPage | undefined,
  ): void {
    const { browser } = this.#connection;
    const isReadable = type !== 'XHR' && type !== 'Fetch';
    // A new document's first requests can come before the news of the document. No page can choose its own referrer.
    const isFromFile = page?.currentURL().startsWith('file:') || isInnerFile(request.headers.Referer ?? '');
    if (!byShell && !(isFromFile && (isReadable || page?.isTrusted))) {
      browser.post('Fetch.failRequest', { requestId, errorReason: 'AccessDenied' });
      return;
    }
    serveFile(toOuter(request.url), request.headers).then(
      (answer) => {
        if (!page?.isTrusted) {
          if (type === 'Document') answer.responseHeaders.push(OWN_ORIGIN);
          if (type === 'Font' || type === 'Script') answer.responseHeaders.push(FOR_OWN_ORIGIN);
        }
        browser.post('Fetch.fulfillRequest', { requestId, ...answer });
      },
      (errorReason: Protocol.Network.ErrorReason) => browser.post('Fetch.failRequest', { requestId, errorReason }),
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
