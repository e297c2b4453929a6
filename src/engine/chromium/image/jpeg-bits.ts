import type { HuffmanCodes } from './jpeg-format.js';

/** Codes up to this length are found with one look into a table. */
const LOOK_AHEAD = 9;

export interface HuffmanTable {
  /** By the next {@link LOOK_AHEAD} bits: length << 8 | symbol, or 0 for a longer code. */
  quick: Uint16Array;
  /** By length: one more than the highest code, and what to add to a code to get its symbol's place. */
  limits: Int32Array;
  offsets: Int32Array;
  symbols: Uint8Array;
}

export function huffmanTable({ counts, symbols }: HuffmanCodes): HuffmanTable {
  const quick = new Uint16Array(1 << LOOK_AHEAD);
  const limits = new Int32Array(17);
  const offsets = new Int32Array(17);
  let code = 0;
  let place = 0;
  for (let length = 1; length <= 16; length++) {
    offsets[length] = place - code;
    for (let i = 0; i < counts[length - 1]!; i++, code++, place++) {
      if (length > LOOK_AHEAD) continue;
      const first = code << (LOOK_AHEAD - length);
      quick.fill((length << 8) | symbols[place]!, first, first + (1 << (LOOK_AHEAD - length)));
    }
    limits[length] = code;
    code <<= 1;
  }
  return { quick, limits, offsets, symbols };
}

/** Reads the bits between two markers. Beyond the end it gives zeros, and `overrun` tells. */
export class BitReader {
  readonly #bytes: Uint8Array;
  #at = 0;
  #bits = 0;
  #count = 0;

  /** `bytes` without the zero that a file puts behind each 255. */
  constructor(bytes: Uint8Array) {
    this.#bytes = bytes;
  }

  get overrun(): boolean {
    return this.#at - (this.#count >> 3) > this.#bytes.length;
  }

  #fill(): void {
    while (this.#count <= 24) {
      const byte = this.#at < this.#bytes.length ? this.#bytes[this.#at]! : 0;
      this.#at++;
      this.#bits = (this.#bits << 8) | byte;
      this.#count += 8;
    }
  }

  /** At most 16 bits. */
  bits(length: number): number {
    if (length === 0) return 0;
    if (this.#count < length) this.#fill();
    this.#count -= length;
    return (this.#bits >>> this.#count) & ((1 << length) - 1);
  }

  /** A number of `length` bits of which the lower half stands for negative ones. */
  signed(length: number): number {
    const value = this.bits(length);
    return value < 1 << (length - 1) ? value - (1 << length) + 1 : value;
  }

  symbol(table: HuffmanTable): number {
    if (this.#count < 16) this.#fill();
    const found = table.quick[(this.#bits >>> (this.#count - LOOK_AHEAD)) & ((1 << LOOK_AHEAD) - 1)]!;
    if (found !== 0) {
      this.#count -= found >> 8;
      return found & 255;
    }
    for (let length = LOOK_AHEAD + 1; length <= 16; length++) {
      const code = (this.#bits >>> (this.#count - length)) & ((1 << length) - 1);
      if (code < table.limits[length]!) {
        this.#count -= length;
        return table.symbols[code + table.offsets[length]!] ?? 0;
      }
    }
    throw new Error('The picture has an unknown code');
  }
}
