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
