import assert from 'node:assert/strict';
import { test } from 'node:test';
import { atOnce } from '../../../../src/base/turns.js';
import { readJsonInPieces } from '../../../../src/engine/chromium/protocol/read-json.js';

const long = 'A "quoted", [bracketed] {text} \\ with é and 字 \\" '.repeat(10_000);
const numbers = Array.from({ length: 200_000 }, (_, at) => at / 7);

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
    assert.equal(JSON.stringify(atOnce(readJsonInPieces(Buffer.from(text)))), text);
  }
  const named = atOnce(readJsonInPieces(Buffer.from(`{"a":${JSON.stringify(numbers)},"__proto__":{"x":1}}`))) as object;
  assert.equal(Object.getPrototypeOf(named), Object.prototype);
  assert.throws(() => atOnce(readJsonInPieces(Buffer.from(`[${JSON.stringify(long)}`))), SyntaxError);

  let pieces = 0;
  for (const _ of readJsonInPieces(Buffer.from(JSON.stringify(cases[0])))) pieces += 1;
  assert.ok(pieces > 20);
});
