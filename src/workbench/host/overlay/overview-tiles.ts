/*
 * Turns the UI's list of tiles into native views placed on the board. A full update shows the
 * listed pages, detaches the rest, then replaces the stored ids and rects and lays a catcher over
 * each tile; a refresh reuses the stored rect when a session changes tabs. Stacking follows call
 * order in both: page, catcher, scrim.
 */
import { textOf } from '../../../base/text.js';
import { fieldsOf } from '../../../bridge/index.js';
import type { WebContentsView } from '../../../engine/contract.js';
import type { SurfaceRect } from '../../model/index.js';
import { boundsOf, followFitZoom } from '../pane.js';
import { type BrowserWorkbench, sessionOf } from '../workbench.js';
import { _reconcileOverviewCatchers, _showOverviewCatcher } from './click-catchers.js';
import { ensureScrimOnTop } from './scrim.js';

interface LiveTile {
  rect: SurfaceRect;
  openTarget: string;
}

/**
 * Floats the active pages of these sessions over their tiles on the UI's board, several at once, and takes every other
 * page away but that of the session in front.
 */
export function setOverviewLiveTiles(host: BrowserWorkbench, tiles: unknown): true {
  // Copied because the host's set is cleared and refilled below, while the old membership still
  // tells which sessions joined and which left.
  const before = new Set(host.overviewTileIds);
  const live = new Map<string, LiveTile>();
  const shown = new Set<WebContentsView>();
  for (const tile of Array.isArray(tiles) ? tiles : []) {
    const { id, storageId, rect } = fieldsOf(tile);
    const sessionId = textOf(id);
    const tabId = host.activeViewId(sessionId);
    const view = host.browserViews.get(tabId);
    // Showing comes last in the chain, so an entry without session, rect or view touches no page.
    // A skipped session counts as having no tile, even if it had one before.
    if (!sessionId || !rect || !view || !_showTileView(host, view, rect as SurfaceRect)) continue;
    if (!before.has(sessionId)) host._touchMaterializedView(tabId, 'overview-live');
    shown.add(view);
    live.set(sessionId, { rect: rect as SurfaceRect, openTarget: textOf(storageId) || sessionId });
  }

  const { foregroundSessionKey } = host;
  if (foregroundSessionKey) {
    // The session in front keeps its page attached even when it has no tile.
    const inFront = host.browserViews.get(host.activeViewId(foregroundSessionKey));
    if (inFront) shown.add(inFront);
  }
  for (const view of host.browserViews.values()) if (!shown.has(view)) host.browserViewLifecycle.detach(view);
  for (const sessionId of before) {
    if (!live.has(sessionId)) host._touchMaterializedView(host.activeViewId(sessionId), 'overview-left');
  }

  // Both are refilled from the same entries, so each id in the set has its rect, as a later
  // refresh requires.
  host.overviewTileIds.clear();
  host.overviewTileRects.clear();
  for (const [sessionId, { rect, openTarget }] of live) {
    host.overviewTileIds.add(sessionId);
    host.overviewTileRects.set(sessionId, rect);
    _showOverviewCatcher(host, sessionId, rect, openTarget);
  }
  _reconcileOverviewCatchers(host, host.overviewTileIds);
  // Raising the catchers has put them above a visible scrim, so it must go back on top last.
  ensureScrimOnTop(host);
  return true;
}

/** Lets a live tile follow its session to another tab. */
export function refreshOverviewTileFor(host: BrowserWorkbench, sessionId: string): void {
  const rect = host.overviewTileRects.get(sessionId);
  if (!rect || !host.overviewTileIds.has(sessionId)) return;
  const activeTabId = host.activeViewId(sessionId);
  // Runs before the new tab's view is looked up, so the former page leaves the tile even when the
  // new tab has no view yet.
  for (const [tabId, view] of host.browserViews) {
    if (sessionOf(tabId) === sessionId && tabId !== activeTabId) host.browserViewLifecycle.detach(view);
  }
  const view = host.browserViews.get(activeTabId);
  if (!view) return;
  _showTileView(host, view, rect);
  // The page may have come to lie above its catcher.
  _showOverviewCatcher(host, sessionId, rect);
  ensureScrimOnTop(host);
}

function _showTileView(host: BrowserWorkbench, view: WebContentsView, rect: SurfaceRect): boolean {
  const bounds = boundsOf(rect);
  // Comparing with false also turns away a view without web contents, for which the optional call
  // gives undefined.
  if (view.webContents?.isDestroyed() !== false || bounds.width === 0 || bounds.height === 0) return false;
  view.setBounds(bounds);
  followFitZoom(host, view, bounds);
  return host.browserViewLifecycle.show(view);
}
