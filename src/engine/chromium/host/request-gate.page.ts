import type { ControlledFrame, hostPage } from './host.page.js';

/** A request of a view, held until it is answered. */
export interface HeldRequest {
  id: number;
  partition: string;
  url: string;
  /** Chromium's name. */
  type: string;
  /** Whether a redirect leads there. */
  isRedirected: boolean;
}

type Answer = (response: { cancel: boolean }) => void;

/** What Chromium's own scripts note of a listener. */
interface Listener {
  callback: unknown;
  isBlocking: boolean;
  isAsyncBlocking: boolean;
}

/** Runs in the host page, and holds every request of views but those for documents until the shell has decided. */
export function requestGate(binding: string, host: string, listeners: Record<string, Listener>) {
  /** Of the latest requests it is known whether they come again, redirected. */
  const MOST_KNOWN = 5000;
  const resourceTypes = [
    ...['stylesheet', 'script', 'image', 'font', 'object', 'xmlhttprequest'],
    ...['ping', 'csp-report', 'media', 'websocket', 'other'],
  ];
  const global = globalThis as unknown as Record<string, unknown>;
  const send = global[binding] as (requests: string) => void;
  const held = new Map<number, { frame: ControlledFrame; answer: Answer }>();
  const known = new Set<string>();
  let lastId = 0;
  let untold: HeldRequest[] = [];
  // Unlike a timer's, its turn comes at once in a hidden window too, and after the requests that have come by now.
  const { port1: turn, port2: nextTurn } = new MessageChannel();
  turn.onmessage = () => {
    send(JSON.stringify(untold));
    untold = [];
  };

  const hold = (frame: ControlledFrame, request: { requestId: string; url: string; type: string }, answer: Answer) => {
    const { requestId, url, type } = request;
    const isRedirected = known.has(requestId);
    known.add(requestId);
    if (known.size > MOST_KNOWN) known.delete(known.values().next().value!);
    lastId += 1;
    held.set(lastId, { frame, answer });
    untold.push({ id: lastId, partition: frame.partition, url, type, isRedirected });
    if (untold.length === 1) nextTurn.postMessage(null);
  };
  const release = (id: number, cancel: boolean) => {
    held.get(id)?.answer({ cancel });
    held.delete(id);
  };
  const watch = (frame: ControlledFrame) => {
    const before = new Set(Object.keys(listeners));
    frame.request
      .createWebRequestInterceptor({ urlPatterns: ['*://*/*'], resourceTypes, blocking: true })
      .addEventListener('beforerequest', () => {});
    const added = Object.keys(listeners).find((id) => !before.has(id));
    if (!added) throw new Error('The new listener is not in the table');
    // As it was, it would have to answer before it returns.
    Object.assign(listeners[added]!, {
      isBlocking: false,
      isAsyncBlocking: true,
      callback: (request: { requestId: string; url: string; type: string }, answer: Answer) =>
        hold(frame, request, answer),
    });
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
