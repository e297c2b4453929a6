import type { ProtocolSession } from '../protocol/connection.js';
import { HOST } from './host.js';
import { type HeldRequest, requestGate } from './request-gate.page.js';
import { findListeners } from './request-listeners.js';

const BINDING = 'quorRequest';
const ANSWER = 'quorAnswerRequests';

/**
 * Holds what views request, documents apart. Paused over the protocol instead, each request would bring its whole body
 * to the shell: 50 MB take ten times as long as they should, and 1 GB is more than Chromium survives.
 */
export class RequestGate {
  readonly #session: ProtocolSession;
  readonly #decide: (request: HeldRequest, answer: (isCancelled: boolean) => void) => void;
  #answers: [id: number, isCancelled: boolean][] = [];

  constructor(
    session: ProtocolSession,
    decide: (request: HeldRequest, answer: (isCancelled: boolean) => void) => void,
  ) {
    this.#session = session;
    this.#decide = decide;
  }

  /** Resolves once no such request passes by; rejects when this Chromium can't do that. */
  async open(): Promise<void> {
    this.#session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== BINDING) return;
      for (const request of JSON.parse(payload) as HeldRequest[]) {
        this.#decide(request, (isCancelled) => this.#answer(request.id, isCancelled));
      }
    });
    await this.#session.send('Runtime.addBinding', { name: BINDING });
    const { exceptionDetails } = await this.#session.send('Runtime.callFunctionOn', {
      objectId: await findListeners(this.#session),
      functionDeclaration: `function () { globalThis.${ANSWER} = (${requestGate})('${BINDING}', '${HOST}', this); }`,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
  }

  #answer(id: number, isCancelled: boolean): void {
    this.#answers.push([id, isCancelled]);
    // What is decided in one turn of the shell goes back together.
    if (this.#answers.length > 1) return;
    queueMicrotask(() => {
      const answers = JSON.stringify(this.#answers);
      this.#answers = [];
      this.#session.post('Runtime.evaluate', { expression: `${ANSWER}(${answers})` });
    });
  }
}
