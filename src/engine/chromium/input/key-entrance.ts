import { randomBytes } from 'node:crypto';
import type { Requests } from '../partition/requests.js';
import { ProtocolError, type ProtocolSession } from '../protocol/connection.js';
import { callText } from '../protocol/page-script.js';
import { addHiddenFrame, openHiddenFrame } from './key-entrance.page.js';

/** Here the engine itself answers its own frame, on any site, with a document that holds one empty frame. */
const PATH = `/quor-keys-${randomBytes(8).toString('hex')}`;
/** A site that no page is on. */
const FOREIGN = `http://keys.localhost${PATH}`;
const WORLD = 'quor-engine';

export interface EnteredPage {
  readonly targetId: string;
  ask<T>(command: (session: ProtocolSession) => Promise<T>): Promise<T>;
}

/**
 * Chromium gives the keys for a page to whatever has the window's focus, but those for a frame in a frame of another
 * process straight to the process of the inner one, and there they reach the element that the whole page has focused. So
 * each page that is typed into gets a hidden frame with a process of its own, and in it an empty frame of the page's
 * process: the way in for its keys.
 */
export class KeyEntrance {
  readonly #page: EnteredPage;
  readonly #requests: Requests;
  /** Of the present document, if there is one. */
  opened: Promise<ProtocolSession | null> | null = null;
  #frameId = '';
  #found: ((session: ProtocolSession) => void) | null = null;
  #abandon: ((reason: Error) => void) | null = null;

  constructor(page: EnteredPage, requests: Requests) {
    this.#page = page;
    this.#requests = requests;
  }

  /** One for each document; null when the page's policy forbids such frames. */
  open(): Promise<ProtocolSession | null> {
    if (this.opened) return this.opened;
    const gone = new Promise<never>((_resolve, reject) => {
      this.#abandon = reject;
    });
    const opened = Promise.race([this.#open(), gone]);
    const forget = () => {
      if (this.opened === opened) this.opened = null;
    };
    opened.then((session) => session?.onEnd(forget), forget);
    this.opened = opened;
    return opened;
  }

  /** The engine has met the inner frame. */
  found(session: ProtocolSession): void {
    this.#found?.(session);
  }

  documentChanged(): void {
    this.opened = null;
    this.#requests.removeTarget(this.#frameId);
    this.#abandon?.(new ProtocolError('The document has gone'));
  }

  async #open(): Promise<ProtocolSession | null> {
    const found = new Promise<ProtocolSession>((resolve) => {
      this.#found = resolve;
    });
    const objectId = await this.#page.ask(async (session) => {
      const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', {
        frameId: this.#page.targetId,
        worldName: WORLD,
      });
      const { result } = await session.send('Runtime.evaluate', { expression: callText(addHiddenFrame), contextId });
      return result.objectId!;
    });
    const isOpen = await this.#page.ask(async (session) => {
      const { node } = await session.send('DOM.describeNode', { objectId });
      this.#frameId = node.frameId!;
      this.#requests.addOwn(this.#frameId);
      const { result } = await session.send('Runtime.callFunctionOn', {
        objectId,
        functionDeclaration: openHiddenFrame.toString(),
        arguments: [{ value: PATH }, { value: FOREIGN }],
        awaitPromise: true,
        returnByValue: true,
      });
      return result.value as boolean;
    });
    return isOpen ? found : null;
  }
}

export function isEntrance(url: string): boolean {
  return url.endsWith(PATH);
}

export const ENTRANCE_RESPONSE = {
  responseCode: 200,
  responseHeaders: [
    { name: 'Content-Type', value: 'text/html' },
    // Gives it a process of its own on the page's own site, too.
    { name: 'Document-Isolation-Policy', value: 'isolate-and-credentialless' },
    { name: 'Cross-Origin-Embedder-Policy', value: 'require-corp' },
    { name: 'Cross-Origin-Resource-Policy', value: 'cross-origin' },
  ],
  body: Buffer.from('<iframe></iframe>').toString('base64'),
};
