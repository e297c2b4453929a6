import { sessionKey } from '../rpc-request.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { InterventionLatch } from './session-state.js';

/** The user's takeover: until the agent acknowledges it, the agent does not touch the session. */
export const interventionOperations = {
  /** The shell tells that the user went to another tab or address. */
  flagIntervention(id: string, meta: Partial<InterventionLatch> = {}): void {
    const session = sessionKey(id);
    const latch = this._interventions.get(session);
    this._interventions.set(session, {
      kind: meta.kind ?? null,
      // The first one stays: the tabs that the user visits meanwhile are not the agent's to return to.
      anchorTabId: latch?.anchorTabId ?? meta.anchorTabId ?? null,
      userTabId: meta.userTabId ?? null,
    });
  },

  /** The agent has heard of the takeover and goes on, by default on the tab on which it was at work. */
  async acknowledgeIntervention(id: string, options: { restoreAnchor?: unknown } = {}) {
    const session = sessionKey(id);
    const anchorTabId = this._interventions.get(session)?.anchorTabId;
    this._clearControlIntervention(session);
    const switchTab = this.tabController?.switchTab?.bind(this.tabController);
    if (!anchorTabId || options.restoreAnchor === false || !switchTab) {
      return { acknowledged: true, restored: false, tabClosed: false };
    }
    const restored = Boolean(await switchTab(session, anchorTabId));
    return { acknowledged: true, restored, tabClosed: !restored };
  },

  _isInterventionPending(sessionId: string): boolean {
    const session = sessionKey(sessionId);
    if (this._interventions.has(session)) return true;
    return [...this.workbenches.values()].some(
      (entry) => entry.interventionPending && this._sessionIdForEntry(entry) === session,
    );
  },

  _assertNoSessionIntervention(sessionId: string, action: string): void {
    if (!this._isInterventionPending(sessionId)) return;
    const message = `${action} was stopped: the user has taken over the browser.`;
    throw new BrowserRuntimeError('HUMAN_INTERVENTION_PENDING', message, {
      details: { retryable: true, replanRequired: true, action },
    });
  },

  /** The result with the takeover that is pending for the tab's session, if any. */
  _attachHumanState(tabId: string, _action: string, result: Record<string, unknown>): Record<string, unknown> {
    const latch = this._interventions.get(sessionKey(tabId));
    if (latch) return { ...result, interventionPending: true, interventionMeta: { ...latch } };
    return this._isInterventionPending(tabId) ? { ...result, interventionPending: true } : result;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type InterventionOperations = typeof interventionOperations;
