/*
 * Keeps at most one clear overlay per session, which takes click and wheel in place of the page in
 * the live tile. The host finds the view by session in one map and, by the id of its web contents,
 * what a click opens in another; showing fills both, destroying empties both.
 */
import type { SurfaceRect } from '../../model/index.js';
import type { BrowserWorkbench } from '../workbench.js';
import { buildOverlayView, isOverlayAlive, raiseOverlayView, removeOverlayView } from './overlay-view.js';

/** Lays the session's click catcher over its live tile. Without an open target it keeps the one that it had. */
export function _showOverviewCatcher(
  host: BrowserWorkbench,
  sessionId: string,
  rect: SurfaceRect | undefined,
  openTarget?: string,
): void {
  if (!host.mainWindow || !rect) return;
  const view = _ensureOverviewCatcher(host, sessionId);
  const { id } = view.webContents!;
  const targets = host.overviewCatcherOpenTarget;
  // With session 's1', a first call without a target stores 's1'; once 'b7' is stored, such a call
  // keeps 'b7'. An empty string counts as no target.
  targets.set(id, openTarget || targets.get(id) || sessionId);
  raiseOverlayView(host, view, rect);
}

export function destroyOverviewCatcher(host: BrowserWorkbench, sessionId: string): void {
  const view = host.overviewCatchers.get(sessionId);
  if (!view) return;
  host.overviewCatchers.delete(sessionId);
  const page = view.webContents;
  if (page) host.overviewCatcherOpenTarget.delete(page.id);
  removeOverlayView(host, view);
  host.browserViewLifecycle.dispose(view);
}

export function _reconcileOverviewCatchers(host: BrowserWorkbench, kept: ReadonlySet<string>): void {
  for (const sessionId of [...host.overviewCatchers.keys()]) {
    if (!kept.has(sessionId)) destroyOverviewCatcher(host, sessionId);
  }
}

function _ensureOverviewCatcher(host: BrowserWorkbench, sessionId: string) {
  const known = host.overviewCatchers.get(sessionId);
  if (isOverlayAlive(known)) return known;
  // Disposes of a crashed or destroyed predecessor, which nothing would reach once its map entry
  // is overwritten.
  destroyOverviewCatcher(host, sessionId);
  const view = buildOverlayView(host, { preload: 'overview-tile', background: 'transparent' });
  const page = view.webContents!;
  const { id } = page;
  // A view whose page is gone can't tell the id any more.
  page.once('destroyed', () => host.overviewCatcherOpenTarget.delete(id));
  host.overviewCatchers.set(sessionId, view);
  return view;
}
