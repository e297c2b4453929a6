import type { Protocol } from 'devtools-protocol';
import { within } from '../../base/values.js';
import { EVENT_TYPES } from '../events/event-types.js';
import { boundedText } from './caps.js';
import type { ElectronWatchdog } from './electron-watchdog.js';
import { NOISY_ADDRESS_PARTS } from './noisy-addresses.js';
import type { RequestInfo, RequestMarks } from './watchdog-types.js';

const MAX_REQUESTS = 2000;

const DEFAULT_LIMIT = 20;
const MAX_LIMIT = 100;

/** Connections that stay open on purpose never report an end. */
const LASTING = new Set(['websocket', 'eventsource']);

const PICTURE_TYPES = new Set(['img', 'image', 'icon', 'font']);
const PICTURE_ADDRESS = /\.(jpg|jpeg|png|gif|webp|svg|ico)(\?|$)/i;
const SLOW_PICTURE_MS = 3000;
const SLOW_REQUEST_MS = 10_000;
const LONGEST_ADDRESS = 500;

/** A request in flight, as an observation lists it. Both spellings of a name hold the same. */
export interface PendingNetworkRequest {
  url: string;
  method: string;
  loadingDurationMs: number;
  loading_duration_ms: number;
  resourceType: string | null;
  resource_type: string | null;
  requestId: string;
  frameId: string;
}

/** Follows a tab's requests from their announcement to their end. */
export const pendingRequestOperations = {
  /** Those that may still matter to the page, oldest first. */
  pendingNetworkRequests(limit: unknown = DEFAULT_LIMIT): PendingNetworkRequest[] {
    const wanted = Number(limit);
    const count = Number.isFinite(wanted) ? within(0, MAX_LIMIT, wanted) : DEFAULT_LIMIT;
    const now = Date.now();
    // Of what a page before this one still waited for nobody tells the end. The next page is no part of this one yet.
    const isAwaited = (request: RequestInfo) =>
      request.resourceType === 'Document' || this._pendingRequestBelongsToCurrentDocument(request);
    return [...this.pendingRequests.values()]
      .filter((request) => isAwaited(request) && !this._isNoisyPendingRequest(request, ageOf(request, now)))
      .slice(0, count)
      .map((request) => {
        const age = ageOf(request, now);
        const type = request.resourceType || null;
        return {
          url: request.url,
          method: request.method || 'GET',
          loadingDurationMs: age,
          loading_duration_ms: age,
          resourceType: type,
          resource_type: type,
          requestId: request.requestId,
          frameId: request.frameId,
        };
      });
  },

  /** How many requests can still change the page. */
  pendingSettleCount(): number {
    const now = Date.now();
    let count = 0;
    for (const request of this.pendingRequests.values()) {
      const canChangePage =
        !LASTING.has(request.resourceType.toLowerCase()) &&
        this._pendingRequestBelongsToCurrentDocument(request) &&
        !this._isNoisyPendingRequest(request, ageOf(request, now));
      if (canChangePage) count++;
    }
    return count;
  },

  /** Advertising, measuring and slow pictures: nobody needs to wait for them. */
  _isNoisyPendingRequest({ url, resourceType }: Pick<RequestInfo, 'url' | 'resourceType'>, ageMs: number): boolean {
    const isPicture = () => PICTURE_TYPES.has(resourceType.toLowerCase()) || PICTURE_ADDRESS.test(url);
    return (
      ageMs > SLOW_REQUEST_MS ||
      url.startsWith('data:') ||
      url.length > LONGEST_ADDRESS ||
      (ageMs > SLOW_PICTURE_MS && isPicture()) ||
      NOISY_ADDRESS_PARTS.some((part) => url.includes(part))
    );
  },

  /**
   * The main frame keeps its id from one document to the next, so what an earlier one left behind, a long poll for
   * instance, shows by its loader. Other frames have loaders of their own.
   */
  _pendingRequestBelongsToCurrentDocument({ frameId, loaderId }: Pick<RequestInfo, 'frameId' | 'loaderId'>): boolean {
    const shown = this.entry.documentState;
    if (!shown.frameId || !shown.loaderId || !frameId || !loaderId) return true;
    return frameId !== shown.frameId || loaderId === shown.loaderId;
  },

  _requestAnnounced(params: Protocol.Network.RequestWillBeSentEvent, sessionId: string | undefined): void {
    const { requestId } = params;
    const request = describe(params);
    this.pendingRequests.set(requestId, request);
    this._requestMarks.set(requestId, { sessionId, isAnswered: false });
    if (this.pendingRequests.size > MAX_REQUESTS) this._dropRequest(this.pendingRequests.keys().next().value!);
    this._recordHarRequest(params, request);
    if (isWorkerScript(request)) this._dropRequest(requestId);
    const { url, method, resourceType } = request;
    this.eventBus.emit(EVENT_TYPES.NETWORK_REQUEST_STARTED, {
      id: this.entry.id,
      requestId,
      url,
      method,
      resourceType,
    });
  },

  _requestAnswered({ requestId }: Protocol.Network.ResponseReceivedEvent): void {
    const marks = this._requestMarks.get(requestId);
    if (marks) marks.isAnswered = true;
  },

  _requestFinished(params: Protocol.Network.LoadingFinishedEvent, sessionId: string | undefined): void {
    const { requestId, encodedDataLength = 0 } = params;
    const request = this._endRequest(requestId);
    this._finishHarRequest(params, sessionId);
    const { id } = this.entry;
    this.eventBus.emit(EVENT_TYPES.NETWORK_REQUEST_FINISHED, { id, requestId, request, encodedDataLength });
  },

  _requestFailed(params: Protocol.Network.LoadingFailedEvent): void {
    const { requestId, errorText = '', blockedReason = '', canceled = false } = params;
    const request = this._endRequest(requestId);
    this._failHarRequest(params);
    const facts = { id: this.entry.id, requestId, request, errorText, blockedReason, canceled };
    this.eventBus.emit(EVENT_TYPES.NETWORK_REQUEST_FAILED, facts);
  },

  /** The first document of a popup may have ended before anybody listened. */
  _watchLoading(): void {
    this._on('did-stop-loading', () => {
      if (this.entry.webContents.isLoading()) return;
      this._dropRequests((request, { isAnswered }) => request.resourceType === 'Document' && isAnswered);
    });
  },

  /** The document of a frame of another site is announced here, but its end is told to the frame's own session. */
  _frameAttached({ type, targetId }: Protocol.Target.TargetInfo): void {
    if (type !== 'iframe') return;
    this._dropRequests(
      (request, { isAnswered }) => request.resourceType === 'Document' && isAnswered && request.frameId === targetId,
    );
  },

  /** The frames of the page before have gone without telling how their requests end. */
  _pageReplaced({ id, loaderId }: Protocol.Page.Frame): void {
    this._dropRequests(
      (request) =>
        Boolean(request.frameId && request.loaderId) && request.frameId !== id && request.loaderId !== loaderId,
    );
  },

  /** A frame of another site that goes takes along who would tell how its requests end. */
  _sessionEnded(ended: string): void {
    this._dropRequests((_request, { sessionId }) => sessionId === ended);
  },

  /** Answers with the request that was in flight. */
  _endRequest(requestId: string): RequestInfo | null {
    const request = this.pendingRequests.get(requestId) ?? null;
    this.pendingRequests.delete(requestId);
    this._requestMarks.delete(requestId);
    return request;
  },

  /** Those whose end nobody will hear of. They would keep the page from being settled. */
  _dropRequests(isLost: (request: RequestInfo, marks: RequestMarks) => boolean): void {
    for (const [requestId, request] of this.pendingRequests) {
      if (isLost(request, this._requestMarks.get(requestId)!)) this._dropRequest(requestId);
    }
  },

  _dropRequest(requestId: string): void {
    this._endRequest(requestId);
    this._forgetHarRequest(requestId);
  },
} satisfies Record<string, unknown> & ThisType<ElectronWatchdog>;

export type PendingRequestOperations = typeof pendingRequestOperations;

function describe(params: Protocol.Network.RequestWillBeSentEvent): RequestInfo {
  const { request } = params;
  return {
    requestId: params.requestId,
    url: boundedText(request.url),
    method: request.method ?? '',
    headers: request.headers ?? {},
    postData: request.postData ?? '',
    frameId: params.frameId ?? '',
    loaderId: params.loaderId ?? '',
    documentURL: boundedText(params.documentURL),
    resourceType: params.type ?? '',
    timestamp: params.timestamp || null,
    wallTime: params.wallTime || null,
    receivedAt: Date.now(),
  };
}

/** Of a worker's own script only the worker hears the end. It belongs to no document. */
function isWorkerScript({ resourceType, loaderId }: RequestInfo): boolean {
  return resourceType === 'Script' && !loaderId;
}

/** In milliseconds. The clock may have been set back. */
function ageOf({ receivedAt }: RequestInfo, now: number): number {
  return Math.max(0, now - receivedAt);
}
