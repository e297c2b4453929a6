import { BitReader, type HuffmanTable } from './jpeg-bits.js';
import { marker, ZIGZAG } from './jpeg-format.js';

export interface Component {
  id: number;
  /** Samples of this component in each unit of the picture, across and down. */
  across: number;
  down: number;
  quantTable: number;
  /** Blocks that hold samples of the picture. */
  columns: number;
  rows: number;
  /** Blocks in a stored row, which the last unit may fill up. */
  stride: number;
  /** 64 for each block. */
  coefficients: Int16Array;
  prediction: number;
}

export interface ScanPart {
  component: Component;
  dc: HuffmanTable | undefined;
  ac: HuffmanTable | undefined;
}

export interface Scan {
  parts: ScanPart[];
  progressive: boolean;
  /** The range of coefficients that a progressive scan brings. */
  first: number;
  last: number;
  /** Bit positions: of the former scan over this range (0: this is the first one) and of this one. */
  formerBit: number;
  bit: number;
  /** Units between two restart markers; 0: none. */
  restartInterval: number;
  /** Units of all components together. */
  unitColumns: number;
  unitRows: number;
}

/** Reads one block at `at` of the component's coefficients. */
type BlockReader = (part: ScanPart, at: number) => void;

/** Reads the scan whose data begins at `at`, and answers where it ends. */
export function readScan(bytes: Buffer, at: number, scan: Scan): number {
  const single = scan.parts.length === 1 ? scan.parts[0] : undefined;
  const unitColumns = single ? single.component.columns : scan.unitColumns;
  const units = unitColumns * (single ? single.component.rows : scan.unitRows);
  const interval = scan.restartInterval || units;
  const scratch = Buffer.allocUnsafe(Math.max(0, bytes.length - at));
  let position = at;
  for (let unit = 0; unit < units; ) {
    if (unit > 0) {
      const code = bytes[position + 1]!;
      if (!(code >= marker.firstRestart && code <= marker.lastRestart)) throw new Error('The picture ends too early');
      position += 2;
    }
    const segment = entropySegment(bytes, position, scratch);
    position = segment.end;
    const reader = new BitReader(segment.bytes);
    const readBlock = blockReader(scan, reader);
    for (const { component } of scan.parts) component.prediction = 0;
    for (const end = Math.min(unit + interval, units); unit < end; unit++) {
      const column = unit % unitColumns;
      const row = (unit - column) / unitColumns;
      if (single) readBlock(single, (row * single.component.stride + column) * 64);
      else for (const part of scan.parts) readUnit(part, column, row, readBlock);
      if (reader.overrun) throw new Error('The picture ends too early');
    }
  }
  return position;
}

function readUnit(part: ScanPart, column: number, row: number, readBlock: BlockReader): void {
  const { across, down, stride } = part.component;
  for (let y = 0; y < down; y++) {
    for (let x = 0; x < across; x++) readBlock(part, ((row * down + y) * stride + column * across + x) * 64);
  }
}

/** Copies the data up to the next marker into `out`, without the zero that is put behind each 255. */
function entropySegment(bytes: Buffer, start: number, out: Buffer): { bytes: Uint8Array; end: number } {
  let length = 0;
  let from = start;
  for (;;) {
    const found = bytes.indexOf(0xff, from);
    const end = found < 0 ? bytes.length : found;
    length += bytes.copy(out, length, from, end);
    if (found < 0 || found + 1 >= bytes.length) return { bytes: out.subarray(0, length), end: bytes.length };
    const next = bytes[found + 1]!;
    if (next === 0) {
      out[length++] = 0xff;
      from = found + 2;
    } else if (next === 0xff) {
      from = found + 1;
    } else {
      return { bytes: out.subarray(0, length), end: found };
    }
  }
}

function blockReader(scan: Scan, reader: BitReader): BlockReader {
  if (!scan.progressive) return (part, at) => readWholeBlock(reader, part, at);
  const { first, last, bit } = scan;
  const refines = scan.formerBit !== 0;
  if (first === 0) {
    if (refines) {
      return ({ component }, at) => {
        if (reader.bits(1)) component.coefficients[at] = component.coefficients[at]! | (1 << bit);
      };
    }
    return ({ component, dc }, at) => {
      component.prediction += readDifference(reader, needed(dc));
      component.coefficients[at] = component.prediction * (1 << bit);
    };
  }
  return refines ? refiningReader(reader, first, last, bit) : firstReader(reader, first, last, bit);
}

function needed(table: HuffmanTable | undefined): HuffmanTable {
  if (!table) throw new Error('The picture lacks a code table');
  return table;
}

function readDifference(reader: BitReader, table: HuffmanTable): number {
  const length = reader.symbol(table);
  if (length > 16) throw new Error('The picture has an impossible value');
  return length === 0 ? 0 : reader.signed(length);
}

function readWholeBlock(reader: BitReader, { component, dc, ac }: ScanPart, at: number): void {
  const { coefficients } = component;
  component.prediction += readDifference(reader, needed(dc));
  coefficients[at] = component.prediction;
  const table = needed(ac);
  for (let k = 1; k < 64; k++) {
    const symbol = reader.symbol(table);
    const length = symbol & 15;
    if (length === 0 && symbol !== 0xf0) return;
    k += symbol >> 4;
    if (length !== 0 && k < 64) coefficients[at + ZIGZAG[k]!] = reader.signed(length);
  }
}

/** The first scan over a range of coefficients. One code can end many blocks at once. */
function firstReader(reader: BitReader, first: number, last: number, bit: number): BlockReader {
  let emptyBlocks = 0;
  return ({ component, ac }, at) => {
    if (emptyBlocks > 0) {
      emptyBlocks--;
      return;
    }
    const table = needed(ac);
    for (let k = first; k <= last; k++) {
      const symbol = reader.symbol(table);
      const run = symbol >> 4;
      const length = symbol & 15;
      if (length === 0 && run < 15) {
        emptyBlocks = (1 << run) + reader.bits(run) - 1;
        return;
      }
      k += run;
      if (length !== 0 && k <= last) component.coefficients[at + ZIGZAG[k]!] = reader.signed(length) * (1 << bit);
    }
  };
}

/** A later scan: one more bit for each known coefficient, and new ones between them. */
function refiningReader(reader: BitReader, first: number, last: number, bit: number): BlockReader {
  const step = 1 << bit;
  let emptyBlocks = 0;
  return ({ component, ac }, at) => {
    const { coefficients } = component;
    const refine = (place: number, value: number) => {
      if (reader.bits(1)) coefficients[place] = value + (value > 0 ? step : -step);
    };
    let k = first;
    if (emptyBlocks === 0) {
      const table = needed(ac);
      for (; k <= last; k++) {
        const symbol = reader.symbol(table);
        let run = symbol >> 4;
        if ((symbol & 15) === 0 && run < 15) {
          emptyBlocks = (1 << run) + reader.bits(run);
          break;
        }
        const added = (symbol & 15) === 0 ? 0 : reader.bits(1) ? step : -step;
        for (; k <= last; k++) {
          const place = at + ZIGZAG[k]!;
          const value = coefficients[place]!;
          if (value !== 0) refine(place, value);
          else if (run-- === 0) {
            coefficients[place] = added;
            break;
          }
        }
      }
    }
    if (emptyBlocks === 0) return;
    for (; k <= last; k++) {
      const place = at + ZIGZAG[k]!;
      const value = coefficients[place]!;
      if (value !== 0) refine(place, value);
    }
    emptyBlocks--;
  };
}
