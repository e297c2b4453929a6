/*
 * Checks the elements built from a DOM snapshot alone, with no accessibility tree to fill in
 * names. Small handmade captures pin down how fields are read, which nodes are left out and how
 * the cap works. The last test runs the same builder over a recorded page and compares the printed
 * lines, so it also covers several frames at once.
 */
import assert from 'node:assert/strict';
import { describe, it } from 'node:test';
import { formatElementsText } from '../../../src/browser-runtime/dom/element-lines.js';
import { buildSnapshotElements } from '../../../src/browser-runtime/dom/flat-elements.js';
import { captureOf, element, type PageNode } from './capture.js';
import { recorded } from './fixtures.js';

describe('the elements of a capture without its tree', () => {
  it('carry what the capture says', () => {
    const capture = captureOf([
      element('button', { attributes: { 'aria-label': 'Buy', type: 'Submit' }, box: [10, 20, 100, 40], paint: 7 }),
      element('div', { attributes: { role: 'button' }, text: ' Add\nto cart' }),
    ]);
    // The handmade capture gives the button backend id 1 and the div 2, so the listener list [2]
    // marks the div. The start index is the first index given out, not the one before it: 5, then
    // 6.
    const options = { startIndex: 5, devicePixelRatio: 2, jsClickListenerBackendIds: [2] };
    const { elements, stats } = buildSnapshotElements(capture, options);
    assert.deepEqual(stats, { documentCount: 1, elementCount: 2 });
    const [button, div] = elements;
    assert.deepEqual([button?.index, button?.backendNodeId, button?.type, button?.text], [5, 1, 'submit', 'Buy']);
    // Boxes of the capture are in device pixels: left 10 at a ratio of 2 becomes 5.
    assert.deepEqual([button?.rect?.left, button?.paintOrder, button?.source], [5, 7, 'snapshot']);
    assert.deepEqual([div?.index, div?.role, div?.text, div?.hasJsClickListener], [6, 'button', 'Add to cart', true]);
  });

  it("leave out what can't be seen or used, and the runtime's own overlays", () => {
    // Gives the tags that survive. The clickable numbers are positions in the first document's
    // node table, not backend ids, so [1] below means the p and not the div.
    const kept = (clickable: number[], ...nodes: PageNode[]) => {
      const capture = captureOf(nodes);
      capture.documents![0]!.nodes!.isClickable = { index: clickable };
      return buildSnapshotElements(capture).elements.map(({ tag }) => tag);
    };
    // Opacity is tested with '0.0' so that a comparison with the text '0' would not be enough.
    const hidden: Record<string, string>[] = [{ display: 'none' }, { visibility: 'hidden' }, { opacity: '0.0' }];
    for (const styles of hidden) assert.deepEqual(kept([0], element('button', { styles })), []);
    // No box at all and a box of zero width both count as unseen, even with a height of 9.
    assert.deepEqual(kept([], element('a', { box: null }), element('a', { box: [0, 0, 0, 9] })), []);
    assert.deepEqual(kept([1], element('div'), element('p')), ['p']);
    const cursor = { attributes: { id: '__quor_cursor' } };
    // The button has no mark of its own; it goes because an ancestor two levels up is an overlay.
    assert.deepEqual(kept([], element('div', cursor, element('i', {}, element('button')))), []);
    assert.deepEqual(kept([], element('a', { attributes: { class: 'x __quor_y' } })), []);
    // The prefix must begin the id, or one of the class names as above; in the middle of an id it
    // means nothing.
    assert.deepEqual(kept([], element('a', { attributes: { id: 'x__quor_y' } })), ['a']);
  });

  it('stop at the cap', () => {
    const page = [element('a'), element('a')];
    // A start index of 0 is raised to 1. The cap of 1 cuts the elements, yet both documents are
    // still counted.
    const { elements, stats } = buildSnapshotElements(captureOf(page, page), { maxElements: 1, startIndex: 0 });
    assert.deepEqual([elements.length, elements[0]?.index, stats.documentCount], [1, 1, 2]);
    assert.equal(buildSnapshotElements(null).elements.length, 0);
  });

  it('are found in a recorded page', () => {
    const { elements } = buildSnapshotElements(recorded('frames').capture);
    // What the elements lack here is what the accessibility tree will add.
    assert.deepEqual(formatElementsText(elements).split('\n'), [
      '[1]<iframe snapshot frame="FRAME-1">Address',
      '[2]<iframe snapshot frame="FRAME-1">Payment',
      '[3]<button snapshot frame="FRAME-1">http://a.localhost/frames.html',
      '[4]<input name="street" placeholder="Street" snapshot frame="FRAME-2">Street',
      '[5]<button snapshot frame="FRAME-2">http://a.localhost/frame.html',
      '[6]<button snapshot frame="FRAME-3">about:srcdoc',
    ]);
  });
});
