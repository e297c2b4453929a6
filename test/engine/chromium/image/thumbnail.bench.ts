import { inflateSync } from 'node:zlib';
import { createFromBuffer } from '../../../../src/engine/chromium/image/native-image.js';
import { writePng } from '../../../../src/engine/chromium/image/png-writer.js';

const ROUNDS = 15;

/** A thumbnail of a captured page holds up the shell's only thread: inflating the picture is the least that it costs. */
export function run(report: (line: string) => void): void {
  const [width, height] = [1920, 1080];
  const data = new Uint8Array(width * height * 4);
  for (let i = 0; i < width * height; i++) {
    const [x, y] = [i % width, Math.floor(i / width)];
    const text = y % 24 < 14 && (x * 7 + (y >> 3) * 13) % 11 < 4;
    data.set(text ? [30, 30, 40, 255] : [255 - (x >> 4), 250, 240 - (y >> 4), 255], i * 4);
  }
  const png = writePng({ width, height, data });
  // Written here, so all compressed data lies in one part between the header and the end mark.
  const compressed = png.subarray(41, png.length - 16);
  const inflate = fastest(() => inflateSync(compressed));
  const decode = fastest(() => createFromBuffer(png));
  const image = createFromBuffer(png);
  const resize = fastest(() => image.resize({ width: 480 }));
  const small = image.resize({ width: 480 });
  const encode = fastest(() => small.toJPEG(82));
  const steps = `decode ${decode.toFixed(1)} ms, resize ${resize.toFixed(1)} ms, encode ${encode.toFixed(1)} ms`;
  report(`thumbnail of 1920 × 1080: ${((decode + resize + encode) / inflate).toFixed(1)} × inflating it (${steps})`);
}

function fastest(work: () => unknown): number {
  const times = Array.from({ length: ROUNDS }, () => {
    const start = performance.now();
    work();
    return performance.now() - start;
  });
  return Math.min(...times);
}
