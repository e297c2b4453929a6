import { callText } from '../../../base/page-script.js';
import { errorText } from '../../../base/text.js';
import type { Picture, Rectangle, WebContents, WebContentsView } from '../../../engine/contract.js';
import type { SurfaceRect } from '../../model/index.js';
import type { BrowserWorkbench } from '../workbench.js';
import { hasNoOperatingVisuals } from './operating-visuals.page.js';

/** Sharp enough for a card of 400 pixels on a dense display. */
const STILL = { format: 'jpeg', quality: 82, maxWidth: 960 } as const;
/** The UI waits for the answer, and a page that hangs gives none. */
const ANSWER_LIMIT_MS = 4000;

/** All that decides what a live tile shows. A still is kept only when none of it changed while it was taken. */
interface OverviewCaptureTarget {
  sessionId: string;
  tabId: string;
  view: WebContentsView;
  page: WebContents;
  rect: Rectangle;
  viewEpoch: number;
  documentRevision: number;
  controlRevision: number;
}

/**
 * A still of the session in front, for the moment before the user leaves it. The UI keeps stills, so none may show the
 * agent's frame or cursor; in doubt there is none.
 */
export async function captureBrowserThumbnail(host: BrowserWorkbench, sessionId: string): Promise<string | null> {
  const isSafe = () => !isSessionThumbnailCaptureUnsafe(host, sessionId);
  if (!sessionId || sessionId !== host.foregroundSessionKey || !isSafe()) return null;
  const page = host.livePage(host.activeViewId(sessionId));
  if (!page) return null;
  try {
    const picture = await inTime(page.capturePage(undefined, STILL));
    return isSafe() ? browserThumbnailDataUrl(picture) : null;
  } catch (error) {
    host._browserLog(`captureThumbnail failed: ${errorText(error)}`);
    return null;
  }
}

/** The last frame of a live tile, which the UI shows in the tile's place. */
export async function captureOverviewBrowserThumbnail(
  host: BrowserWorkbench,
  sessionId: string,
): Promise<string | null> {
  try {
    const target = currentOverviewThumbnailTarget(host, sessionId);
    if (!target) return null;
    const isCurrent = () => isOverviewThumbnailTargetCurrent(host, target);
    const isClean = () => overviewThumbnailVisualsAreClean(target.page);
    if (!(await isClean()) || !isCurrent()) return null;
    const picture = await inTime(target.page.capturePage(undefined, STILL));
    const isSound = isCurrent() && (await isClean()) && isCurrent();
    return isSound ? browserThumbnailDataUrl(picture) : null;
  } catch (error) {
    host._browserLog(`captureOverviewThumbnail failed: ${errorText(error)}`);
    return null;
  }
}

function currentOverviewThumbnailTarget(host: BrowserWorkbench, sessionId: string): OverviewCaptureTarget | null {
  const tabId = host.activeViewId(sessionId);
  const view = host.browserViews.get(tabId);
  const page = host.livePage(tabId);
  const rect = normalizedOverviewThumbnailRect(host.overviewTileRects.get(sessionId));
  if (!view || !page || !rect) return null;
  const target: OverviewCaptureTarget = {
    sessionId,
    tabId,
    view,
    page,
    rect,
    viewEpoch: host.viewEpochById.get(tabId) ?? 0,
    documentRevision: host.documentRevisionByView.get(tabId) ?? 0,
    controlRevision: overviewThumbnailControlRevision(host, sessionId),
  };
  return isOverviewThumbnailTargetCurrent(host, target) ? target : null;
}

function isOverviewThumbnailTargetCurrent(host: BrowserWorkbench, target: OverviewCaptureTarget): boolean {
  const { sessionId, tabId, view, page, rect } = target;
  return (
    !isSessionThumbnailCaptureUnsafe(host, sessionId) &&
    host.overviewTileIds.has(sessionId) &&
    host.activeViewId(sessionId) === tabId &&
    host.browserViews.get(tabId) === view &&
    !page.isDestroyed() &&
    host.browserViewLifecycle.isAttached(view) &&
    view.getVisible?.() !== false &&
    (host.viewEpochById.get(tabId) ?? 0) === target.viewEpoch &&
    (host.documentRevisionByView.get(tabId) ?? 0) === target.documentRevision &&
    overviewThumbnailControlRevision(host, sessionId) === target.controlRevision &&
    isOverviewThumbnailRectOnScreen(host, rect) &&
    sameOverviewThumbnailRect(normalizedOverviewThumbnailRect(host.overviewTileRects.get(sessionId)), rect) &&
    sameOverviewThumbnailRect(normalizedOverviewThumbnailRect(view.getBounds()), rect)
  );
}

/** The agent works in the session, or its frame is just being drawn or taken away. */
function isSessionThumbnailCaptureUnsafe(host: BrowserWorkbench, sessionId: string): boolean {
  return (
    host.isSessionOperating(sessionId) || host.browserRuntime?.isOperatingVisualTransitionPending(sessionId) === true
  );
}

function overviewThumbnailControlRevision(host: BrowserWorkbench, sessionId: string): number {
  return host.browserRuntime?.controlState(sessionId).revision ?? 0;
}

/** A page that can't be asked can't prove that the agent's frame is gone. */
async function overviewThumbnailVisualsAreClean(page: WebContents): Promise<boolean> {
  try {
    return (await inTime(page.executeJavaScript(callText(hasNoOperatingVisuals)))) === true;
  } catch {
    return false;
  }
}

/** Unlike the places of pages, one with a missing field is none. */
export function normalizedOverviewThumbnailRect(rect: Partial<SurfaceRect> | null | undefined): Rectangle | null {
  const [x, y, width, height] = [rect?.x, rect?.y, rect?.width, rect?.height].map((value) => Math.round(Number(value)));
  const isValid = [x, y, width, height].every(Number.isFinite) && width! > 0 && height! > 0;
  return isValid ? { x: x!, y: y!, width: width!, height: height! } : null;
}

function isOverviewThumbnailRectOnScreen({ mainWindow }: BrowserWorkbench, rect: Rectangle): boolean {
  if (!mainWindow?.isVisible() || mainWindow.isMinimized()) return false;
  const [width, height] = mainWindow.getContentSize();
  return rect.x < width && rect.y < height && rect.x + rect.width > 0 && rect.y + rect.height > 0;
}

function sameOverviewThumbnailRect(one: Rectangle | null, other: Rectangle | null): boolean {
  if (!one || !other) return false;
  return one.x === other.x && one.y === other.y && one.width === other.width && one.height === other.height;
}

function browserThumbnailDataUrl({ width, height, bytes }: Picture): string | null {
  return width && height ? `data:image/jpeg;base64,${bytes.toString('base64')}` : null;
}

async function inTime<T>(answer: Promise<T>): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('The page does not answer')), ANSWER_LIMIT_MS);
  });
  try {
    return await Promise.race([answer, late]);
  } finally {
    clearTimeout(timer);
  }
}
