/*
 * Compares readJsonInPieces, run to its end by atOnce, with the JSON text it was given. Texts are
 * cut into buffers without regard to characters or tokens, so the reader has to join what a cut
 * separates.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { atOnce } from '../../../../src/base/turns.js';
import { readJsonInPieces } from '../../../../src/engine/chromium/protocol/read-json.js';

const long = 'A "quoted", [bracketed] {text} \\ with é, 字, 😀, \u0001, \ud800 \\" '.repeat(10_000);
const numbers = Array.from({ length: 200_000 }, (_, at) => at / 7);

/** As they come: in buffers that end anywhere. */
function read(text: string, size = 65_536): Generator<void, unknown, void> {
  const bytes = Buffer.from(text);
  const count = Math.ceil(bytes.length / size);
  return readJsonInPieces(Array.from({ length: count }, (_, at) => bytes.subarray(at * size, (at + 1) * size)));
}

test('a long JSON text is read as it would be at once', () => {
  const cases = [
    {
      id: 5,
      result: {
        documents: [{ nodes: { index: numbers, name: numbers }, none: [], empty: {} }],
        strings: [long, 'é', long],
      },
    },
    [long, [numbers, [numbers]], null, true, -1.5e3],
    { [long]: 1, deep: { deep: { deep: [{ deep: long }, long] } } },
    long,
    {},
    [],
    7,
  ];
  for (const value of cases) {
    const text = JSON.stringify(value);
    for (const size of [997, 65_536, text.length * 2]) assert.equal(JSON.stringify(atOnce(read(text, size))), text);
  }
  const members = Buffer.from(JSON.stringify({ a: 'x'.repeat(20_000), b: 'y'.repeat(20_000) }));
  // The first value ends at byte 20,006 and the second begins at 20,013, so these cuts fall on
  // every byte of the seam between the two members.
  for (let end = 20_000; end < 20_020; end++) {
    const parts = [members.subarray(0, end), members.subarray(end)];
    assert.equal(JSON.stringify(atOnce(readJsonInPieces(parts))), members.toString());
  }
  // As with JSON.parse, a "__proto__" key must become a plain member and not replace the
  // prototype.
  const named = atOnce(read(`{"a":${JSON.stringify(numbers)},"__proto__":{"x":1}}`)) as object;
  assert.equal(Object.getPrototypeOf(named), Object.prototype);
  assert.throws(() => atOnce(read(`[${JSON.stringify(long)}`)), SyntaxError);

  // Counts the pauses of the generator: a long text must give way to other work more than five
  // times.
  for (const value of [cases[0], long]) {
    let pieces = 0;
    for (const _ of read(JSON.stringify(value))) pieces += 1;
    assert.ok(pieces > 5);
  }
});
