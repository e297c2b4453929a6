import type { Rectangle, WebContentsView } from '../../engine/contract.js';
import type { SurfaceRect } from '../model/index.js';
import type { BrowserWorkbench } from './workbench.js';

/** A smaller change of the zoom is not worth the page's new layout while a pane is being resized. */
const ZOOM_STEP = 0.02;
const CORNER_RADIUS = 10;

/** The UI's rectangle as bounds of a native view; what is missing counts as 0. */
export function boundsOf(rect: Partial<SurfaceRect>): Rectangle {
  return {
    x: whole(rect.x),
    y: whole(rect.y),
    width: Math.max(0, whole(rect.width)),
    height: Math.max(0, whole(rect.height)),
  };
}

/**
 * Where a session's page will be shown: its own last place, else that of another session, else the whole window. A page
 * without a size can neither lay itself out nor be captured.
 */
export function paneBounds(host: BrowserWorkbench, sessionId: string): Rectangle {
  const known = [...host.lastHostRect.values(), host.lastHostRect.get(sessionId)];
  const pane = known.map((rect) => boundsOf(rect ?? {})).findLast(({ width, height }) => width > 0 && height > 0);
  if (pane) return pane;
  const [width, height] = host.mainWindow?.getContentSize() ?? [0, 0];
  return { x: 0, y: 0, width, height };
}

export function roundCorners(view: WebContentsView): void {
  try {
    view.setBorderRadius?.(CORNER_RADIUS);
  } catch {
    // Square corners do.
  }
}

/** A page in a narrow pane is shown smaller, never larger. */
export function _fitZoom(host: BrowserWorkbench, width: number): number {
  return Math.min(1, width / host.limits.fitViewportWidth);
}

/** Needed again after each navigation: engines remember the zoom by host, not by page. */
export function applyFitZoom(host: BrowserWorkbench, view: WebContentsView): void {
  try {
    const { width } = view.getBounds();
    if (width > 0) view.webContents?.setZoomFactor(_fitZoom(host, width));
  } catch {
    // A page that is going away needs no zoom.
  }
}

/** Keeps up with a pane that changes its size on every frame. */
export function followFitZoom(host: BrowserWorkbench, view: WebContentsView, { width, height }: Rectangle): void {
  if (width <= 0 || height <= 0) return;
  try {
    const page = view.webContents;
    const zoom = _fitZoom(host, width);
    if (page && !page.isDestroyed() && Math.abs(zoom - page.getZoomFactor()) >= ZOOM_STEP) page.setZoomFactor(zoom);
  } catch {
    // The place counts, not the scale.
  }
}

function whole(value: unknown): number {
  const number = Number(value);
  return Number.isFinite(number) ? Math.round(number) || 0 : 0;
}
