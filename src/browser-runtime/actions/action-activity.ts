import { EVENT_TYPES } from '../events/event-types.js';
import { ACTION_TIMEOUT_PENDING } from '../rpc-actions.js';
import { sessionKey } from '../rpc-request.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';

const SHORTEST_TIMEOUT_MS = 100;

/** One action in flight. */
export interface ActionActivity {
  readonly sessionId: string;
  readonly tabId: string;
  /** A read that the agent's backend makes by itself: the user is told nothing of it. */
  readonly passive: boolean;
  ended: boolean;
}

/** What is in flight, and what the shell is told of it. */
export const actionActivityOperations = {
  /** Whether the agent is at work in the session: a turn is active, or an action has not come to its end. */
  isOperating(id: string): boolean {
    const session = sessionKey(id);
    return this._isControlActive(session) || this._activeActionCounts.has(session);
  },

  /** Whether anything at all is in flight on the tab. */
  isWorkbenchBusy(tabId: string): boolean {
    const id = String(tabId);
    return this._tabActivityCounts.has(id) || Boolean(this.workbenches.get(id)?.runningPrints);
  },

  /** Whether the session's pages are still about to show, or to lose, what tells the user of a turn. */
  isOperatingVisualTransitionPending(id: string): boolean {
    return this._operatingTransitions.has(sessionKey(id));
  },

  /** Resolves once nothing of the session is in flight, quiet reads included. */
  async waitForSessionIdle(id: string): Promise<void> {
    const session = sessionKey(id);
    if (!isInFlight(this, session)) return;
    await new Promise<void>((resolve) => {
      this._idleWaiters.set(session, [...(this._idleWaiters.get(session) ?? []), resolve]);
    });
  },

  _beginActionActivity(tabId: string, { passive = false } = {}): ActionActivity {
    const activity = { sessionId: sessionKey(tabId), tabId: String(tabId), passive, ended: false };
    count(this._tabActivityCounts, activity.tabId, 1);
    if (passive) return activity;
    count(this._activeActionCounts, activity.sessionId, 1);
    report(this, activity, true);
    return activity;
  },

  _endActionActivity(activity: ActionActivity | null | undefined): void {
    if (!activity || activity.ended) return;
    activity.ended = true;
    const { sessionId, tabId, passive } = activity;
    count(this._tabActivityCounts, tabId, -1);
    if (!passive) {
      count(this._activeActionCounts, sessionId, -1);
      report(this, activity, false);
    }
    if (isInFlight(this, sessionId)) return;
    const waiters = this._idleWaiters.get(sessionId) ?? [];
    this._idleWaiters.delete(sessionId);
    for (const resolve of waiters) resolve();
  },

  /**
   * Answers with the work's outcome, or with an error once the time is up. The work can't be called back, so it counts as
   * in flight until it settles: nothing may touch a page that it still drives.
   */
  async _withActionTimeout<Result>(
    tabId: string,
    action: string,
    work: Promise<Result>,
    timeoutMs: number,
    options?: { passive?: boolean },
  ): Promise<Result> {
    const limit = Math.max(SHORTEST_TIMEOUT_MS, timeoutMs);
    const activity = this._beginActionActivity(tabId, options);
    const settled = work.finally(() => this._endActionActivity(activity));
    let timer: NodeJS.Timeout | undefined;
    const timeout = new Promise<never>((_, reject) => {
      timer = setTimeout(() => {
        const message = `Browser action ${action} timed out after ${limit}ms`;
        this.eventBus.emit(EVENT_TYPES.ACTION_FAILED, { id: tabId, action, timeoutMs: limit, error: message });
        reject(new BrowserRuntimeError(ACTION_TIMEOUT_PENDING, message, { details: { retryable: false, action } }));
      }, limit);
    });
    try {
      return await Promise.race([settled, timeout]);
    } finally {
      clearTimeout(timer);
    }
  },

  /** States what holds now, so the same value may be reported several times. */
  _notifyOperatingState(sessionId: string, tabId?: string): void {
    tell(() => this.onOperatingStateChange?.(sessionId, tabId, this.isOperating(sessionId)));
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type ActionActivityOperations = typeof actionActivityOperations;

function isInFlight(runtime: ElectronBrowserRuntime, session: string): boolean {
  return [...runtime._tabActivityCounts.keys()].some((tabId) => sessionKey(tabId) === session);
}

function report(runtime: ElectronBrowserRuntime, { sessionId, tabId }: ActionActivity, active: boolean): void {
  tell(() => runtime.onActionActivity?.(sessionId, tabId, active));
  runtime._notifyOperatingState(sessionId, tabId);
}

/** A count that was dropped with its session stays dropped. */
function count(counts: Map<string, number>, key: string, change: 1 | -1): void {
  const next = (counts.get(key) ?? 0) + change;
  if (next > 0) counts.set(key, next);
  else counts.delete(key);
}

/** What the shell makes of a report must not stop the action. */
function tell(callback: () => void): void {
  try {
    callback();
  } catch {}
}
