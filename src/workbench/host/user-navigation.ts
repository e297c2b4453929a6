import { errorText, textOf } from '../../base/text.js';
import type { UserNavigationResult } from '../../bridge/index.js';
import type { WebContents } from '../../engine/contract.js';
import { isAbortedNavigationFailure, type NavState } from '../model/index.js';
import { flagSessionIntervention } from './primary-surface.js';
import type { BrowserWorkbench } from './workbench.js';

/** Starts a load in the session's active tab and answers at once, with the document that is being left. */
export function navigateBrowserView(
  host: BrowserWorkbench,
  sessionId: string,
  url: string,
  options: { clientRequestId?: unknown; expectedTabId?: unknown } = {},
): UserNavigationResult {
  const clientRequestId = options.clientRequestId ?? null;
  if (!url) return { clientRequestId, ok: false, reason: 'empty-url' };
  const active = host.browserSessionController.activeTabId(sessionId);
  if (active && !host.livePage(active)) host.browserTabManager.setActiveTab(sessionId, active);

  const tabId = host.activeViewId(sessionId);
  const page = host.livePage(tabId);
  if (!page) return { clientRequestId, ok: false, reason: 'view-unavailable', tabId };
  const expected = textOf(options.expectedTabId);
  if (expected && expected !== tabId) return { clientRequestId, ok: false, reason: 'tab-changed', tabId };
  takeOver(host, sessionId, tabId);
  const left = {
    documentRevision: host.documentRevisionByView.get(tabId) ?? 0,
    viewEpoch: host.viewEpochById.get(tabId) ?? 0,
  };
  const failed = (error: unknown) => host._browserLog(`navigate failed: ${errorText(error)}`);
  try {
    page.loadURL(url).catch((error) => {
      // The page's own events tell the UI; an abort only says that the user went elsewhere.
      if (!isAbortedNavigationFailure(error)) failed(error);
    });
  } catch (error) {
    failed(error);
    const reason = textOf((error as { code?: unknown } | null)?.code) || 'navigation-failed';
    return { clientRequestId, ok: false, reason, tabId };
  }
  return { clientRequestId, ...left, ok: true, tabId };
}

/** Back, forward, reload and stop. Answers the state right after the call; a step has usually not committed by then. */
export function browserViewNav(host: BrowserWorkbench, sessionId: string, operation: string): NavState {
  const tabId = host.activeViewId(sessionId);
  const page = host.livePage(tabId);
  if (!page) return { ok: false };
  takeOver(host, sessionId, tabId);
  try {
    if (operation === 'back') historyThat(page, 'canGoBack')?.goBack?.();
    else if (operation === 'forward') historyThat(page, 'canGoForward')?.goForward?.();
    else if (operation === 'reload') page.reload();
    else if (operation === 'stop') {
      page.stop();
      const epoch = host.viewEpochById.get(tabId) ?? 0;
      host.browserPresentation.markStopped({ workbenchId: sessionId, tabId, epoch });
    }
  } catch (error) {
    host._browserLog(`nav ${operation} failed: ${errorText(error)}`);
  }
  return getBrowserViewNavState(host, sessionId);
}

export function getBrowserViewNavState(host: BrowserWorkbench, sessionId: string): NavState {
  const activeTabId = host.activeViewId(sessionId);
  const page = host.livePage(activeTabId);
  if (!page) return { ok: false };
  const presented = host.browserPresentation.tabSnapshot(sessionId, activeTabId);
  return {
    ok: true,
    activeTabId,
    documentRevision: host.documentRevisionByView.get(activeTabId) ?? 0,
    url: page.getURL(),
    title: page.getTitle(),
    canGoBack: historyThat(page, 'canGoBack') !== undefined,
    canGoForward: historyThat(page, 'canGoForward') !== undefined,
    loading: presented?.loading ?? page.isLoading(),
  };
}

export function getBrowserViewUrl(host: BrowserWorkbench, sessionId: string): string | null {
  return host.livePage(host.activeViewId(sessionId))?.getURL() || null;
}

/** The user's word counts before what the agent had begun in the tab. */
function takeOver(host: BrowserWorkbench, sessionId: string, tabId: string): void {
  flagSessionIntervention(host, sessionId, { kind: 'navigation', anchorTabId: tabId, userTabId: tabId });
  host.browserNavigationController.cancelTab(tabId);
}

/** Engines keep the history in an object of its own, on the page, or in both; either may be missing or fail. */
function historyThat(page: WebContents, can: 'canGoBack' | 'canGoForward') {
  return [page.navigationHistory, page].find((history) => {
    try {
      return history?.[can]?.() === true;
    } catch {
      return false;
    }
  });
}
