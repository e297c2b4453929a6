import { errorText } from '../../base/text.js';
import type { PresentationPhase, PresentationSnapshot } from '../model/index.js';
import { ensureScrimOnTop } from './overlay/scrim.js';
import { boundsOf } from './pane.js';
import type { BrowserWorkbench } from './workbench.js';

/** In these the page is still to be shown; attached and invisible, it can already paint its first frame. */
const PREPARED_PHASES: readonly PresentationPhase[] = ['blank', 'preparing', 'loading'];

/**
 * Makes the window's native views match what the model permits: the foreground session's active page in its place, and
 * nothing else over the UI. True exactly when the session's page is shown afterwards.
 */
export function reconcileBrowserPresentation(host: BrowserWorkbench, sessionId: string): boolean {
  if (!sessionId) return false;
  const { browserViews, browserViewLifecycle: lifecycle, browserPresentation } = host;
  const snapshot = browserPresentation.snapshot(sessionId);
  const activeTabId = snapshot.activeTabId ?? host.activeViewId(sessionId);
  const view = browserViews.get(activeTabId);
  if (host.foregroundSessionKey !== sessionId) {
    // The overview places the pages of its live tiles itself.
    if (view && !host.overviewTileIds.has(sessionId)) lifecycle.detach(view);
    return false;
  }
  for (const [tabId, other] of browserViews) if (tabId !== activeTabId) lifecycle.detach(other);
  if (!view) return false;

  const rect = browserPresentation.surfaceRect(sessionId) ?? host.lastHostRect.get(sessionId);
  const bounds = boundsOf(rect ?? {});
  if (rect) view.setBounds(bounds);
  if (snapshot.nativeVisible && bounds.width > 0 && bounds.height > 0) {
    const isShown = lifecycle.show(view);
    ensureScrimOnTop(host);
    return isShown;
  }
  if (PREPARED_PHASES.includes(snapshot.phase)) lifecycle.prepare(view);
  else lifecycle.detach(view);
  return false;
}

/** The snapshot as the UI gets it: `nativeVisible` is what is really on the screen. */
export function reconciledSnapshot(host: BrowserWorkbench, sessionId: string): PresentationSnapshot {
  const snapshot = host.browserPresentation.snapshot(sessionId);
  const isShown = reconcileBrowserPresentation(host, sessionId);
  return { ...snapshot, nativeVisible: snapshot.nativeVisible && isShown };
}

/** Follows every change of the model before the call that made it returns. The change stands whatever fails here. */
export function presentationChanged(host: BrowserWorkbench, snapshot: PresentationSnapshot): void {
  const { workbenchId } = snapshot;
  let isShown = false;
  try {
    isShown = reconcileBrowserPresentation(host, workbenchId);
  } catch (error) {
    host._browserLog(`presentation reconcile failed for ${workbenchId}: ${errorText(error)}`);
  }
  try {
    host._sendBrowserEvent('presentation.state', { ...snapshot, nativeVisible: snapshot.nativeVisible && isShown });
  } catch (error) {
    host._browserLog(`presentation event failed for ${workbenchId}: ${errorText(error)}`);
  }
}
