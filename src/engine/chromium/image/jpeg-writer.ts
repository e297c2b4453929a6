/*
 * Encodes RGBA pixels as a baseline JPEG. The quality scales two quantisation tables, which go
 * into the file and, as factors, into the transform, so both must come from the same values. After
 * the header segments the picture is walked in units of 16 × 16 pixels: each is split into six
 * blocks, and one writer per component transforms, quantises and Huffman-codes them. The three
 * writers share one bit stream, so the order of the blocks has to match the sampling announced in
 * the header.
 */
import { type HuffmanCodes, marker, ZIGZAG } from './jpeg-format.js';
import { forwardFactors, forwardTransform } from './jpeg-transform.js';
import type { Pixels } from './pixels.js';

// The example tables of the standard, which suit photographs and screens well enough. In row order, for quality 50.
const LUMINANCE = Uint8Array.of(
  ...[16, 11, 10, 16, 24, 40, 51, 61, 12, 12, 14, 19, 26, 58, 60, 55, 14, 13, 16, 24, 40, 57, 69, 56, 14, 17, 22, 29],
  ...[51, 87, 80, 62, 18, 22, 37, 56, 68, 109, 103, 77, 24, 35, 55, 64, 81, 104, 113, 92, 49, 64, 78, 87, 103, 121],
  ...[120, 101, 72, 92, 95, 98, 112, 100, 103, 99],
);
/**
 * The 28 values written out and 36 times 99 make up the 64 places.
 */
const CHROMINANCE = Uint8Array.of(
  ...[17, 18, 24, 47, 99, 99, 99, 99, 18, 21, 26, 66, 99, 99, 99, 99, 24, 26, 56, 99, 99, 99, 99, 99, 47, 66, 99, 99],
  ...new Array(36).fill(99),
);

/**
 * `counts` holds the number of codes of each length from 1 to 16, `symbols` the symbols by
 * ascending code.
 */
function codes(counts: string, symbols: string): HuffmanCodes {
  return { counts: Buffer.from(counts, 'hex'), symbols: Buffer.from(symbols, 'hex') };
}
const LUMINANCE_DC = codes('00010501010101010100000000000000', '000102030405060708090a0b');
const CHROMINANCE_DC = codes('00030101010101010101010000000000', '000102030405060708090a0b');
const LUMINANCE_AC = codes(
  '0002010303020403050504040000017d',
  '01020300041105122131410613516107227114328191a1082342b1c11552d1f02433627282090a161718191a25262728292a343536373839' +
    '3a434445464748494a535455565758595a636465666768696a737475767778797a838485868788898a92939495969798999aa2a3a4a5a6' +
    'a7a8a9aab2b3b4b5b6b7b8b9bac2c3c4c5c6c7c8c9cad2d3d4d5d6d7d8d9dae1e2e3e4e5e6e7e8e9eaf1f2f3f4f5f6f7f8f9fa',
);
const CHROMINANCE_AC = codes(
  '00020102040403040705040400010277',
  '0001020311040521310612415107617113223281081442' +
    '91a1b1c109233352f0156272d10a162434e125f11718191a262728292a35363738393a434445464748494a535455565758595a63646566' +
    '6768696a737475767778797a82838485868788898a92939495969798999aa2a3a4a5a6a7a8a9aab2b3b4b5b6b7b8b9bac2c3c4c5c6c7c8' +
    'c9cad2d3d4d5d6d7d8d9dae2e3e4e5e6e7e8e9eaf2f3f4f5f6f7f8f9fa',
);

/** `quality` from 0 to 100. Colours have half the resolution in both directions; transparent parts turn white. */
export function writeJpeg(pixels: Pixels, quality: number): Buffer {
  const luminance = quantisation(LUMINANCE, quality);
  const chrominance = quantisation(CHROMINANCE, quality);
  // The frame header wants the height before the width.
  const size = Buffer.alloc(4);
  size.writeUInt16BE(pixels.height, 0);
  size.writeUInt16BE(pixels.width, 2);
  // The order matters: the index becomes the table's id below, 0x00, 0x10, 0x01 and 0x11, with DC
  // or AC in the high half and the table number in the low one.
  const tables = [LUMINANCE_DC, LUMINANCE_AC, CHROMINANCE_DC, CHROMINANCE_AC];
  // Tables have to come before the scan that uses them. In the frame header 0x22 gives luminance
  // two blocks each way per unit and 0x11 gives the colours one, which is what `encode` writes.
  return Buffer.concat([
    Buffer.of(0xff, marker.start),
    segment(marker.jfif, Buffer.from('JFIF\0\x01\x01\0\0\x01\0\x01\0\0', 'latin1')),
    segment(marker.quantTables, [0, ...inFileOrder(luminance), 1, ...inFileOrder(chrominance)]),
    segment(marker.baseline, [8, ...size, 3, 1, 0x22, 0, 2, 0x11, 1, 3, 0x11, 1]),
    ...tables.map(({ counts, symbols }, i) =>
      segment(marker.huffmanTables, [((i & 1) << 4) | (i >> 1), ...counts, ...symbols]),
    ),
    segment(marker.scan, [3, 1, 0, 2, 0x11, 3, 0x11, 0, 63, 0]),
    encode(pixels, forwardFactors(luminance), forwardFactors(chrominance)),
    Buffer.of(0xff, marker.end),
  ]);
}

function segment(code: number, body: ArrayLike<number>): Buffer {
  const head = Buffer.of(0xff, code, 0, 0);
  // The length counts its own two bytes but not the marker: a body of 10 bytes gives 12.
  head.writeUInt16BE(body.length + 2, 2);
  return Buffer.concat([head, Uint8Array.from(body)]);
}

function quantisation(base: Uint8Array, quality: number): Uint8Array {
  // 50 gives 100 percent and leaves the table alone, 25 doubles it, 75 halves it. A quality of 0
  // counts as 1, which avoids dividing by zero.
  const percent = quality < 50 ? 5000 / Math.max(quality, 1) : 200 - 2 * quality;
  // At quality 100 everything would fall to 0, which can't be divided by, hence the lower limit of
  // 1. The upper one keeps each value in a byte.
  return base.map((value) => Math.min(Math.max(Math.floor((value * percent + 50) / 100), 1), 255));
}

function inFileOrder(table: Uint8Array): Uint8Array {
  // `ZIGZAG` gives the row-order place for each position in the file; `ComponentWriter` reads its
  // coefficients through the same list.
  return ZIGZAG.map((place) => table[place]!);
}

function encode(pixels: Pixels, luminance: Float32Array, chrominance: Float32Array): Buffer {
  const out = new BitWriter();
  const light = new ComponentWriter(out, luminance, LUMINANCE_DC, LUMINANCE_AC);
  const blue = new ComponentWriter(out, chrominance, CHROMINANCE_DC, CHROMINANCE_AC);
  // Same tables as for blue, but a writer of its own, since each component predicts from its own
  // previous block.
  const red = new ComponentWriter(out, chrominance, CHROMINANCE_DC, CHROMINANCE_AC);
  // Top left, top right, bottom left, bottom right. The blocks are reused for all units, as
  // `write` leaves coefficients in them that `readUnit` replaces.
  const lights = [0, 1, 2, 3].map(() => new Float32Array(64));
  const blues = new Float32Array(64);
  const reds = new Float32Array(64);
  for (let y = 0; y < pixels.height; y += 16) {
    for (let x = 0; x < pixels.width; x += 16) {
      readUnit(pixels, x, y, lights, blues, reds);
      for (const block of lights) light.write(block);
      blue.write(blues);
      red.write(reds);
    }
  }
  return out.finish();
}

/** 16 × 16 pixels as four blocks of luminance and one of each colour difference, all around zero. */
function readUnit(
  { width, height, data }: Pixels,
  left: number,
  top: number,
  lights: Float32Array[],
  blues: Float32Array,
  reds: Float32Array,
): void {
  // The colour values are summed up below, so the coefficients of the previous unit must go first.
  // The luminance blocks are simply overwritten.
  blues.fill(0);
  reds.fill(0);
  for (let row = 0; row < 16; row++) {
    // Units that reach over the edge repeat the last row and column, so a picture 17 pixels wide
    // takes two units per row.
    const start = Math.min(top + row, height - 1) * width;
    for (let column = 0; column < 16; column++) {
      const at = (start + Math.min(left + column, width - 1)) * 4;
      let r = data[at]!;
      let g = data[at + 1]!;
      let b = data[at + 2]!;
      const alpha = data[at + 3]!;
      if (alpha !== 255) {
        // Blends with white: a red of 100 at alpha 128 becomes 50.2 + 127 = 177.2.
        const white = 255 - alpha;
        r = (r * alpha) / 255 + white;
        g = (g * alpha) / 255 + white;
        b = (b * alpha) / 255 + white;
      }
      const light = 0.299 * r + 0.587 * g + 0.114 * b;
      // The first index picks the block, the second the place in it: row 9, column 3 goes to block
      // 2, place 11.
      lights[((row >> 3) << 1) | (column >> 3)]![((row & 7) << 3) | (column & 7)] = light - 128;
      // A quarter of the difference: four pixels share one value.
      const half = ((row >> 1) << 3) | (column >> 1);
      // 1.772 is 2 × (1 - 0.114) and brings the difference into ±127.5; 1.402 does so for red,
      // with 0.299.
      blues[half] = blues[half]! + (b - light) * (0.25 / 1.772);
      reds[half] = reds[half]! + (r - light) * (0.25 / 1.402);
    }
  }
}

/** By symbol: code << 5 | length. */
function codeTable({ counts, symbols }: HuffmanCodes): Int32Array {
  const table = new Int32Array(256);
  let code = 0;
  let place = 0;
  for (let length = 1; length <= 16; length++, code <<= 1) {
    // Codes of one length count upwards, and a longer length goes on from the next code with a 0
    // appended. Counts of 0, 2, 1 give 00, 01 and 100; the last is stored as 4 << 5 | 3 = 131.
    for (let i = 0; i < counts[length - 1]!; i++) table[symbols[place++]!] = (code++ << 5) | length;
  }
  return table;
}

class ComponentWriter {
  readonly #out: BitWriter;
  readonly #factors: Float32Array;
  readonly #dc: Int32Array;
  readonly #ac: Int32Array;
  readonly #values = new Int32Array(64);
  /**
   * Readers start from 0 as well, and the value lives on from block to block.
   */
  #prediction = 0;

  constructor(out: BitWriter, factors: Float32Array, dc: HuffmanCodes, ac: HuffmanCodes) {
    this.#out = out;
    this.#factors = factors;
    this.#dc = codeTable(dc);
    this.#ac = codeTable(ac);
  }

  /** Changes `block`. */
  write(block: Float32Array): void {
    forwardTransform(block);
    const values = this.#values;
    const factors = this.#factors;
    let last = 0;
    for (let k = 0; k < 64; k++) {
      const place = ZIGZAG[k]!;
      const exact = block[place]! * factors[place]!;
      // Rounds to the nearest integer, halves away from zero: `| 0` cuts off the fraction, so -2.5
      // becomes -3.
      const value = (exact + (exact < 0 ? -0.5 : 0.5)) | 0;
      values[k] = value;
      if (value !== 0) last = k;
    }
    // The first coefficient is sent as the difference from the previous block's: 10 after 12 is
    // written as -2.
    this.#writeValue(this.#dc, 0, values[0]! - this.#prediction);
    this.#prediction = values[0]!;
    let run = 0;
    for (let k = 1; k <= last; k++) {
      if (values[k] === 0) {
        run++;
        continue;
      }
      // A symbol has room for a run of 15; 0xf0 stands for 16 zeros. A run of 20 takes one such
      // code and leaves 4. This waits for a nonzero value, so trailing zeros never need it.
      for (; run > 15; run -= 16) this.#out.code(this.#ac[0xf0]!);
      this.#writeValue(this.#ac, run << 4, values[k]!);
      run = 0;
    }
    // Symbol 0 ends the block early. It is left out when the last place is filled, since the
    // reader then knows the block is complete.
    if (last < 63) this.#out.code(this.#ac[0]!);
  }

  #writeValue(table: Int32Array, run: number, value: number): void {
    // The number of bits in the magnitude, 0 for 0. The value follows the code in that many bits,
    // negative ones less one: 5 is 101, -5 is -5 + 8 - 1 = 2, so 010.
    const length = 32 - Math.clz32(Math.abs(value));
    this.#out.code(table[run | length]!);
    if (length > 0) this.#out.bits(value < 0 ? value + (1 << length) - 1 : value, length);
  }
}

class BitWriter {
  #bytes = new Uint8Array(1 << 16);
  #length = 0;
  #bits = 0;
  #count = 0;

  code(entry: number): void {
    this.bits(entry >> 5, entry & 31);
  }

  /** At most 16 bits. */
  bits(value: number, length: number): void {
    // At most 7 bits are left over from before, so 16 more fit. Bits already written drift out at
    // the top and are masked off below.
    this.#bits = (this.#bits << length) | value;
    this.#count += length;
    while (this.#count >= 8) {
      this.#count -= 8;
      this.#byte((this.#bits >>> this.#count) & 255);
    }
  }

  finish(): Buffer {
    // Fills the last byte with ones: with 3 bits pending, five are added.
    if (this.#count > 0) this.bits((1 << (8 - this.#count)) - 1, 8 - this.#count);
    // A view of the writer's own memory, not a copy.
    return Buffer.from(this.#bytes.buffer, 0, this.#length);
  }

  #byte(byte: number): void {
    // Room for two, as a 255 brings a zero along.
    if (this.#length + 2 > this.#bytes.length) {
      const larger = new Uint8Array(this.#bytes.length * 2);
      larger.set(this.#bytes);
      this.#bytes = larger;
    }
    this.#bytes[this.#length++] = byte;
    // A reader would take 255 for the start of a marker.
    if (byte === 255) this.#bytes[this.#length++] = 0;
  }
}
