import type { Listener, Verdict } from './request-gate.page.js';

/** A request that belongs to no view, held until it is answered. */
export interface StrayRequest {
  id: number;
  url: string;
  /** Chromium's name. */
  type: string;
  /** The origin that asks, if there is one. */
  initiator?: string;
}

type Told = Omit<StrayRequest, 'id'>;
type Answer = (response: { cancel: boolean }) => void;

/** Runs in the extension's worker. */
export function strayGate(binding: string, listeners: Record<string, Listener>) {
  const send = (globalThis as unknown as Record<string, (request: string) => void>)[binding]!;
  const held = new Map<number, Answer>();
  let lastId = 0;
  // The only one there. As it was, it would have to answer before it returns.
  Object.assign(Object.values(listeners)[0]!, {
    isBlocking: false,
    isAsyncBlocking: true,
    callback: ({ url, type, initiator }: Told, answer: Answer) => {
      lastId += 1;
      held.set(lastId, answer);
      send(JSON.stringify({ id: lastId, url, type, initiator }));
    },
  });
  return (id: number, verdict: Verdict) => {
    held.get(id)?.({ cancel: verdict !== 'go' });
    held.delete(id);
  };
}
