import assert from 'node:assert/strict';
import { describe, it } from 'node:test';
import { OBSERVE_COMPUTED_STYLES } from '../../../src/browser-runtime/dom/capture.js';
import { formatElementsText } from '../../../src/browser-runtime/dom/element-lines.js';
import { buildSnapshotElements } from '../../../src/browser-runtime/dom/flat-elements.js';
import type { CapturedDocument, SnapshotCapture } from '../../../src/browser-runtime/dom/types.js';
import { recorded } from './fixtures.js';

interface Captured {
  tag: string;
  parent?: number;
  attributes?: Record<string, string>;
  box?: number[];
  styles?: Record<string, string>;
  text?: string;
  clickable?: boolean;
}

const BOX = [10, 20, 100, 40];

/** One document for each list; a node's backend node id is 100 more than its place in the list. */
function captureOf(...documents: Captured[][]): SnapshotCapture {
  const strings: string[] = [];
  const put = (text: string) => strings.push(text) - 1;
  return { strings, documents: documents.map((nodes) => documentOf(nodes, put)) };
}

function documentOf(nodes: Captured[], put: (text: string) => number): CapturedDocument {
  const boxed = [...nodes.entries()].filter(([, { box = BOX }]) => box.length);
  return {
    documentURL: put('https://shop.example/'),
    frameId: put('main'),
    nodes: {
      nodeType: nodes.map(() => 1),
      nodeName: nodes.map(({ tag }) => put(tag.toUpperCase())),
      parentIndex: nodes.map(({ parent = -1 }) => parent),
      backendNodeId: nodes.map((_, at) => at + 100),
      attributes: nodes.map(({ attributes = {} }) => Object.entries(attributes).flat().map(put)),
      isClickable: { index: nodes.flatMap(({ clickable }, at) => (clickable ? [at] : [])) },
    },
    layout: {
      nodeIndex: boxed.map(([at]) => at),
      bounds: boxed.map(([, { box = BOX }]) => box),
      paintOrders: boxed.map(([at]) => at + 1),
      text: boxed.map(([, { text = '' }]) => put(text)),
      styles: boxed.map(([, { styles = {} }]) => OBSERVE_COMPUTED_STYLES.map((name) => put(styles[name] ?? ''))),
    },
  };
}

describe('the elements of a capture without its tree', () => {
  it('carry what the capture says', () => {
    const capture = captureOf([
      { tag: 'button', attributes: { 'aria-label': 'Buy', type: 'Submit' } },
      { tag: 'div', attributes: { role: 'button' }, text: ' Add\nto cart' },
    ]);
    const options = { startIndex: 5, devicePixelRatio: 2, jsClickListenerBackendIds: [101] };
    const { elements, stats } = buildSnapshotElements(capture, options);
    assert.deepEqual(stats, { documentCount: 1, elementCount: 2 });
    const [button, div] = elements;
    assert.deepEqual([button?.index, button?.backendNodeId, button?.type, button?.text], [5, 100, 'submit', 'Buy']);
    assert.deepEqual([button?.rect?.left, button?.paintOrder, button?.frameId], [5, 1, 'main']);
    assert.deepEqual([div?.index, div?.role, div?.text, div?.hasJsClickListener], [6, 'button', 'Add to cart', true]);
  });

  it('leave out what can’t be seen or used, and the runtime’s own overlays', () => {
    const kept = (...nodes: Captured[]) =>
      buildSnapshotElements(captureOf(nodes)).elements.map((element) => element.tag);
    const hidden: Record<string, string>[] = [{ display: 'none' }, { visibility: 'hidden' }, { opacity: '0.0' }];
    for (const styles of hidden) assert.deepEqual(kept({ tag: 'button', styles, clickable: true }), []);
    assert.deepEqual(kept({ tag: 'a', box: [] }, { tag: 'a', box: [0, 0, 0, 9] }), []);
    assert.deepEqual(kept({ tag: 'div' }, { tag: 'p', clickable: true }), ['p']);
    const button = { tag: 'button', parent: 1 };
    assert.deepEqual(kept({ tag: 'div', attributes: { id: '__quor_cursor' } }, { tag: 'i', parent: 0 }, button), []);
    assert.deepEqual(kept({ tag: 'a', attributes: { class: 'x __quor_y' } }), []);
    assert.deepEqual(kept({ tag: 'a', attributes: { id: 'x__quor_y' } }), ['a']);
  });

  it('stop at the cap', () => {
    const page = [{ tag: 'a' }, { tag: 'a' }];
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
