import type { CaptureOptions, Picture, Rectangle } from '../../contract.js';
import type { Host } from '../host/host.js';
import { encodePicture } from '../host/pictures.js';
import type { Page } from './page.js';

/** Where a PNG tells its width and height. */
const PNG_SIZE = 16;

/**
 * Chromium could cut out and scale by itself as it takes the picture, but would do so in front of the user, and on a
 * scrolled page somewhere else.
 */
export async function capture(
  page: Page,
  host: Host,
  area: Rectangle | undefined,
  { maxWidth, format = 'png', quality }: CaptureOptions,
): Promise<Picture> {
  const { bounds, fills } = page.surface;
  if (!fills && (bounds.width === 0 || bounds.height === 0)) return { width: 0, height: 0, bytes: Buffer.alloc(0) };
  const data = await page.painting.whole(() => page.painting.take());
  const bytes = Buffer.from(data, 'base64');
  const [width, height] = [bytes.readUInt32BE(PNG_SIZE), bytes.readUInt32BE(PNG_SIZE + 4)];
  if (format === 'png' && !area && !(maxWidth && maxWidth < width)) return { width, height, bytes };
  if (!area) return encodePicture(host, data, { format, quality, maxWidth });
  const whole = fills ? ((await host.ask('size')) as { width: number }) : bounds;
  const ratio = width / whole.width;
  const inPixels = { x: area.x * ratio, y: area.y * ratio, width: area.width * ratio, height: area.height * ratio };
  return encodePicture(host, data, { format, quality, maxWidth, area: inPixels });
}
