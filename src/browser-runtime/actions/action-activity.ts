import { sessionKey } from '../rpc-request.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';

/** What is in flight, and what the shell is told of it. */
export const actionActivityOperations = {
  /** Whether the agent is at work in the session: a turn is active, or an action has not come to its end. */
  isOperating(id: string): boolean {
    const session = sessionKey(id);
    return this._isControlActive(session) || this._activeActionCounts.has(session);
  },

  /** Whether anything at all is in flight on the tab. */
  isWorkbenchBusy(tabId: string): boolean {
    return this._tabActivityCounts.has(String(tabId));
  },

  /** Whether the session's pages are still about to show, or to lose, what tells the user of a turn. */
  isOperatingVisualTransitionPending(id: string): boolean {
    return this._operatingTransitions.has(sessionKey(id));
  },

  _notifyOperatingState(sessionId: string, tabId?: string): void {
    try {
      this.onOperatingStateChange?.(sessionId, tabId, this.isOperating(sessionId));
    } catch {
      // The shell's bookkeeping must not stop an action.
    }
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type ActionActivityOperations = typeof actionActivityOperations;
