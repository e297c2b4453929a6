/*
 * Checks how two lists of observed elements become one without duplicates, and how the result is
 * numbered. An element with a backend id is recognised by that id and its frame, one without by
 * its place on the page. Each case gives the lists as primary and secondary and compares the
 * indexes that come out.
 */
import assert from 'node:assert/strict';
import { describe, it } from 'node:test';
import { mergeObservedElements } from '../../../src/browser-runtime/dom/merge-elements.js';
import type { ElementRect, ObservedElement } from '../../../src/browser-runtime/dom/types.js';
import { observed } from './tree.js';

function at(left: number, top = 0): { rect: ElementRect } {
  return { rect: { x: left, y: top, width: 10, height: 10, top, right: left + 10, bottom: top + 10, left } };
}
const known = (backendNodeId: number, left = 0, frameId = 'main') =>
  observed(backendNodeId, 'a', { backendNodeId, frameId, ...at(left) });
const unknown = (index: number, left: number, details: Partial<ObservedElement> = {}) =>
  observed(index, 'a', { ...at(left), ...details });

describe('merging element lists', () => {
  it('keeps the first of each element', () => {
    // Each case holds a name, the primary list, the secondary list and the expected indexes. An
    // element with a backend id takes that id as its index; the others get numbers above the
    // highest id. With id 5 present the newcomer gets 6, even when it stands first, so the ids
    // must be known before numbering starts. A left edge of 10.4 is the same place as 10, but 10.6
    // is not.
    const cases: [string, ObservedElement[], ObservedElement[], number[]][] = [
      ['same id', [known(5, 0)], [known(5, 50)], [5]],
      ['same id in another frame', [known(5)], [known(5, 0, 'inner')], [5, 5]],
      ['two ids in one place', [known(5), known(6)], [], [5, 6]],
      ['no id, in the place of one with an id', [known(5, 10)], [unknown(1, 10.4)], [5]],
      ['no id, in another place', [known(5, 10)], [unknown(1, 10.6)], [5, 6]],
      ['no id first', [unknown(1, 10)], [known(5, 10)], [6, 5]],
      ['no ids at all', [unknown(10, 0), unknown(11, 0)], [unknown(20, 30)], [1, 2]],
    ];
    for (const [name, primary, secondary, indexes] of cases)
      assert.deepEqual(
        mergeObservedElements(primary, secondary).map((element) => element.index),
        indexes,
        name,
      );
  });

  it('remembers the page’s own index before it gives a new one', () => {
    const given = unknown(2, 30, { selector: '#a' });
    // The highest id is 500, so the others become 501 and 502. Index 2 moves to selectorIndex, an
    // existing 9 stays, and the null is skipped.
    const merged = mergeObservedElements(
      [known(500)],
      [null, given, unknown(3, 60, { selector: '#b', selectorIndex: 9 })],
    );
    assert.deepEqual(
      merged.map(({ index, selectorIndex }) => [index, selectorIndex]),
      [
        [500, undefined],
        [501, 2],
        [502, 9],
      ],
    );
    // The caller's element keeps its index: the merge numbers copies.
    assert.equal(given.index, 2);
  });

  it('stops at the cap', () => {
    const elements = [known(1), known(2)];
    assert.equal(mergeObservedElements(elements, elements, 1).length, 1);
    // A cap of 0 means no elements, not no limit.
    assert.equal(mergeObservedElements(elements, [], 0).length, 0);
  });
});
