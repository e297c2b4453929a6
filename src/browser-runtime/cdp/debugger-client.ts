import { errorText } from '../../base/text.js';
import type { Debugger, DebuggerEvents, Listener, WebContents } from '../../engine/contract.js';
import type { BrowserRuntimeEventBus } from '../events/event-bus.js';
import type { CdpMessage } from '../events/event-payloads.js';
import { EVENT_TYPES } from '../events/event-types.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { CdpArguments, CdpMethod, CdpResult } from './protocol.js';

const PROTOCOL_VERSION = '1.3';
const DEFAULT_COMMAND_TIMEOUT_MS = 60_000;
/** Node fires timers with a longer delay at once. */
const LONGEST_TIMEOUT_MS = 2 ** 31 - 1;
const SCRIPT_GRACE_MS = 200;

/** Loads and hands out any address, metadata hosts included, without asking the guard of the partition's requests. */
const UNGUARDED_LOAD = 'Network.loadNetworkResource';

/** What the client uses of a tab's page. */
export type DebuggedContents = Pick<WebContents, 'isDestroyed' | 'debugger'>;

export const PRESSES: ReadonlySet<unknown> = new Set(['mousePressed', 'touchStart']);
const RELEASES: ReadonlySet<unknown> = new Set(['mouseReleased', 'touchEnd', 'touchCancel']);

export interface DebuggerClientOptions {
  /** The tab's id. */
  id: string;
  webContents: DebuggedContents | null | undefined;
  eventBus?: BrowserRuntimeEventBus | undefined;
  commandTimeoutMs?: number | undefined;
  /** Takes each picture of the page, after what must not be on it has gone. */
  aroundPicture?: (<Result>(take: () => Promise<Result>) => Promise<Result>) | undefined;
}

/**
 * The runtime's one road to a tab's page. Attaches on first use and again after a loss, until it is disposed. Commands
 * leave in the order of the calls.
 */
export class DebuggerClient {
  readonly id: string;
  readonly commandTimeoutMs: number;
  attached = false;
  closed = false;
  /** From a press by this client until the page has had its release. It may wait for seconds until the user pauses. */
  isPressing = false;
  #webContents: DebuggedContents | null;
  #eventBus: BrowserRuntimeEventBus | undefined;
  readonly #aroundPicture: DebuggerClientOptions['aroundPicture'];
  /** Kept, because a destroyed page may no longer give it. */
  #debugger: Debugger | null = null;

  constructor({ id, webContents, eventBus, commandTimeoutMs, aroundPicture }: DebuggerClientOptions) {
    this.id = String(id);
    this.commandTimeoutMs = timeLimit(commandTimeoutMs) ?? DEFAULT_COMMAND_TIMEOUT_MS;
    this.#webContents = webContents ?? null;
    this.#eventBus = eventBus;
    this.#aroundPicture = aroundPicture;
  }

  async attach(): Promise<true> {
    this.#attach();
    return true;
  }

  /** Without a session id the command goes to the tab's own page. */
  send<Method extends CdpMethod>(method: Method, ...rest: CdpArguments<Method>): Promise<CdpResult<Method>> {
    const [params, sessionId, timeoutOverrideMs] = rest;
    return this.sendAny(method, params, sessionId, timeoutOverrideMs) as Promise<CdpResult<Method>>;
  }

  /** For commands whose name is only known at run time. */
  async sendAny(method: string, params?: object, sessionId?: string, timeoutOverrideMs?: number): Promise<unknown> {
    const channel = this.#attach();
    if (!method || typeof method !== 'string') throw new Error('CDP method is required');
    if (method === UNGUARDED_LOAD) {
      throw new BrowserRuntimeError('CDP_RESOURCE_LOAD_BLOCKED', `${method} is not available. Open the URL in a tab.`);
    }
    const timeoutMs = timeLimit(timeoutOverrideMs) ?? this.commandTimeoutMs;
    // A script that nobody waits for any more must not go on to block the page and all that share its process.
    // It ends a little later than the wait, or its end would come as an answer.
    const limits = method === 'Runtime.evaluate' ? { timeout: timeoutMs + SCRIPT_GRACE_MS } : {};
    // Made before the wait, so that its stack names the caller.
    const timeout = Object.assign(
      new BrowserRuntimeError('CDP_COMMAND_TIMEOUT', `CDP command timed out after ${timeoutMs}ms: ${method}`),
      { method },
    );
    const send = () => channel.sendCommand(method, { ...limits, ...params }, sessionId || undefined);
    const { type = '' } = (params ?? {}) as { type?: unknown };
    if (PRESSES.has(type)) this.isPressing = true;
    let timer: NodeJS.Timeout | undefined;
    try {
      return await Promise.race([
        method === 'Page.captureScreenshot' && this.#aroundPicture ? this.#aroundPicture(send) : send(),
        new Promise<never>((_, reject) => {
          timer = setTimeout(() => reject(timeout), timeoutMs);
        }),
      ]);
    } catch (error) {
      if (PRESSES.has(type)) this.isPressing = false;
      throw error;
    } finally {
      clearTimeout(timer);
      if (RELEASES.has(type)) this.isPressing = false;
    }
  }

  async detach(): Promise<void> {
    this.#detach('runtime.detach');
  }

  /** For good: what still runs on the old page finds the client retired, however late it resumes. */
  async dispose(): Promise<void> {
    if (this.closed) return;
    this.closed = true;
    try {
      this.#detach('runtime.dispose');
    } finally {
      this.#webContents = null;
      this.#debugger = null;
      this.#eventBus = undefined;
    }
  }

  #attach(): Debugger {
    this.#assertOpen();
    if (!this.#webContents || this.#webContents.isDestroyed()) {
      throw new Error(`Cannot attach CDP: workbench ${this.id} webContents is unavailable`);
    }
    const channel = this.#webContents.debugger;
    this.#debugger = channel;
    if (!channel.isAttached()) attachDebugger(channel);
    if (!this.attached) {
      this.#stopListening(channel); // Those of an attachment that was lost are still there.
      channel.on('detach', this.#onDetach);
      channel.on('message', this.#onMessage);
      this.attached = true;
      this.#eventBus?.emit(EVENT_TYPES.CDP_ATTACHED, { id: this.id });
      this.#assertOpen(); // Who hears of the attachment may dispose the client.
    }
    return channel;
  }

  #detach(reason: string): void {
    const page = this.#webContents;
    const isGone = !page || page.isDestroyed();
    const channel = this.#debugger ?? (isGone ? null : page.debugger);
    // First, since the engine also reports the detachments that were asked for.
    if (channel) this.#stopListening(channel);
    try {
      if (!isGone && channel?.isAttached()) channel.detach();
    } finally {
      this.attached = false;
      if (!isGone) this.#eventBus?.emit(EVENT_TYPES.CDP_DETACHED, { id: this.id, reason });
    }
  }

  #assertOpen(): void {
    if (!this.closed) return;
    throw new BrowserRuntimeError('WORKBENCH_RETIRED', `Browser workbench ${this.id} has been retired`, {
      details: { retryable: false, workbenchId: this.id },
    });
  }

  #stopListening(channel: Debugger): void {
    channel.removeListener('detach', this.#onDetach);
    channel.removeListener('message', this.#onMessage);
  }

  readonly #onDetach: Listener<DebuggerEvents['detach']> = (_event, reason) => {
    this.attached = false;
    this.#eventBus?.emit(EVENT_TYPES.CDP_DETACHED, { id: this.id, reason: reason || 'unknown' });
  };

  readonly #onMessage: Listener<DebuggerEvents['message']> = (_event, method, params, sessionId) => {
    const message = { id: this.id, method, params, ...(sessionId ? { sessionId } : {}) };
    this.#eventBus?.emit(EVENT_TYPES.CDP_MESSAGE, message as CdpMessage);
  };
}

function attachDebugger(channel: Debugger): void {
  try {
    channel.attach(PROTOCOL_VERSION);
  } catch (error) {
    const message = errorText(error);
    if (!/already attached/i.test(message)) throw error;
    throw new BrowserRuntimeError(
      'CDP_DEBUGGER_STOLEN',
      `浏览器调试通道被占用(很可能是该标签页打开了开发者工具/DevTools)。请关闭该页面的开发者工具后重试。原始错误: ${message}`,
    );
  }
}

function timeLimit(value: number | undefined): number | undefined {
  return typeof value === 'number' && value > 0 ? Math.min(value, LONGEST_TIMEOUT_MS) : undefined;
}
