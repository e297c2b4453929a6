import { randomBytes } from 'node:crypto';
import type { Protocol } from 'devtools-protocol';
import { KEYS_HOLDER_ID } from '../../../base/page-script.js';
import { ProtocolError, type ProtocolSession } from '../protocol/connection.js';
import { callText, OWN_WORLD } from '../protocol/page-script.js';
import { addHiddenFrame, addInnerFrame, breakOffLoad, loadHiddenFrame, takeInnerFrame } from './key-entrance.page.js';

/** Where the script comes from that makes the hidden frame. No page can know it, and hide frames of its own. */
const SOURCE = `quor:${randomBytes(16).toString('hex')}`;
/** Chromium puts such a frame into a process that its site has for such frames already, if there is one. */
const SHARING = 'data:text/html,';
/** This one always starts a process, but no policy of a page can forbid it. */
const ALWAYS_ALLOWED = 'about:srcdoc';
/** Of a policy that says which frames a page may have. */
const FRAME_RULES = /\b(default|child|frame)-src\b/;

export interface EnteredPage {
  readonly targetId: string;
  /** Whether there is one that can take a frame. */
  readonly hasDocument: boolean;
  ask<T>(command: (session: ProtocolSession) => Promise<T>): Promise<T>;
}

export interface HiddenFrame {
  session: ProtocolSession;
  /** The frame in it, once that has a session too. */
  inner: Promise<ProtocolSession>;
}

/**
 * Chromium gives the keys for a page to whatever has the window's focus, but those for a frame in a frame of another
 * process straight to the process of the inner one, and there they reach the element that the whole page has focused. So
 * each page that is typed into gets a hidden frame with a process of its own, and in it an empty frame of the page's
 * process: the way in for its keys.
 */
export class KeyEntrance {
  /** Of the present document, if there is one. */
  opened: Promise<ProtocolSession | null> | null = null;
  readonly #page: EnteredPage;
  #frames = new Set<string>();
  /** In the document before. Clients may hear of them a little later. */
  #formerFrames = new Set<string>();
  #breakOffLoad = () => {};
  #reached: HiddenFrame | null = null;
  #opening = new AbortController();

  constructor(page: EnteredPage) {
    this.#page = page;
  }

  /** Whether the frame is a hidden one, of which nobody is to hear. */
  has(frameId: string): boolean {
    return this.#frames.has(frameId) || this.#formerFrames.has(frameId);
  }

  /** A frame has come into the page. Answers whether it is a hidden one. */
  isHidden({ frameId, stack }: Protocol.Page.FrameAttachedEvent): boolean {
    if (stack?.callFrames[0]?.url === SOURCE) this.#frames.add(frameId);
    return this.has(frameId);
  }

  reached(frame: HiddenFrame): void {
    this.#reached = frame;
    // When its process hears that the page has got the keyboard, it would take the focus from the page's other frames.
    frame.session.post('Emulation.setFocusEmulationEnabled', { enabled: true });
    frame.session.onEnd(() => {
      if (this.#reached === frame) this.#abandon();
    });
  }

  /** A frame has gone from the page's process, or loads nothing more there. */
  stopped(frameId: string): void {
    if (this.#frames.has(frameId)) this.#breakOffLoad();
  }

  /** One for each document; null when there is no hidden frame with a process of its own. Rejects when it doesn't last. */
  open(): Promise<ProtocolSession | null> {
    if (this.opened) return this.opened;
    this.#reached = null;
    this.#opening = new AbortController();
    const { signal } = this.#opening;
    const abandoned = new Promise<never>((_resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason));
    });
    const opened = Promise.race([this.#open(signal), abandoned]);
    const forget = () => {
      if (this.opened === opened) this.opened = null;
    };
    opened.then((session) => session?.onEnd(forget), forget);
    this.opened = opened;
    return opened;
  }

  documentChanged(): void {
    this.opened = null;
    this.#formerFrames = this.#frames;
    this.#frames = new Set();
    this.#abandon();
  }

  #abandon(): void {
    this.#opening.abort(new ProtocolError('The hidden frame has gone'));
  }

  async #open(signal: AbortSignal): Promise<ProtocolSession | null> {
    const frameId = this.#page.targetId;
    const policies = this.#page.ask((session) => session.send('Network.getSecurityIsolationStatus', { frameId }));
    const added = this.#page.ask(async (session) => {
      const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', {
        frameId,
        worldName: OWN_WORLD,
      });
      if (!this.#page.hasDocument) throw new ProtocolError('The document has crashed');
      const expression = `${callText(addHiddenFrame, KEYS_HOLDER_ID)} //# sourceURL=${SOURCE}`;
      return (await session.send('Runtime.evaluate', { expression, contextId })).result.objectId;
    });
    const [{ status }, objectId] = await Promise.all([policies, added]);
    if (!objectId) return null;
    const call = async (script: (this: HTMLIFrameElement, address: string) => unknown, address = '') => {
      const { exceptionDetails } = await this.#page.ask((session) =>
        session.send('Runtime.callFunctionOn', {
          objectId,
          functionDeclaration: script.toString(),
          arguments: [{ value: address }],
          awaitPromise: true,
        }),
      );
      if (exceptionDetails) throw new ProtocolError('The document has not kept the hidden frame');
    };
    signal.throwIfAborted();
    this.#breakOffLoad = () => {
      call(breakOffLoad).catch(() => {
        // The document has gone, and the frame with it.
      });
    };
    const isRuled = status.csp?.some(({ effectiveDirectives }) => FRAME_RULES.test(effectiveDirectives));
    await call(loadHiddenFrame, isRuled ? ALWAYS_ALLOWED : SHARING);
    signal.throwIfAborted();
    if (!this.#reached) return null;
    const { session: hidden, inner } = this.#reached;
    const { result } = await hidden.send('Runtime.evaluate', { expression: callText(addInnerFrame) });
    const { node } = await hidden.send('DOM.describeNode', { objectId: result.objectId! });
    this.#frames.add(node.frameId!);
    await call(takeInnerFrame);
    return inner;
  }
}
