/*
 * Checks the pieces from writeJsonInPieces against JSON.stringify, for values chosen for their
 * size or their odd members.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { copyOf, withTexts } from '../../src/base/long-texts.js';
import { atOnce } from '../../src/base/turns.js';
import { writeJsonInPieces } from '../../src/browser-runtime/write-json.js';

test('an answer made in pieces is the text that it would be in one', () => {
  const long = Array.from({ length: 1000 }, (_, at) =>
    at % 3 ? { at, text: 'é"\n'.repeat(at), none: undefined } : undefined,
  );
  // JSON leaves out undefined and functions in objects, writes null for undefined in lists, and
  // makes {} of a Map.
  const result = {
    long,
    list: [1, undefined],
    none: undefined,
    act: () => {},
    when: new Date(0),
    empty: {},
    map: new Map(),
    null: null,
  };
  for (const value of [
    { ok: true, result },
    { ok: true, result: undefined },
    { result: long },
    { result: '😀é"\n'.repeat(30_000) },
    { result: 'text' },
    { result: copyOf(withTexts({ text: '', url: 'x' }, { text: ['é"\n😀', '', 'b'.repeat(40_000)], none: [] })) },
    {},
  ]) {
    const pieces = atOnce(writeJsonInPieces(value));
    // Joined as bytes before decoding, so a character may be split between two pieces.
    assert.equal(Buffer.concat(pieces).toString(), JSON.stringify(value));
  }
  // Equal text alone would also hold for a single piece.
  assert.ok(atOnce(writeJsonInPieces({ result: { long } })).length > 10);
});
