/*
 * Pins down the small decoders that turn raw snapshot values into text, attributes, boxes and a
 * yes or no about the page's address. They are called directly with short tables, in which numbers
 * are positions in strings.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { snapshotBelongsToTarget } from '../../../src/browser-runtime/dom/capture.js';
import { applyLiveFormState, compact, parseAttributes } from '../../../src/browser-runtime/dom/decoding.js';
import { rectFromBounds, rectFromOptionalBounds } from '../../../src/browser-runtime/dom/layout.js';

test('text is folded and cut, however long its blanks', () => {
  assert.equal(compact(' \n a\u00a0\t\u2028b\ufeff '), 'a b');
  // Leading blanks are dropped before the limit counts and the inner run becomes one blank, so "a
  // b" cut to 2 keeps a blank at its end.
  assert.equal(compact(`${' '.repeat(5000)}a${' '.repeat(5000)}b`, 2), 'a ');
  assert.equal(compact('x'.repeat(300)).length, 240);
  assert.deepEqual(
    [0, false, null, undefined, Number.NaN].map((value) => compact(value)),
    Array(5).fill(''),
  );
});

test('attributes come in pairs, and the live form state replaces the markup', () => {
  const strings = ['id', 'a', '', 'b'];
  // The pairs read id=a, a nameless one that is dropped, and id=b, which wins. The last 1 has no
  // partner and is ignored.
  assert.deepEqual(parseAttributes(strings, [0, 1, 2, 3, 0, 3, 1]), { id: 'b' });
  const live = (tag: string, type: string, nodes: object) => {
    const attributes = { type, checked: '', selected: '' };
    applyLiveFormState(nodes, 4, tag, attributes);
    return [attributes.checked, attributes.selected];
  };
  const columns = { inputChecked: { index: [2] }, optionSelected: { index: [2, 4] } };
  // The node is at position 4 and the checked column lists 2, so the markup's checked is removed.
  // Without columns, as in the last case, the markup stands.
  assert.deepEqual(live('input', 'CheckBox', columns), [undefined, '']);
  assert.deepEqual(live('input', 'text', columns), ['', '']);
  assert.deepEqual(live('option', '', columns), ['', 'true']);
  assert.deepEqual(live('input', 'radio', {}), ['', '']);
});

test('boxes are read in CSS pixels, and only real ones count', () => {
  const box = { x: 10, y: 20, width: 80, height: 24, top: 20, right: 90, bottom: 44, left: 10 };
  assert.deepEqual(rectFromBounds([20, 40, 160, 48], 2), box);
  // A ratio that is not positive counts as 1, so x stays 20.
  assert.equal(rectFromBounds([20, 40, 160, 48], -2)?.x, 20);
  for (const raw of [undefined, [1, 2, 3], [1, 2, 'x', 4], [1, 2, 0, 4]]) assert.equal(rectFromBounds(raw), null);
  assert.equal(rectFromOptionalBounds([0, 0, 0, 0])?.width, 0);
});

test("a capture belongs to a target when one of its documents has the target's address", () => {
  const capture = {
    strings: ['https://a.example/#one', 'https://b.example/'],
    documents: [{ documentURL: 1 }, { documentURL: 0 }],
  };
  // Fragments are ignored on both sides, but letter case and the final slash count.
  const answers = ['https://a.example/#two', 'https://a.example', 'https://A.example/', '', '#x'].map((url) =>
    snapshotBelongsToTarget(capture, url),
  );
  assert.deepEqual(answers, [true, false, false, true, true]);
  assert.ok(snapshotBelongsToTarget({ documents: [{}] }, 'https://a.example/'));
});
