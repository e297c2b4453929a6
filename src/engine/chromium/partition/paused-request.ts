import type { Protocol } from 'devtools-protocol';
import type { ProtocolSession } from '../protocol/connection.js';

type Changes = Omit<Protocol.Fetch.ContinueRequestRequest, 'requestId'>;
type Answer = Omit<Protocol.Fetch.FulfillRequestRequest, 'requestId'>;

/** A request that waits for what the shell makes of it, before a byte of it has left. */
export class PausedRequest {
  readonly frameId: string;
  readonly type: Protocol.Network.ResourceType;
  readonly request: Protocol.Network.Request;
  readonly session: ProtocolSession;
  /** Whether it has got its answer. */
  isSettled = false;
  readonly #id: string;
  readonly #isRedirected: boolean;

  constructor(event: Protocol.Fetch.RequestPausedEvent, session: ProtocolSession) {
    this.frameId = event.frameId;
    this.type = event.resourceType;
    this.request = event.request;
    this.#id = event.requestId;
    this.#isRedirected = event.redirectedRequestId !== undefined;
    this.session = session;
  }

  go(changes: Changes = {}): void {
    this.#settled().post('Fetch.continueRequest', { requestId: this.#id, ...this.#keepingOrigin(), ...changes });
  }

  answer(answer: Answer): void {
    this.#settled().post('Fetch.fulfillRequest', { requestId: this.#id, ...answer });
  }

  fail(errorReason: Protocol.Network.ErrorReason): void {
    this.#settled().post('Fetch.failRequest', { requestId: this.#id, errorReason });
  }

  #settled(): ProtocolSession {
    this.isSettled = true;
    return this.session;
  }

  /** Chromium loses the origin of a redirected request, unless it is told once more where that leads. */
  #keepingOrigin(): Changes {
    const { url, headers } = this.request;
    return this.#isRedirected && this.type !== 'Document' && headers.Origin !== 'null' ? { url } : {};
  }
}
