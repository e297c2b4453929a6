import type { Protocol } from 'devtools-protocol';
import type { Host } from '../host/host.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { callText, evaluateApart } from '../protocol/page-script.js';
import { joinTiles, type Tile } from './joined-picture.page.js';
import type { Page } from './page.js';

type Request = Protocol.Page.CaptureScreenshotRequest;
type Area = Omit<Protocol.Page.Viewport, 'scale'>;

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
  const take = (request: Request) => page.painting.during(() => session.send('Page.captureScreenshot', request));
  if (!clip && !captureBeyondViewport) return take(form);
  const area: Area = clip ?? (await session.send('Page.getLayoutMetrics')).cssContentSize;
  const scale = clip?.scale || 1;
  const zoom = page.getZoomFactor();
  const part = ({ x, y, width, height }: Area): Request => ({
    clip: { x: x * zoom, y: y * zoom, width: width * zoom, height: height * zoom, scale: scale / zoom },
    captureBeyondViewport: true,
  });
  const { fills, isEmpty, bounds } = page.surface;
  const size = fills || isEmpty ? ((await host.ask('size')) as Area) : bounds;
  const whole = { width: area.width * scale, height: area.height * scale };
  if (whole.width <= size.width && whole.height <= size.height) return take({ ...form, ...part(area) });

  whole.width = Math.min(whole.width, LONGEST_EDGE);
  whole.height = Math.min(whole.height, LONGEST_EDGE, Math.floor(MOST_PIXELS / whole.width));
  const tiles: Tile[] = [];
  for (let y = 0; y < whole.height; y += size.height) {
    for (let x = 0; x < whole.width; x += size.width) {
      const width = Math.min(size.width, whole.width - x);
      const height = Math.min(size.height, whole.height - y);
      const place = { x: area.x + x / scale, y: area.y + y / scale, width: width / scale, height: height / scale };
      const { data } = await take({ ...part(place), format: 'png', optimizeForSpeed: true });
      tiles.push({ data, x, y, width });
    }
  }
  const join = callText(joinTiles, tiles, whole, { format: form.format ?? 'png', quality: form.quality });
  // In the page's own process: it takes a while, and the window must not stand still for it.
  return { data: String(await page.ask((own) => evaluateApart(own, page.targetId, join))) };
}
