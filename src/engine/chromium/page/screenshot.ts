import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { Host } from '../host/host.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { callText, evaluateApart } from '../protocol/page-script.js';
import {
  type PagePart as Area,
  joinTiles,
  scrollBack,
  showPart,
  type Tile,
  undrawnFrames,
} from './joined-picture.page.js';
import type { Page } from './page.js';

type Request = Protocol.Page.CaptureScreenshotRequest;

const LATEST_FRAMES_MS = 1000;
/** In pixels. Of a page without an end, the beginning will do. */
const LONGEST_EDGE = 32_000;
const MOST_PIXELS = 2 ** 25;

/** Viewports that are not as large as their views, as the page's client has set them. */
const emulated = new WeakMap<Page, Protocol.Emulation.SetDeviceMetricsOverrideRequest>();

export function noteEmulation(page: Page, method: string, params: object): void {
  if (method === 'Emulation.setDeviceMetricsOverride') {
    emulated.set(page, params as never);
    page.debugger.once('detach', () => emulated.delete(page));
  }
  if (method === 'Emulation.clearDeviceMetricsOverride') emulated.delete(page);
}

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
      if (page.frames.hasForeign) {
        const drawn = page.ask((own) => page.frames.drawn(own)).catch(() => {});
        await Promise.race([drawn, sleep(LATEST_FRAMES_MS, undefined, { ref: false })]);
      }
      return session.send('Page.captureScreenshot', request);
    });
  const viewport = emulated.get(page);
  if (!clip && !captureBeyondViewport && !viewport) return take(form);
  const zoom = page.getZoomFactor();
  const { fills, isEmpty, bounds } = page.surface;
  const view = fills || isEmpty ? ((await host.ask('size')) as Area) : bounds;
  const { cssLayoutViewport, cssContentSize } = await session.send('Page.getLayoutMetrics');
  // While its picture is taken, a page has no scroll bars and is laid out for the whole viewport.
  const [width, height] = [(viewport?.width || view.width) / zoom, (viewport?.height || view.height) / zoom];
  const shown = { x: cssLayoutViewport.pageX, y: cssLayoutViewport.pageY, width, height, scale: zoom };
  const whole = { ...cssContentSize, width: Math.max(cssContentSize.width, Math.floor(width)), scale: 1 };
  const { scale = 1, ...area } = clip ?? (captureBeyondViewport ? whole : shown);
  const density = Math.max(1, viewport?.deviceScaleFactor || 1);
  const largest = { width: Math.floor(view.width / density), height: Math.floor(view.height / density) };
  const takePart = ({ x, y, width, height }: Area, request: Request) => {
    const inView = { x: x * zoom, y: y * zoom, width: width * zoom, height: height * zoom, scale: scale / zoom };
    return take({ ...request, clip: inView, captureBeyondViewport: true });
  };
  const size = { width: Math.min(area.width * scale, LONGEST_EDGE), height: area.height * scale };
  if (size.width <= largest.width && size.height <= largest.height) return takePart(area, form);
  size.height = Math.min(size.height, LONGEST_EDGE, Math.floor(MOST_PIXELS / size.width));

  const tiles: Tile[] = [];
  const cover = async (region: Area, prepare?: (piece: Area) => Promise<unknown>) => {
    for (const piece of pieces(region, largest.width / scale, largest.height / scale)) {
      await prepare?.(piece);
      const { data } = await takePart(piece, { format: 'png', optimizeForSpeed: true });
      tiles.push({ data, x: (piece.x - area.x) * scale, y: (piece.y - area.y) * scale, width: piece.width * scale });
    }
  };
  await cover({ ...area, width: size.width / scale, height: size.height / scale });
  const { frames, scrolled } = (await inPage(callText(undrawnFrames))) as ReturnType<typeof undrawnFrames>;
  for (const frame of frames) await cover(frame, (piece) => inPage(callText(showPart, piece)));
  if (frames.length) await inPage(callText(scrollBack, ...scrolled));
  // In the page's own process: it takes a while, and the window must not stand still for it.
  const join = callText(joinTiles, tiles, size, { format: form.format ?? 'png', quality: form.quality });
  return { data: String(await inPage(join)) };
}

function* pieces({ x: left, y: top, width, height }: Area, stepX: number, stepY: number): Generator<Area> {
  for (let y = top; y < top + height; y += stepY) {
    for (let x = left; x < left + width; x += stepX) {
      yield { x, y, width: Math.min(stepX, left + width - x), height: Math.min(stepY, top + height - y) };
    }
  }
}
