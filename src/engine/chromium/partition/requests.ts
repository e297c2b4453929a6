import type { Protocol } from 'devtools-protocol';
import type { ResourceType } from '../../contract.js';
import {
  FILES_HOST,
  isForMailProgram,
  isInnerFile,
  isStartApart,
  toOuter,
  viewStartingAt,
} from '../protocol/addresses.js';
import type { Connection } from '../protocol/connection.js';
import { FileRequests } from './file-requests.js';
import { KnownFrames } from './known-frames.js';
import { loadOverrides } from './load-overrides.js';
import { askPartitions, type Partition } from './partition.js';
import { PausedRequest } from './paused-request.js';
import { Redirects } from './redirects.js';
import { Workers } from './workers.js';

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

/**
 * What is paused in any case. While anything is, Chromium gives each new document a relay for all its requests, which then
 * take half as long again. It can't be left out for a moment: documents and new service workers would pass.
 */
const NEEDED: Protocol.Fetch.RequestPattern[] = [
  { resourceType: 'Document' },
  { urlPattern: `http://${FILES_HOST}/*` },
];
/** Workers' own scripts are among the others. */
const BESIDE_GATE: Protocol.Fetch.RequestPattern[] = [...NEEDED, { resourceType: 'Other' }];
const ALL: Protocol.Fetch.RequestPattern[] = [{ urlPattern: '*' }];

/** What a view begins with. */
const FIRST_DOCUMENT = {
  responseCode: 200,
  responseHeaders: [{ name: 'Content-Type', value: 'text/html' }],
  // Chromium would look for an icon.
  body: Buffer.from('<link rel="icon" href="data:,">').toString('base64'),
};
/**
 * All views of a partition start in one group, in which those of one site share a process: a page that hangs or crashes
 * would take the others with it. For this policy Chromium gives a document a group of its own. One that is alone would
 * start a second process for nothing.
 */
const APART = { name: 'Cross-Origin-Opener-Policy', value: 'same-origin' };

/**
 * Decides about the requests that Chromium pauses before a byte of them leaves: those for documents, those of workers,
 * and all others as long as no gate holds them.
 */
export class Requests {
  readonly frames = new KnownFrames();
  readonly workers: Workers;
  readonly redirects = new Redirects(() => this.#restart());
  /** Hears of each paused request before anything is decided. */
  onPaused = (_url: string) => {};
  /** A new view is about to begin. */
  onStart = (_view: number, _targetId: string) => {};
  readonly #connection: Connection;
  readonly #files = new FileRequests(this.frames);
  /** New views whose process crashed before they began. */
  readonly #stillborn = new Set<string>();
  #patterns = NEEDED;
  #hasGate = false;

  constructor(connection: Connection) {
    const { root } = connection;
    this.#connection = connection;
    this.workers = new Workers(connection, this.frames, (request) => this.#decide(request, true));
    root.on('Fetch.requestPaused', (event) => this.#paused(new PausedRequest(event, root)));
    // Nobody can be asked for a password; without an answer Chromium shows an error in place of the site's own page.
    root.on('Fetch.authRequired', ({ requestId }) => {
      const authChallengeResponse = { response: 'CancelAuth' as const };
      root.post('Fetch.continueWithAuth', { requestId, authChallengeResponse });
    });
  }

  async start(): Promise<void> {
    const patterns = [...this.#patterns, ...this.redirects.patterns];
    await this.#connection.root.send('Fetch.enable', { patterns, handleAuthRequests: true });
  }

  async pauseAll(): Promise<void> {
    this.#patterns = ALL;
    await Promise.all([this.start(), this.workers.attach()]);
  }

  /** From now on a gate holds the requests of views, but for their documents. */
  async leaveToGate(): Promise<void> {
    this.#patterns = BESIDE_GATE;
    this.#hasGate = true;
    this.workers.follow();
    await this.start();
  }

  #restart(): void {
    this.start().catch((error: Error) => this.#connection.logFailure('pausing requests', error));
  }

  targetCrashed(targetId: string): void {
    if (!this.frames.get(targetId)) this.#stillborn.add(targetId);
  }

  removeTarget(targetId: string): void {
    this.#stillborn.delete(targetId);
    this.workers.remove(targetId);
    this.frames.removeOwn(targetId);
  }

  #paused(paused: PausedRequest): void {
    const { frameId, request } = paused;
    this.onPaused(request.url);
    const view = viewStartingAt(request.url);
    // Chromium itself crashes when such a view is given its first document.
    if (view !== null && this.#stillborn.has(frameId)) paused.fail('Aborted');
    else if (view !== null) {
      this.onStart(view, frameId);
      if (!isStartApart(request.url)) paused.answer(FIRST_DOCUMENT);
      else paused.answer({ ...FIRST_DOCUMENT, responseHeaders: [...FIRST_DOCUMENT.responseHeaders, APART] });
    } else if (isForMailProgram(request.url)) paused.fail('Aborted');
    else if (this.frames.isOwn(frameId)) paused.go();
    else {
      const hasGate = this.#hasGate;
      const decide = () => this.#decide(paused, hasGate);
      if (this.#isKnown(frameId)) decide();
      else this.frames.whenTold(frameId, decide);
    }
  }

  #isKnown(frameId: string): boolean {
    return this.workers.has(frameId) || Boolean(this.frames.get(frameId) ?? this.frames.formerPartition(frameId));
  }

  /** `hasGate` tells whether a view's own requests have been decided about before. */
  #decide(paused: PausedRequest, hasGate: boolean): void {
    const { request, frameId, type } = paused;
    const url = request.url + (request.urlFragment ?? '');
    const frame = this.frames.get(frameId);
    const page = frame?.page;
    const isMainFrame = page?.targetId === frameId && type === 'Document';
    // Its document can ask for more before it is announced.
    if (frame && !isMainFrame && type === 'Document') frame.url = url;
    if (isMainFrame && page.takeRefused(url)) {
      paused.fail('Aborted');
      return;
    }
    if (type === 'Document') page?.documentRequested(frameId);
    if (isMainFrame && page.takeTooLarge(url)) {
      paused.fail('AccessDenied');
      return;
    }
    const load = isMainFrame ? page.takeLoad(url) : undefined;
    const resourceType = type === 'Document' ? (isMainFrame ? 'mainFrame' : 'subFrame') : (TYPES[type] ?? 'other');
    // Chromium's own parts, such as its PDF viewer, come from itself.
    const isDecided =
      /^chrome(-extension)?:/.test(url) || (hasGate && page && type !== 'Document' && !isInnerFile(url));
    const partitions = isDecided ? [] : page ? [page.partition] : this.#partitionsFor(paused);
    askPartitions(partitions, { url: toOuter(url), resourceType }, (isCancelled) => {
      if (isCancelled && isMainFrame) {
        // For the true reason Chromium would leave the old document in place.
        page.loadCancelled();
        paused.fail('AccessDenied');
      } else if (isCancelled) paused.fail('BlockedByClient');
      else if (isInnerFile(request.url)) this.#files.answer(paused, load !== undefined);
      else paused.go(load && loadOverrides(request, load));
    });
  }

  /**
   * A worker's request names no view: every partition that shows something of its origin, or did when the worker began,
   * is asked, or else all.
   */
  #partitionsFor({ request, frameId }: PausedRequest): Partition[] {
    const former = this.frames.formerPartition(frameId);
    if (former) return [former];
    const source = request.headers.Referer ?? request.headers.Origin ?? request.url;
    const found = [...this.workers.partitionsOf(frameId), ...this.frames.partitionsShowing(source)];
    return found.length ? [...new Set(found)] : this.frames.partitions();
  }
}
