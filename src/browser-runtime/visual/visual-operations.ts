import { installOperations } from '../install-operations.js';
import { sessionKey } from '../rpc-request.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import type { ControlSnapshot } from './control-state.js';

/** The agent's turn on a session and what the user sees of it in the page. */
export const visualOperations = {
  async beginControl(_id: string, _params: unknown): Promise<ControlSnapshot> {
    throw new BrowserRuntimeError('ACTION_NOT_AVAILABLE', 'Control turns are not available in this build.');
  },

  async endControl(_id: string, _params: unknown): Promise<ControlSnapshot> {
    throw new BrowserRuntimeError('ACTION_NOT_AVAILABLE', 'Control turns are not available in this build.');
  },

  controlState(id: string): ControlSnapshot {
    const session = sessionKey(id);
    return {
      id: session,
      sessionId: session,
      workbenchId: session,
      controlId: null,
      revision: this._controlRevisions.get(session) ?? 0,
      active: false,
      toolName: null,
      toolCallId: null,
      targetUrl: null,
      initialUrl: null,
      activeTabId: this._activeTabId(session),
      startedAt: null,
      updatedAt: null,
      stoppedAt: null,
    };
  },

  _isControlActive(id: string): boolean {
    return this._controlStates.get(sessionKey(id))?.active ?? false;
  },

  /** Moves an active turn to the tab that the session's actions now go to. */
  _refreshControlActiveTab(id: string, _reason = 'active-tab-changed'): ControlSnapshot {
    return this.controlState(id);
  },

  _deleteControlState(_id: string, _reason = 'session-deleted'): ControlSnapshot | null {
    return null;
  },

  /** Ends a takeover: the session's latch and the flags of its tabs. */
  _clearControlIntervention(id: string): void {
    const session = sessionKey(id);
    this._interventions.delete(session);
    for (const entry of this.workbenches.values()) if (entry.sessionId === session) entry.interventionPending = false;
  },

  /** Brings the session's pages in line with its turn. Tells whether the active tab shows the frame. */
  async _queueOperatingReconcile(_id: string): Promise<boolean> {
    return false;
  },

  /** Reports presses of the user in the tab's page. Once for each record. */
  async _armInterventionWatch(_entry: WorkbenchEntry): Promise<void> {},
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type VisualOperations = typeof visualOperations;

export function installVisualOperations(host: { readonly prototype: object }): void {
  installOperations(host, visualOperations);
}
