import { errorText } from '../../base/text.js';
import { _browserOperatingSnapshot } from './operating-state.js';
import { ensureBrowserRuntime } from './runtime.js';
import { syncSessionBackgroundThrottling } from './throttling.js';
import type { BrowserWorkbench } from './workbench.js';

/** The agent's turn in a session, with whether it works there at all, which an action can do without a turn. */
export function handleBrowserControlState(host: BrowserWorkbench, sessionId: string) {
  if (!sessionId) return { ok: false, state: null };
  const control = ensureBrowserRuntime(host).controlState(sessionId);
  const operating = _browserOperatingSnapshot(host, sessionId);
  const state = { ...control, operating: operating?.active === true, operatingRevision: operating?.revision ?? 0 };
  return { ok: true, state };
}

/** Ends every turn of the agent by force and forgets where it worked, when the user's window has gone for good. */
export async function clearTransientBrowserPins(host: BrowserWorkbench, reason: string): Promise<void> {
  const { anchorBySession, browserSessionController: sessions, browserRuntime: runtime } = host;
  const pinned = new Set(anchorBySession.keys());
  for (const sessionId of sessions.sessionIds()) if (host.isSessionOperating(sessionId)) pinned.add(sessionId);
  anchorBySession.clear();
  const ends = [...pinned].map(async (sessionId) => {
    try {
      await runtime?.endControl(sessionId, { force: true, reason });
    } catch (error) {
      host._browserLog(`endControl(${sessionId}) during ${reason} failed: ${errorText(error)}`);
    }
  });
  const syncThrottling = () => {
    for (const sessionId of pinned) syncSessionBackgroundThrottling(host, sessionId);
  };
  syncThrottling();
  await Promise.all(ends);
  syncThrottling();
}
