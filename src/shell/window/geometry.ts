/*
 * Works out where windows go and how large they are, by arithmetic alone and without touching a
 * window. A saved workspace passes through parseWorkspaceWindowState, which rejects or repairs the
 * stored value, and then restoredWorkspaceBounds, which fits it to the displays of today. The
 * other two bounds functions centre a login card or a new workspace in a given work area.
 */
import type { Display, Rectangle } from '../../engine/contract.js';

export interface Size {
  width: number;
  height: number;
}

export const LOGIN_CARD_WINDOW_SIZE: Size = { width: 400, height: 624 };
export const LOGIN_CARD_WINDOW_MIN_SIZE: Size = { width: 288, height: 450 };
export const WORKSPACE_WINDOW_SIZE: Size = { width: 1220, height: 800 };
export const WORKSPACE_MIN_SIZE: Size = { width: 900, height: 620 };
/** A saved place counts only when this much of the window shows, in both directions, on one display. */
const WORKSPACE_WINDOW_MIN_VISIBLE = 48;

/**
 * parseWorkspaceWindowState gives x and y together or not at all.
 */
export interface WorkspaceWindowState extends Size {
  x?: number;
  y?: number;
  isMaximized: boolean;
}

/** Null for anything that does not tell at least a size. */
export function parseWorkspaceWindowState(saved: unknown): WorkspaceWindowState | null {
  if (typeof saved !== 'object' || saved === null) return null;
  const { x, y, width, height, isMaximized } = saved as Record<string, unknown>;
  // Text such as '900', NaN and infinity all count as no size. A size that is merely too small is
  // raised: a width of 500 becomes 900. Only a literal true counts as maximized.
  if (!isFiniteNumber(width) || !isFiniteNumber(height)) return null;
  return {
    width: Math.max(WORKSPACE_MIN_SIZE.width, Math.round(width)),
    height: Math.max(WORKSPACE_MIN_SIZE.height, Math.round(height)),
    isMaximized: isMaximized === true,
    ...(isFiniteNumber(x) && isFiniteNumber(y) ? { x: Math.round(x), y: Math.round(y) } : {}),
  };
}

/** Where a saved window can be today; without a position when its old place is on no display any more. */
export function restoredWorkspaceBounds(
  state: WorkspaceWindowState | null,
  displays: readonly Pick<Display, 'workArea'>[],
): (Size & { x?: number; y?: number }) | null {
  if (!state) return null;
  const areas = displays
    .map(({ workArea }) => workArea)
    .filter((area) => area && isFiniteNumber(area.width) && isFiniteNumber(area.height));
  // The upper limit is applied last and wins: with a least width of 900 and a widest display of
  // 800, the result is 800. Without displays the saved value stays, since Math.max of nothing is
  // minus infinity.
  const fit = (saved: number, least: number, most: number[]) =>
    most.length ? Math.min(Math.max(saved, least), Math.max(...most)) : saved;
  const width = fit(
    state.width,
    WORKSPACE_MIN_SIZE.width,
    areas.map((area) => area.width),
  );
  const height = fit(
    state.height,
    WORKSPACE_MIN_SIZE.height,
    areas.map((area) => area.height),
  );
  const { x, y } = state;
  if (!isFiniteNumber(x) || !isFiniteNumber(y)) return { width, height };
  const place = { x, y, width, height };
  // The place is judged with the fitted size, and is either kept as it was or dropped, never
  // shifted.
  return areas.some((area) => showsEnough(place, area)) ? place : { width, height };
}

/**
 * The overlap is negative when the two lie apart, so that fails as well. A window at x 1880 and
 * 1220 wide shows 1920 - 1880 = 40 on a display that spans 0 to 1920: less than 48, so it doesn't
 * count.
 */
function showsEnough(window: Rectangle, area: Rectangle): boolean {
  const across = Math.min(window.x + window.width, area.x + area.width) - Math.max(window.x, area.x);
  const down = Math.min(window.y + window.height, area.y + area.height) - Math.max(window.y, area.y);
  return across >= WORKSPACE_WINDOW_MIN_VISIBLE && down >= WORKSPACE_WINDOW_MIN_VISIBLE;
}

/** The card shrinks with a small display down to its floor, and never grows. */
export function loginCardBounds(workArea: Rectangle): Rectangle {
  const { width, height } = LOGIN_CARD_WINDOW_SIZE;
  // One factor for both sides keeps the card's proportions. In a work area of 1280 by 500 the
  // height decides: 500 / 624 is about 0.80, which gives 321 by 500.
  const scale = Math.min(
    1,
    Math.max(LOGIN_CARD_WINDOW_MIN_SIZE.width, workArea.width) / width,
    Math.max(LOGIN_CARD_WINDOW_MIN_SIZE.height, workArea.height) / height,
  );
  return centred({ width: Math.round(width * scale), height: Math.round(height * scale) }, workArea);
}

/**
 * Each side is cut on its own, so the proportions may change, and the workspace minimum is not
 * applied here.
 */
export function defaultWorkspaceBounds(workArea: Rectangle): Rectangle {
  const { width, height } = WORKSPACE_WINDOW_SIZE;
  return centred({ width: Math.min(width, workArea.width), height: Math.min(height, workArea.height) }, workArea);
}

/**
 * The area's own origin is added because a display need not start at 0: a card 400 wide in an area
 * at x 1920, 1280 wide, lands at 1920 + 440 = 2360.
 */
function centred({ width, height }: Size, area: Rectangle): Rectangle {
  return {
    x: Math.round(area.x + (area.width - width) / 2),
    y: Math.round(area.y + (area.height - height) / 2),
    width,
    height,
  };
}

export function isWorkspaceSize({ width, height }: Size): boolean {
  return width >= WORKSPACE_MIN_SIZE.width && height >= WORKSPACE_MIN_SIZE.height;
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}
