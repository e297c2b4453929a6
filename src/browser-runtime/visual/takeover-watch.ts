import { callText } from '../../base/page-script.js';
import { isPersonNeeded } from '../actions/verification-gate.js';
import type { DebuggerClient } from '../cdp/debugger-client.js';
import { EVENT_TYPES } from '../events/event-types.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { ACTING_MARGIN_MS } from './agent-cursor.js';
import { openActingWindow, watchForUser } from './takeover-watch.page.js';

/** What the watch calls in the page. */
export const REPORT_BINDING = '__quorUserIntervened';

/** Notices the user's own hand in a page that the agent has. */
export const takeoverWatchOperations = {
  /** Once for each record; every later document of the tab gets the watch by itself. */
  async _armInterventionWatch(entry: WorkbenchEntry): Promise<void> {
    if (!this.operatingVisuals || !entry?.client || entry._interventionArmed) return;
    entry._interventionArmed = true;
    const watch = callText(watchForUser);
    await Promise.allSettled([
      entry.client.send('Runtime.addBinding', { name: REPORT_BINDING }),
      entry.client.send('Page.addScriptToEvaluateOnNewDocument', { source: watch }),
      entry.client.send('Runtime.evaluate', { expression: watch, returnByValue: true }),
    ]);
  },

  /** The user's own hand is in the page or one of its frames. Tells whether it takes the session from the agent. */
  _noteUserInput(entry: WorkbenchEntry): boolean {
    this._giveBackDialogs(entry);
    // For a test that only a person can pass, the agent waits for just that hand.
    return this.operatingVisuals && !isPersonNeeded(entry.captchaState) && this._takeOver(entry);
  },

  /** For the user, while the agent is at work in the tab's session. */
  _takeOver(entry: WorkbenchEntry): boolean {
    if (!this.isOperating(entry.sessionId)) return false;
    if (!entry.interventionPending) {
      entry.interventionPending = true;
      this.eventBus.emit(EVENT_TYPES.USER_INTERVENED, { id: entry.id });
    }
    return true;
  },

  /** Before each press of the agent, so that the watch doesn't take it for the user's. */
  async _markActingOn(client: Pick<DebuggerClient, 'send'> | null, sessionId?: string): Promise<void> {
    if (!this.operatingVisuals || !client) return;
    const expression = callText(openActingWindow, this.cursorGlideMaxMs + ACTING_MARGIN_MS);
    await client.send('Runtime.evaluate', { expression, returnByValue: true }, sessionId).catch(() => {});
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;
