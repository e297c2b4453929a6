/*
 * Turns the traffic records in `harEntries` and `harPages`, which the recorder fills, into one HAR
 * object. `harSnapshot` filters the entries, then `_harEntry` builds each one with the helpers for
 * sizes, times, headers and content. Requests still in flight are included, with figures as of the
 * moment of the call. The methods run with the watchdog as `this`, which `ThisType` tells the
 * compiler, so they can't be called detached from it. `_includeHarEntry` serves the recorder too,
 * which asks it whether a body is worth fetching.
 */
import type { Protocol } from 'devtools-protocol';
import type { ElectronWatchdog } from './electron-watchdog.js';
import { contentLength } from './har-recorder.js';
import type { HarEntryRecord, HarPageRecord, HarResponseInfo } from './watchdog-types.js';

type Headers = Protocol.Network.Headers;

export interface HarHeader {
  name: string;
  value: string;
}

/** Names with an underscore are additions of ours, which the format allows. */
export interface HarEntry {
  startedDateTime: string;
  /** Milliseconds, as are the timings; -1 is unknown. */
  time: number;
  request: {
    method: string;
    url: string;
    httpVersion: string;
    headers: HarHeader[];
    queryString: HarHeader[];
    cookies: HarHeader[];
    headersSize: number;
    bodySize: number;
    postData: { mimeType: string; text: string } | null;
  };
  response: {
    status: number;
    statusText: string;
    httpVersion: string;
    headers: HarHeader[];
    cookies: HarHeader[];
    content: HarContent;
    redirectURL: string;
    headersSize: number;
    bodySize: number;
    _transferSize?: number;
  };
  cache: Record<string, never>;
  timings: { send: number; wait: number; receive: number };
  /**
   * Equals the `id` of the page made for the same frame, so both must be built in the same way.
   * Left out when the request names no frame.
   */
  pageref?: string;
  _failed: boolean;
  _errorText?: string;
  _blockedReason?: string;
  /**
   * Present only on failed entries, where false tells a real error from a cancelled load.
   */
  _canceled?: boolean;
  _redirected?: true;
  _resourceType: string;
  serverIPAddress?: string;
  _serverPort?: number;
  _securityDetails?: Partial<Protocol.Network.SecurityDetails>;
}

export interface HarContent {
  size: number;
  mimeType: string;
  text?: string;
  encoding?: 'base64';
  /**
   * The body went over `maxHarBodyBytes`, so `text` may be missing or incomplete.
   */
  _truncated?: true;
  compression?: number;
}

export interface HarPage {
  id: string;
  title: string;
  startedDateTime: string;
  pageTimings: { onContentLoad?: number; onLoad?: number };
}

export interface HarLog {
  log: { version: '1.2'; creator: { name: string; version: string }; pages: HarPage[]; entries: HarEntry[] };
}

const SECURITY_FIELDS = ['protocol', 'subjectName', 'issuer', 'validFrom', 'validTo'] as const;

/** Writes what was recorded as a HAR 1.2 log. Reads only; nothing is left out of headers and bodies. */
export const harLogOperations = {
  /** The mode "minimal" keeps what comes from the origin of its frame's page; any other one is "full". */
  harSnapshot({ mode = 'full' }: { mode?: unknown } = {}): HarLog {
    const wanted = String(mode).toLowerCase() === 'minimal' ? 'minimal' : 'full';
    // A Map yields its entries in the order they were added, so the log follows the order in which
    // requests were announced. Each hop of a redirect has its own key and becomes its own entry.
    const entries = [...this.harEntries.values()].filter((entry) => this._includeHarEntry(entry, wanted));
    return {
      log: {
        version: '1.2',
        creator: { name: 'electron-browser-runtime', version: '0.1' },
        pages: this._harPagesSnapshot(),
        entries: entries.map((entry) => this._harEntry(entry)),
      },
    };
  },

  // The recorder calls this with "full" before it asks for a body, so letting more through here
  // also causes more body commands.
  _includeHarEntry({ request, response }: HarEntryRecord, mode: 'full' | 'minimal'): boolean {
    const url = request.url || response?.url || '';
    // Plain http, data and other schemes are dropped in both modes. The icon's path is searched
    // for in the whole address, so a match in the query drops the entry too.
    if (!/^https:\/\//i.test(url) || url.toLowerCase().includes('/favicon.ico')) return false;
    if (mode === 'full') return true;
    // The page is that of the frame which made the request, so an embedded frame is compared with
    // its own document, not with the top one. Without a page record for the frame, "minimal"
    // leaves the request out.
    const page = this.harPages.get(request.frameId);
    return Boolean(page?.url) && this._harOrigin(url) === this._harOrigin(page!.url);
  },

  // Parsing evens out spelling: the host becomes lower case and a default port vanishes, so https
  // with port 443 equals https without a port, while 8443 stays distinct. An address that can't be
  // parsed gives an empty string instead of throwing.
  _harOrigin(url: string): string {
    if (!URL.canParse(url)) return '';
    const { protocol, host } = new URL(url);
    return `${protocol}//${host}`;
  },

  _harPagesSnapshot(): HarPage[] {
    // The load times are compared with null, not tested for truth, so an event after 0 ms is still
    // written.
    return Array.from(this.harPages, ([frameId, page]) => ({
      id: `page@${frameId}`,
      title: page.title || page.url,
      startedDateTime: this._harPageStartedDateTime(page),
      pageTimings: {
        ...(page.onContentLoad !== null && { onContentLoad: page.onContentLoad }),
        ...(page.onLoad !== null && { onLoad: page.onLoad }),
      },
    }));
  },

  _harEntry(entry: HarEntryRecord): HarEntry {
    const { request, response, failed, encodedDataLength } = entry;
    const method = request.method || 'GET';
    const url = request.url || response?.url || '';
    const httpVersion = this._harHttpVersion(response?.protocol);
    const headers = this._headersList(request.headers);
    const responseHeaders = this._headersList(response?.headers);
    const securityDetails = this._harSecurityDetails(response?.securityDetails);
    // Chromium writes the addresses of the sixth version as they stand in a URL.
    const serverIPAddress = response?.remoteIPAddress.replace(/^\[(.*)\]$/, '$1');
    // Spreading a falsy value adds no key, which is how the optional fields stay out. A missing or
    // zero status becomes 0 for a failed entry and 200 for any other, even one that has no
    // response yet. With 0 encoded bytes, `bodySize` is -1 and `_transferSize` is absent.
    return {
      startedDateTime: this._harStartedDateTime(entry),
      time: this._harTotalTime(entry),
      request: {
        method,
        url,
        httpVersion,
        headers,
        queryString: [],
        cookies: [],
        headersSize: this._harHeadersSize(headers, url && `${method} ${url} HTTP/1.1\r\n`),
        bodySize: this._harRequestBodySize(entry),
        postData: request.postData
          ? { mimeType: this._harHeaderValue(request.headers, 'content-type'), text: request.postData }
          : null,
      },
      response: {
        status: response?.status || (failed ? 0 : 200),
        statusText: response?.statusText || (failed ? entry.errorText || 'Failed' : ''),
        httpVersion,
        headers: responseHeaders,
        cookies: [],
        content: this._harContent(entry),
        redirectURL: entry.redirectURL || '',
        headersSize: this._harHeadersSize(responseHeaders),
        bodySize: encodedDataLength || -1,
        ...(encodedDataLength && { _transferSize: encodedDataLength }),
      },
      cache: {},
      timings: this._harTimings(entry),
      ...(request.frameId && { pageref: `page@${request.frameId}` }),
      _failed: failed,
      ...(entry.errorText && { _errorText: entry.errorText }),
      ...(entry.blockedReason && { _blockedReason: entry.blockedReason }),
      ...(failed && { _canceled: Boolean(entry.canceled) }),
      ...(entry.redirected && { _redirected: true }),
      _resourceType: response?.resourceType || request.resourceType,
      ...(serverIPAddress && { serverIPAddress }),
      ...(response?.remotePort && { _serverPort: response.remotePort }),
      ...(securityDetails && { _securityDetails: securityDetails }),
    };
  },

  _harContent(entry: HarEntryRecord): HarContent {
    const { response, responseBodyText } = entry;
    // The size of the kept body comes first, then the bytes received. Zero counts as missing: with
    // no body kept and 1200 bytes received this gives 1200, with neither -1.
    const size = entry.responseBodySize || entry.encodedDataLength || -1;
    const compression = this._harCompression(entry);
    return {
      size,
      mimeType: response?.mimeType ?? '',
      ...(responseBodyText !== undefined && { text: responseBodyText }),
      ...(entry.responseBodyBase64 && { encoding: 'base64' }),
      ...(entry.responseBodyTruncated && { _truncated: true }),
      ...(compression !== null && size > 0 && { compression }),
    };
  },

  // The wall time is in seconds, so 1700000000.5 becomes 1700000000500 ms. An unknown start gives
  // an empty string, because formatting an invalid date would throw.
  _harPageStartedDateTime({ startedDateTime }: HarPageRecord): string {
    return startedDateTime && startedDateTime > 0 ? isoTime(startedDateTime * 1000) : '';
  },

  _harStartedDateTime({ request: { wallTime }, startedAt }: HarEntryRecord): string {
    // `wallTime` is in seconds but `startedAt` comes from `Date.now()`, so only the first is
    // multiplied.
    return isoTime(wallTime && wallTime > 0 ? wallTime * 1000 : startedAt);
  },

  _harTotalTime({ request, startedAt, finishedAt, timestampFinished }: HarEntryRecord): number {
    const measured = milliseconds(request.timestamp, timestampFinished);
    // Without both protocol times the local clock steps in. For an unfinished entry that means the
    // time until now, which grows from one snapshot to the next. The lower bound of 0 covers a
    // system clock that was set back.
    return measured >= 0 ? measured : Math.max(0, (finishedAt ?? Date.now()) - startedAt);
  },

  // Everything before the response counts as waiting. Times of 10, 10.2 and 10.5 s give a wait of
  // 200 and a receive of 300. Without a response both are -1, though `time` may still be known.
  _harTimings({ request, response, timestampFinished }: HarEntryRecord): HarEntry['timings'] {
    return {
      send: 0,
      wait: milliseconds(request.timestamp, response?.timestamp),
      receive: milliseconds(response?.timestamp, timestampFinished),
    };
  },

  // "h2" becomes "HTTP/2.0", "http/1.1" becomes "HTTP/1.1", and a name not handled here, such as
  // "h3", is kept in upper case. An empty or missing one counts as "HTTP/1.1".
  _harHttpVersion(protocol: HarResponseInfo['protocol'] = ''): string {
    const name = protocol.toUpperCase();
    if (name === 'H2' || name.startsWith('HTTP/2')) return 'HTTP/2.0';
    return /^HTTP\/1\.[01]/.exec(name)?.[0] ?? (name || 'HTTP/1.1');
  },

  _headersList(headers: Headers = {}): HarHeader[] {
    return Object.entries(headers).map(([name, value]) => ({ name, value: headerText(value) }));
  },

  _harHeaderValue(headers: Headers, wanted: string): string {
    const found = Object.entries(headers).find(([name]) => name.toLowerCase() === wanted.toLowerCase());
    return found ? headerText(found[1]) : '';
  },

  /** With the line breaks, and the empty line at the end. */
  _harHeadersSize(headers: readonly HarHeader[], firstLine = ''): number {
    // The 2 stands for the closing empty line: a single header `A: b` takes 6 with its line break,
    // so the result is 8. This counts characters of the rebuilt text, not bytes on the wire.
    return headers.reduce((size, { name, value }) => size + `${name}: ${value}\r\n`.length, firstLine.length + 2);
  },

  _harRequestBodySize({ request: { headers, postData, method } }: HarEntryRecord): number {
    const announced = contentLength(headers);
    // Compared with null so that an announced length of 0 is kept.
    if (announced !== null) return announced;
    // Counts UTF-8 bytes, since a character such as "é" takes two.
    if (postData) return Buffer.byteLength(postData);
    // A GET or HEAD with no sign of a body has 0 bytes; for other methods the size is unknown.
    return /^(get|head)$/i.test(method) ? 0 : -1;
  },

  /** How many bytes the way to here saved; null when the response doesn't say. */
  _harCompression({ response, encodedDataLength }: HarEntryRecord): number | null {
    const announced = contentLength(response?.headers);
    return announced === null ? null : Math.max(0, announced - encodedDataLength);
  },

  _harSecurityDetails(details: HarResponseInfo['securityDetails'] = null): HarEntry['_securityDetails'] | null {
    // Without details no field passes, so the list is empty and the `!` below is never reached
    // with null. The null result then keeps the key out of the entry.
    const known = SECURITY_FIELDS.filter((field) => details?.[field] !== undefined);
    return known.length ? Object.fromEntries(known.map((field) => [field, details![field]])) : null;
  },
} satisfies Record<string, unknown> & ThisType<ElectronWatchdog>;

export type HarLogOperations = typeof harLogOperations;

/** Between two times of the protocol's clock, which counts seconds; -1 when one is missing or they are in disorder. */
function milliseconds(from: number | null | undefined, to: number | null | undefined): number {
  // A time of 0 counts as missing, while two equal times give 0.
  return from && to && to >= from ? Math.round((to - from) * 1000) : -1;
}

/**
 * Takes milliseconds, and throws a RangeError when they make no valid date, so callers check their
 * values first.
 */
function isoTime(time: number): string {
  return new Date(time).toISOString();
}

/**
 * The parameter is `unknown` so that a list of values is handled as well: it becomes one text,
 * joined by commas.
 */
function headerText(value: unknown): string {
  return Array.isArray(value) ? value.join(', ') : String(value);
}
