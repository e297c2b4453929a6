import { createPixels, isOpaque, type Pixels } from './pixels.js';

/** For each target column (or row): the first source column that counts and the weights from there on, which sum up to 1. */
interface Taps {
  first: Int32Array;
  count: Int32Array;
  /** `stride` places for each target. */
  weights: Float32Array;
  stride: number;
}

/** Averages the covered area when it makes a side smaller, and blends neighbours when it makes it larger. */
export function scale(source: Pixels, width: number, height: number): Pixels {
  if (width === source.width && height === source.height) return source;
  const target = createPixels(width, height);
  const columns = taps(source.width, width);
  const rows = taps(source.height, height);
  const opaque = isOpaque(source);
  const sums = new Float32Array(width * 4);
  for (let y = 0; y < height; y++) {
    sums.fill(0);
    for (let tap = 0; tap < rows.count[y]!; tap++) {
      const start = (rows.first[y]! + tap) * source.width * 4;
      const weight = rows.weights[y * rows.stride + tap]!;
      if (opaque) addOpaqueRow(sums, source.data, start, columns, weight);
      else addRow(sums, source.data, start, columns, weight);
    }
    writeRow(target.data, y * width * 4, sums, opaque);
  }
  return target;
}

function taps(from: number, to: number): Taps {
  const ratio = from / to;
  const stride = Math.ceil(Math.max(ratio, 1)) + 1;
  const result = {
    first: new Int32Array(to),
    count: new Int32Array(to),
    weights: new Float32Array(to * stride),
    stride,
  };
  for (let i = 0; i < to; i++) {
    // Smaller: the source area under the target. Larger: an area one source pixel wide around the target's centre.
    const width = Math.max(ratio, 1);
    const centre = (i + 0.5) * ratio;
    const start = Math.max(0, centre - width / 2);
    const end = Math.min(from, centre + width / 2);
    const first = Math.min(Math.floor(start), from - 1);
    const count = Math.min(Math.max(Math.ceil(end - 1e-6) - first, 1), stride, from - first);
    result.first[i] = first;
    result.count[i] = count;
    for (let tap = 0; tap < count; tap++) {
      const covered = Math.min(end, first + tap + 1) - Math.max(start, first + tap);
      result.weights[i * stride + tap] = count === 1 ? 1 : covered / (end - start);
    }
  }
  return result;
}

function addOpaqueRow(sums: Float32Array, data: Uint8Array, start: number, columns: Taps, rowWeight: number): void {
  const { first, count, weights, stride } = columns;
  for (let x = 0, out = 0; x < first.length; x++, out += 4) {
    let red = 0;
    let green = 0;
    let blue = 0;
    let at = start + first[x]! * 4;
    const end = x * stride + count[x]!;
    for (let tap = x * stride; tap < end; tap++, at += 4) {
      const weight = weights[tap]!;
      red += data[at]! * weight;
      green += data[at + 1]! * weight;
      blue += data[at + 2]! * weight;
    }
    sums[out] = sums[out]! + red * rowWeight;
    sums[out + 1] = sums[out + 1]! + green * rowWeight;
    sums[out + 2] = sums[out + 2]! + blue * rowWeight;
  }
}

/** Colours count by their alpha, or the unseen colour of transparent pixels would bleed into the edges. */
function addRow(sums: Float32Array, data: Uint8Array, start: number, columns: Taps, rowWeight: number): void {
  const { first, count, weights, stride } = columns;
  for (let x = 0, out = 0; x < first.length; x++, out += 4) {
    let at = start + first[x]! * 4;
    const end = x * stride + count[x]!;
    for (let tap = x * stride; tap < end; tap++, at += 4) {
      const alpha = data[at + 3]! * weights[tap]! * rowWeight;
      sums[out] = sums[out]! + data[at]! * alpha;
      sums[out + 1] = sums[out + 1]! + data[at + 1]! * alpha;
      sums[out + 2] = sums[out + 2]! + data[at + 2]! * alpha;
      sums[out + 3] = sums[out + 3]! + alpha;
    }
  }
}

function writeRow(data: Uint8Array, start: number, sums: Float32Array, opaque: boolean): void {
  for (let i = 0; i < sums.length; i += 4) {
    const alpha = opaque ? 1 : sums[i + 3]!;
    if (alpha === 0) continue;
    for (let channel = 0; channel < 3; channel++) {
      data[start + i + channel] = Math.min(255, sums[i + channel]! / alpha + 0.5);
    }
    data[start + i + 3] = opaque ? 255 : Math.min(255, alpha + 0.5);
  }
}
