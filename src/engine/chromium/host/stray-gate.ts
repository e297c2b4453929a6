import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { makeFolder, writeFileAtomic } from '../../../base/files.js';
import type { Connection, ProtocolSession } from '../protocol/connection.js';
import type { Verdict } from './request-gate.page.js';
import { findListeners } from './request-listeners.js';
import { type StrayRequest, strayGate } from './stray-gate.page.js';

const BINDING = 'quorStray';
const ANSWER = 'quorAnswerStray';
const WORKER = 'worker.js';
/**
 * Chromium gives the worker what it can do only as its own script begins. Until the shell takes over, all is refused: once the
 * worker has ended, it is the next request that starts it anew.
 */
const SCRIPT = `
  const types = { urls: ['*://*/*', 'ws://*/*', 'wss://*/*'] };
  chrome.webRequest.onBeforeRequest.addListener(() => ({ cancel: true }), types, ['blocking']);
  globalThis.hasBegun = true;
  globalThis.begin?.();
`;
const BEGUN = 'new Promise((begin) => { if (globalThis.hasBegun) begin(); else globalThis.begin = begin; })';
/** Pages begin without it then, and it takes over once it is there. In milliseconds. */
const PATIENCE = 30_000;
const KEY = 'UXVvcg==';
/** What Chromium makes of the key. */
const EXTENSION = 'aicjieebcobgpjbgndhgemhdjlppcoip';
const MANIFEST = JSON.stringify({
  manifest_version: 3,
  name: 'Quor',
  version: '1.0.0',
  key: KEY,
  permissions: ['webRequest', 'webRequestBlocking'],
  host_permissions: ['<all_urls>'],
  background: { service_worker: WORKER },
});

/** Lets it hold requests, which Chromium leaves to few. */
export const STRAY_GATE_SWITCH = `--allowlisted-extension-id=${EXTENSION}`;

export function isStrayGate(url: string): boolean {
  return url.startsWith(`chrome-extension://${EXTENSION}/`);
}

/**
 * Holds what belongs to no view: the host page never hears of it. Chromium counts a document to its view only until half a
 * second after that has left it, and one that is slow to end can still send. Of such requests an extension is told.
 */
export class StrayGate {
  /** Until somebody decides, no document has been left. */
  decide = (_request: StrayRequest, answer: (verdict: Verdict) => void): void => answer('go');
  readonly #connection: Connection;

  constructor(connection: Connection) {
    this.#connection = connection;
  }

  /** Resolves once no such request passes by; rejects when this Chromium can't do that. */
  async open(userData: string): Promise<void> {
    const { root } = this.#connection;
    const path = join(userData, 'Request gate');
    makeFolder(path, 0o700);
    writeFileAtomic(join(path, 'manifest.json'), MANIFEST);
    writeFileAtomic(join(path, WORKER), SCRIPT);
    const held = new Promise<void>((resolve, reject) => {
      root.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
        if (isStrayGate(targetInfo.url)) this.#follow(this.#connection.session(sessionId)).then(resolve, reject);
      });
    });
    const late = pause(PATIENCE, undefined, { ref: false }).then(() => Promise.reject(new Error('It is late')));
    await Promise.race([Promise.all([root.send('Extensions.loadUnpacked', { path }), held]), late]);
  }

  #follow(session: ProtocolSession): Promise<void> {
    session.on('Runtime.bindingCalled', ({ payload }) => {
      const request = JSON.parse(payload) as StrayRequest;
      this.decide(request, (verdict) =>
        session.post('Runtime.evaluate', { expression: `${ANSWER}(${request.id}, '${verdict}')` }),
      );
    });
    // Chromium can end the worker and start it anew.
    session.on('Inspector.targetReloadedAfterCrash', () => {
      this.#hold(session).catch((error: Error) => this.#connection.logFailure('holding requests again', error));
    });
    return this.#hold(session);
  }

  async #hold(session: ProtocolSession): Promise<void> {
    session.post('Runtime.runIfWaitingForDebugger');
    session.post('Runtime.addBinding', { name: BINDING });
    await session.send('Runtime.evaluate', { expression: BEGUN, awaitPromise: true });
    const { result } = await session.send('Runtime.evaluate', { expression: 'chrome.webRequest' });
    const { exceptionDetails } = await session.send('Runtime.callFunctionOn', {
      objectId: await findListeners(session, result.objectId!),
      functionDeclaration: `function () { globalThis.${ANSWER} = (${strayGate})('${BINDING}', this); }`,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
  }
}
