/*
 * Turns pixels into a complete PNG in memory. Whether the picture is opaque is settled first,
 * since that fixes the bytes per pixel for header and rows alike; then the rows are filtered,
 * deflated as one stream and framed by chunks.
 */
import { deflateSync } from 'node:zlib';
import { isOpaque, type Pixels } from './pixels.js';
import { chunk, PNG_SIGNATURE, paeth, RGB, RGBA } from './png-format.js';

/** Beyond this, screen pictures hardly get smaller but take several times as long. */
const COMPRESSION_LEVEL = 4;

export function writePng(pixels: Pixels): Buffer {
  const channels = isOpaque(pixels) ? 3 : 4;
  const header = Buffer.alloc(13);
  header.writeUInt32BE(pixels.width, 0);
  header.writeUInt32BE(pixels.height, 4);
  header[8] = 8;
  header[9] = channels === 3 ? RGB : RGBA;
  return Buffer.concat([
    PNG_SIGNATURE,
    ...chunk('IHDR', header),
    ...chunk('IDAT', deflateSync(filterRows(pixels, channels), { level: COMPRESSION_LEVEL })),
    ...chunk('IEND', Buffer.alloc(0)),
  ]);
}

/** Each row with the filter, none or Paeth, whose result has the smaller sum of differences from zero. */
function filterRows({ width, height, data }: Pixels, channels: 3 | 4): Uint8Array {
  const rowBytes = width * channels;
  const out = new Uint8Array((rowBytes + 1) * height);
  let above = new Uint8Array(rowBytes);
  let row = new Uint8Array(rowBytes);
  const filtered = new Uint8Array(rowBytes);
  // `from` steps over four source bytes a pixel even when alpha is dropped, `at` over a row and
  // its leading filter byte: two opaque pixels move them by 8 and 7.
  for (let y = 0, from = 0, at = 0; y < height; y++, at += rowBytes + 1) {
    for (let i = 0; i < rowBytes; from += 4) {
      row[i++] = data[from]!;
      row[i++] = data[from + 1]!;
      row[i++] = data[from + 2]!;
      if (channels === 4) row[i++] = data[from + 3]!;
    }
    let plain = 0;
    let different = 0;
    for (let i = 0; i < rowBytes; i++) {
      const value = row[i]!;
      // The first pixel has nothing to its left, where Paeth's guess is the byte above.
      const guess = i < channels ? above[i]! : paeth(row[i - channels]!, above[i]!, above[i - channels]!);
      const difference = (value - guess) & 255;
      filtered[i] = difference;
      // Bytes count as signed, so 250 adds 6.
      plain += value < 128 ? value : 256 - value;
      different += difference < 128 ? difference : 256 - difference;
    }
    const useFilter = different < plain;
    out[at] = useFilter ? 4 : 0;
    out.set(useFilter ? filtered : row, at + 1);
    // The next row is guessed from this one unfiltered, and overwrites the older buffer.
    [above, row] = [row, above];
  }
  return out;
}
