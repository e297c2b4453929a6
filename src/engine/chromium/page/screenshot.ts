import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { Host } from '../host/host.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { callText, evaluateApart } from '../protocol/page-script.js';
import {
  type PagePart as Area,
  bringBackScrollBars,
  joinTiles,
  scrollBack,
  showPart,
  type Tile,
  undrawnFrames,
} from './joined-picture.page.js';
import type { Page } from './page.js';
import { nextFrameDrawn } from './painting.page.js';

type Request = Protocol.Page.CaptureScreenshotRequest;

const LATEST_MS = 1000;
/** In pixels. Of a page without an end, the beginning will do. */
const LONGEST_EDGE = 32_000;
const MOST_PIXELS = 2 ** 25;

/**
 * Of a view, Chromium gives pictures only as large as the view itself; what lies beyond comes out as a repetition. And it
 * takes a clip in the view's own pixels, which are not the page's once that is zoomed.
 */
export async function takeScreenshot(
  page: Page,
  host: Host,
  { clip, captureBeyondViewport, ...form }: Request,
  session: ProtocolSession,
): Promise<Protocol.Page.CaptureScreenshotResponse> {
  const inPage = (script: string) => page.ask((own) => evaluateApart(own, page.targetId, script));
  const take = (request: Request) =>
    page.painting.during(async () => {
      if (page.frames.hasForeign) await soon(page.ask((own) => page.frames.drawn(own)));
      return session.send('Page.captureScreenshot', request);
    });
  const viewport = page.emulatedViewport;
  if (!clip && !captureBeyondViewport && !viewport) return take(form);

  const zoom = page.getZoomFactor();
  const { fills, isEmpty, bounds } = page.surface;
  const view = fills || isEmpty ? ((await host.ask('size')) as Area) : bounds;
  const { cssLayoutViewport, cssContentSize } = await session.send('Page.getLayoutMetrics');
  const { pageX: x, pageY: y, clientWidth, clientHeight } = cssLayoutViewport;
  // While such a picture is taken, a page has no scroll bars and is laid out for the whole viewport.
  const [width, height] = [(viewport?.width || view.width) / zoom, (viewport?.height || view.height) / zoom];
  const whole = { ...cssContentSize, width: Math.max(cssContentSize.width, Math.floor(width)), scale: 1 };
  const { scale = 1, ...area } = clip ?? (captureBeyondViewport ? whole : { x, y, width, height, scale: zoom });
  const takePart = (part: Area, request: Request) => {
    const inView = { x: part.x * zoom, y: part.y * zoom, width: part.width * zoom, height: part.height * zoom };
    return take({ ...request, clip: { ...inView, scale: scale / zoom } });
  };
  const density = Math.max(1, viewport?.deviceScaleFactor || 1);
  const largest = {
    width: Math.floor(view.width / density) / scale,
    height: Math.floor(view.height / density) / scale,
  };
  const fits = area.width <= largest.width && area.height <= largest.height;
  const isInView =
    area.x >= x && area.y >= y && area.x + area.width <= x + clientWidth && area.y + area.height <= y + clientHeight;
  const beyond = { captureBeyondViewport: Boolean(!fits || !isInView || viewport) };
  const isSeen = page.surface.isSeen && !viewport;
  // Chromium moves the page about for it, in front of the user.
  if (isSeen) await host.ask('cover', page.id, (await take({ format: 'png', optimizeForSpeed: true })).data);
  try {
    if (fits) return await takePart(area, { ...form, ...beyond });
    const takePiece = async (piece: Area) =>
      (await takePart(piece, { format: 'png', optimizeForSpeed: true, ...beyond })).data;
    return { data: await takeInPieces({ area, scale, largest, form, takePiece, inPage }) };
  } finally {
    if (beyond.captureBeyondViewport) await soon(inPage(callText(bringBackScrollBars)));
    if (isSeen) await soon(inPage(callText(nextFrameDrawn)));
    if (isSeen) await soon(host.ask('uncover', page.id));
  }
}

interface LargePicture {
  /** In CSS pixels of the document. */
  area: Area;
  /** Pixels of the picture for each of them. */
  scale: number;
  largest: Pick<Area, 'width' | 'height'>;
  form: Request;
  takePiece(piece: Area): Promise<string>;
  inPage(script: string): Promise<unknown>;
}

async function takeInPieces({ area, scale, largest, form, takePiece, inPage }: LargePicture): Promise<string> {
  const width = Math.min(area.width * scale, LONGEST_EDGE);
  const height = Math.min(area.height * scale, LONGEST_EDGE, Math.floor(MOST_PIXELS / width));
  const tiles: Tile[] = [];
  const cover = async (region: Area, prepare?: (piece: Area) => Promise<unknown>) => {
    for (const piece of pieces(region, largest.width, largest.height)) {
      await prepare?.(piece);
      const place = { x: (piece.x - area.x) * scale, y: (piece.y - area.y) * scale, width: piece.width * scale };
      tiles.push({ data: await takePiece(piece), ...place });
    }
  };
  await cover({ ...area, width: width / scale, height: height / scale });
  const { frames, scrolled } = (await inPage(callText(undrawnFrames))) as ReturnType<typeof undrawnFrames>;
  for (const frame of frames) await cover(frame, (piece) => inPage(callText(showPart, piece)));
  if (frames.length) await inPage(callText(scrollBack, ...scrolled));
  // In the page's own process: it takes a while, and the window must not stand still for it.
  const look = { format: form.format ?? 'png', quality: form.quality };
  return String(await inPage(callText(joinTiles, tiles, { width, height }, look)));
}

/** What a picture can do without is waited for, but not for ever. */
async function soon(work: Promise<unknown>): Promise<void> {
  await Promise.race([work.catch(() => {}), sleep(LATEST_MS, undefined, { ref: false })]);
}

function* pieces({ x: left, y: top, width, height }: Area, stepX: number, stepY: number): Generator<Area> {
  for (let y = top; y < top + height; y += stepY) {
    for (let x = left; x < left + width; x += stepX) {
      yield { x, y, width: Math.min(stepX, left + width - x), height: Math.min(stepY, top + height - y) };
    }
  }
}
