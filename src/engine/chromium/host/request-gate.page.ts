import type { ControlledFrame, hostPage } from './host.page.js';

/** A request of a view, held until it is answered. */
export interface HeldRequest {
  id: number;
  partition: string;
  url: string;
  /** Chromium's name. */
  type: string;
  /** Whether it must be paused: a redirect leads there from another origin, which Chromium would lose. */
  isLedAway: boolean;
  /** Then it must not be paused, or its whole body would travel to the shell. */
  hasBody: boolean;
}

interface Header {
  name: string;
  value?: string;
  binaryValue?: number[];
}

/** What a form sends: its fields, where Chromium can read them, or else its bytes. Files are only named. */
interface Body {
  formData?: Record<string, (string | ArrayBuffer)[]>;
  raw?: { bytes?: ArrayBuffer }[];
}

/** What Chromium tells of a request, and of its answer. */
interface Told {
  requestId: string;
  url: string;
  type: string;
  method: string;
  /** 0 is the page's own. */
  frameId: number;
  documentLifecycle?: string;
  requestBody?: Body;
  statusCode?: number;
  responseHeaders?: Header[];
}

type Decision = { cancel: boolean };
type Answer = (response: Decision | { redirectUrl: string }) => void;

/** What Chromium's own scripts note of a listener. */
interface Listener {
  callback: unknown;
  isBlocking: boolean;
  isAsyncBlocking: boolean;
}

/**
 * Runs in the host page, and holds every request of views but those for documents until the shell has decided. Those are
 * paused over the protocol, which a form with too much text must not reach: Chromium would end.
 *
 * Once the document that sent a request has gone, Chromium tells of no later hop, but still of each answer: so where a
 * redirect leads is decided before it is followed. The listeners hold on to removed frames, or what outlives those would
 * pass.
 */
export function requestGate(binding: string, host: string, listeners: Record<string, Listener>) {
  /** Of what is known of requests. Those that are forgotten are decided about twice. */
  const MOST_KEPT = 5000;
  /**
   * In characters or bytes. A character can take nine bytes in a form, and 21 in the message over the protocol; one of
   * 1.1 GB has ended Chromium.
   */
  const LARGEST_FORM = 40_000_000;
  /** What a field takes beside its name and value, at least. */
  const FIELD = 20;
  const REDIRECTS = [301, 302, 303, 307, 308];
  const documentTypes = ['main_frame', 'sub_frame'];
  const resourceTypes = [
    ...['stylesheet', 'script', 'image', 'font', 'object', 'xmlhttprequest'],
    ...['ping', 'csp-report', 'media', 'websocket', 'other'],
  ];
  const global = globalThis as unknown as Record<string, unknown>;
  const send = global[binding] as (requests: string) => void;
  const held = new Map<number, { frame: ControlledFrame; answer: (decision: Decision) => void }>();
  /** Where redirects lead that may go on, by request, and whether it is to begin anew there. */
  const redirected = new Map<string, { url: string; isAnew: boolean }>();
  /** The origins of a view's documents, by frame, empty where they may be another one's. */
  const documents = new WeakMap<ControlledFrame, { origins: Map<number, string>; areAllTold: boolean }>();
  /** The origin that a request comes from, by its id; empty for one that can't begin anew. */
  const senders = new Map<string, string>();
  let lastId = 0;
  let untold: HeldRequest[] = [];
  // Unlike a timer's, its turn comes at once in a hidden window too, and after the requests that have come by now.
  const { port1: turn, port2: nextTurn } = new MessageChannel();
  turn.onmessage = () => {
    send(JSON.stringify(untold));
    untold = [];
  };

  const hold = (
    frame: ControlledFrame,
    url: string,
    type: string,
    { isLedAway, hasBody }: { isLedAway: boolean; hasBody: boolean },
    answer: (decision: Decision) => void,
  ) => {
    lastId += 1;
    held.set(lastId, { frame, answer });
    untold.push({ id: lastId, partition: frame.partition, url, type, isLedAway, hasBody });
    if (untold.length === 1) nextTurn.postMessage(null);
  };
  const release = (id: number, cancel: boolean) => {
    held.get(id)?.answer({ cancel });
    held.delete(id);
  };
  const keep = <Value>(map: Map<string, Value>, requestId: string, value: Value) => {
    map.set(requestId, value);
    if (map.size > MOST_KEPT) map.delete(map.keys().next().value!);
  };
  const isUpload = (method: string) => method !== 'GET' && method !== 'HEAD';
  const originOf = (url: string) => (/^https?:/.test(url) ? new URL(url).origin : '');
  const beforeRequest = (frame: ControlledFrame, told: Told, answer: Answer) => {
    const { requestId, url, type, method } = told;
    const next = redirected.get(requestId);
    redirected.delete(requestId);
    if (next?.url !== url.replace(/#.*/, '')) {
      const hasBody = isUpload(method);
      // The others keep the fragment of their address, which would be lost anew.
      if (hasBody || type === 'xmlhttprequest') noteSender(frame, told);
      hold(frame, url, type, { isLedAway: false, hasBody }, answer);
    } else if (next.isAnew) {
      keep(redirected, requestId, { url: next.url, isAnew: false });
      answer({ redirectUrl: `${next.url}#` });
    } else answer({ cancel: false });
  };
  /**
   * Chromium loses the origin of a request that is redirected to another one, unless that is paused over the protocol. An
   * upload would bring its whole body there, so it begins anew where the redirect leads, as does what else can. That must
   * not be done for one that a foreign site redirects, whose origin is lost for good reason: so its sender must be known.
   */
  const noteSender = (frame: ControlledFrame, { requestId, frameId, documentLifecycle }: Told) => {
    const { origins, areAllTold } = documents.get(frame)!;
    const isKnown = documentLifecycle === 'active' && (frameId === 0 || areAllTold);
    if (!senders.has(requestId)) keep(senders, requestId, (isKnown && origins.get(frameId)) || '');
  };
  const documentCame = (frame: ControlledFrame, url: string, isTopLevel: boolean) => {
    const shown = documents.get(frame)!;
    const origin = originOf(url);
    if (isTopLevel) documents.set(frame, { origins: new Map([[0, origin]]), areAllTold: true });
    // Nobody tells which frame it is in, and that may ask for another site's next, and stay.
    else if (![...shown.origins].some(([id, asked]) => id && asked && asked === origin)) shown.areAllTold = false;
  };
  /** As Chromium reads it, which escapes what is no text. */
  const locationIn = ({ name, value, binaryValue = [] }: Header) => {
    if (name.toLowerCase() !== 'location') return '';
    return (
      value ?? binaryValue.map((byte) => (byte < 128 ? String.fromCharCode(byte) : `%${byte.toString(16)}`)).join('')
    );
  };
  const answered = (frame: ControlledFrame, told: Told, answer: Answer) => {
    const { requestId, url, type, method, statusCode = 0, responseHeaders = [] } = told;
    const address = REDIRECTS.includes(statusCode) && responseHeaders.map(locationIn).find(Boolean);
    if (!address || !URL.canParse(address, url)) {
      senders.delete(requestId);
      answer({ cancel: false });
      return;
    }
    const target = new URL(address, url);
    target.hash = '';
    const { origin } = new URL(url);
    const isLedAway = target.origin !== origin;
    const hasBody = isUpload(method) && statusCode !== 303 && (statusCode > 303 || method !== 'POST');
    // Begun anew without its body it would still name the body's type, and might need the other site's leave for that.
    const canBeAnew = hasBody === isUpload(method) && (!isLedAway || senders.get(requestId) === origin);
    if (!canBeAnew && senders.has(requestId)) senders.set(requestId, '');
    const isAnew = isLedAway && canBeAnew;
    hold(frame, target.href, type, { isLedAway: isLedAway && !isAnew && !hasBody, hasBody }, ({ cancel }) => {
      if (!cancel) keep(redirected, requestId, { url: target.href, isAnew });
      answer({ cancel });
    });
  };
  const sizeOf = ({ formData = {}, raw = [] }: Body) => {
    let size = 0;
    for (const { bytes } of raw) size += bytes?.byteLength ?? 0;
    for (const [name, values] of Object.entries(formData)) {
      for (const value of values) {
        size += FIELD + name.length + (typeof value === 'string' ? value.length : value.byteLength);
      }
    }
    return size;
  };
  const beforeDocument = (frame: ControlledFrame, { url, frameId, requestBody }: Told, answer: Answer) => {
    const { origins } = documents.get(frame)!;
    const origin = originOf(url);
    // Nobody tells when a frame stays as it is, so it is known only as long as all that it asks for is of one site.
    if (frameId) origins.set(frameId, (origins.get(frameId) ?? origin) === origin ? origin : '');
    answer({ cancel: requestBody !== undefined && sizeOf(requestBody) > LARGEST_FORM });
  };
  const listen = (
    frame: ControlledFrame,
    event: string,
    options: { resourceTypes: string[]; includeHeaders?: string; includeRequestBody?: boolean },
    listener: (frame: ControlledFrame, told: Told, answer: Answer) => void,
  ) => {
    const before = new Set(Object.keys(listeners));
    frame.request
      .createWebRequestInterceptor({ urlPatterns: ['*://*/*'], blocking: true, ...options })
      .addEventListener(event, () => {});
    const added = Object.keys(listeners).find((id) => !before.has(id));
    if (!added) throw new Error('The new listener is not in the table');
    // As it was, it would have to answer before it returns.
    Object.assign(listeners[added]!, {
      isBlocking: false,
      isAsyncBlocking: true,
      callback: (told: Told, answer: Answer) => listener(frame, told, answer),
    });
  };
  const watch = (frame: ControlledFrame) => {
    documents.set(frame, { origins: new Map(), areAllTold: true });
    frame.addEventListener('loadcommit', (event) => {
      const { url, isTopLevel } = event as Event & { url: string; isTopLevel: boolean };
      documentCame(frame, url, isTopLevel);
    });
    listen(frame, 'beforerequest', { resourceTypes }, beforeRequest);
    listen(frame, 'headersreceived', { resourceTypes, includeHeaders: 'cors' }, answered);
    listen(frame, 'beforerequest', { resourceTypes: documentTypes, includeRequestBody: true }, beforeDocument);
  };
  const forget = (frame: ControlledFrame) => {
    // Chromium would let them go.
    for (const [id, request] of held) if (request.frame === frame) release(id, true);
  };

  (global[host] as ReturnType<typeof hostPage>).follow(watch, forget);
  return (answers: [id: number, cancel: boolean][]) => {
    for (const answer of answers) release(...answer);
  };
}
