/*
 * Checks the list of elements taken from a full DOM tree: file inputs wherever they are, and
 * controls inside shadow trees. One tree with a shadow host and a framed document passes through
 * buildDomDocumentElements, first with everything allowed and then with an exclusion and a limit.
 * Ids come from a counter, so the expectations refer to the nodes themselves.
 */
import assert from 'node:assert/strict';
import { it } from 'node:test';
import { buildDomDocumentElements, type DomNode } from '../../../src/browser-runtime/dom/dom-document.js';
import type { AccessibilityEntry } from '../../../src/browser-runtime/dom/types.js';

let lastId = 0;
function dom(localName: string, attributes: Record<string, string> = {}, more: Partial<DomNode> = {}): DomNode {
  // The protocol gives attributes as a flat list of names and values. Facts in more come last and
  // can replace the defaults.
  return { nodeType: 1, localName, backendNodeId: ++lastId, attributes: Object.entries(attributes).flat(), ...more };
}

it('adds file inputs and the controls of shadow trees, in document order', () => {
  const password = dom('input', { type: 'password', value: 'secret', 'aria-valuetext': '6' });
  const frame: DomNode = { nodeType: 9, documentURL: 'https://b.example/', children: [dom('input', { type: 'file' })] };
  // The browser's own shadow tree inside an input is counted but yields no elements, so its button
  // must not appear below.
  const ownButton = { nodeType: 11, shadowRootType: 'user-agent', children: [dom('input', { type: 'button' })] };
  const host = dom(
    'x-login',
    {},
    {
      children: [dom('button', { title: 'light' }), dom('input', { type: 'FILE' }, { shadowRoots: [ownButton] })],
      shadowRoots: [{ nodeType: 11, children: [dom('div'), password, dom('input', { type: 'hidden' }), dom('a')] }],
      contentDocument: frame,
    },
  );
  const root: DomNode = { nodeType: 9, documentURL: 'https://a.example/', frameId: 'A', children: [host] };
  const entry: AccessibilityEntry = {
    ...{ nodeId: '', backendNodeId: password.backendNodeId!, role: 'textbox', name: 'Password', value: '******' },
    ...{ attributes: { required: 'true', 'aria-valuetext': 'no' }, ignored: false },
  };
  const options = {
    startIndex: 3,
    accessibility: { byBackendNodeId: new Map([[entry.backendNodeId!, entry]]) },
    previousState: { backendNodeIds: [password.backendNodeId!] },
    jsClickListenerBackendIds: [host.backendNodeId!, password.backendNodeId!],
  };
  const { elements, stats } = buildDomDocumentElements({ root }, options);
  // Light children come before the shadow tree, and the framed document last. The light button is
  // missing since it is neither a file input nor in a shadow tree. The frame's document has no
  // frameId of its own and takes over "A".
  assert.deepEqual(
    elements.map(({ index, tag, type, documentUrl, frameId, isNew }) => [
      index,
      tag,
      type,
      documentUrl,
      frameId,
      isNew,
    ]),
    [
      [3, 'input', 'file', 'https://a.example/', 'A', true],
      [4, 'input', 'password', 'https://a.example/', 'A', false],
      [5, 'a', '', 'https://a.example/', 'A', true],
      [6, 'input', 'file', 'https://b.example/', 'A', true],
    ],
  );
  // Comparing entries also fixes the order. The element's own attributes come first and win:
  // aria-valuetext stays "6" although the accessibility entry says "no".
  assert.deepEqual(Object.entries(elements[1]!.attributes), [
    ...[
      ['type', 'password'],
      ['value', 'secret'],
      ['aria-valuetext', '6'],
    ],
    ...[
      ['required', 'true'],
      ['role', 'textbox'],
      ['ax_name', 'Password'],
    ],
  ]);
  // The host has a listener too, but only listed elements are counted, so the number is 1.
  assert.deepEqual(stats, {
    ...{ nodeCount: 13, elementCount: 4, shadowRootCount: 2 },
    ...{ contentDocumentCount: 1, jsClickListenerCount: 1 },
  });

  const excludeBackendNodeIds = new Set([elements[0]!.backendNodeId!]);
  // The limit ends the list, not the walk: all 13 nodes are still counted.
  const one = buildDomDocumentElements(root, { ...options, excludeBackendNodeIds, maxElements: 1 });
  assert.deepEqual([one.elements[0]?.type, one.elements.length, one.stats.nodeCount], ['password', 1, 13]);
  assert.deepEqual(buildDomDocumentElements(null).elements, []);
});
