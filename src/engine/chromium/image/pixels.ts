/** A decoded picture: RGBA, 8 bits each, not premultiplied, rows without gaps. */
export interface Pixels {
  readonly width: number;
  readonly height: number;
  readonly data: Uint8Array;
}

/** Pictures above this (256 MB of RGBA) are refused: a few hostile bytes may claim any size. */
const MAX_PIXELS = 2 ** 26;

export function createPixels(width: number, height: number): { width: number; height: number; data: Uint8Array } {
  if (!(width >= 1 && height >= 1 && width * height <= MAX_PIXELS)) {
    throw new RangeError(`A picture can't have ${width} × ${height} pixels`);
  }
  return { width, height, data: new Uint8Array(width * height * 4) };
}

export function isOpaque({ data }: Pixels): boolean {
  for (let at = 3; at < data.length; at += 4) if (data[at] !== 255) return false;
  return true;
}
