import { installOperations } from '../install-operations.js';
import { sessionKey } from '../rpc-request.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { TabGroup } from './session-state.js';

/** The runtime's mirror of the shell's tabs, and the agent's tab actions. */
export const sessionOperations = {
  /** The shell's present tab group of a session; null when the session is gone. */
  syncSessionTabs(sessionId: string, group: TabGroup | null): object | null {
    const session = sessionKey(sessionId);
    if (group?.tabs.length) this.sessionTabs.set(session, group);
    else this.sessionTabs.delete(session);
    return null;
  },

  /** The tab that the session's actions go to. The shell's answer counts before the mirror's. */
  _activeTabId(sessionId: string): string {
    const session = sessionKey(sessionId);
    const group = this.sessionTabs.get(session);
    return this.resolveActiveTab?.(session) || group?.tabs[group.active] || session;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type SessionOperations = typeof sessionOperations;

export function installSessionOperations(host: { readonly prototype: object }): void {
  installOperations(host, sessionOperations);
}
