/**
 * The discrete cosine transform of 8 × 8 blocks, after Arai, Agui and Nakajima: it leaves a factor on each coefficient,
 * which the tables of {@link inverseFactors} and {@link forwardFactors} take along with the quantisation.
 */
const SCALES = Array.from({ length: 8 }, (_, i) => (i === 0 ? 1 : Math.cos((i * Math.PI) / 16) * Math.SQRT2));

/** `quantisation` is in row order. */
export function inverseFactors(quantisation: ArrayLike<number>): Float32Array {
  // Each factor joins the quantiser step, the scales of its row and column and the division by 8
  // for the whole transform. With a step of 16 the first factor is 16 / 8 = 2, so a block whose
  // only coefficient is a first one of 10 gets 20 added to each sample.
  return Float32Array.from({ length: 64 }, (_, i) => (quantisation[i]! * SCALES[i >> 3]! * SCALES[i & 7]!) / 8);
}

export function forwardFactors(quantisation: ArrayLike<number>): Float32Array {
  // The forward transform doesn't normalise its sums, so that is done here too. 64 samples of 20
  // add up to 1280 in the first place; a step of 16 gives the factor 1 / 128 and the coefficient
  // 10. A step of 0 would make the factor infinite.
  return Float32Array.from({ length: 64 }, (_, i) => 1 / (quantisation[i]! * SCALES[i >> 3]! * SCALES[i & 7]! * 8));
}

/**
 * Both directions share these cosines; the inverse needs the last two doubled, the forward
 * transform halves them again.
 */
const C4 = Math.SQRT2;
const C2 = 2 * Math.cos(Math.PI / 8);
const C6_HALF = Math.cos((3 * Math.PI) / 8);
const C2_MINUS_C6 = 2 * (Math.cos(Math.PI / 8) - Math.cos((3 * Math.PI) / 8));
const C2_PLUS_C6 = 2 * (Math.cos(Math.PI / 8) + Math.cos((3 * Math.PI) / 8));

/** Turns the coefficients at `at` into 8 × 8 samples at `outAt`, rows `stride` apart. `work` has 64 places. */
export function inverseTransform(
  coefficients: Int16Array,
  at: number,
  factors: Float32Array,
  work: Float32Array,
  out: Uint8ClampedArray,
  outAt: number,
  stride: number,
): void {
  // First pass, down the columns. It applies the factors and keeps fractions in `work`, so the
  // second pass neither scales nor loses precision.
  for (let i = 0; i < 8; i++) {
    const c = at + i;
    const k1 = coefficients[c + 8]!;
    const k2 = coefficients[c + 16]!;
    const k3 = coefficients[c + 24]!;
    const k4 = coefficients[c + 32]!;
    const k5 = coefficients[c + 40]!;
    const k6 = coefficients[c + 48]!;
    const k7 = coefficients[c + 56]!;
    const s0 = coefficients[c]! * factors[i]!;
    // The bitwise or is 0 only if all seven are. Then each sum below would come out as `s0`, so
    // the column can be filled at once.
    if ((k1 | k2 | k3 | k4 | k5 | k6 | k7) === 0) {
      for (let row = i; row < 64; row += 8) work[row] = s0;
      continue;
    }
    const s2 = k2 * factors[i + 16]!;
    const s4 = k4 * factors[i + 32]!;
    const s6 = k6 * factors[i + 48]!;
    const s1 = k1 * factors[i + 8]!;
    const s3 = k3 * factors[i + 24]!;
    const s5 = k5 * factors[i + 40]!;
    const s7 = k7 * factors[i + 56]!;

    const sum26 = s2 + s6;
    const rest26 = (s2 - s6) * C4 - sum26;
    const e0 = s0 + s4 + sum26;
    const e3 = s0 + s4 - sum26;
    const e1 = s0 - s4 + rest26;
    const e2 = s0 - s4 - rest26;

    // The odd coefficients. Each of `o1`, `o2` and `o3` is built on the one before, so their order
    // is fixed.
    const sum53 = s5 + s3;
    const diff53 = s5 - s3;
    const sum17 = s1 + s7;
    const diff17 = s1 - s7;
    const turned = (diff53 + diff17) * C2;
    const o0 = sum17 + sum53;
    const o1 = turned - diff53 * C2_PLUS_C6 - o0;
    const o2 = (sum17 - sum53) * C4 - o1;
    const o3 = turned - diff17 * C2_MINUS_C6 - o2;

    // Rows `n` and 7 - `n` share an even and an odd part and differ only in the sign of the odd
    // one.
    work[i] = e0 + o0;
    work[i + 56] = e0 - o0;
    work[i + 8] = e1 + o1;
    work[i + 48] = e1 - o1;
    work[i + 16] = e2 + o2;
    work[i + 40] = e2 - o2;
    work[i + 24] = e3 + o3;
    work[i + 32] = e3 - o3;
  }
  // Second pass, along the rows of `work`, with the same steps. The 128 goes into `s0` alone
  // because that term reaches all eight samples.
  for (let i = 0, to = outAt; i < 64; i += 8, to += stride) {
    // Samples are stored around zero; 128 brings them back.
    const s0 = work[i]! + 128;
    const s2 = work[i + 2]!;
    const s4 = work[i + 4]!;
    const s6 = work[i + 6]!;
    const sum26 = s2 + s6;
    const rest26 = (s2 - s6) * C4 - sum26;
    const e0 = s0 + s4 + sum26;
    const e3 = s0 + s4 - sum26;
    const e1 = s0 - s4 + rest26;
    const e2 = s0 - s4 - rest26;

    const sum53 = work[i + 5]! + work[i + 3]!;
    const diff53 = work[i + 5]! - work[i + 3]!;
    const sum17 = work[i + 1]! + work[i + 7]!;
    const diff17 = work[i + 1]! - work[i + 7]!;
    const turned = (diff53 + diff17) * C2;
    const o0 = sum17 + sum53;
    const o1 = turned - diff53 * C2_PLUS_C6 - o0;
    const o2 = (sum17 - sum53) * C4 - o1;
    const o3 = turned - diff17 * C2_MINUS_C6 - o2;

    // The clamped array rounds and limits to 0 to 255 on assignment, so overshoot from coarse
    // quantisation can't wrap around.
    out[to] = e0 + o0;
    out[to + 7] = e0 - o0;
    out[to + 1] = e1 + o1;
    out[to + 6] = e1 - o1;
    out[to + 2] = e2 + o2;
    out[to + 5] = e2 - o2;
    out[to + 3] = e3 + o3;
    out[to + 4] = e3 - o3;
  }
}

/** Transforms 64 samples around zero in place. */
export function forwardTransform(block: Float32Array): void {
  // Rows first, then columns over their results.
  for (let i = 0; i < 64; i += 8) forwardLine(block, i, 1);
  for (let i = 0; i < 8; i++) forwardLine(block, i, 8);
}

/**
 * One line of eight values, `step` places apart. All of them are read into sums and differences
 * before the first is overwritten. Eight samples of 20 leave 160 in the first place and 0 in the
 * others.
 */
function forwardLine(block: Float32Array, at: number, step: number): void {
  const i1 = at + step;
  const i2 = i1 + step;
  const i3 = i2 + step;
  const i4 = i3 + step;
  const i5 = i4 + step;
  const i6 = i5 + step;
  const i7 = i6 + step;
  const sum07 = block[at]! + block[i7]!;
  const diff07 = block[at]! - block[i7]!;
  const sum16 = block[i1]! + block[i6]!;
  const diff16 = block[i1]! - block[i6]!;
  const sum25 = block[i2]! + block[i5]!;
  const diff25 = block[i2]! - block[i5]!;
  const sum34 = block[i3]! + block[i4]!;
  const diff34 = block[i3]! - block[i4]!;

  const outer = sum07 + sum34;
  const inner = sum16 + sum25;
  const outerDiff = sum07 - sum34;
  const turned = (sum16 - sum25 + outerDiff) * Math.SQRT1_2;
  block[at] = outer + inner;
  block[i4] = outer - inner;
  block[i2] = outerDiff + turned;
  block[i6] = outerDiff - turned;

  // The odd half: `shared` serves two rotations, which saves a multiplication.
  const a = diff34 + diff25;
  const b = (diff25 + diff16) * Math.SQRT1_2;
  const c = diff16 + diff07;
  const shared = (a - c) * C6_HALF;
  const low = a * (C2_MINUS_C6 / 2) + shared;
  const high = c * (C2_PLUS_C6 / 2) + shared;
  block[i5] = diff07 - b + low;
  block[i3] = diff07 - b - low;
  block[i1] = diff07 + b + high;
  block[i7] = diff07 + b - high;
}
