import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type Box,
  RectUnion,
  rectIntersects,
  splitRectDifference,
} from '../../../src/browser-runtime/dom/rect-union.js';

/** The rule as it is told: every question walks every stored box. */
class PlainUnion {
  rects: Box[] = [];
  constructor(readonly maxRects: number) {}

  #outside(rect: Box): Box[] {
    let parts = [rect];
    for (const other of this.rects)
      parts = parts.flatMap((part) => (rectIntersects(part, other) ? splitRectDifference(part, other) : [part]));
    return parts;
  }

  contains(rect: Box): boolean {
    return this.rects.length > 0 && !this.#outside(rect).length;
  }

  add(rect: Box): boolean {
    const parts = this.rects.length >= this.maxRects ? [] : this.#outside(rect);
    this.rects.push(...parts);
    return parts.length > 0;
  }
}

test('the union of boxes answers as a plain list would, its limit included', () => {
  let seed = 7;
  const random = (below: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % below;
  };
  let covered = 0;
  for (const [size, count, maxRects] of [
    [200, 150, 60],
    [3000, 400, 300],
    [60, 2000, 5000],
  ] as const) {
    const union = new RectUnion(maxRects);
    const plain = new PlainUnion(maxRects);
    for (let turn = 0; turn < count; turn++) {
      const left = random(size) - 20;
      const top = random(20 * size) / 4 - 20;
      // Now and then one as tall as the page.
      const height = turn % 17 ? 1 + random(size) / 2 : 30 * size;
      const box = { left, top, right: left + 1 + random(size / 2), bottom: top + height };
      assert.equal(union.contains(box), plain.contains(box));
      if (plain.contains(box)) covered++;
      else if (turn % 3) assert.equal(union.add(box), plain.add(box));
    }
    assert.deepEqual(union.rects, plain.rects);
  }
  assert.ok(covered > 100, 'the boxes have to overlap for this to mean anything');
});

test('the boxes of a page that has used up the work it may ask for are not looked at', () => {
  const union = new RectUnion();
  for (let at = 0; at < 4990; at++) union.add({ left: 2 * at, top: 0, right: 2 * at + 1, bottom: 5000 });
  const outside = { left: 20_000, top: 10, right: 20_010, bottom: 20 };
  for (let turn = 0; turn < 45_000; turn++) assert.equal(union.contains(outside), false);
  const unread = new Proxy(outside, { get: (_, edge) => assert.fail(`${String(edge)} was read`) });
  assert.equal(union.add(unread), false);
});
