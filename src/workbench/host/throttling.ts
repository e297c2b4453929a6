/*
 * Sets the engine's background throttling for the live pages of a session. Nothing is remembered
 * here, so a change of operating state or active tab takes effect only with the next call.
 */
import { errorText } from '../../base/text.js';
import { type BrowserWorkbench, sessionOf } from './workbench.js';

/** Only the tab that the agent works in runs at full rate while nobody looks at it. */
export function syncSessionBackgroundThrottling(host: BrowserWorkbench, sessionId: string): void {
  if (!sessionId) return;
  // With null every tab is throttled. If `s1` operates with `s1#2` active, `s1#2` gets false and
  // `s1#1` true.
  const workingTab = host.isSessionOperating(sessionId) ? host.activeViewId(sessionId) : null;
  for (const tabId of host.browserViews.keys()) {
    if (sessionOf(tabId) !== sessionId) continue;
    // Caught per tab, so one failing page does not keep the rest from being set.
    try {
      host.livePage(tabId)?.setBackgroundThrottling(tabId !== workingTab);
    } catch (error) {
      host._browserLog(`background throttling update failed for ${tabId}: ${errorText(error)}`);
    }
  }
}

export function syncAllSessionBackgroundThrottling(host: BrowserWorkbench): void {
  for (const sessionId of host.browserSessionController.sessionIds()) syncSessionBackgroundThrottling(host, sessionId);
}
