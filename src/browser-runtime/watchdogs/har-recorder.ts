import type { Protocol } from 'devtools-protocol';
import { EVENT_TYPES } from '../events/event-types.js';
import { boundedText, setBoundedMap } from './caps.js';
import type { ElectronWatchdog } from './electron-watchdog.js';
import type { HarEntryRecord, HarResponseInfo, RequestInfo } from './watchdog-types.js';

/** Records a tab's traffic, hop by hop. A hop that was pushed out or cleared is not brought back by what it still does. */
export const harRecorderOperations = {
  /**
   * A request is announced, or the next hop of one. Called before `network.request.started`, with the record that
   * `pendingRequests` holds already.
   */
  _recordHarRequest(params: Protocol.Network.RequestWillBeSentEvent, request: RequestInfo): void {
    this._finalizeRedirectHarEntry(params);
    this._trackHarPageNavigation(request);
    const entryKey = this._nextHarEntryKey(request.requestId);
    this.activeHarEntryKeys.set(request.requestId, entryKey);
    this.harEntries.set(entryKey, {
      entryKey,
      request,
      response: null,
      failed: false,
      encodedDataLength: 0,
      decodedDataLength: 0,
      startedAt: Date.now(),
    });
    for (const oldest of this.harEntries.keys()) {
      if (this.harEntries.size <= this.maxHarEntries) break;
      this.harEntries.delete(oldest);
    }
  },

  _nextHarEntryKey(requestId: string): string {
    const hops = this.harEntryRedirectCounts.get(requestId) ?? 0;
    this.harEntryRedirectCounts.set(requestId, hops + 1);
    return hops ? `${requestId}:redirect-${hops}` : requestId;
  },

  /** The hop that is under way. Chromium goes on to report its own error page as the response of a request that failed. */
  _activeHarEntry(requestId: string): HarEntryRecord | null {
    let entry = this.harEntries.get(this.activeHarEntryKeys.get(requestId) ?? requestId);
    // A request that is no longer waited for may still end.
    for (let hop = 1; entry?.redirected; hop++) entry = this.harEntries.get(`${requestId}:redirect-${hop}`);
    return entry && entry.finishedAt === undefined ? entry : null;
  },

  /** The response of the hop before comes with the announcement of the next one. */
  _finalizeRedirectHarEntry(params: Protocol.Network.RequestWillBeSentEvent): void {
    const { redirectResponse, requestId, request, timestamp } = params;
    const entry = redirectResponse && this._activeHarEntry(requestId);
    if (!entry) return;
    const { headers = {}, encodedDataLength } = redirectResponse;
    entry.response = this._harResponseFromCdp(redirectResponse, params, entry.request);
    entry.redirectURL = request?.url || headers.location || headers.Location || '';
    entry.redirected = true;
    endEntry(entry, timestamp);
    if (Number.isFinite(encodedDataLength)) entry.encodedDataLength = encodedDataLength;
  },

  /** Lets go of what is kept for a request while it is in flight. Its entries stay. */
  _forgetHarRequest(requestId: string): void {
    this.activeHarEntryKeys.delete(requestId);
    this.harEntryRedirectCounts.delete(requestId);
  },

  _recordHarResponse(params: Protocol.Network.ResponseReceivedEvent): void {
    const entry = this._activeHarEntry(params.requestId);
    if (entry) entry.response = this._harResponseFromCdp(params.response, params, entry.request);
  },

  _harResponseFromCdp(
    response: Partial<Protocol.Network.Response> = {},
    { timestamp, type }: { timestamp?: number; type?: string },
    request: RequestInfo,
  ): HarResponseInfo {
    return {
      url: boundedText(response.url) || request.url,
      status: response.status || 0,
      statusText: response.statusText || '',
      headers: response.headers ?? {},
      mimeType: response.mimeType || '',
      protocol: response.protocol || '',
      remoteIPAddress: response.remoteIPAddress || '',
      remotePort: response.remotePort || null,
      securityDetails: response.securityDetails ?? null,
      timestamp: timestamp || null,
      resourceType: type || request.resourceType,
    };
  },

  /** Pages that stream a response report its text piece by piece; of others only the length comes here. */
  _appendHarData({ requestId, dataLength, encodedDataLength, data }: Protocol.Network.DataReceivedEvent): void {
    const entry = this._activeHarEntry(requestId);
    if (!entry) return;
    if (dataLength > 0) entry.decodedDataLength += dataLength;
    if (encodedDataLength > 0) entry.encodedDataLength += encodedDataLength;
    if (!data || !this.maxHarBodyBytes) return;
    const text = (entry.responseBodyText ?? '') + data;
    if (text.length > this.maxHarBodyBytes) entry.responseBodyTruncated = true;
    else Object.assign(entry, { responseBodyText: text, responseBodyBase64: false, responseBodySize: text.length });
  },

  /** Called before `network.request.finished`. */
  _finishHarRequest(params: Protocol.Network.LoadingFinishedEvent, sessionId: string | undefined): void {
    const { requestId, encodedDataLength, timestamp } = params;
    const entry = this._activeHarEntry(requestId);
    this._forgetHarRequest(requestId);
    if (!entry) return;
    entry.encodedDataLength = encodedDataLength || 0;
    endEntry(entry, timestamp);
    this._captureHarBody(requestId, sessionId, entry.entryKey);
  },

  /** Called before `network.request.failed`. */
  _failHarRequest(params: Protocol.Network.LoadingFailedEvent): void {
    const entry = this._activeHarEntry(params.requestId);
    this._forgetHarRequest(params.requestId);
    if (!entry) return;
    entry.failed = true;
    entry.errorText = params.errorText || '';
    entry.blockedReason = params.blockedReason || '';
    entry.canceled = Boolean(params.canceled);
    endEntry(entry, params.timestamp);
  },

  /** Asks for the body of a finished hop, unless it is known to be too large: it must not even cross the connection. */
  _captureHarBody(requestId: string, sessionId: string | undefined, entryKey: string): void {
    const entry = this.harEntries.get(entryKey);
    // Most pages make hundreds of requests, and each body costs a command. No log shows those of other hops.
    if (!entry || !this.maxHarBodyBytes || !this._includeHarEntry(entry, 'full')) return;
    const announced = contentLength(entry.response?.headers);
    if (Math.max(announced ?? 0, entry.encodedDataLength, entry.decodedDataLength) > this.maxHarBodyBytes) {
      entry.responseBodyTruncated = true;
      return;
    }
    this.entry.client.send('Network.getResponseBody', { requestId }, sessionId).then(
      (answer) => this._keepHarBody(entryKey, answer),
      () => {
        // Redirected, cached by a worker or gone with its page: the entry does without.
      },
    );
  },

  _keepHarBody(entryKey: string, { body, base64Encoded }: Partial<Protocol.Network.GetResponseBodyResponse>): void {
    const entry = this.harEntries.get(entryKey);
    if (!entry || body === undefined) return;
    const size = Buffer.byteLength(body, base64Encoded ? 'base64' : 'utf8');
    if (size > this.maxHarBodyBytes) entry.responseBodyTruncated = true;
    else
      Object.assign(entry, {
        responseBodyText: body,
        responseBodyBase64: Boolean(base64Encoded),
        responseBodySize: size,
      });
  },

  /** A page of the log stands for a frame, and keeps the address of the frame's first document. */
  _trackHarPageNavigation({ frameId, url, resourceType, wallTime, timestamp }: RequestInfo): void {
    if (resourceType !== 'Document' || !frameId || !url) return;
    const page = this.harPages.get(frameId);
    if (!page) {
      const times = { startedDateTime: wallTime, monotonicStart: timestamp, onContentLoad: null, onLoad: null };
      setBoundedMap(this.harPages, frameId, { url, title: url, ...times }, this.maxHarPages);
    } else if (wallTime && (!page.startedDateTime || page.startedDateTime > wallTime)) {
      page.startedDateTime = wallTime;
      page.monotonicStart = timestamp ?? page.monotonicStart;
    }
  },

  _updateHarPageLifecycle({ frameId, name, timestamp }: Protocol.Page.LifecycleEventEvent): void {
    const page = this.harPages.get(frameId);
    if (!page?.monotonicStart || !(timestamp >= page.monotonicStart)) return;
    const elapsed = Math.round((timestamp - page.monotonicStart) * 1000);
    if (name === 'DOMContentLoaded') page.onContentLoad = elapsed;
    else if (name === 'load') page.onLoad = elapsed;
  },

  _updateHarPageTitle({ id = '', name, url }: Partial<Protocol.Page.Frame>): void {
    const page = this.harPages.get(id);
    if (page) page.title = name || url || page.url || page.title;
  },

  _reportSecurityState(params: Protocol.Security.SecurityStateChangedEvent): void {
    this.eventBus.emit(EVENT_TYPES.SECURITY_STATE_CHANGED, {
      id: this.entry.id,
      securityState: params.securityState || '',
      explanations: params.explanations ?? [],
      schemeIsCryptographic: Boolean(params.schemeIsCryptographic),
    });
  },
} satisfies Record<string, unknown> & ThisType<ElectronWatchdog>;

export type HarRecorderOperations = typeof harRecorderOperations;

/** What the headers say, in the two spellings that browsers give; null when they don't. */
export function contentLength(headers: Protocol.Network.Headers | undefined): number | null {
  const value = headers?.['content-length'] ?? headers?.['Content-Length'];
  const length = value ? Number(value) : Number.NaN;
  return Number.isFinite(length) ? length : null;
}

function endEntry(entry: HarEntryRecord, timestamp: number | undefined): void {
  entry.finishedAt = Date.now();
  entry.timestampFinished = timestamp || null;
}
