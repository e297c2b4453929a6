/*
 * Makes PNG files for tests of a reader, together with the pixels that the reader has to return.
 * Each sample is computed from its position, so the file and the expected RGBA come from the same
 * rule but by separate ways. The rows are packed into bits, filtered, compressed and wrapped in
 * chunks, for each of the passes if the picture is interlaced.
 */
import { deflateSync } from 'node:zlib';

export interface PngFormat {
  /** As in the file: 0 grey, 2 RGB, 3 palette, 4 grey with alpha, 6 RGBA. */
  colour: number;
  /**
   * Bits for each sample, or for each palette index.
   */
  depth: number;
  interlaced?: boolean;
}

/**
 * Samples per pixel for each colour type. A palette picture has one, the index.
 */
const CHANNELS: Record<number, number> = { 0: 1, 2: 3, 3: 1, 4: 2, 6: 4 };
/**
 * The seven passes of an interlaced PNG as first column, first row, column step and row step:
 * '4088' starts at column 4 of row 0 and takes every eighth pixel both ways.
 */
const PASSES = ['0088', '4088', '0448', '2044', '0224', '1022', '0112'].map((pass) => [...pass].map(Number));

/** A picture of made-up samples that uses every row filter, and the RGBA that a reader must find in it. */
export function buildPng(format: PngFormat, width: number, height: number): { png: Buffer; expected: Uint8Array } {
  const { colour, depth, interlaced } = format;
  const channels = CHANNELS[colour]!;
  const highest = 2 ** depth - 1;
  const sample = (x: number, y: number, channel: number) => (x * 7919 + y * 104729 + channel * 31337 + x * y) & highest;
  // Only the first three entries are not opaque, with alpha 0, 90 and 180. That is why the tRNS
  // chunk below lists no more than three; a reader takes the others as 255.
  const palette = Array.from({ length: 2 ** Math.min(depth, 8) }, (_, i) => [
    255 - i,
    (i * 37) & 255,
    i,
    i < 3 ? i * 90 : 255,
  ]);

  const lines: Buffer[] = [];
  // A pass that starts beyond the width or height adds no rows, not even empty ones.
  for (const [x0, y0, dx, dy] of interlaced ? PASSES : [[0, 0, 1, 1]]) {
    // Filters look at the row above within the same pass, so each pass starts without one.
    let above: number[] = [];
    for (let y = y0!; y < height && x0! < width; y += dy!) {
      let bits = '';
      for (let x = x0!; x < width; x += dx!) {
        for (let c = 0; c < channels; c++) bits += sample(x, y, c).toString(2).padStart(depth, '0');
      }
      // A row ends on a whole byte: 19 pixels of 1 bit fill three bytes, the last with 3 bits and
      // 5 zeros.
      const row = (bits.match(/.{1,8}/g) ?? []).map((byte) => Number.parseInt(byte.padEnd(8, '0'), 2));
      // Filters compare with the byte one pixel to the left, at least one byte away: 6 for RGB
      // with 16 bits, 1 for anything below a byte. The filter changes with each line, so five
      // lines use them all.
      lines.push(filterRow(row, above, Math.max(1, (channels * depth) >> 3), lines.length % 5));
      above = row;
    }
  }

  const expected = new Uint8Array(width * height * 4);
  for (let i = 0; i < width * height; i++) {
    const values = [0, 1, 2, 3].map((c) => sample(i % width, Math.floor(i / width), c));
    // Of 16 bits the upper byte stays. Smaller depths are stretched to 255 without a remainder:
    // with 2 bits, 1 becomes 85.
    const bytes = values.map((value) => (depth === 16 ? value >> 8 : (value * 255) / highest));
    const [first, second, third, fourth] = bytes as [number, number, number, number];
    if (colour === 3) expected.set(palette[values[0]!]!, i * 4);
    else if (colour === 0) expected.set([first, first, first, 255], i * 4);
    else if (colour === 4) expected.set([first, first, first, second], i * 4);
    else expected.set([first, second, third, colour === 6 ? fourth : 255], i * 4);
  }

  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([depth, colour, 0, 0, interlaced ? 1 : 0], 8);
  const data = deflateSync(Buffer.concat(lines));
  // The data is split after five bytes, so a reader has to join the IDAT chunks before it can
  // inflate them.
  const png = Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', header),
    ...(colour === 3
      ? [
          chunk(
            'PLTE',
            palette.flatMap((entry) => entry.slice(0, 3)),
          ),
        ]
      : []),
    ...(colour === 3
      ? [
          chunk(
            'tRNS',
            palette.slice(0, 3).map((entry) => entry[3]!),
          ),
        ]
      : []),
    chunk('IDAT', data.subarray(0, 5)),
    chunk('IDAT', data.subarray(5)),
    chunk('IEND', []),
  ]);
  return { png, expected };
}

function filterRow(row: number[], above: number[], size: number, filter: number): Buffer {
  return Buffer.from([
    filter,
    ...row.map((value, i) => {
      const [left, up, corner] = [row[i - size] ?? 0, above[i] ?? 0, above[i - size] ?? 0];
      const estimate = left + up - corner;
      // On a tie the earlier one wins, in the order left, up, corner, because only a strictly
      // smaller distance replaces it. The format demands this order.
      const nearest = [left, up, corner].reduce((a, b) => (Math.abs(estimate - b) < Math.abs(estimate - a) ? b : a));
      // Differences wrap around: 3 - 5 is stored as 254.
      return (value - [0, left, up, (left + up) >> 1, nearest][filter]!) & 255;
    }),
  ]);
}

/** Without a checksum: only strict readers look at it. */
function chunk(type: string, body: ArrayLike<number>): Buffer {
  // The length counts the body alone, without the type or the four bytes at the end.
  const head = Buffer.alloc(8);
  head.writeUInt32BE(body.length);
  head.write(type, 4, 'latin1');
  return Buffer.concat([head, Uint8Array.from(body), Buffer.alloc(4)]);
}
