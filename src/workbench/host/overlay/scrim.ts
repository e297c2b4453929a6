import type { SurfaceRect } from '../../model/index.js';
import type { BrowserWorkbench } from '../workbench.js';
import { buildOverlayView, isOverlayAlive, raiseOverlayView, removeOverlayView } from './overlay-view.js';

/** Dims the browser while the UI shows a dialog, which can't be drawn above a native page. The page stays live below. */
export function showBrowserScrim(host: BrowserWorkbench, rect: SurfaceRect | null): boolean {
  if (!host.mainWindow || !rect) return false;
  const view = ensureScrimView(host);
  host.scrimVisible = raiseOverlayView(host, view, rect);
  // The page below must not get what is typed either.
  if ([...host.browserViews.keys()].some((tabId) => host.livePage(tabId)?.isFocused())) view.webContents?.focus();
  return host.scrimVisible;
}

export function hideBrowserScrim(host: BrowserWorkbench): true {
  const { scrimView: view } = host;
  // One whose page has crashed would go on covering the browser.
  if (!isOverlayAlive(view)) return destroyBrowserScrim(host);
  host.scrimVisible = false;
  view.setVisible(false);
  removeOverlayView(host, view);
  return true;
}

export function destroyBrowserScrim(host: BrowserWorkbench): true {
  const { scrimView: view } = host;
  host.scrimVisible = false;
  host.scrimView = null;
  if (view) {
    removeOverlayView(host, view);
    host.browserViewLifecycle.dispose(view);
  }
  return true;
}

/** To be called after a page was shown or raised: views lie in the order in which they were added. */
export function ensureScrimOnTop(host: BrowserWorkbench): void {
  if (host.scrimVisible && isOverlayAlive(host.scrimView)) host.mainWindow?.contentView.addChildView(host.scrimView);
}

function ensureScrimView(host: BrowserWorkbench) {
  if (isOverlayAlive(host.scrimView)) return host.scrimView;
  destroyBrowserScrim(host);
  host.scrimView = buildOverlayView(host, { preload: 'scrim', background: 'rgba(0, 0, 0, 0.22)' });
  return host.scrimView;
}
