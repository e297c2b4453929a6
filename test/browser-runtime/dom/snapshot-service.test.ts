import assert from 'node:assert/strict';
import { describe, it } from 'node:test';
import { buildEnhancedSnapshotState } from '../../../src/browser-runtime/dom/snapshot-service.js';
import type { AccessibilityEntry, AttributeMap } from '../../../src/browser-runtime/dom/types.js';
import { captureOf, element, type PageNode } from './capture.js';

const TRANSPARENT = { 'background-color': 'rgba(0, 0, 0, 0)' };

function stateOf(...nodes: PageNode[]) {
  return buildEnhancedSnapshotState(captureOf(nodes));
}

/** The ids of the elements that get an index, where each node's id is in its attributes. */
function indexed(...nodes: PageNode[]): string[] {
  return stateOf(...nodes).elements.map(({ attributes, tag }) => attributes.id ?? tag);
}

describe('interactive elements', () => {
  const signals: [interactive: boolean, tag: string, attributes: AttributeMap, facts?: Partial<PageNode>][] = [
    [true, 'button', { disabled: '' }],
    [false, 'button', { hidden: '' }],
    [false, 'button', { 'aria-hidden': 'true' }],
    [false, 'button', { inert: '' }],
    [true, 'button', { 'aria-hidden': 'TRUE' }],
    [false, 'button', {}, { box: null }],
    [false, 'button', {}, { styles: { opacity: '0.0' } }],
    [true, 'button', {}, { styles: { visibility: 'collapse' } }],
    [true, 'optgroup', {}],
    [false, 'div', {}],
    [false, 'div', { tabindex: '-1', focusable: 'false' }],
    [true, 'div', { tabindex: '' }],
    [true, 'div', { settable: 'true' }],
    [false, 'div', { draggable: 'false' }],
    [false, 'hr', { settable: 'true' }],
    [true, 'div', { role: 'GridCell' }],
    [true, 'div', { class: 'page-Search-box' }],
    [true, 'div', { 'data-role': 'query' }],
    [true, 'div', { checked: 'false' }],
    [true, 'div', { contenteditable: '' }],
    [false, 'div', { contenteditable: 'false' }],
    [true, 'div', {}, { styles: { cursor: 'pointer' } }],
    [true, 'i', { class: 'x' }, { box: [0, 0, 10, 50] }],
    [false, 'i', { class: 'x' }, { box: [0, 0, 10, 50], styles: { cursor: 'text' } }],
    [false, 'i', { class: 'x' }, { box: [0, 0, 51, 20] }],
    [false, 'label', { for: 'x', class: 'x' }, { box: [0, 0, 24, 24] }],
    [true, 'iframe', {}, { box: [0, 0, 240, 160] }],
    [false, 'iframe', {}, { box: [0, 0, 100, 300] }],
    [true, 'input', { type: 'file' }, { box: null }],
  ];
  it('are told by what they are, say and look like', () => {
    for (const [interactive, tag, attributes, facts] of signals) {
      const found = stateOf(element(tag, { attributes, ...facts })).elements.length === 1;
      assert.equal(found, interactive, `${tag} ${JSON.stringify(attributes)} ${JSON.stringify(facts)}`);
    }
  });

  it('are called what their lines say', () => {
    const option = element(
      'div',
      { attributes: { role: 'option' } },
      element('b', {}, { tag: '#text', text: 'Faster' }),
    );
    assert.deepEqual(
      stateOf(option).elements.map(({ text }) => text),
      ['Faster'],
    );
    const icon = (name: string) => element('button', {}, element('i', { attributes: { class: name } }));
    const icons = ['fas fa-sm fa-search', 'bi bi-chevron-left', 'fa fa-lg', 'icon'].map(icon);
    const tip = element('button', { attributes: { title: '', 'data-original-title': 'Delete' } }, element('i'));
    assert.deepEqual(
      stateOf(...icons, tip).elements.map(({ text }) => text),
      ['search', 'chevron left', '', '', 'Delete'],
    );
  });

  it('are no small boxes that hold words or a control', () => {
    const small = (...children: PageNode[]) =>
      element('span', { attributes: { class: 'x', id: 'small' }, box: [0, 0, 20, 20] }, ...children);
    const text = (words: string) => ({ tag: '#text', text: words });
    assert.deepEqual(indexed(small(text('\uf015 '))), ['small']);
    assert.deepEqual(indexed(small(element('b', {}, text('let')))), []);
    assert.deepEqual(indexed(small(text('>>> '))), []);
    assert.deepEqual(indexed(small(element('a'))), ['a']);
  });

  it('are no parts of others that only take their cursor from them', () => {
    const part = (tag: string, display: string, ...children: PageNode[]) =>
      element(tag, { attributes: { id: tag }, styles: { cursor: 'pointer', display } }, ...children);
    const words: PageNode = { tag: '#text', text: 'Words' };
    const mail = part('div', 'block', part('p', 'block', part('b', 'inline', words)), part('h2', 'block', words));
    const option = { ...mail, attributes: { ...mail.attributes, role: 'option' } };
    const cases: [string[], PageNode][] = [
      [['div'], option],
      [['div', 'p', 'h2'], mail],
      [['label', 'input'], part('label', 'flex', element('input'), part('b', 'block'), part('i', 'block', words))],
      [['td'], part('td', 'table-cell', part('i', 'inline', words))],
      [['p', 'b', 'i'], part('p', 'block', part('b', 'inline', words), part('i', 'inline', words))],
      [['ul', 'li'], part('ul', 'block', part('li', 'list-item', words))],
      [['p', 'i'], part('p', 'block', { ...part('i', 'inline', words), attributes: { id: 'i', title: 'Star it' } })],
      [['section', 'a'], part('section', 'block', part('div', 'block', part('a', 'inline', words)))],
    ];
    for (const [ids, node] of cases) assert.deepEqual(indexed(node), ids);
  });

  it('include the page of a rich-text editor, with what is written there', () => {
    const words = element('p', {}, { tag: '#text', text: 'Dear all' });
    const editor = (contenteditable: string) => {
      const body = element('body', { attributes: { contenteditable } }, words);
      return buildEnhancedSnapshotState(captureOf([element('iframe', { content: 1 })], [element('html', {}, body)]))
        .text;
    };
    assert.match(editor('true'), /^\t\*\[3\]<body contenteditable="true">Dear all$/m);
    assert.ok(!editor('false').includes('body'));
  });

  it('include a listener behind a veto, and wrappers of form controls', () => {
    const hidden = captureOf([element('div', { attributes: { hidden: '' } })]);
    assert.equal(buildEnhancedSnapshotState(hidden, { jsClickListenerBackendIds: [1] }).elements.length, 1);
    const wrapped = element('label', {}, element('span', {}, element('input')));
    assert.deepEqual(indexed(wrapped), ['label', 'span', 'input']);
    assert.deepEqual(indexed(element('span', {}, element('b', {}, element('b', {}, element('input'))))), ['input']);
  });

  it('include a scroll container only when the agent can address nothing inside, or when it drops down', () => {
    const overflow: Omit<PageNode, 'tag'> = {
      client: [0, 0, 300, 200],
      scroll: [0, 0, 300, 600],
      styles: { overflow: 'auto' },
    };
    const scroller = (attributes: AttributeMap, ...children: PageNode[]) =>
      element('div', { ...overflow, attributes }, ...children);
    const deepButton = element('div', {}, element('button'));
    assert.deepEqual(indexed(scroller({ id: 'text' })), ['text']);
    assert.deepEqual(indexed(scroller({ id: 'list' }, deepButton)), ['button']);
    assert.deepEqual(indexed(scroller({ id: 'menu', class: 'ui big dropdown' }, deepButton)), ['menu', 'button']);
  });

  it("leave out the runtime's own overlays with all they hold", () => {
    for (const attributes of [{ id: '__quor_cursor' }, { class: 'box __quor_highlight' }] as AttributeMap[]) {
      const { elements, stats, text } = stateOf(element('div', { attributes }, element('button', { text: 'Agent' })));
      assert.deepEqual([elements.length, stats.totalElements, text], [0, 0, '']);
    }
    assert.deepEqual(indexed(element('div', { attributes: { id: 'my__quor_' } }, element('button'))), ['button']);
  });
});

describe('what other elements hide', () => {
  it('a control keeps its index from its decorations, not from controls inside', () => {
    const inside = (id: string, attributes: AttributeMap = {}, width = 98) =>
      element('span', { attributes: { id, ...attributes }, box: [0, 0, width, 20], styles: { cursor: 'pointer' } });
    const button = element(
      'button',
      { attributes: { id: 'buy' } },
      inside('icon'),
      inside('out', {}, 102),
      inside('blank', { 'aria-label': ' ' }),
      inside('named', { 'aria-label': 'Help' }),
      inside('handler', { onclick: '' }),
      inside('link', { role: 'link' }),
      element('input', { attributes: { id: 'count' } }),
    );
    assert.deepEqual(indexed(button), ['buy', 'out', 'named', 'handler', 'link', 'count']);
  });

  it('an element is covered only by what is painted above the whole of it', () => {
    const button = element('button', { box: [0, 0, 100, 20], paint: 1 });
    const over = (box: PageNode['box'], styles = {}, paint = 2) => element('div', { box: box!, paint, styles });
    const cut = (height: number, styles = {}, position = 'static') => {
      const box: PageNode['box'] = [0, 0, 100, height];
      const facts = { box, paint: 2, styles: { ...TRANSPARENT, overflow: 'hidden', position } };
      const root = { tag: '#document-fragment', shadow: 'open', box: null, children: [over([0, 0, 100, 20], styles)] };
      return element('div', facts, root);
    };
    const covers: [string, boolean, PageNode[]][] = [
      ['one', true, [over([0, 0, 100, 20])]],
      ['two halves', true, [over([0, 0, 50, 30]), over([50, -5, 50, 30], {}, 3)]],
      ['a gap', false, [over([0, 0, 50, 20]), over([50.5, 0, 50, 20])]],
      ['the same layer', false, [over([0, 0, 100, 20], {}, 1)]],
      ['see-through', false, [over([0, 0, 100, 20], TRANSPARENT)]],
      ['half see-through', false, [over([0, 0, 100, 20], { opacity: '0.5' })]],
      ['nearly opaque', true, [over([0, 0, 100, 20], { opacity: '0.8' })]],
      ['cut off', false, [cut(19)]],
      ['in a closed menu', false, [cut(0)]],
      ['cut off by what it is placed by', false, [cut(19, { position: 'absolute' }, 'relative')]],
      ['placed by something further out', true, [cut(19, { position: 'absolute' })]],
      ['placed by the window', true, [cut(19, { position: 'fixed' }, 'relative')]],
      [
        'beside a modal dialog',
        true,
        [element('dialog', { box: [300, 0, 9, 9], paint: 2, styles: { overlay: 'auto' } })],
      ],
      ['beside another dialog', false, [element('dialog', { box: [300, 0, 9, 9], paint: 2 })]],
    ];
    for (const [name, covered, nodes] of covers) {
      const { elements, stats } = stateOf(button, ...nodes);
      assert.equal(elements.length, covered ? 0 : 1, name);
      assert.equal(stats.ignoredByPaintOrderCount, covered ? 1 : 0, name);
    }
  });

  it('what a control holds never covers it', () => {
    const card = (id: string, paint: number) => element('div', { attributes: { id }, paint });
    const link = element('a', { attributes: { id: 'offer' } }, card('card', 2));
    assert.deepEqual(indexed(link), ['offer']);
    assert.deepEqual(indexed(link, card('sheet', 3)), []);
    assert.deepEqual(indexed(link, card('behind the card', 1)), ['offer']);
  });

  it('a box that its label draws can be ticked, unless both are covered', () => {
    const box = (type: string, styles = {}) =>
      element('input', { attributes: { type }, paint: 1, styles: { opacity: '0', ...styles } });
    const option = (input: PageNode) =>
      element('div', { paint: 2 }, input, element('label', { attributes: { for: 'x' }, paint: 3 }));
    const sheet = element('div', { paint: 4 });
    for (const type of ['checkbox', 'radio']) assert.deepEqual(indexed(option(box(type))), ['input'], type);
    assert.deepEqual(indexed(option(box('text'))), []);
    assert.deepEqual(indexed(option(box('radio', { visibility: 'hidden' }))), []);
    assert.deepEqual(indexed(option(box('checkbox')), sheet), []);
  });

  it('a box without a place of its own can be ticked where its label is shown', () => {
    const sheet = element('div', { paint: 4 });
    const switches: [string, PageNode['box']][] = [
      ['left out', null],
      ['without size', [0, 0, 0, 0]],
    ];
    for (const [name, box] of switches) {
      const input = element('input', { attributes: { type: 'checkbox', id: 'x' }, box: box! });
      const picture = element('span', { paint: 3 });
      const option = (styles = {}) =>
        element('div', {}, input, element('label', { attributes: { for: 'x' }, paint: 2, styles }, picture));
      assert.deepEqual(indexed(option()), ['x'], name);
      assert.deepEqual(indexed(option({ visibility: 'hidden' })), [], name);
      assert.deepEqual(indexed(option(), sheet), [], name);
      assert.deepEqual(indexed(element('label', { paint: 2 }, input, picture)), ['label', 'x'], name);
    }
  });

  it('what nobody can get to see has no index', () => {
    type Styles = Record<string, string>;
    const button = (box: PageNode['box'], styles: Styles = {}) => element('button', { box: box!, styles });
    const box = (styles: Styles, ...children: PageNode[]) =>
      element('div', { box: [0, 100, 100, 50], styles }, ...children);
    const below: PageNode['box'] = [0, 200, 100, 20];
    const input = (type: string) => element('input', { attributes: { type }, box: [-9999, 0, 10, 10] });
    const textarea = element('textarea', { box: below });
    const editor = element('div', { box: [0, 0, 0, 0], styles: { overflow: 'hidden' } }, textarea);
    const cases: [string, boolean, PageNode][] = [
      ['in a transparent element', false, box({ opacity: '0' }, element('p', {}, button([0, 100, 50, 20])))],
      ['in a closed menu', false, box({ overflow: 'hidden' }, button(below))],
      [
        'in a menu of no height',
        false,
        element('ul', { box: [0, 100, 100, 0], styles: { overflow: 'hidden' } }, button(below)),
      ],
      ['in a box that shows nothing', false, box({ 'content-visibility': 'hidden' }, button([0, 100, 50, 20]))],
      ['with its upper edge in a menu', false, box({ overflow: 'hidden' }, button([0, 147, 50, 20]))],
      ['half in a menu', true, box({ overflow: 'hidden' }, button([0, 140, 50, 20]))],
      [
        'below a box that cuts off only what is beside it',
        true,
        box({ 'overflow-x': 'clip', 'overflow-y': 'visible', overflow: 'clip visible' }, button(below)),
      ],
      ['further down a list', true, box({ overflow: 'auto' }, button(below))],
      [
        'down a list, beside it',
        false,
        box({ 'overflow-x': 'hidden', 'overflow-y': 'auto', overflow: 'hidden auto' }, button([200, 200, 50, 20])),
      ],
      ['down a list in a clipped box', true, box({ overflow: 'clip' }, box({ overflow: 'auto' }, button(below)))],
      ['placed by the page', true, box({ overflow: 'hidden' }, button(below, { position: 'absolute' }))],
      ['above the page', false, button([0, -20, 100, 20])],
      ['left of the page', false, button([-999, 0, 100, 20])],
      ['below the window', true, button([0, 900, 100, 20])],
      ['fixed below the window', false, box({ position: 'fixed' }, button([0, 900, 100, 20]))],
      ['fixed in the window', true, box({ position: 'fixed' }, button([0, 700, 100, 20]))],
      ['a box that its label draws', true, input('checkbox')],
      ['a field out of reach', false, input('text')],
      ['a text area that a code editor types into', true, editor],
    ];
    for (const [name, isSeen, node] of cases) {
      const page = element('#document', { box: [0, 0, 1000, 600] }, element('html', {}, element('body', {}, node)));
      const capture = captureOf([page]);
      capture.documents![0]!.scrollOffsetY = 200;
      assert.equal(buildEnhancedSnapshotState(capture).elements.length, isSeen ? 1 : 0, name);
    }
  });

  it('a closed part of a page shows its summary alone', () => {
    const text = (words: string): PageNode => ({ tag: '#text', text: words });
    const part = (attributes: AttributeMap) =>
      element('details', { attributes }, element('summary', {}, text('More')), text('Inner'), element('button'));
    assert.deepEqual(indexed(part({ open: '' })), ['details', 'summary', 'button']);
    assert.deepEqual(indexed(part({})), ['details', 'summary']);
    assert.match(stateOf(part({ open: '' })).compactText, /Inner/);
    assert.doesNotMatch(stateOf(part({})).compactText, /Inner/);
  });

  it('words for screen readers stay in the text, without an index', () => {
    const label = element('a', { box: [-1, -1, 1, 1] }, { tag: '#text', text: '40% done', box: [-1, -1, 60, 20] });
    const { elements, compactText } = stateOf(element('div', { styles: { overflow: 'hidden' } }, label));
    assert.deepEqual([elements.length, compactText], [0, '40% done']);
  });

  it('right-to-left pages grow to the left', () => {
    const at = (left: number) => element('button', { attributes: { id: `${left}` }, box: [left, 0, 50, 20] });
    const page = element('html', { attributes: { dir: 'rtl' } }, element('body', {}, at(-500), at(0), at(1500)));
    assert.deepEqual(indexed(element('#document', { box: [0, 0, 1000, 600] }, page)), ['-500', '0']);
  });

  it('what a frame holds can be seen and used as far as the frame can', () => {
    const sheet = element('p', { box: [0, 0, 999, 999], paint: 5, styles: { 'background-color': 'white' } });
    const cases: [what: string, facts: Partial<PageNode>, others: PageNode[], indexes: number, isRead: boolean][] = [
      ['shown', {}, [], 2, true],
      ['hidden', { styles: { visibility: 'hidden' } }, [], 0, false],
      ['transparent', { styles: { opacity: '0' } }, [], 0, false],
      ['nothing but its border', { box: [0, 0, 4, 4] }, [], 0, false],
      ['covered', {}, [sheet], 0, true],
    ];
    for (const [what, facts, others, indexes, isRead] of cases) {
      const frame = element('iframe', { content: 1, box: [0, 0, 300, 200], ...facts });
      const button = element('button', { box: [0, 0, 80, 20] }, { tag: '#text', text: 'Pay' });
      const { elements, compactText } = buildEnhancedSnapshotState(captureOf([frame, ...others], [button]));
      assert.equal(elements.length, indexes, what);
      assert.equal(compactText.includes('Pay'), isRead, what);
      assert.equal(compactText.includes('iframe'), isRead, what);
    }
  });

  it("what lies outside an iframe's viewport is told on the iframe, for outer and inner frames", () => {
    const at = (top: number, name: string) => element('button', { text: name, box: [0, top, 80, 20] });
    const frame = (content: number, height: number) => element('iframe', { content, box: [0, 0, 300, height] });
    const below = Array.from({ length: 12 }, (_, row) => at(900 - 20 * row, `B${row}`));
    const capture = captureOf(
      [frame(1, 200)],
      [at(-20, 'out of reach'), at(190, 'edge'), frame(2, 150)],
      [at(30, 'in'), at(170, 'low'), ...below],
    );
    const { traversalRoots, elements, stats } = buildEnhancedSnapshotState(capture);
    assert.deepEqual(
      elements.map(({ text, tag }) => text || tag),
      ['iframe', 'edge', 'iframe', 'in'],
    );
    const hints = traversalRoots[0]!.hiddenElementsInfo;
    assert.equal(hints.length, 10);
    assert.deepEqual(hints.slice(0, 2), [
      { tag: 'button', text: 'B11', pages: 3.4 },
      { tag: 'button', text: 'B10', pages: 3.5 },
    ]);
    assert.equal(stats.hiddenIframeElementCount, 20);
  });

  it('a scrolled iframe shows what it was scrolled to', () => {
    const at = (top: number, name: string) => element('button', { text: name, box: [0, top, 80, 20] });
    const capture = captureOf(
      [element('iframe', { content: 1, box: [0, 0, 300, 400] })],
      [at(0, 'first'), at(500, 'second'), at(800, 'third')],
    );
    capture.documents![1]!.scrollOffsetY = 300;
    const { elements, traversalRoots } = buildEnhancedSnapshotState(capture, { devicePixelRatio: 2 });
    assert.deepEqual(
      elements.map(({ text, tag }) => text || tag),
      ['iframe', 'second'],
    );
    assert.deepEqual(
      traversalRoots[0]!.hiddenElementsInfo.map(({ text, pages }) => [text, pages]),
      [
        ['first', -0.7],
        ['third', 1.3],
      ],
    );
  });
});

describe('the state', () => {
  it('numbers elements by their backend ids, the newest marked, up to the limit', () => {
    const buttons = [7, 9, 0, 12, 13].map((backendNodeId) => element('button', { backendNodeId }));
    const capture = captureOf(buttons);
    const previousState = { backendNodeIds: [7, 12] };
    const all = buildEnhancedSnapshotState(capture, { previousState });
    assert.deepEqual(
      all.elements.map(({ index, isNew }) => [index, isNew]),
      [
        [7, false],
        [9, true],
        [3, false],
        [12, false],
        [13, true],
      ],
    );
    assert.deepEqual(all.state.backendNodeIds, [7, 9, 12, 13]);
    const two = buildEnhancedSnapshotState(capture, { maxElements: 2 });
    assert.deepEqual([two.elements.length, two.stats.truncatedInteractiveCount], [2, 3]);
    assert.equal(two.traversalRoots.filter(({ interactive }) => interactive).length, 2);
  });

  it("fills in from the accessibility tree only what the page left out, and never a field's typed text", () => {
    const entry: AccessibilityEntry = {
      ...{ nodeId: '1', backendNodeId: 1, role: 'textbox', name: 'City', value: 'Old' },
      ...{ attributes: { required: 'true', live: 'polite' }, ignored: false },
    };
    const accessibility = { byBackendNodeId: new Map([[1, entry]]) };
    const attributes = { live: '', role: '', value: 'Bern' };
    const [field] = buildEnhancedSnapshotState(captureOf([element('input', { attributes })]), {
      accessibility,
    }).elements;
    assert.deepEqual(field?.attributes, {
      ...{ live: '', role: 'textbox', value: 'Bern' },
      ...{ required: 'true', ax_name: 'City' },
    });
  });

  it('calls what one chooses by its name, and a field by what is typed into it', () => {
    const named = (tag: string, attributes: AttributeMap) => {
      const facts = { role: '', name: 'Plan', value: '', attributes: {}, nodeId: '1', ignored: false } as const;
      const accessibility = { byBackendNodeId: new Map([[1, { ...facts, backendNodeId: 1 }]]) };
      return buildEnhancedSnapshotState(captureOf([element(tag, { attributes })]), { accessibility }).elements[0]?.text;
    };
    assert.equal(named('input', { type: 'checkbox', value: 'on' }), 'Plan');
    assert.equal(named('a', { title: 'Opens the list' }), 'Plan');
    assert.equal(named('input', { value: 'Free', 'aria-label': 'Plan' }), 'Plan');
    assert.equal(named('input', { value: 'Free' }), 'Free');
  });

  it('shows shadow roots that a capture does hold', () => {
    const root = (shadow: string, ...children: PageNode[]) => element('#document-fragment', { shadow }, ...children);
    const { text, stats } = stateOf(
      element('x-a', {}, root('open', element('button', { text: 'Chat' }))),
      element('x-b', {}, root('open'), root('CLOSED')),
    );
    assert.equal(
      text,
      '|SHADOW(open)|<x-a>\n\tOpen Shadow\n\t\t*[3]<button>Chat\n\tShadow End\n' +
        '|SHADOW(closed)|<x-b>\n\tOpen Shadow\n\tClosed Shadow',
    );
    assert.deepEqual([stats.shadowOpenCount, stats.shadowClosedCount], [1, 1]);
  });

  it('survives captures that are empty, or whose frames hold each other', () => {
    for (const capture of [null, {}, { documents: [] }]) {
      const { root, elements, text, stats } = buildEnhancedSnapshotState(capture);
      assert.deepEqual([root, elements, text, stats.nodeCount], [{ tag: '#documents', children: [] }, [], '', 0]);
    }
    const frame = (content: number) => element('iframe', { content }, element('button'));
    const circle = buildEnhancedSnapshotState(captureOf([frame(1), frame(1), frame(0)], [frame(0), frame(1)]));
    assert.equal(circle.elements.length, 5, 'every button once');
  });
});

describe('a hostile page', () => {
  const many = 30_000;
  const nested = (tag: string, facts = {}) => {
    let node = element(tag, facts);
    for (let depth = 1; depth < many; depth++) node = element(tag, facts, node);
    return node;
  };
  const list = (make: (at: number) => PageNode) =>
    element('div', {}, ...Array.from({ length: many }, (_, at) => make(at)));
  const blanks = ' '.repeat(2_000_000);
  const attributes = Object.fromEntries(Array.from({ length: 200_000 }, (_, at) => [`data-${at}`, 'x']));
  const pages: Record<string, () => PageNode> = {
    'deep nesting': () => nested('button'),
    'selects in selects': () => nested('select'),
    '200,000 attributes on one element': () => element('button', { attributes }),
    'an endless label on every node': () =>
      list(() => element('button', { attributes: { title: blanks, class: blanks } })),
    'an endless text in every node': () => list(() => ({ tag: '#text', text: blanks, box: null })),
    'boxes over boxes': () => list((at) => element('div', { box: [at % 900, (at * 91) % 5000, 150, 90], paint: at })),
    'tall slivers': () => list((at) => element('div', { box: [at * 3, 0, 2, 90_000], paint: -at })),
  };
  for (const [name, make] of Object.entries(pages)) {
    // Each takes some tenths of a second. Work that grows with the square would run into the runner's time limit.
    it(`takes linear time with ${name}`, () => {
      const { stats, text, compactText } = stateOf(make());
      assert.ok(stats.nodeCount > 0);
      assert.ok(text.length + compactText.length < 40_000_000);
    });
  }
});
