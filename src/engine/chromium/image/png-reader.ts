/*
 * Decodes PNG files of all colour types and depths, interlaced or not, into RGBA. The chunks are
 * collected first, then the joined data is inflated to exactly the size the header implies. A
 * plain picture is treated as a single pass, an interlaced one as up to seven. Each row is
 * unfiltered in place, which the row after it relies on, and then spread over the output by an
 * expander chosen once for the whole picture.
 */
import { inflateSync } from 'node:zlib';
import { createPixels, type Pixels } from './pixels.js';
import { GREY, GREY_ALPHA, PALETTE, PNG_SIGNATURE, paeth, RGB, RGBA } from './png-format.js';

/**
 * Samples per pixel; a palette picture has one, the index.
 */
const CHANNELS: Readonly<Record<number, number>> = { [GREY]: 1, [RGB]: 3, [PALETTE]: 1, [GREY_ALPHA]: 2, [RGBA]: 4 };
/**
 * Also the list of known colour types: `readHeader` rejects the others, so looking up `CHANNELS`
 * afterwards always finds a number.
 */
const BIT_DEPTHS: Readonly<Record<number, readonly number[]>> = {
  [GREY]: [1, 2, 4, 8, 16],
  [RGB]: [8, 16],
  [PALETTE]: [1, 2, 4, 8],
  [GREY_ALPHA]: [8, 16],
  [RGBA]: [8, 16],
};

/** First column, first row, column step and row step of each pass over an interlaced picture. */
const INTERLACE_PASSES = [
  [0, 0, 8, 8],
  [4, 0, 8, 8],
  [0, 4, 4, 8],
  [2, 0, 4, 4],
  [0, 2, 2, 4],
  [1, 0, 2, 2],
  [0, 1, 1, 2],
] as const;
/**
 * A picture without interlacing is one pass that starts at 0, 0 and takes every pixel.
 */
const WHOLE = [[0, 0, 1, 1]] as const;

interface Header {
  width: number;
  height: number;
  depth: number;
  colour: number;
  interlaced: boolean;
}

/**
 * What `transparency` means depends on the colour type: an alpha for each palette entry, or the
 * one grey or colour that is transparent.
 */
interface Chunks {
  header: Header;
  palette: Buffer | undefined;
  transparency: Buffer | undefined;
  data: Buffer;
}

export function isPng(bytes: Buffer): boolean {
  // With fewer bytes than the signature the part is shorter and simply not equal.
  return bytes.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE);
}

/** Throws for damaged pictures. */
export function readPng(bytes: Buffer): Pixels {
  const { header, palette, transparency, data } = readChunks(bytes);
  const { width, height, depth, colour } = header;
  // Comes before inflating, so that an impossible or oversized picture is refused before its data
  // is unpacked.
  const pixels = createPixels(width, height);
  const bitsPerPixel = depth * CHANNELS[colour]!;
  // Small pictures leave some passes empty: at a width of 3 the one starting in column 4 has no
  // columns. Those have no bytes in the data, not even filter bytes, and must be dropped before
  // the sum. Rows end on full bytes: 5 pixels of 4 bits take 3.
  const passes = (header.interlaced ? INTERLACE_PASSES : WHOLE)
    .map(([x, y, dx, dy]) => ({
      x,
      y,
      dx,
      dy,
      columns: Math.ceil((width - x) / dx),
      rows: Math.ceil((height - y) / dy),
    }))
    .filter(({ columns, rows }) => columns > 0 && rows > 0)
    .map((pass) => ({ ...pass, rowBytes: Math.ceil((pass.columns * bitsPerPixel) / 8) }));

  // One more byte per row for its filter type.
  const length = passes.reduce((sum, { rowBytes, rows }) => sum + (rowBytes + 1) * rows, 0);
  // Inflating throws when there is more than this, and the next line when there is less, so the
  // row loops stay within `raw`.
  const raw = inflateSync(data, { maxOutputLength: length });
  if (raw.length < length) throw new Error('The picture ends too early');

  const expand = rowExpander(header, palette, transparency);
  // Filters work on bytes. Where several pixels share one, the left neighbour is the previous
  // byte.
  const pixelBytes = Math.max(1, bitsPerPixel >> 3);
  let at = 0;
  for (const { x, y, dx, dy, columns, rows, rowBytes } of passes) {
    for (let row = 0; row < rows; row++) {
      // The first row of each pass has no row above, although bytes of the pass before may precede
      // it.
      unfilterRow(raw, at, rowBytes, pixelBytes, row > 0);
      // In the pass starting at 4, 0 with steps of 8, row 1 of a picture 16 wide begins at pixel 8
      // × 16 + 4 = 132, byte 528, and its pixels lie 32 bytes apart.
      expand(raw, at + 1, columns, pixels.data, ((y + row * dy) * width + x) * 4, dx * 4);
      at += rowBytes + 1;
    }
  }
  return pixels;
}

function readChunks(bytes: Buffer): Chunks {
  let header: Header | undefined;
  let palette: Buffer | undefined;
  let transparency: Buffer | undefined;
  const parts: Buffer[] = [];
  for (let at = PNG_SIGNATURE.length; at + 8 <= bytes.length; ) {
    const length = bytes.readUInt32BE(at);
    const type = bytes.toString('latin1', at + 4, at + 8);
    const body = bytes.subarray(at + 8, at + 8 + length);
    // `subarray` stops at the end of the file without complaint, so a body that was cut off shows
    // only in its length.
    if (body.length < length) throw new Error('The picture ends too early');
    // Other types are passed over. Of a repeated chunk the last one counts, except for the data,
    // whose parts add up.
    if (type === 'IHDR') header = readHeader(body);
    else if (type === 'PLTE') palette = body;
    else if (type === 'tRNS') transparency = body;
    else if (type === 'IDAT') parts.push(body);
    else if (type === 'IEND') break;
    // Length, type and checksum take 4 bytes each besides the body.
    at += length + 12;
  }
  if (!header) throw new Error('The picture has no header');
  if (header.colour === PALETTE && !palette) throw new Error('The picture has no palette');
  // The data chunks are pieces of a single zlib stream, cut anywhere, so they can only be inflated
  // together.
  return { header, palette, transparency, data: Buffer.concat(parts) };
}

function readHeader(body: Buffer): Header {
  // The reads throw if the body is too short.
  const header = {
    width: body.readUInt32BE(0),
    height: body.readUInt32BE(4),
    depth: body.readUInt8(8),
    colour: body.readUInt8(9),
    interlaced: body.readUInt8(12) === 1,
  };
  if (!BIT_DEPTHS[header.colour]?.includes(header.depth)) throw new Error('The picture has no known pixel format');
  return header;
}

/** Undoes the filter of the row whose filter byte is at `at`, in place; the row above has been undone before. */
function unfilterRow(raw: Uint8Array, at: number, rowBytes: number, pixelBytes: number, hasAbove: boolean): void {
  const start = at + 1;
  const end = start + rowBytes;
  // Where the second pixel begins. The first has no left neighbour, which counts as 0.
  const second = Math.min(start + pixelBytes, end);
  // The same byte one row up, past the filter byte in between.
  const up = rowBytes + 1;
  switch (raw[at]) {
    case 0:
      return;
    case 1:
      // Sums wrap at 256 on being stored, as the filters require: 200 + 100 gives 44.
      for (let i = second; i < end; i++) raw[i] = raw[i]! + raw[i - pixelBytes]!;
      return;
    case 2:
      if (hasAbove) for (let i = start; i < end; i++) raw[i] = raw[i]! + raw[i - up]!;
      return;
    case 3:
      for (let i = start; i < end; i++) {
        const left = i < second ? 0 : raw[i - pixelBytes]!;
        // The sum is halved before anything wraps: 200 and 100 give 150. Halves are rounded down.
        raw[i] = raw[i]! + ((left + (hasAbove ? raw[i - up]! : 0)) >> 1);
      }
      return;
    case 4:
      // With nothing above, `paeth` would always choose left; for the first pixel of later rows it
      // would choose above. Both cases skip the call, and with it reads outside the row.
      if (!hasAbove) {
        for (let i = second; i < end; i++) raw[i] = raw[i]! + raw[i - pixelBytes]!;
        return;
      }
      for (let i = start; i < second; i++) raw[i] = raw[i]! + raw[i - up]!;
      for (let i = second; i < end; i++) {
        raw[i] = raw[i]! + paeth(raw[i - pixelBytes]!, raw[i - up]!, raw[i - up - pixelBytes]!);
      }
      return;
    default:
      throw new Error('The picture has a row with an unknown filter');
  }
}

/** Writes `columns` pixels of a row as RGBA, `step` bytes apart. */
type RowExpander = (row: Uint8Array, at: number, columns: number, out: Uint8Array, outAt: number, step: number) => void;

function rowExpander(header: Header, palette: Buffer | undefined, transparency: Buffer | undefined): RowExpander {
  const { colour, depth } = header;
  // Of 16-bit samples only the high byte is kept.
  const sample = depth === 16 ? 2 : 1;
  if (colour === RGBA) return expandColour(4, sample, undefined);
  if (colour === RGB && depth === 8 && !transparency) return expandPlainRgb;
  if (colour === RGB) return expandColour(3, sample, transparency);
  if (colour === GREY_ALPHA) {
    return (row, at, columns, out, outAt, step) => {
      for (let end = at + columns * 2 * sample; at < end; at += 2 * sample, outAt += step) {
        out[outAt] = out[outAt + 1] = out[outAt + 2] = row[at]!;
        out[outAt + 3] = row[at + sample]!;
      }
    };
  }
  // Has to come before the table lookup, which handles at most 8 bits per pixel.
  if (depth === 16) return expandDeepGrey(transparency);
  return expandIndexed(
    depth,
    colour === PALETTE ? paletteTable(palette!, transparency) : greyTable(depth, transparency),
  );
}

/** The form of almost every screen picture. */
const expandPlainRgb: RowExpander = (row, at, columns, out, outAt, step) => {
  for (let end = at + columns * 3; at < end; at += 3, outAt += step) {
    out[outAt] = row[at]!;
    out[outAt + 1] = row[at + 1]!;
    out[outAt + 2] = row[at + 2]!;
    out[outAt + 3] = 255;
  }
};

function expandColour(channels: 3 | 4, sample: number, transparency: Buffer | undefined): RowExpander {
  // One colour can stand for "transparent"; all its bytes count.
  const key = transparency && transparency.length >= 6 ? transparency : undefined;
  // The key has two bytes per channel whatever the depth. For 8-bit pictures only the second of
  // them is compared.
  const isKey = (row: Uint8Array, at: number) => {
    for (let i = 0; i < 3; i++) {
      if (row[at + i * sample + sample - 1] !== key![i * 2 + 1]) return false;
      if (sample === 2 && row[at + i * 2] !== key![i * 2]) return false;
    }
    return true;
  };
  return (row, at, columns, out, outAt, step) => {
    const size = channels * sample;
    for (let end = at + columns * size; at < end; at += size, outAt += step) {
      out[outAt] = row[at]!;
      out[outAt + 1] = row[at + sample]!;
      out[outAt + 2] = row[at + 2 * sample]!;
      out[outAt + 3] = channels === 4 ? row[at + 3 * sample]! : key && isKey(row, at) ? 0 : 255;
    }
  };
}

function expandDeepGrey(transparency: Buffer | undefined): RowExpander {
  // -1 matches no sample, so without a key everything is opaque.
  const key = transparency && transparency.length >= 2 ? transparency.readUInt16BE(0) : -1;
  return (row, at, columns, out, outAt, step) => {
    for (let end = at + columns * 2; at < end; at += 2, outAt += step) {
      out[outAt] = out[outAt + 1] = out[outAt + 2] = row[at]!;
      out[outAt + 3] = ((row[at]! << 8) | row[at + 1]!) === key ? 0 : 255;
    }
  };
}

function expandIndexed(depth: number, table: Uint8Array): RowExpander {
  const mask = (1 << depth) - 1;
  return (row, at, columns, out, outAt, step) => {
    for (let column = 0, bit = 0; column < columns; column++, bit += depth, outAt += step) {
      // The leftmost pixel sits in the highest bits. At depth 2, column 5 starts at bit 10: byte
      // 1, shifted right by 8 - 2 - 2 = 4, then masked with 3.
      const entry = ((row[at + (bit >> 3)]! >> (8 - depth - (bit & 7))) & mask) * 4;
      out[outAt] = table[entry]!;
      out[outAt + 1] = table[entry + 1]!;
      out[outAt + 2] = table[entry + 2]!;
      out[outAt + 3] = table[entry + 3]!;
    }
  };
}

/** Indexes beyond the palette are opaque black. */
function paletteTable(palette: Buffer, transparency: Buffer | undefined): Uint8Array {
  // Full size whatever the palette's length, so that any index of up to 8 bits finds an entry.
  const table = new Uint8Array(256 * 4);
  for (let i = 0; i < 256; i++) {
    table.set(palette.subarray(i * 3, i * 3 + 3), i * 4);
    // The list of alphas may be shorter than the palette; the remaining entries are opaque.
    table[i * 4 + 3] = transparency?.[i] ?? 255;
  }
  return table;
}

function greyTable(depth: number, transparency: Buffer | undefined): Uint8Array {
  const highest = (1 << depth) - 1;
  const key = transparency && transparency.length >= 2 ? transparency.readUInt16BE(0) : -1;
  const table = new Uint8Array((highest + 1) * 4);
  for (let i = 0; i <= highest; i++) {
    // Stretches the greys to the full range: depth 2 gives 0, 85, 170 and 255. The key is compared
    // before stretching, at the picture's own depth.
    table.fill((i * 255) / highest, i * 4, i * 4 + 3);
    table[i * 4 + 3] = i === key ? 0 : 255;
  }
  return table;
}
