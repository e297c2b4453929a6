import { type HuffmanTable, huffmanTable } from './jpeg-bits.js';
import { marker, ZIGZAG } from './jpeg-format.js';
import { type Component, readScan } from './jpeg-scan.js';
import { inverseFactors, inverseTransform } from './jpeg-transform.js';
import { createPixels, type Pixels } from './pixels.js';

/** Each scan visits every block, so a small file with many scans could keep the process busy for minutes. */
const MAX_SCANS = 100;

interface Frame {
  progressive: boolean;
  pixels: Pixels;
  components: Component[];
  /** The finest sampling of any component. */
  across: number;
  down: number;
  unitColumns: number;
  unitRows: number;
}

interface Tables {
  quantisation: (Uint16Array | undefined)[];
  dc: (HuffmanTable | undefined)[];
  ac: (HuffmanTable | undefined)[];
  restartInterval: number;
  /** How the Adobe marker says that the colours are stored; undefined without one. */
  adobeTransform: number | undefined;
  hasJfif: boolean;
}

export function isJpeg(bytes: Buffer): boolean {
  return bytes[0] === 0xff && bytes[1] === marker.start && bytes[2] === 0xff;
}

/** Reads baseline and progressive pictures; throws for damaged ones and for rarer kinds. */
export function readJpeg(bytes: Buffer): Pixels {
  const tables: Tables = {
    quantisation: [],
    dc: [],
    ac: [],
    restartInterval: 0,
    adobeTransform: undefined,
    hasJfif: false,
  };
  let frame: Frame | undefined;
  let scans = 0;
  for (let at = 2; at + 4 <= bytes.length; ) {
    if (bytes[at] !== 0xff) throw new Error('The picture has data outside its parts');
    const code = bytes[at + 1]!;
    if (code === 0xff) {
      at++;
      continue;
    }
    if (code === marker.end) break;
    const end = at + 2 + bytes.readUInt16BE(at + 2);
    const body = bytes.subarray(at + 4, end);
    at = end;
    if (code === marker.baseline || code === marker.extended || code === marker.progressive) {
      if (frame) throw new Error('The picture has two frames');
      frame = readFrame(body, code === marker.progressive);
    } else if (code === marker.scan) {
      if (!frame || ++scans > MAX_SCANS) throw new Error('The picture has no frame or too many scans');
      at = readScan(bytes, at, scanOf(body, frame, tables));
    } else if (code > marker.baseline && code < marker.firstRestart && code !== marker.huffmanTables) {
      throw new Error('The picture is of an unknown kind');
    } else {
      readTables(code, body, tables);
    }
  }
  if (!frame || scans === 0) throw new Error('The picture ends too early');
  writePixels(frame, tables);
  return frame.pixels;
}

function readTables(code: number, body: Buffer, tables: Tables): void {
  if (code === marker.restartInterval) tables.restartInterval = body.readUInt16BE(0);
  else if (code === marker.jfif) tables.hasJfif = body.toString('latin1', 0, 4) === 'JFIF';
  else if (code === marker.adobe && body.toString('latin1', 0, 5) === 'Adobe')
    tables.adobeTransform = body.readUInt8(11);
  else if (code === marker.quantTables) {
    for (let at = 0; at < body.length; ) {
      const size = body[at]! >> 4 ? 2 : 1;
      const table = new Uint16Array(64);
      for (let k = 0; k < 64; k++) table[ZIGZAG[k]!] = body.readUIntBE(at + 1 + k * size, size);
      tables.quantisation[body[at]! & 15] = table;
      at += 1 + 64 * size;
    }
  } else if (code === marker.huffmanTables) {
    for (let at = 0; at + 17 <= body.length; ) {
      const counts = body.subarray(at + 1, at + 17);
      const length = counts.reduce((sum, count) => sum + count, 0);
      const table = huffmanTable({ counts, symbols: body.subarray(at + 17, at + 17 + length) });
      (body[at]! >> 4 ? tables.ac : tables.dc)[body[at]! & 15] = table;
      at += 17 + length;
    }
  }
}

function readFrame(body: Buffer, progressive: boolean): Frame {
  if (body.readUInt8(0) !== 8) throw new Error('The picture has samples of more than 8 bits');
  const pixels = createPixels(body.readUInt16BE(3), body.readUInt16BE(1));
  const specs = Array.from({ length: body.readUInt8(5) }, (_, i) => ({
    id: body.readUInt8(6 + i * 3),
    across: body.readUInt8(7 + i * 3) >> 4,
    down: body.readUInt8(7 + i * 3) & 15,
    quantTable: body.readUInt8(8 + i * 3),
  }));
  const badSampling = specs.some(({ across, down }) => across < 1 || across > 4 || down < 1 || down > 4);
  if (![1, 3, 4].includes(specs.length) || badSampling) throw new Error('The picture has no known pixel format');
  const across = Math.max(...specs.map((spec) => spec.across));
  const down = Math.max(...specs.map((spec) => spec.down));
  const unitColumns = Math.ceil(pixels.width / (8 * across));
  const unitRows = Math.ceil(pixels.height / (8 * down));
  const components = specs.map((spec) => ({
    ...spec,
    columns: Math.ceil((pixels.width * spec.across) / across / 8),
    rows: Math.ceil((pixels.height * spec.down) / down / 8),
    stride: unitColumns * spec.across,
    coefficients: new Int16Array(unitColumns * spec.across * unitRows * spec.down * 64),
    prediction: 0,
  }));
  return { progressive, pixels, components, across, down, unitColumns, unitRows };
}

function scanOf(body: Buffer, frame: Frame, tables: Tables) {
  const count = body.readUInt8(0);
  const parts = Array.from({ length: count }, (_, i) => {
    const component = frame.components.find(({ id }) => id === body.readUInt8(1 + i * 2));
    if (!component) throw new Error('The picture has a scan of an unknown component');
    const choice = body.readUInt8(2 + i * 2);
    return { component, dc: tables.dc[choice >> 4], ac: tables.ac[choice & 15] };
  });
  const first = body.readUInt8(1 + count * 2);
  const last = body.readUInt8(2 + count * 2);
  const bits = body.readUInt8(3 + count * 2);
  const { progressive, unitColumns, unitRows } = frame;
  if (count < 1 || (progressive && (last > 63 || first > last || (first > 0 && count > 1) || (bits & 15) > 13))) {
    throw new Error('The picture has an impossible scan');
  }
  const { restartInterval } = tables;
  return {
    parts,
    progressive,
    first,
    last,
    formerBit: bits >> 4,
    bit: bits & 15,
    restartInterval,
    unitColumns,
    unitRows,
  };
}

/** One component's samples, and how to get a row of them in the picture's full size. */
interface Plane {
  samples: Uint8ClampedArray;
  stride: number;
  width: number;
  height: number;
  /** Samples for one pixel, across and down. */
  acrossRatio: number;
  downRatio: number;
  /** Room for a blended row, in the component's size and in the picture's. */
  narrow: Float32Array;
  line: Uint8ClampedArray;
}

function writePixels(frame: Frame, tables: Tables): void {
  const { pixels, components } = frame;
  const planes = components.map((component) => plane(component, frame, tables));
  const toRgb = components.length > 1 && storesLuminance(components, tables);
  const out = new Uint8ClampedArray(pixels.data.buffer);
  for (let y = 0, at = 0; y < pixels.height; y++) {
    const [a, b, c, k] = planes.map((each) => fullRow(each, y));
    for (let x = 0; x < pixels.width; x++, at += 4) {
      const value = a![x]!;
      if (toRgb) {
        const blue = b![x]! - 128;
        const red = c![x]! - 128;
        // Fixed point with 16 bits after the point.
        const base = (value << 16) + 32768;
        out[at] = (base + 91881 * red) >> 16;
        out[at + 1] = (base - 22554 * blue - 46802 * red) >> 16;
        out[at + 2] = (base + 116130 * blue) >> 16;
      } else {
        out[at] = value;
        out[at + 1] = b ? b[x]! : value;
        out[at + 2] = c ? c[x]! : value;
      }
      out[at + 3] = 255;
    }
    if (k) applyBlack(out, at - pixels.width * 4, k, toRgb);
  }
}

/** Printing colours are stored inverted, as every common program does: 255 is no ink. */
function applyBlack(out: Uint8ClampedArray, start: number, black: Uint8ClampedArray, inverted: boolean): void {
  for (let x = 0, at = start; x < black.length; x++, at += 4) {
    for (let channel = at; channel < at + 3; channel++) {
      out[channel] = ((inverted ? 255 - out[channel]! : out[channel]!) * black[x]!) / 255;
    }
  }
}

function storesLuminance(components: Component[], tables: Tables): boolean {
  if (tables.adobeTransform !== undefined) return tables.adobeTransform !== 0;
  if (components.length === 4) return false;
  return tables.hasJfif || String.fromCharCode(...components.map(({ id }) => id)) !== 'RGB';
}

function plane(component: Component, frame: Frame, tables: Tables): Plane {
  const { columns, rows, coefficients, across, down } = component;
  const quantisation = tables.quantisation[component.quantTable];
  if (!quantisation) throw new Error('The picture lacks a quantisation table');
  const factors = inverseFactors(quantisation);
  const stride = columns * 8;
  const samples = new Uint8ClampedArray(stride * rows * 8);
  const work = new Float32Array(64);
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++) {
      const at = (row * component.stride + column) * 64;
      inverseTransform(coefficients, at, factors, work, samples, row * 8 * stride + column * 8, stride);
    }
  }
  const { pixels } = frame;
  const width = Math.ceil((pixels.width * across) / frame.across);
  return {
    samples,
    stride,
    width,
    height: Math.ceil((pixels.height * down) / frame.down),
    acrossRatio: across / frame.across,
    downRatio: down / frame.down,
    narrow: new Float32Array(width + 1),
    line: new Uint8ClampedArray(pixels.width),
  };
}

/** Components of a lower resolution are blended, not repeated: blocks of colour would show at sharp edges. */
function fullRow(plane: Plane, y: number): Uint8ClampedArray {
  const { samples, stride, width, height, acrossRatio, downRatio, narrow, line } = plane;
  if (acrossRatio === 1 && downRatio === 1) return samples.subarray(y * stride, y * stride + line.length);
  const exact = Math.min(Math.max((y + 0.5) * downRatio - 0.5, 0), height - 1);
  const upper = Math.floor(exact) * stride;
  const lower = Math.min(Math.floor(exact) + 1, height - 1) * stride;
  const lowerPart = exact - Math.floor(exact);
  for (let x = 0; x < width; x++) {
    const above = samples[upper + x]!;
    narrow[x] = above + (samples[lower + x]! - above) * lowerPart;
  }
  narrow[width] = narrow[width - 1]!;
  for (let x = 0, place = 0.5 * acrossRatio - 0.5; x < line.length; x++, place += acrossRatio) {
    const inside = Math.max(place, 0);
    const left = inside | 0;
    const value = narrow[left]!;
    line[x] = value + (narrow[left + 1]! - value) * (inside - left);
  }
  return line;
}
