import type { Protocol } from 'devtools-protocol';
import type { BrowserRuntimeEventBus } from '../events/event-bus.js';
import type { CdpMessage } from '../events/event-payloads.js';
import { EVENT_TYPES } from '../events/event-types.js';
import type { DebuggerClient } from './debugger-client.js';
import { AUTO_ATTACH, enableFrameDomains } from './domains.js';

type TargetInfo = Protocol.Target.TargetInfo;

export interface AttachedTarget {
  sessionId: string;
  targetId: string;
  target: TargetInfo | null;
}

export type TargetResolution =
  | { targetId: string; target: TargetInfo; ambiguous: false }
  | { targetId: ''; target: null; ambiguous: true; matches: TargetInfo[] };

const PAGE_LIKE = new Set(['iframe', 'page', 'tab']);

/** The book of the targets beside a tab's own page, above all its frames of other sites, and of their sessions. */
export class TargetManager {
  readonly id: string;
  started = false;
  readonly targets = new Map<string, TargetInfo>();
  /** Session to target; the target is empty while it has not been announced. */
  readonly sessions = new Map<string, string>();
  readonly targetSessions = new Map<string, Set<string>>();
  /** The last document that a frame's session has told of, by its loader. */
  readonly #loaders = new Map<string, string>();
  readonly #client: Pick<DebuggerClient, 'send'>;
  readonly #eventBus: BrowserRuntimeEventBus | undefined;
  /** Ends the current subscriptions. Each start has its own, so a start that was overtaken finds another one or none. */
  #unsubscribe: (() => void) | null = null;
  #starting: Promise<boolean> | null = null;
  /** The debugger has been told to report targets. It would not tell of the same ones again. */
  #isReporting = false;
  #ownTarget: TargetInfo | undefined;
  /** Frames that an extension fills, which is how the PDF viewer shows a document. */
  readonly #extensionFrames = new Set<string>();

  constructor(options: { id: string; client: Pick<DebuggerClient, 'send'>; eventBus?: BrowserRuntimeEventBus }) {
    this.id = String(options.id);
    this.#client = options.client;
    this.#eventBus = options.eventBus;
  }

  /** False when discovery could not be set up, or was overtaken by a stop or a lost debugger; the next call tries again. */
  start(): Promise<boolean> {
    if (this.started) return Promise.resolve(true);
    if (this.#starting) return this.#starting;
    const unsubscribe = this.#subscribe();
    this.#unsubscribe = unsubscribe;
    const discard = () => {
      unsubscribe();
      if (this.#unsubscribe === unsubscribe) this.stop();
      return false;
    };
    // A microtask later, so that whoever hears of the attachment and starts too joins this attempt.
    this.#starting = Promise.resolve()
      .then(() => this.#configure(() => this.#unsubscribe === unsubscribe))
      .then(() => true, discard)
      .finally(() => {
        this.#starting = null;
      });
    return this.#starting;
  }

  stop(): void {
    this.#unsubscribe?.();
    this.#unsubscribe = null;
    this.started = false;
    this.#ownTarget = undefined;
    this.targets.clear();
    this.sessions.clear();
    this.targetSessions.clear();
    this.#loaders.clear();
    this.#extensionFrames.clear();
  }

  /** The id of the tab's own page, and of its main frame. */
  get ownTargetId(): string | undefined {
    return this.#ownTarget?.targetId;
  }

  /** Sessions of frames and pages, in the order of their attachment. */
  attachedTargets(): AttachedTarget[] {
    return [...this.sessions]
      .map(([sessionId, targetId]) => ({ sessionId, targetId, target: this.targets.get(targetId) ?? null }))
      .filter(({ target }) => target && PAGE_LIKE.has(target.type.toLowerCase()));
  }

  /**
   * Whether a frame still shows the document that was loaded as given. It keeps its session when it goes on to another site,
   * where the same ids mean other elements.
   */
  hasDocument(sessionId: string, loaderId: string): boolean {
    return this.sessions.has(sessionId) && (this.#loaders.get(sessionId) ?? loaderId) === loaderId;
  }

  /** The loader of a frame's document. What the frame is asked for counts only until it tells of one by itself. */
  documentOf(sessionId: string, asked?: string): string | undefined {
    if (asked && !this.#loaders.has(sessionId)) this.#loaders.set(sessionId, asked);
    return this.#loaders.get(sessionId);
  }

  /** Finds one of the tab's own targets by its id or the end of it. */
  resolveTarget(identifier: unknown): TargetResolution | null {
    const wanted = String(identifier ?? '').trim();
    if (!wanted) return null;
    const own = [...this.targets.values()].filter((target) => !this.#isForeign(target));
    const exact = own.find(({ targetId }) => targetId === wanted);
    const matches = exact ? [exact] : own.filter(({ targetId }) => targetId.endsWith(wanted));
    const [target] = matches;
    if (!target) return null;
    if (matches.length > 1) return { targetId: '', target: null, ambiguous: true, matches };
    return { targetId: target.targetId, target, ambiguous: false };
  }

  /**
   * Whether a target belongs to another tab or to the shell. A tab's session reaches those too, so no command of the
   * agent may name one. An unknown target counts as foreign.
   */
  isForeignTarget(targetId: string): boolean {
    if (targetId === this.#ownTarget?.targetId) return false;
    const target = this.targets.get(targetId);
    return !target || this.#isForeign(target);
  }

  snapshot(): { targets: TargetInfo[]; sessions: { sessionId: string; targetId: string }[] } {
    return {
      targets: [...this.targets.values()],
      sessions: [...this.sessions].map(([sessionId, targetId]) => ({ sessionId, targetId })),
    };
  }

  #subscribe(): () => void {
    // A delivery under way also reaches handlers that have just been removed.
    let isOpen = true;
    const stopMessages = this.#eventBus?.on(EVENT_TYPES.CDP_MESSAGE, ({ payload }) => {
      if (isOpen && payload.id === this.id) this.#receive(payload);
    });
    const stopDetached = this.#eventBus?.on(EVENT_TYPES.CDP_DETACHED, ({ payload }) => {
      if (!isOpen || payload.id !== this.id) return;
      this.stop();
      this.#isReporting = false;
    });
    return () => {
      isOpen = false;
      stopMessages?.();
      stopDetached?.();
    };
  }

  async #configure(isCurrent: () => boolean): Promise<void> {
    const assertCurrent = () => {
      if (!isCurrent()) throw new Error('The start was overtaken');
    };
    const send: DebuggerClient['send'] = async (method, ...rest) => {
      assertCurrent();
      const result = await this.#client.send(method, ...rest);
      assertCurrent();
      return result;
    };
    if (this.#isReporting) {
      await send('Target.setAutoAttach', { ...AUTO_ATTACH, autoAttach: false });
      await send('Target.setDiscoverTargets', { discover: false });
    }
    this.#ownTarget = (await send('Target.getTargetInfo'))?.targetInfo;
    this.#isReporting = true;
    await send('Target.setDiscoverTargets', { discover: true });
    await send('Target.setAutoAttach', AUTO_ATTACH);
    this.started = true;
  }

  #receive(message: CdpMessage): void {
    const { method, params, sessionId } = message;
    if ((method === 'Target.targetCreated' || method === 'Target.targetInfoChanged') && params.targetInfo?.targetId) {
      this.targets.set(params.targetInfo.targetId, params.targetInfo);
    } else if (method === 'Target.targetDestroyed' && params.targetId) {
      this.#forgetTarget(params.targetId);
    } else if (method === 'Target.attachedToTarget' && params.sessionId) {
      this.#addSession(params.sessionId, params.targetInfo);
    } else if (method === 'Target.detachedFromTarget' && params.sessionId) {
      this.#forgetSession(params.sessionId);
    } else {
      if (sessionId && !this.sessions.has(sessionId)) this.sessions.set(sessionId, '');
      if (method === 'Network.requestWillBeSent') this.#noteDocument(params);
      if (method === 'Page.frameNavigated' && sessionId && this.sessions.get(sessionId) === params.frame.id) {
        this.#loaders.set(sessionId, params.frame.loaderId);
      }
    }
  }

  #addSession(sessionId: string, target: TargetInfo | undefined): void {
    const targetId = target?.targetId ?? '';
    this.sessions.set(sessionId, targetId);
    if (!target || !targetId) return;
    this.targets.set(targetId, target);
    const sessions = this.targetSessions.get(targetId) ?? new Set();
    this.targetSessions.set(targetId, sessions.add(sessionId));
    if (target.type !== 'iframe') return;
    // The PDF viewer makes hundreds of requests of its own, which would push the page's out of every bounded record.
    const network = !this.#extensionFrames.has(targetId);
    enableFrameDomains(this.#client, sessionId, { network });
  }

  #forgetTarget(targetId: string): void {
    this.targets.delete(targetId);
    this.targetSessions.delete(targetId);
    this.#extensionFrames.delete(targetId);
    for (const [sessionId, owner] of this.sessions) if (owner === targetId) this.sessions.delete(sessionId);
  }

  #forgetSession(sessionId: string): void {
    const targetId = this.sessions.get(sessionId);
    this.sessions.delete(sessionId);
    this.#loaders.delete(sessionId);
    const sessions = targetId ? this.targetSessions.get(targetId) : undefined;
    if (!targetId || !sessions?.delete(sessionId) || sessions.size) return;
    this.#forgetTarget(targetId);
  }

  /** A frame's document is requested on its parent's session, before the frame has one of its own. */
  #noteDocument({ type, frameId, request }: Protocol.Network.RequestWillBeSentEvent): void {
    if (type !== 'Document' || !frameId) return;
    if (request.url.startsWith('chrome-extension:')) this.#extensionFrames.add(frameId);
    else this.#extensionFrames.delete(frameId);
  }

  /** What is not known of a target decides nothing. */
  #isForeign(target: TargetInfo): boolean {
    const own = this.#ownTarget;
    if (!own || target.targetId === own.targetId) return false;
    if (target.browserContextId && own.browserContextId && target.browserContextId !== own.browserContextId)
      return true;
    if (target.targetId === own.parentId) return true;
    return Boolean(target.parentId) && !this.#liesInOwnPage(target);
  }

  #liesInOwnPage(target: TargetInfo): boolean {
    const seen = new Set<string>();
    for (let at: TargetInfo | undefined = target; at?.parentId && !seen.has(at.targetId); ) {
      if (at.parentId === this.#ownTarget?.targetId) return true;
      seen.add(at.targetId);
      at = this.targets.get(at.parentId);
    }
    return false;
  }
}
