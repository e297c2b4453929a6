import { setTimeout as sleep } from 'node:timers/promises';
import { callText } from '../../base/page-script.js';
import { PRESSES } from '../cdp/debugger-client.js';
import { firstText, sessionKey } from '../rpc-request.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import { projectEventsForAgent } from './agent-events.js';
import { readPageState } from './page-state.page.js';

type Params = Record<string, unknown>;

const MAX_EVENTS = 100;
const DEFAULT_EVENTS = 50;
const MAX_WAIT_SECONDS = 300;
const WAIT_STEP_MS = 250;

const SETTLE_TIMEOUT_MS = 15_000;
const NETWORK_IDLE_MS = 300;
const SETTLE_POLL_MS = 50;
/** What a page at work may take to answer. In between it is seen that the agent's turn has ended. */
const LOOK_MS = 1000;

/** Sent on a tab's session, they end every page of the shell. */
const ENDING_COMMANDS = new Set(['Browser.close', 'Browser.crash', 'Browser.crashGpuProcess']);

/** Actions that need none of the operation families. */
export const hostActionOperations = {
  health() {
    return { ok: true };
  },

  /** The last events of the session. Those of others are none of the agent's business. */
  events(sessionId: string, params: Params = {}) {
    const limit = Math.min(this._coerceTimeout(params.limit, DEFAULT_EVENTS), MAX_EVENTS);
    const session = sessionKey(sessionId);
    const own = this.eventBus.history.filter(
      ({ payload: { id, tabId, sessionId: owner } }) => sessionKey(id, tabId, owner) === session,
    );
    return { events: this._projectEventsForAgent(own.slice(-Math.ceil(limit))) };
  },

  _projectEventsForAgent: projectEventsForAgent,

  /** Answers the page's open dialog. Does not prepare the tab: while the dialog is open, the page answers nothing. */
  async dialog(tabId: string, params: Params = {}) {
    const { pendingDialog, client } = this.getWorkbench(tabId);
    if (!pendingDialog) return { handled: false, dialog: null };
    const accept = params.accept !== false;
    const promptText = firstText(params.promptText, params.prompt_text);
    await client.send('Page.handleJavaScriptDialog', { accept, ...(promptText && { promptText }) });
    const { type, message } = pendingDialog;
    return { handled: true, accepted: accept, dialog: { type, message } };
  },

  async wait(tabId: string, params: Params = {}) {
    const seconds = Math.min(this._coerceTimeout(params.seconds, 0), MAX_WAIT_SECONDS);
    const assertAllowed = this._entryActionLease({ id: tabId }, params, 'wait');
    assertAllowed();
    // In short steps, so that the end of a turn does not leave the session's next action waiting for this one.
    for (let left = seconds * 1000; left > 0; left -= WAIT_STEP_MS) {
      await sleep(Math.min(left, WAIT_STEP_MS));
      assertAllowed();
    }
    return { waited: seconds };
  },

  /** Waits until the page has loaded and asks for nothing more. */
  async settle(tabId: string, params: Params = {}) {
    const entry = this.getWorkbench(tabId);
    const assertAllowed = this._entryActionLease(entry, params, 'settle');
    await this._prepare(entry);
    assertAllowed();
    const ends = Date.now() + this._coerceTimeout(params.timeoutMs, SETTLE_TIMEOUT_MS);
    const idleMs = params.networkIdleMs === 0 ? 0 : this._coerceTimeout(params.networkIdleMs, NETWORK_IDLE_MS);
    let idleSince: number | null = null;
    let page = { readyState: 'loading', url: entry.webContents.getURL(), title: entry.webContents.getTitle() };
    while (true) {
      const request = { expression: callText(readPageState), returnByValue: true };
      try {
        page = (await entry.client.send('Runtime.evaluate', request, undefined, LOOK_MS)).result.value ?? page;
      } catch (error) {
        const isBusy = (error as { code?: unknown }).code === 'CDP_COMMAND_TIMEOUT';
        // Between two documents there is nobody to answer.
        if (entry.retired || (Date.now() >= ends && !isBusy)) throw error;
        page.readyState = 'loading';
      }
      assertAllowed();
      const now = Date.now();
      // Until its document comes, a new tab shows an empty one that is complete.
      const isLoading = entry.webContents.isLoadingMainFrame?.() || page.readyState !== 'complete';
      const isIdle = !isLoading && entry.watchdog.pendingSettleCount() === 0;
      idleSince = isIdle ? (idleSince ?? now) : null;
      const settled = idleSince !== null && now - idleSince >= idleMs;
      if (settled || now >= ends) return { settled, ...page };
      await sleep(Math.min(SETTLE_POLL_MS, ends - now));
    }
  },

  /** A protocol command as the agent gives it, as far as it concerns the tab's own page. */
  async cdp(tabId: string, method: string, params?: object, sessionId?: string): Promise<unknown> {
    const entry = this.getWorkbench(tabId);
    const assertAllowed = this._entryActionLease(entry, {}, 'cdp');
    await this._prepare(entry);
    if (method === 'Target.createTarget') {
      throw new BrowserRuntimeError(
        'CDP_TARGET_CREATION_BLOCKED',
        `${method} is not available. Open a tab with newTab.`,
      );
    }
    if (ENDING_COMMANDS.has(method)) {
      throw new BrowserRuntimeError('CDP_COMMAND_BLOCKED', `${method} is not available: it would end the browser.`);
    }
    const { targetId = '', type } = (params ?? {}) as Params;
    const isForeign = targetId && entry.targetManager.isForeignTarget(String(targetId));
    if (isForeign) throw this._tabNotFoundError(targetId, 'cdp');
    assertAllowed();
    // Without notice the page takes them for the user's, who would seem to take over.
    if (PRESSES.has(type) && /^Input\./.test(method)) {
      await this._markActingOn(entry.client, sessionId);
      assertAllowed();
    }
    // They replace the tab's document, so they go through the shell like any other navigation of the agent.
    if (!sessionId && this._isTopLevelCdpNavigationMethod(method)) {
      return this._runTopLevelCdpNavigation(entry, method, params as Params);
    }
    return entry.client.sendAny(method, params, sessionId);
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type HostActionOperations = typeof hostActionOperations;
