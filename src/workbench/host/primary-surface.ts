import { errorText, textOf } from '../../base/text.js';
import type { ContentView } from '../../engine/contract.js';
import {
  canHideBrowserSurface,
  type InterventionMeta,
  type PresentationSnapshot,
  type SurfaceRect,
} from '../model/index.js';
import { clearTransientBrowserPins } from './control-pins.js';
import { evictView } from './eviction.js';
import { _reconcileOverviewCatchers } from './overlay/click-catchers.js';
import { destroyBrowserScrim } from './overlay/scrim.js';
import { boundsOf, followFitZoom } from './pane.js';
import { reconcileBrowserPresentation, reconciledSnapshot } from './presentation.js';
import type { BrowserWorkbench } from './workbench.js';

const OWNER_ID_LIMIT = 128;

type SurfaceAnswer = { ok: boolean; stale?: boolean; blocked?: 'operating' } & Partial<PresentationSnapshot>;

/** Follows the UI's placeholder; false when the session has no page to place. */
export function setBrowserViewBounds(host: BrowserWorkbench, sessionId: string, rect: SurfaceRect | null): boolean {
  host.lastHostRect.set(sessionId, rect);
  host.browserPresentation.setPrimarySurface({ workbenchId: sessionId, rect });
  const view = host.browserViews.get(host.activeViewId(sessionId));
  if (!view) return false;
  const bounds = boundsOf(rect ?? {});
  view.setBounds(bounds);
  followFitZoom(host, view, bounds);
  reconcileBrowserPresentation(host, sessionId);
  return true;
}

/** Brings a session to the front, with its page back to life when it had been given up, or takes it away. */
export function setBrowserViewVisible(
  host: BrowserWorkbench,
  sessionId: string,
  visible: boolean,
  reason = 'layout',
): boolean {
  if (!visible && !canHide(host, sessionId, reason)) return false;
  const { browserSessionController: sessions, browserPresentation: presentation } = host;
  const activeTabId = sessions.activeTabId(sessionId);
  if (visible && activeTabId && !host.browserViews.has(activeTabId)) {
    if (!host.browserTabManager.setActiveTab(sessionId, activeTabId)) return false;
  }
  const tabId = host.activeViewId(sessionId);
  const hasView = host.browserViews.has(tabId);
  if (!hasView && (visible || !activeTabId)) return false;

  if (visible) {
    const isEntering = host.foregroundSessionKey !== sessionId;
    if (isEntering) leaveForeground(host);
    host.foregroundSessionKey = sessionId;
    // A session that stays in front renews nothing.
    if (isEntering) host._touchMaterializedView(tabId, 'foreground-shown');
    presentation.refreshActiveTab({ workbenchId: sessionId, tabId });
    const rect = host.lastHostRect.get(sessionId);
    presentation.setPrimarySurface({ workbenchId: sessionId, visible: true, ...(rect === undefined ? {} : { rect }) });
  } else {
    if (host.foregroundSessionKey === sessionId) leaveForeground(host);
    presentation.setPrimarySurface({ workbenchId: sessionId, visible: false });
  }
  reconcileBrowserPresentation(host, sessionId);
  return true;
}

/** Place and wish to be seen in one step, so that no answer in between can show another page. */
export function presentBrowserSurface(
  host: BrowserWorkbench,
  sessionId: string,
  rect: SurfaceRect | null | undefined,
  ownerId?: unknown,
): SurfaceAnswer {
  if (!sessionId || !rect) return { ok: false };
  setBrowserViewBounds(host, sessionId, rect);
  if (!setBrowserViewVisible(host, sessionId, true)) return { ok: false };
  const owner = normalizeBrowserSurfaceOwner(ownerId);
  if (owner) host.browserSurfaceOwnerBySession.set(sessionId, owner);
  else host.browserSurfaceOwnerBySession.delete(sessionId);
  const mayPaint = host.browserPresentation.snapshot(sessionId).nativeVisible;
  const snapshot = reconciledSnapshot(host, sessionId);
  return { ok: !mayPaint || snapshot.nativeVisible, ...snapshot };
}

/** Takes the session's page away for the UI component that presented it; a later component's page stays. */
export function detachBrowserSurface(
  host: BrowserWorkbench,
  sessionId: string,
  reason = 'layout',
  ownerId?: unknown,
): SurfaceAnswer {
  if (!sessionId) return { ok: false };
  const snapshot = () => host.browserPresentation.snapshot(sessionId);
  const owner = host.browserSurfaceOwnerBySession.get(sessionId);
  if (owner && owner !== normalizeBrowserSurfaceOwner(ownerId)) {
    host._browserLog(`ignored stale surface detach for ${sessionId} (${reason})`);
    return { ok: false, stale: true, ...snapshot() };
  }
  if (!canHide(host, sessionId, reason)) return { ok: false, blocked: 'operating', ...snapshot() };
  setBrowserViewVisible(host, sessionId, false, reason);
  return { ok: true, ...snapshot() };
}

/** False, with nothing changed, when the agent works in the session in front and the reason is not strong enough. */
export function hideAllBrowserViews(host: BrowserWorkbench, reason = 'layout'): boolean {
  const { foregroundSessionKey } = host;
  if (foregroundSessionKey && !canHide(host, foregroundSessionKey, reason)) return false;
  leaveForeground(host);
  host.browserPresentation.hideAllPrimarySurfaces();
  for (const sessionId of host.overviewTileIds) {
    host._touchMaterializedView(host.activeViewId(sessionId), 'overview-left');
  }
  host.overviewTileIds.clear();
  host.overviewTileRects.clear();
  _reconcileOverviewCatchers(host, host.overviewTileIds);
  for (const view of host.browserViews.values()) host.browserViewLifecycle.detach(view);
  return true;
}

/** A closed window takes every page with it. Sessions, tabs and what the sites stored stay for the next window. */
export function releaseBrowserViewsForClosedWindow(host: BrowserWorkbench, contentView?: ContentView): void {
  hideAllBrowserViews(host, 'lifecycle');
  for (const tabId of [...host.browserViews.keys()]) evictView(host, tabId, 'window-close');
  host.browserViewLifecycle.releaseHost(contentView);
  _reconcileOverviewCatchers(host, new Set());
  destroyBrowserScrim(host);
  void clearTransientBrowserPins(host, 'window-close');
}

/** The user acts in a session; when the agent works there, it is told. Answers whether it was. */
export function flagSessionIntervention(host: BrowserWorkbench, sessionId: string, meta: InterventionMeta): boolean {
  if (!sessionId) return false;
  const anchorTabId =
    meta.anchorTabId ||
    host.anchorBySession.get(sessionId) ||
    host.browserSessionController.activeTabId(sessionId) ||
    null;
  // An agent's navigation of that tab must not publish its result any more.
  if (anchorTabId) host.browserNavigationController.cancelTab(anchorTabId);
  if (!host.isSessionOperating(sessionId)) return false;
  try {
    host.browserRuntime?.flagIntervention(sessionId, { ...meta, anchorTabId });
    return true;
  } catch (error) {
    host._browserLog(`flagIntervention(${sessionId}) failed: ${errorText(error)}`);
    return false;
  }
}

export function normalizeBrowserSurfaceOwner(value: unknown): string {
  return textOf(value).trim().slice(0, OWNER_ID_LIMIT);
}

export function canHide(host: BrowserWorkbench, sessionId: string, reason: string): boolean {
  return canHideBrowserSurface({ operating: host.isSessionOperating(sessionId), reason });
}

function leaveForeground(host: BrowserWorkbench): void {
  if (host.foregroundSessionKey) _markSessionBackgrounded(host, host.foregroundSessionKey);
  host.foregroundSessionKey = null;
}

/** The active page stays warm for a likely return; from here on the others are given up much sooner. */
function _markSessionBackgrounded(host: BrowserWorkbench, sessionId: string): void {
  const { browserSessionController: sessions } = host;
  const activeTabId = sessions.activeTabId(sessionId);
  for (const tabId of sessions.tabIds(sessionId)) {
    host._touchMaterializedView(tabId, tabId === activeTabId ? 'foreground-left' : 'session-backgrounded');
  }
}
