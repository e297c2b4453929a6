/** A piece of a picture: a PNG in base64, and where it belongs, in the picture's own measure. */
export interface Tile {
  data: string;
  x: number;
  y: number;
  width: number;
}

/** Answers the whole picture in base64. */
export async function joinTiles(
  tiles: Tile[],
  size: { width: number; height: number },
  { format, quality = 80 }: { format: string; quality?: number | undefined },
): Promise<string> {
  const images = await Promise.all(
    tiles.map(({ data }) =>
      createImageBitmap(new Blob([Uint8Array.from(atob(data), (character) => character.charCodeAt(0))])),
    ),
  );
  // A screen may have more pixels than it tells of.
  const ratio = images[0]!.width / tiles[0]!.width;
  const canvas = document.createElement('canvas');
  canvas.width = Math.round(size.width * ratio);
  canvas.height = Math.round(size.height * ratio);
  const context = canvas.getContext('2d')!;
  for (const [at, { x, y }] of tiles.entries()) {
    context.drawImage(images[at]!, Math.round(x * ratio), Math.round(y * ratio));
  }
  const picture = canvas.toDataURL(`image/${format}`, quality / 100);
  return picture.slice(picture.indexOf(',') + 1);
}

export interface PagePart {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Of other sites. */
export function countFramesInView(): number {
  return [...document.querySelectorAll('iframe')].filter((frame) => {
    const { left, top, right, bottom } = frame.getBoundingClientRect();
    const isInView = right > 0 && bottom > 0 && left < innerWidth && top < innerHeight;
    return isInView && frame.clientWidth && frame.clientHeight && !frame.contentDocument;
  }).length;
}

/** Frames of other sites that lie outside the viewport, in places of the document. Chromium doesn't draw them there. */
export function undrawnFrames(): { frames: PagePart[]; scrolled: [x: number, y: number] } {
  const mostFrames = 20;
  const frames: PagePart[] = [];
  for (const frame of document.querySelectorAll('iframe')) {
    const { left, top, right, bottom } = frame.getBoundingClientRect();
    const isInView = left >= 0 && top >= 0 && right <= innerWidth && bottom <= innerHeight;
    const [width, height] = [frame.clientWidth, frame.clientHeight];
    if (isInView || frame.contentDocument || !width || !height || frames.length === mostFrames) continue;
    frames.push({ x: left + frame.clientLeft + scrollX, y: top + frame.clientTop + scrollY, width, height });
  }
  return { frames, scrolled: [scrollX, scrollY] };
}

/** Brings a part of the document into the middle, where no bar at an edge covers it. */
export function showPart({ x, y, width, height }: PagePart): void {
  const [left, top] = [x + width / 2 - innerWidth / 2, y + height / 2 - innerHeight / 2];
  scrollTo({ left, top, behavior: 'instant' });
}

export function scrollBack(left: number, top: number): void {
  scrollTo({ left, top, behavior: 'instant' });
}

/** Chromium takes the scroll bars away for a picture beyond the viewport, and leaves it at that. */
export function bringBackScrollBars(): void {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(':root { overflow: hidden !important }');
  const sheets = document.adoptedStyleSheets;
  sheets.push(sheet);
  document.documentElement.getBoundingClientRect();
  sheets.splice(sheets.indexOf(sheet), 1);
}
