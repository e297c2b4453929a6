import type { Protocol } from 'devtools-protocol';
import type { DocumentState } from '../workbench-entry.js';

interface PendingRequest {
  frameId: string;
  loaderId: string;
  /** The protocol's resource type, such as "Document" or "WebSocket". */
  type: string;
  isAnswered: boolean;
}

/** Connections that stay open on purpose never report an end. */
const LASTING = new Set(['WebSocket', 'EventSource']);
const MAX_REQUESTS = 2000;

/** A tab's requests that have been announced and not yet ended, oldest first. */
export class PendingRequests {
  readonly #requests = new Map<string, PendingRequest>();

  get size(): number {
    return this.#requests.size;
  }

  announced({ requestId, frameId, loaderId, type }: Protocol.Network.RequestWillBeSentEvent): void {
    this.#requests.set(requestId, {
      frameId: frameId ?? '',
      loaderId: loaderId ?? '',
      type: type ?? '',
      isAnswered: false,
    });
    if (this.#requests.size <= MAX_REQUESTS) return;
    const [oldest] = this.#requests.keys();
    this.#requests.delete(oldest!);
  }

  answered({ requestId }: Protocol.Network.ResponseReceivedEvent): void {
    const request = this.#requests.get(requestId);
    if (request) request.isAnswered = true;
  }

  ended({ requestId }: { requestId: string }): void {
    this.#requests.delete(requestId);
  }

  /** The document of a frame of another site is announced here, but its end is told to the frame's own session. */
  frameAttached({ type, targetId }: Protocol.Target.TargetInfo): void {
    if (type !== 'iframe') return;
    for (const [id, request] of this.#requests) {
      if (request.type === 'Document' && request.isAnswered && request.frameId === targetId) this.#requests.delete(id);
    }
  }

  clear(): void {
    this.#requests.clear();
  }

  /** Leaves out what can no longer change the page: lasting connections, and what an earlier document left behind. */
  settleCount({ frameId, loaderId }: Pick<DocumentState, 'frameId' | 'loaderId'>): number {
    const isLeftOver = (request: PendingRequest) =>
      Boolean(frameId && loaderId && request.loaderId) && request.frameId === frameId && request.loaderId !== loaderId;
    return [...this.#requests.values()].filter((request) => !LASTING.has(request.type) && !isLeftOver(request)).length;
  }
}
