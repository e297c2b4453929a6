import type { ControlledFrame, hostPage } from './host.page.js';

/** A request of a view, held until it is answered. */
export interface HeldRequest {
  id: number;
  view: number;
  partition: string;
  url: string;
  /** Chromium's name. */
  type: string;
  hasBody: boolean;
}

/** A request that is refused ends without a word. For one that fails, a view's own document, an error page comes. */
export type Verdict = 'go' | 'refuse' | 'fail';

interface Header {
  name: string;
  value?: string;
  binaryValue?: number[];
}

/** What Chromium tells of a request, and of its answer. */
interface Told {
  requestId: string;
  url: string;
  type: string;
  method: string;
  statusCode?: number;
  responseHeaders?: Header[];
}

type Answer = (response: { cancel: boolean } | { redirectUrl: string }) => void;

/** What Chromium's own scripts note of a listener. */
export interface Listener {
  callback: unknown;
  isBlocking: boolean;
  isAsyncBlocking: boolean;
}

/**
 * Runs in the host page, and holds every request of views until the shell has decided. The listeners stay when their frames
 * go, or what outlives those would pass.
 *
 * Once the document that sent a request has gone, Chromium tells of no later hop, but still of the next answer: so where a
 * redirect leads is decided before it is followed. `failing` is where loads go that are to fail, before their address.
 */
export function requestGate(binding: string, host: string, failing: string, listeners: Record<string, Listener>) {
  /** Of what is known of requests. Those that are forgotten are decided about twice. */
  const MOST_KEPT = 5000;
  const REDIRECTS = [301, 302, 303, 307, 308];
  const resourceTypes = [
    ...['stylesheet', 'script', 'image', 'font', 'object', 'xmlhttprequest'],
    ...['ping', 'csp-report', 'media', 'websocket', 'other'],
  ];
  const global = globalThis as unknown as Record<string, unknown>;
  const send = global[binding] as (requests: string) => void;
  const held = new Map<number, { view: number; decide: (verdict: Verdict) => void }>();
  /** Where redirects lead that have been decided about, by request. */
  const decided = new Map<string, string>();
  let lastId = 0;
  let untold: HeldRequest[] = [];
  // Unlike a timer's, its turn comes at once in a hidden window too, and after the requests that have come by now.
  const { port1: turn, port2: nextTurn } = new MessageChannel();
  turn.onmessage = () => {
    send(JSON.stringify(untold));
    untold = [];
  };

  const hold = (request: Omit<HeldRequest, 'id'>, decide: (verdict: Verdict) => void) => {
    lastId += 1;
    held.set(lastId, { view: request.view, decide });
    untold.push({ id: lastId, ...request });
    if (untold.length === 1) nextTurn.postMessage(null);
  };
  const release = (id: number, verdict: Verdict) => {
    held.get(id)?.decide(verdict);
    held.delete(id);
  };
  const withoutFragment = (url: string) => url.replace(/#.*/s, '');
  const letGo = (requestId: string, url: string) => {
    decided.set(requestId, withoutFragment(url));
    if (decided.size > MOST_KEPT) decided.delete(decided.keys().next().value!);
  };
  const isUpload = (method: string) => method !== 'GET' && method !== 'HEAD';

  const watch = (frame: ControlledFrame, view: number) => {
    // No listener may hold on to the frame itself: at each event of a view Chromium goes through all frames that it keeps.
    const { partition, request } = frame;
    const beforeRequest = ({ requestId, url, type, method }: Told, answer: Answer) => {
      const isDecided = decided.get(requestId) === withoutFragment(url);
      decided.delete(requestId);
      if (isDecided) answer({ cancel: false });
      // The error page is loaded again, or the page has gone back to it.
      else if (type === 'main_frame' && url.startsWith(`${failing}http`)) {
        answer({ redirectUrl: url.slice(failing.length) });
      } else {
        hold({ view, partition, url, type, hasBody: isUpload(method) }, (verdict) => {
          if (verdict === 'fail') {
            letGo(requestId, failing + url);
            answer({ redirectUrl: failing + url });
          } else answer({ cancel: verdict === 'refuse' });
        });
      }
    };
    const answered = (told: Told, answer: Answer) => {
      const { requestId, url, type, method, statusCode = 0, responseHeaders = [] } = told;
      const address = REDIRECTS.includes(statusCode) && responseHeaders.map(locationIn).find(Boolean);
      if (!address || !URL.canParse(address, url)) {
        answer({ cancel: false });
        return;
      }
      const { href } = new URL(address, url);
      const hasBody = isUpload(method) && statusCode !== 303 && (statusCode > 303 || method !== 'POST');
      hold({ view, partition, url: href, type, hasBody }, (verdict) => {
        if (verdict === 'go') letGo(requestId, href);
        answer({ cancel: verdict !== 'go' });
      });
    };
    const listen = (event: string, options: object, callback: (told: Told, answer: Answer) => void) => {
      const before = new Set(Object.keys(listeners));
      request
        .createWebRequestInterceptor({ urlPatterns: ['*://*/*'], blocking: true, ...options })
        .addEventListener(event, () => {});
      const added = Object.keys(listeners).find((id) => !before.has(id));
      // Another Chromium might tell of requests and not wait.
      if (typeof listeners[added ?? '']?.isAsyncBlocking !== 'boolean') throw new Error('Listeners can no longer wait');
      // As it was, it would have to answer before it returns.
      Object.assign(listeners[added!]!, { isBlocking: false, isAsyncBlocking: true, callback });
    };
    // Of all types: some have no name that could be given here.
    listen('beforerequest', {}, beforeRequest);
    listen('headersreceived', { resourceTypes, includeHeaders: 'cors' }, answered);
    // Nobody can be asked for a password; without an answer Chromium shows an error in place of the site's own page.
    listen('authrequired', {}, (_told, answer) => answer({ cancel: true }));
  };
  /** As Chromium reads it, which escapes what is no text. */
  const locationIn = ({ name, value, binaryValue = [] }: Header) => {
    if (name.toLowerCase() !== 'location') return '';
    return (
      value ?? binaryValue.map((byte) => (byte < 128 ? String.fromCharCode(byte) : `%${byte.toString(16)}`)).join('')
    );
  };
  const forget = (view: number) => {
    // Chromium would let them go.
    for (const [id, request] of held) if (request.view === view) release(id, 'refuse');
  };

  const { follow } = global[host] as ReturnType<typeof hostPage>;
  try {
    follow(watch, forget);
  } catch (error) {
    // New views can do without.
    follow(
      () => {},
      () => {},
    );
    throw error;
  }
  return (answers: [id: number, verdict: Verdict][]) => {
    for (const answer of answers) release(...answer);
  };
}
