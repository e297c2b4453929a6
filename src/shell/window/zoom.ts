/*
 * Converts between zoom levels and percentages, and sets, saves and restores the window's level. A
 * change is clamped, applied, reported to the page and then stored there; restoring reads the
 * stored text and applies it without a report. Both reach the storage by running a function's
 * source text inside the page.
 */
import { errorText } from '../../base/text.js';
import type { ZoomState } from '../../bridge/index.js';
import type { BrowserWindow } from '../../engine/contract.js';
import { readZoomLevel, storeZoomLevel } from './zoom.page.js';

/** The page's local storage keeps the level, so it outlives reloads without a file of ours. */
const ZOOM_STORAGE_KEY = 'quor:desktop:zoomLevel';
const ZOOM_FACTOR_BASE = 1.2;
const MIN_ZOOM_LEVEL = -9;
const MAX_ZOOM_LEVEL = 9;
export const ZOOM_STEP = 0.1;

export function clampZoomLevel(level: number): number {
  // NaN would pass through Math.min and Math.max, so what isn't finite becomes 0, the normal size.
  // A level of 12 becomes 9.
  return Number.isFinite(level) ? Math.min(MAX_ZOOM_LEVEL, Math.max(MIN_ZOOM_LEVEL, level)) : 0;
}

export function zoomLevelToPercent(level: number): number {
  // Each whole level is a factor of 1.2: level 1 gives 120, level -1 gives 83. The limits give 516
  // and 19.
  return Math.round(ZOOM_FACTOR_BASE ** clampZoomLevel(level) * 100);
}

export function percentToZoomLevel(percent: number): number {
  if (!Number.isFinite(percent) || percent <= 0) return 0;
  // The inverse by logarithms: 144 gives 2. Percentages are rounded, so there and back isn't
  // exact: level 0.1 shows as 102, which gives about 0.109.
  return clampZoomLevel(Math.log(percent / 100) / Math.log(ZOOM_FACTOR_BASE));
}

export function zoomStateOf(window: BrowserWindow | null): ZoomState {
  const level = window && !window.isDestroyed() ? window.webContents.getZoomLevel() : 0;
  return { level, percent: zoomLevelToPercent(level) };
}

export function setAndPersistZoomLevel(window: BrowserWindow | null, level: number, log: (text: string) => void): void {
  if (!window || window.isDestroyed()) return;
  const page = window.webContents;
  const next = clampZoomLevel(level);
  page.setZoomLevel(next);
  page.send('quor:zoom:changed', { level: next, percent: zoomLevelToPercent(next) } satisfies ZoomState);
  // JSON.stringify turns both arguments into quoted literals for the script.
  const store = `(${storeZoomLevel})(${JSON.stringify(ZOOM_STORAGE_KEY)}, ${JSON.stringify(String(next))})`;
  // Not awaited: the zoom is already applied, and a failure only costs the saved level.
  page.executeJavaScript(store).catch((error) => log(`[zoom] persist failed: ${errorText(error)}`));
}

/** Silently: a page asks for its zoom when it needs it. */
export async function restorePersistedZoomLevel(
  window: BrowserWindow | null,
  log: (text: string) => void,
): Promise<void> {
  if (!window || window.isDestroyed()) return;
  try {
    const stored = await window.webContents.executeJavaScript(
      `(${readZoomLevel})(${JSON.stringify(ZOOM_STORAGE_KEY)})`,
    );
    // The window can be destroyed during the wait, hence the second test. A stored '0' is a
    // non-empty text and is applied; text that is no number ends as 0.
    if (stored && !window.isDestroyed()) window.webContents.setZoomLevel(clampZoomLevel(Number(stored)));
  } catch (error) {
    log(`[zoom] restore failed: ${errorText(error)}`);
  }
}
