import { FAILING } from '../protocol/addresses.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { HOST } from './host.js';
import { type HeldRequest, requestGate, type Verdict } from './request-gate.page.js';
import { findListeners, findViewEvents } from './request-listeners.js';

const BINDING = 'quorRequest';
const ANSWER = 'quorAnswerRequests';

/**
 * Holds what views request. Paused over the protocol instead, each request would bring its whole body to the shell: 50 MB
 * take ten times as long as they should, and 1 GB is more than Chromium survives. Small ones take half as long again, since
 * Chromium passes on all that a document requests as long as anything is paused for it.
 */
export class RequestGate {
  /** Until somebody decides, only the first view begins. */
  decide = (_request: HeldRequest, answer: (verdict: Verdict) => void): void => answer('go');
  readonly #session: ProtocolSession;
  #answers: [id: number, verdict: Verdict][] = [];

  constructor(session: ProtocolSession) {
    this.#session = session;
  }

  /** Resolves once no such request passes by; rejects when this Chromium can't do that. */
  async open(): Promise<void> {
    this.#session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== BINDING) return;
      for (const request of JSON.parse(payload) as HeldRequest[]) {
        this.decide(request, (verdict) => this.#answer(request.id, verdict));
      }
    });
    await this.#session.send('Runtime.addBinding', { name: BINDING });
    const { exceptionDetails } = await this.#session.send('Runtime.callFunctionOn', {
      objectId: await findListeners(this.#session, await findViewEvents(this.#session)),
      functionDeclaration: `function () { globalThis.${ANSWER} = (${requestGate})('${BINDING}', '${HOST}', '${FAILING}', this); }`,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
  }

  #answer(id: number, verdict: Verdict): void {
    this.#answers.push([id, verdict]);
    // What is decided in one turn of the shell goes back together.
    if (this.#answers.length > 1) return;
    queueMicrotask(() => {
      const answers = JSON.stringify(this.#answers);
      this.#answers = [];
      this.#session.post('Runtime.evaluate', { expression: `${ANSWER}(${answers})` });
    });
  }
}
