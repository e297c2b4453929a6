import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SelectorMap } from '../../../src/browser-runtime/dom/selector-map.js';
import { observed } from './tree.js';

function counters({ generation, pageGeneration, reason, size }: SelectorMap) {
  return [generation, pageGeneration, reason, size];
}

test('the selector map keeps the published elements and tells a changed set from a changed page', () => {
  const map = new SelectorMap();
  assert.deepEqual(counters(map), [0, 0, 'initial', 0]);

  const [three, four, never, laterThree] = ['3', '4', 'x', 3].map((index, at) =>
    observed(index as number, 'a', { text: String(at) }),
  ) as [never, never, never, never];
  assert.equal(map.update([three, four, never, laterThree]), 2);
  assert.deepEqual(counters(map), [1, 0, 'updated', 2]);
  assert.equal(map.get('4'), four);
  assert.equal(map.get('x'), null);
  assert.equal(map.get(99), null);
  assert.deepEqual(map.snapshot().elements, [laterThree, four], 'the later record at the earlier place');

  map.clear('click');
  assert.deepEqual(counters(map), [2, 0, 'click', 0]);
  map.clear('navigation');
  map.clear('navigation.in-page');
  assert.deepEqual(counters(map), [2, 2, 'navigation.in-page', 0], 'a page change counts on an empty map too');
  map.clear();
  assert.deepEqual(counters(map), [2, 2, 'cleared', 0]);
  assert.equal(map.update([]), 0);
  assert.deepEqual(counters(map), [3, 2, 'updated', 0]);
});
