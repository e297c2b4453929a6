import type { Protocol } from 'devtools-protocol';
import type { ResourceType } from '../../contract.js';
import {
  askedSocket,
  FILES_HOST,
  isFailing,
  isForMailProgram,
  isInnerFile,
  isStartApart,
  toOuter,
  viewStartingAt,
} from '../protocol/addresses.js';
import type { Connection, ProtocolSession } from '../protocol/connection.js';
import { FileRequests } from './file-requests.js';
import { KnownFrames } from './known-frames.js';
import { loadOverrides } from './load-overrides.js';
import { askPartitions, type Partition } from './partition.js';
import { PausedRequest } from './paused-request.js';
import { ReleasedRequests } from './released-requests.js';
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

const LOCAL_FILES: Protocol.Fetch.RequestPattern = { urlPattern: `http://${FILES_HOST}/*` };

/**
 * All views of a partition start in one group, in which those of one site share a process: a page that hangs or crashes
 * would take the others with it. For this policy Chromium gives a document a group of its own. One that is alone would
 * start a second process for nothing.
 */
const DOCUMENT_APART = {
  responseCode: 200,
  responseHeaders: [
    { name: 'Content-Type', value: 'text/html' },
    { name: 'Cross-Origin-Opener-Policy', value: 'same-origin' },
  ],
  // Chromium would look for an icon.
  body: Buffer.from('<link rel="icon" href="data:,">').toString('base64'),
};

/** The way to what a view requests, as long as the shell answers any of it. */
interface ViewSession {
  session: ProtocolSession;
  isStarting: boolean;
  showsFiles: boolean;
  /** The shell adds something to the request for the next document. */
  isAddedTo: boolean;
  /**
   * It shows the empty document that its opener can fill at once. Of frames that were made before the popup was in its own,
   * the host page never hears, so all is paused.
   */
  isFillable: boolean;
  /** What has been paused of such a popup. */
  held: PausedRequest[];
}

/**
 * Answers what the shell itself serves to views, and decides about the requests of workers. Both are paused over the
 * protocol, each on a session of its own: one that paused the requests of all would cost every document half of its speed.
 */
export class Requests {
  readonly frames = new KnownFrames();
  readonly workers: Workers;
  /** A new view begins, and is about to get a document of its own unless `isReady`. */
  onStart = (_view: number, _targetId: string, _isReady: boolean) => {};
  readonly #connection: Connection;
  readonly #files = new FileRequests(this.frames);
  readonly #released: ReleasedRequests;
  /** New views and popups whose process crashed before they began. */
  readonly #stillborn = new Set<string>();
  /** Targets that are about to go. */
  readonly #ending = new Set<string>();
  /** By target. */
  readonly #views = new Map<string, ViewSession>();

  constructor(connection: Connection) {
    this.#connection = connection;
    this.workers = new Workers(connection, this.frames, (request) => this.#decide(request));
    this.#released = new ReleasedRequests(connection, (request) => this.#decideReleased(request));
    const { root } = connection;
    root.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
      if (targetInfo.type !== 'other' || targetInfo.openerId || !waitingForDebugger) return;
      this.attached(connection.session(sessionId), targetInfo).post('Runtime.runIfWaitingForDebugger');
    });
  }

  /** From now on all that begins waits until it is prepared. */
  async start(): Promise<void> {
    await Promise.all([this.workers.attach(), this.#released.attach()]);
  }

  /** For a Chromium whose host page can't hold requests. All of them are slower then, and large uploads end it. */
  async pauseAll(root: ProtocolSession): Promise<void> {
    root.on('Fetch.requestPaused', (event) => {
      const paused = new PausedRequest(event, root);
      const { frameId, type, request } = paused;
      const { url } = request;
      const page = type === 'Document' ? this.frames.get(frameId)?.page : undefined;
      // The shell's own answers are given on the sessions of the views.
      if (isShells(url)) paused.go();
      else if (isForMailProgram(url) || (page?.targetId === frameId && page.takeRefused(url))) paused.fail('Aborted');
      else this.#decideOnceKnown(paused);
    });
    await root.send('Fetch.enable', {});
  }

  /** The session is for what the shell answers of a view's requests, or adds to them. */
  attached(session: ProtocolSession, target: Protocol.Target.TargetInfo): ProtocolSession {
    const { targetId, openerId, openerFrameId = openerId } = target;
    const opener = this.#views.get(this.frames.get(openerFrameId ?? '')?.page.targetId ?? '');
    const view: ViewSession = {
      session,
      isStarting: !openerId,
      showsFiles: opener?.showsFiles ?? false,
      isAddedTo: false,
      isFillable: target.canAccessOpener,
      held: [],
    };
    this.#views.set(targetId, view);
    session.on('Fetch.requestPaused', (event) => {
      const paused = new PausedRequest(event, session);
      if (this.#ending.has(targetId)) paused.fail('Aborted');
      else this.#paused(paused, view);
    });
    this.#follow(view);
    if (view.isFillable) this.#followFrames(session, view);
    return session;
  }

  /**
   * By the time the page's own session asks for its frames, some can be on their way already. Those would not wait at their
   * start until their requests are paused.
   */
  #followFrames(session: ProtocolSession, view: ViewSession): void {
    session.on('Target.attachedToTarget', ({ sessionId }) => {
      const frame = this.#connection.session(sessionId);
      if (view.isFillable) {
        this.#pauseFrame(frame, {});
        this.#followFrames(frame, view);
      }
      frame.post('Runtime.runIfWaitingForDebugger');
    });
    session.post('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'iframe' }],
    });
  }

  #pauseFrame(session: ProtocolSession, pattern: Protocol.Fetch.RequestPattern): void {
    session.on('Fetch.requestPaused', (event) => this.#decideOnceKnown(new PausedRequest(event, session)));
    session.post('Fetch.enable', { patterns: [pattern] });
  }

  #follow({ session, isStarting, showsFiles, isAddedTo, isFillable }: ViewSession): void {
    const patterns = [
      ...(isFillable ? [{}] : []),
      ...(isStarting || isAddedTo ? [{ resourceType: 'Document' as const }] : []),
      ...(showsFiles ? [LOCAL_FILES] : []),
    ];
    if (patterns.length) session.post('Fetch.enable', { patterns });
    else session.post('Fetch.disable');
  }

  documentCame(targetId: string, url: string): void {
    if (url !== 'about:blank') this.#leaveToHost(targetId);
  }

  /** Nothing needs to be paused of a popup that has no frames. */
  stopPausing(targetId: string, isForm: boolean): void {
    if (isForm) this.#released.stop();
    if (!this.frames.hasFrames(targetId)) this.#leaveToHost(targetId);
  }

  #leaveToHost(targetId: string): void {
    const view = this.#views.get(targetId);
    if (!view?.isFillable) return;
    view.isFillable = false;
    view.held = [];
    this.#follow(view);
    // What has been paused of frames would go on.
    if (!view.session.inner.size)
      view.session.post('Target.setAutoAttach', { autoAttach: false, waitForDebuggerOnStart: false, flatten: true });
  }

  /** Call it before Chromium is told to end a view or a popup: what is paused by then would go on. */
  refuseAll(targetId: string): void {
    this.#ending.add(targetId);
    for (const paused of this.#views.get(targetId)?.held.splice(0) ?? []) if (!paused.isSettled) paused.fail('Aborted');
  }

  /** The view is about to show a local file, and what that leads to is answered from now on. */
  answerFiles(targetId: string): void {
    const view = this.#views.get(targetId);
    if (!view || view.showsFiles) return;
    view.showsFiles = true;
    this.#follow(view);
  }

  /**
   * A frame that has a session of its own waits at its start. Only one without an address doesn't: for the files that a
   * sandboxed text asks for at once it is too late.
   */
  frameFound(session: ProtocolSession, pageId: string): void {
    if (this.#views.get(pageId)?.showsFiles) this.#pauseFrame(session, LOCAL_FILES);
  }

  /** Whether the view's next document is asked for with something that Chromium can't be told before. */
  addToNext(targetId: string, isAddedTo: boolean): void {
    const view = this.#views.get(targetId);
    if (!view || view.isAddedTo === isAddedTo) return;
    view.isAddedTo = isAddedTo;
    this.#follow(view);
  }

  targetCrashed(targetId: string): void {
    if (!this.frames.get(targetId)) this.#stillborn.add(targetId);
  }

  isStillborn(targetId: string): boolean {
    return this.#stillborn.has(targetId);
  }

  removeTarget(targetId: string): void {
    this.#stillborn.delete(targetId);
    this.#ending.delete(targetId);
    this.#views.delete(targetId);
    this.workers.remove(targetId);
  }

  #paused(paused: PausedRequest, view: ViewSession): void {
    const { frameId, request } = paused;
    const number = viewStartingAt(request.url);
    if (view.isFillable) view.held.push(paused);
    if (number === null) {
      // A target that begins elsewhere is no view.
      if (view.isStarting) paused.fail('Aborted');
      else if (!/^http/.test(request.url)) paused.go();
      else if (view.isAddedTo && paused.type === 'Document' && !isInnerFile(request.url))
        this.#addToDocument(paused, view);
      else this.#decideOnceKnown(paused);
      return;
    }
    // Chromium itself crashes when such a view is given its first document.
    if (this.#stillborn.has(frameId)) paused.fail('Aborted');
    else {
      const isApart = isStartApart(request.url);
      this.onStart(number, frameId, !isApart);
      if (isApart) paused.answer(DOCUMENT_APART);
      // The process starts all the same, and the empty document that it has by itself will do.
      else paused.fail('Aborted');
    }
    view.isStarting = false;
    this.#follow(view);
  }

  /** The gate has let it go. */
  #addToDocument(paused: PausedRequest, view: ViewSession): void {
    const { request, frameId } = paused;
    const page = this.frames.get(frameId)?.page;
    const load = page?.targetId === frameId ? page.takeLoad(request.url) : undefined;
    paused.go(load && loadOverrides(request, load));
    if (!load && !isFailing(request.url)) return;
    // Else the document would be slower for good.
    view.isAddedTo = false;
    this.#follow(view);
  }

  /** All of a popup that isn't in its frame; of others, only what their frames' own ways have let go. */
  #decideReleased(paused: PausedRequest): void {
    const { frameId, request } = paused;
    const page = this.frames.get(frameId)?.page;
    const isDecided = page && !this.#views.get(page.targetId)?.isFillable;
    if (isDecided || isShells(request.url)) paused.go();
    else if (this.#ending.has(frameId)) paused.fail('Aborted');
    else this.#decide(paused);
  }

  #decideOnceKnown(paused: PausedRequest): void {
    const { frameId } = paused;
    if (this.workers.has(frameId) || this.frames.get(frameId)) this.#decide(paused);
    else this.frames.whenTold(frameId, () => this.#decide(paused));
  }

  #decide(paused: PausedRequest): void {
    const { request, frameId, type } = paused;
    const url = request.url + (request.urlFragment ?? '');
    const page = this.frames.get(frameId)?.page;
    const isMainFrame = page?.targetId === frameId && type === 'Document';
    const load = isMainFrame && isInnerFile(url) ? page.takeLoad(url) : undefined;
    const resourceType = type === 'Document' ? (isMainFrame ? 'mainFrame' : 'subFrame') : (TYPES[type] ?? 'other');
    const partitions = page ? [page.partition] : this.#partitionsFor(paused);
    const socket = askedSocket(request.url);
    if (socket !== null) {
      askPartitions(partitions, { url: socket, resourceType: 'webSocket' }, (isCancelled) => {
        if (isCancelled) paused.fail('BlockedByClient');
        else paused.answer({ responseCode: 204 });
      });
      return;
    }
    askPartitions(partitions, { url: toOuter(url), resourceType }, (isCancelled) => {
      if (isCancelled && isMainFrame) {
        // For the true reason Chromium would leave the old document in place.
        page.loadCancelled();
        paused.fail('AccessDenied');
      } else if (isCancelled) paused.fail('BlockedByClient');
      else if (isInnerFile(request.url)) this.#files.answer(paused, load !== undefined);
      else {
        this.#released.letGo(paused);
        paused.go();
      }
    });
  }

  /**
   * A worker's request names no view: every partition that shows something of its origin, or did when the worker began,
   * is asked, or else all.
   */
  #partitionsFor({ request, frameId }: PausedRequest): Partition[] {
    const source = request.headers.Referer ?? request.headers.Origin ?? request.url;
    const found = [...this.workers.partitionsOf(frameId), ...this.frames.partitionsShowing(source)];
    return found.length ? [...new Set(found)] : this.frames.partitions();
  }
}

/** Whatever is paused on the way to the network, the shell's own answers are given on the sessions of the views. */
function isShells(url: string): boolean {
  return isInnerFile(url) || viewStartingAt(url) !== null || !/^http/.test(url);
}
