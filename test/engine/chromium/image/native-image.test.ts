/*
 * Checks reading, writing and resizing of pictures, mostly by comparing RGBA bytes with those that
 * a simple rule gives. PNG files come from the builder with their expected pixels, JPEG files from
 * fixtures that are compared with a drawn picture within a tolerance. Results of an image are
 * turned into PNG and read back with readPng, which is why the reader is tested by itself first.
 * The last test feeds broken bytes, which must give an empty image and not an error.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { createFromBuffer } from '../../../../src/engine/chromium/image/native-image.js';
import { readPng } from '../../../../src/engine/chromium/image/png-reader.js';
import { writePng } from '../../../../src/engine/chromium/image/png-writer.js';
import { buildPng, type PngFormat } from './build-png.js';

const fixtures = new URL('../../../../../test/engine/chromium/image/fixtures/', import.meta.url);
const fixture = (name: string) => readFileSync(new URL(name, fixtures));

/** RGBA of a picture whose pixels follow a rule. */
function draw(width: number, height: number, pixel: (x: number, y: number) => number[]) {
  // Fractions are cut off when stored, and values above 255 would wrap, so the rules below stay
  // within a byte.
  const data = new Uint8Array(width * height * 4);
  for (let i = 0; i < width * height; i++) data.set(pixel(i % width, Math.floor(i / width)), i * 4);
  return { width, height, data };
}

function largestDifference(a: Uint8Array, b: Uint8Array): number {
  // Checked first because only the bytes of the first array are walked through; extra ones in the
  // second would go unnoticed.
  assert.equal(a.length, b.length);
  return a.reduce((most, value, i) => Math.max(most, Math.abs(value - b[i]!)), 0);
}

test('PNG pictures of every pixel format are read, interlaced ones too', () => {
  const formats: PngFormat[] = [
    ...[1, 2, 4, 8, 16].map((depth) => ({ colour: 0, depth })),
    ...[1, 2, 4, 8].map((depth) => ({ colour: 3, depth })),
    ...[2, 4, 6].flatMap((colour) => [8, 16].map((depth) => ({ colour, depth }))),
  ];
  for (const format of formats) {
    for (const interlaced of [false, true]) {
      // A width of 19 leaves rows that end inside a byte and passes of uneven size. In the picture
      // of 1 by 3 only three of the seven passes have a row, the others must be skipped.
      for (const [width, height] of [
        [19, 13],
        [1, 3],
      ] as const) {
        const { png, expected } = buildPng({ ...format, interlaced }, width, height);
        const picture = readPng(png);
        assert.deepEqual([picture.width, picture.height], [width, height]);
        assert.deepEqual(picture.data, expected, JSON.stringify({ ...format, interlaced, width }));
      }
    }
  }
});

test('JPEG pictures are read: baseline with restarts, progressive, grey and printing colours', () => {
  const expected = draw(45, 30, (x, y) => [x * 5, y * 8, (x + y) * 3, 255]);
  const grey = draw(45, 30, (x, y) => {
    // The usual weights of red, green and blue in JPEG's brightness, applied to the colours of the
    // picture above.
    const light = 0.299 * x * 5 + 0.587 * y * 8 + 0.114 * (x + y) * 3;
    return [light, light, light, 255];
  });
  for (const [name, picture] of [
    ['baseline.jpg', expected],
    ['progressive.jpg', expected],
    ['print.jpg', expected],
    ['grey.jpg', grey],
  ] as const) {
    // Goes through toPNG because that gives the pixels back without further loss, so the
    // difference of up to 8 is JPEG's own.
    const read = readPng(createFromBuffer(fixture(name)).toPNG());
    assert.ok(
      largestDifference(read.data, picture.data) <= 8,
      `${name}: ${largestDifference(read.data, picture.data)}`,
    );
  }
});

test('what is written can be read again', () => {
  // Alpha is 0 along the top row and the left column. The colours there must survive too, so
  // nothing may be multiplied by alpha on the way.
  const clear = draw(33, 17, (x, y) => [x * 7, y * 15, 255 - x, (x * y) % 256]);
  assert.deepEqual(readPng(writePng(clear)), clear);

  // The right half is fully transparent but has colours. JPEG knows no alpha, and the pixels there
  // must come out white, not in the hidden colours.
  const image = createFromBuffer(writePng(draw(50, 35, (x, y) => [x * 5, y * 7, 90, x < 25 ? 255 : 0])));
  const written = createFromBuffer(image.toJPEG(100));
  const white = draw(50, 35, (x, y) => (x < 25 ? [x * 5, y * 7, 90, 255] : [255, 255, 255, 255]));
  const read = readPng(written.toPNG());
  // The edge between the halves shares its colour with its neighbours.
  for (const x of [0, 10, 20, 30, 49]) {
    // Compares the four bytes of one pixel in row 17 only; at 4 or less apart they count as equal.
    for (let at = (17 * 50 + x) * 4, end = at + 4; at < end; at++) {
      assert.ok(Math.abs(read.data[at]! - white.data[at]!) <= 4, `column ${x}`);
    }
  }
  assert.ok(image.toJPEG(20).length < image.toJPEG(90).length);
});

test('resizing keeps the ratio when one side is missing', () => {
  const image = createFromBuffer(writePng(draw(1000, 333, () => [1, 2, 3, 255])));
  // 333 * 0.96 is 319.68 and becomes 320; below, 1000 / 3 becomes 333.
  assert.deepEqual(image.resize({ width: 960 }).getSize(), { width: 960, height: 320 });
  assert.deepEqual(image.resize({ height: 111 }).getSize(), { width: 333, height: 111 });
  assert.deepEqual(image.resize({ width: 20, height: 30 }).getSize(), { width: 20, height: 30 });
  // The height would be a third of a pixel, but a side never shrinks to 0 unless 0 is asked for.
  assert.deepEqual(image.resize({ width: 1 }).getSize(), { width: 1, height: 1 });
  assert.equal(image.resize({ width: 0 }).isEmpty(), true);
});

test('a smaller picture averages what it covers, a larger one blends', () => {
  const scaled = (pixels: ReturnType<typeof draw>, width: number) => [
    ...readPng(createFromBuffer(writePng(pixels)).resize({ width, height: 1 }).toPNG()).data,
  ];
  const greys = (...values: number[]) => draw(values.length, 1, (x) => [values[x]!, values[x]!, values[x]!, 255]);
  // Two source pixels fall on each target: (0 + 100) / 2 and (200 + 50) / 2. With three on two,
  // the middle one is shared by halves: (30 + 60 / 2) / 1.5 = 40 and (60 / 2 + 90) / 1.5 = 80.
  assert.deepEqual(scaled(greys(0, 100, 200, 50), 2), [50, 50, 50, 255, 125, 125, 125, 255]);
  // 1.5 source pixels for each.
  assert.deepEqual(scaled(greys(30, 60, 90), 2), [40, 40, 40, 255, 80, 80, 80, 255]);
  // The middles of the four targets lie at -0.25, 0.25, 0.75 and 1.25 between the sources at 0 and
  // 1. The outer two take the edge pixel, the inner two blend to 25 and 75.
  assert.deepEqual(scaled(greys(0, 100), 4), [0, 0, 0, 255, 25, 25, 25, 255, 75, 75, 75, 255, 100, 100, 100, 255]);
  // The green of the transparent pixel must not show.
  const edge = draw(2, 1, (x) => (x === 0 ? [200, 0, 0, 255] : [0, 255, 0, 0]));
  // Colours count by their alpha, so red stays 200 instead of falling to 100, while alpha itself
  // is halved to 127.5 and rounded up.
  assert.deepEqual(scaled(edge, 1), [200, 0, 0, 128]);
});

test('bytes that are no whole picture give an empty image', () => {
  const { png } = buildPng({ colour: 6, depth: 8 }, 9, 9);
  const huge = Buffer.from(png);
  // Width and height stand at bytes 16 and 20, after the signature and the chunk's head. A reader
  // that believed them would ask for memory for about 2 ** 62 pixels.
  huge.writeUInt32BE(2 ** 31 - 1, 16);
  huge.writeUInt32BE(2 ** 31 - 1, 20);
  const hugeJpeg = fixture('baseline.jpg');
  const frame = hugeJpeg.indexOf(Buffer.of(0xff, 0xc0));
  // Behind the frame marker come two bytes of length and one of precision, then height and width.
  // Both become 65535. The fixture is read from disk each time, so later uses are not affected.
  hugeJpeg.fill(0xff, frame + 5, frame + 9);
  for (const bytes of [Buffer.alloc(0), Buffer.from('<svg/>'), huge, hugeJpeg, Buffer.of(0xff, 0xd8, 0xff)]) {
    const image = createFromBuffer(bytes);
    assert.equal(image.isEmpty(), true);
    assert.deepEqual(image.getSize(), { width: 0, height: 0 });
    assert.deepEqual([image.toPNG().length, image.toJPEG(80).length], [0, 0]);
    assert.equal(image.resize({ width: 5 }).isEmpty(), true);
  }
  // Cuts each file at every length up to 21 bytes short of the whole; the end chunk of a PNG takes
  // 12 of these.
  for (const bytes of [png, fixture('baseline.jpg')]) {
    // A reader can do without the last bytes, the end mark.
    for (let length = 0; length < bytes.length - 20; length++) {
      assert.equal(createFromBuffer(bytes.subarray(0, length)).isEmpty(), true, `${length} of ${bytes.length}`);
    }
  }
  for (const bytes of [png, fixture('baseline.jpg'), fixture('progressive.jpg')]) {
    for (let at = 10; at < bytes.length; at++) {
      const damaged = Buffer.from(bytes);
      // Flips one bit in a fresh copy, a different one from byte to byte: bit 2 at byte 10, bit 3
      // at byte 11. The result may be a picture or empty, it just must not throw.
      damaged[at] = damaged[at]! ^ (1 << (at % 8));
      assert.doesNotThrow(() => createFromBuffer(damaged));
    }
  }
});
