/*
 * Checks how raw accessibility nodes become a summary and how that summary is joined to observed
 * elements. The summary holds a map by backend node id, a capped list of interactive entries and
 * counts; mergeAccessibility looks elements up by that id and returns new objects where it finds
 * something. The nodes are built by hand, with values wrapped as the browser's protocol wraps
 * them.
 */
import assert from 'node:assert/strict';
import { describe, it } from 'node:test';
import {
  type AccessibilityTreeNode,
  buildAccessibilitySummary,
  mergeAccessibility,
} from '../../../src/browser-runtime/dom/accessibility-summary.js';
import { observed } from './tree.js';

const value = (datum: unknown) => ({ type: 'any', value: datum });
const button = (backendDOMNodeId?: number): AccessibilityTreeNode => ({ backendDOMNodeId, role: value('Button') });

describe('the accessibility summary', () => {
  it('keeps what names, marks and fills a control', () => {
    // The value is wrapped twice and must be unwrapped down to 0. Of the properties two survive:
    // the empty second "disabled" does not overwrite the first, and a range whose ends are both 0
    // is dropped.
    const { stats, byBackendNodeId, interactive } = buildAccessibilitySummary({
      nodes: [
        {
          nodeId: '7',
          backendDOMNodeId: 101,
          role: value('Button'),
          name: value('\uf07a Pay now'),
          value: value(value(0)),
          properties: [
            { name: 'disabled', value: value(true) },
            { name: 'checked', value: value(false) },
            { name: 'level', value: value('') },
            { name: 'Busy', value: value(true) },
            { name: 'hidden', value: value(true) },
            { name: 'live', value: {} },
            { name: 'disabled', value: value('') },
            { name: 'valuemin', value: value(0) },
            { name: 'valuemax', value: value(0) },
          ],
        },
        { ignored: true, backendDOMNodeId: 3, role: value('button') },
        null,
        button(0),
      ],
    });
    const entry = {
      nodeId: '7',
      backendNodeId: 101,
      role: 'button',
      name: 'Pay now',
      value: '0',
      attributes: { disabled: 'true', checked: 'false' },
      ignored: false,
    };
    assert.deepEqual([...byBackendNodeId], [[101, entry]]);
    // The null and the ignored node still count as nodes. The button with id 0 counts as
    // interactive but is not mapped, so the interactive count can exceed the mapped one.
    assert.deepEqual(stats, { nodeCount: 4, mappedNodeCount: 1, interactiveCount: 2 });
    assert.equal(interactive[0], byBackendNodeId.get(101));
  });

  it('gives an empty field for a number no value', () => {
    const field = (text: string) => {
      const properties = [{ name: 'valuetext', value: value(text) }];
      return { backendDOMNodeId: 1, role: value('spinbutton'), value: value(0), properties };
    };
    // The raw value is 0 in both calls, so valuetext decides: an empty one means that the field is
    // empty, "0" that somebody entered it.
    const heldBy = (text: string) => buildAccessibilitySummary({ nodes: [field(text)] }).byBackendNodeId.get(1)?.value;
    assert.deepEqual([heldBy(''), heldBy('0')], ['', '0']);
  });

  it('keeps the place of an id that comes again, and the first 200 controls', () => {
    const again = { ...button(2), name: value('later') };
    const { byBackendNodeId } = buildAccessibilitySummary({ nodes: [button(2), button(1), again] });
    // A Map keeps a key where it was first set, so the later node replaces the entry for 2 without
    // moving it behind 1.
    assert.deepEqual([...byBackendNodeId.keys()], [2, 1]);
    assert.equal(byBackendNodeId.get(2)?.name, 'later');

    const many = buildAccessibilitySummary({ nodes: Array.from({ length: 250 }, () => button()) });
    // The count goes on past the limit of the list, so a caller can tell that 50 controls were
    // left out.
    assert.deepEqual([many.stats.interactiveCount, many.interactive.length], [250, 200]);
    assert.equal(buildAccessibilitySummary(null).stats.nodeCount, 0);
  });
});

describe('merging it into elements', () => {
  const summary = buildAccessibilitySummary({
    nodes: [
      { backendDOMNodeId: 1, role: value('textbox'), name: value('Password'), value: value('s3cret') },
      button(2),
    ],
  });

  it('adds the facts, and a name where there is no text', () => {
    const elements = [
      observed(1, 'input', { backendNodeId: 1 }),
      observed(2, 'button', { backendNodeId: 2, text: 'Own' }),
      observed(3, 'a', { backendNodeId: null }),
    ];
    const merged = mergeAccessibility(elements, summary);
    const facts = { role: 'textbox', name: 'Password', attributes: {}, value: 's3cret' };
    assert.deepEqual(merged[0], { ...elements[0], text: 'Password', accessibility: facts });
    // Strict equality also demands that the value key is absent here, not present and undefined.
    assert.deepEqual(merged[1]?.accessibility, { role: 'button', name: '', attributes: {} });
    assert.equal(merged[1]?.text, 'Own');
    // Elements with nothing to add are handed on as the same object, and those with facts are
    // copied, so the input stays unchanged.
    assert.equal(merged[2], elements[2]);
    assert.equal(elements[0]?.accessibility, undefined);
    assert.equal(mergeAccessibility(elements, null), elements);
  });
});
