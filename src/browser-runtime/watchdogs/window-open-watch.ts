/*
 * Answers the engine when a page asks for a new window, and tells the event bus what was asked and
 * what became of it. Watching installs one handler on the page, and each request passes through it
 * to the decision, where an address must get past the URL policy before the tab's popup policy
 * counts. Under the new-tab policy the runtime's callback answers, and its answer is checked
 * before the engine gets it. A disposer takes the handler back, unless a later watch has replaced
 * it.
 */
import { errorText } from '../../base/text.js';
import type { WebContents, WindowOpenDetails, WindowOpenResult } from '../../engine/contract.js';
import { EVENT_TYPES } from '../events/event-types.js';
import { boundedText } from './caps.js';
import type { ElectronWatchdog } from './electron-watchdog.js';

const DENY: WindowOpenResult = { action: 'deny' };
const denyWindowOpen = () => DENY;

/** The handler installed last on each page: that of a newer watchdog must outlive the end of an older one. */
const windowOpenHandlerOwners = new WeakMap<WebContents, object>();

/** Decides about the windows that a tab's page wants to open; by default each becomes a tab of the same session. */
export const windowOpenWatchOperations = {
  _watchWindowOpens(): void {
    const { lifecycle, entry } = this;
    const { webContents } = entry;
    if (typeof webContents.setWindowOpenHandler !== 'function') return;
    // A fresh object for each call, so that two watches of one page differ even when the same
    // watchdog made both.
    const owner = {};
    windowOpenHandlerOwners.set(webContents, owner);
    webContents.setWindowOpenHandler((details) =>
      this._isLifecycleActive(lifecycle) ? this._decideWindowOpen(details) : DENY,
    );
    this.disposers.push(() => {
      if (windowOpenHandlerOwners.get(webContents) !== owner) return;
      windowOpenHandlerOwners.delete(webContents);
      // A denying handler stays behind, since without one the engine would open windows by itself.
      webContents.setWindowOpenHandler(denyWindowOpen);
    });
    this._on('did-create-window', (_event, window, details) => {
      this.eventBus.emit(EVENT_TYPES.POPUP_REQUESTED, {
        id: entry.id,
        details: popupEventDetails(details),
        windowId: window?.id ?? null,
      });
    });
  },

  _decideWindowOpen(details: WindowOpenDetails): WindowOpenResult {
    const { entry, eventBus, runtime } = this;
    const { id } = entry;
    const url = boundedText(details?.url);
    const policy = entry.popupPolicy || 'new-tab';
    const handled = (action: string, reason?: string) =>
      void eventBus.emit(EVENT_TYPES.POPUP_HANDLED, { id, url, action, ...(reason && { reason }) });
    const failed = (errorDescription: string, facts: object = {}) =>
      void eventBus.emit(EVENT_TYPES.NAVIGATION_FAILED, {
        id,
        url,
        errorDescription,
        ...facts,
        source: 'popup-policy',
      });

    const source = 'window-open-handler';
    eventBus.emit(EVENT_TYPES.POPUP_REQUESTED, { id, details: popupEventDetails(details), policy, source });
    if (url) {
      const { allowed, reason } = runtime.urlPolicyDecision(entry, url);
      if (!allowed) {
        failed(`Popup URL blocked by URL policy: ${reason}`, { reason });
        handled('blocked-by-url-policy');
        return DENY;
      }
    }
    // The engine opens this window on its own. No POPUP_HANDLED is sent; did-create-window reports
    // the popup again, now with its window's id.
    if (policy === 'allow') return { action: 'allow' };
    if (policy === 'new-tab') {
      let reason = 'popup-callback-unavailable';
      try {
        if (runtime.createPagePopup) {
          // Without a session id of its own, a tab "s1#2" counts as one of session "s1"; an id
          // without "#" is taken whole.
          const sessionId = entry.sessionId || id.split('#', 1)[0]!;
          const request = { details, openerWebContents: entry.webContents, sessionId, sourceTabId: id };
          // The engine needs its answer at once. A promise has no action, so it becomes null here
          // and ends as popup-callback-invalid.
          const response = normalizePagePopupResponse(runtime.createPagePopup(request));
          if (response) {
            handled(response.action === 'allow' ? 'open-new-tab' : 'deny');
            return response;
          }
          reason = 'popup-callback-invalid';
        }
      } catch {
        // The reason tells; nothing of it may reach the engine.
        reason = 'popup-callback-failed';
      }
      handled('deny', reason);
      return DENY;
    }
    if (policy === 'same-workbench' && url) {
      // Nobody waits for this navigation, so a failure is told only after the popup was reported
      // as handled.
      runtime.navigate(id, url).catch((error) => failed(errorText(error)));
      handled('navigate-current-workbench');
      return DENY;
    }
    // Reached under same-workbench when there is no address, and under any policy not named above.
    handled('deny');
    return DENY;
  },
} satisfies Record<string, unknown> & ThisType<ElectronWatchdog>;

export type WindowOpenWatchOperations = typeof windowOpenWatchOperations;

/** What a posted form holds is nobody's but the new page's. */
function popupEventDetails(details: unknown): object {
  if (typeof details !== 'object' || details === null) return {};
  const { postBody: _postBody, ...told } = details as { postBody?: unknown };
  // Only texts at the top level are bounded; nested values pass as they are.
  return Object.fromEntries(
    Object.entries(told).map(([name, value]) => [name, typeof value === 'string' ? boundedText(value) : value]),
  );
}

/** Null for an answer that the engine can't use. */
export function normalizePagePopupResponse(result: unknown): WindowOpenResult | null {
  if (typeof result === 'function') return { action: 'allow', createWindow: result } as WindowOpenResult;
  if (typeof result !== 'object' || result === null) return null;
  const { action, createWindow } = result as { action?: unknown; createWindow?: unknown };
  // An allow must bring its own createWindow, or the engine would open a plain window instead of
  // the runtime's tab.
  const isUsable = action === 'deny' || (action === 'allow' && typeof createWindow === 'function');
  return isUsable ? (result as WindowOpenResult) : null;
}
