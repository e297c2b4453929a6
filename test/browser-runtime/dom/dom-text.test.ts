/*
 * Checks the two texts an agent reads of a page, and the table that tells on which line a node
 * stands. Small trees built by hand go through enhancedDomText and compactDomText, and the lines
 * are compared exactly, tabs included. The enhanced text puts an element's words on its own line,
 * while the compact one writes them on lines below it. Both must agree with
 * serializedBackendNodeLineIndexes, which linesOf checks for the trees passed to it. The last
 * tests use huge trees to hold the limits on length and depth.
 */
import assert from 'node:assert/strict';
import { describe, it } from 'node:test';
import { atOnce } from '../../../src/base/turns.js';
import { compactAttributesFor } from '../../../src/browser-runtime/dom/compact-text.js';
import { compoundComponentsFor } from '../../../src/browser-runtime/dom/compound-components.js';
import {
  compactDomText,
  enhancedDomText,
  serializedBackendNodeLineIndexes,
} from '../../../src/browser-runtime/dom/dom-text.js';
import { displayAttributesFor } from '../../../src/browser-runtime/dom/enhanced-text.js';
import { scrollInfoFor } from '../../../src/browser-runtime/dom/scroll-info.js';
import type { SnapshotNode, SnapshotRoot } from '../../../src/browser-runtime/dom/types.js';
import { documentOf, type NodeDetails, node, shadowRoot, text } from './tree.js';

function rect(y: number, width: number, height: number) {
  return { x: 0, y, width, height, top: y, right: width, bottom: y + height, left: 0 };
}

/** 200 px high, at the top of 700 px of content. */
const SCROLLING = {
  scrollable: true,
  scrollInfo: scrollInfoFor({ clientRects: rect(0, 300, 200), scrollRects: rect(0, 300, 700) }),
};

/**
 * Both writers get the same stats object, and each fills in its own counter. The counts are
 * complete only after atOnce has run the writers to their end.
 */
function textsOf(root: SnapshotRoot) {
  const stats = { serializedNodeCount: 0, compactSerializedNodeCount: 0 };
  const [enhanced, compact] = [enhancedDomText(root, stats), compactDomText(root, stats)];
  return { enhanced: atOnce(enhanced).join('\n'), compact: atOnce(compact).join('\n'), stats };
}

/** Both texts of the content of a `body`, and a check that the numbers of lines are those of the elements' own. */
function linesOf(...content: SnapshotNode[]) {
  const root = documentOf([node('body', {}, content)]);
  const { enhanced, compact } = textsOf(root);
  for (const [format, written] of Object.entries({ enhanced, compact })) {
    const lines = written.split('\n');
    // Lines without a number in brackets, such as those of frames or structure, can only be
    // checked for their shape. Where "[id]<" occurs, the line must be the first that holds it.
    for (const [id, line] of serializedBackendNodeLineIndexes(root, { format })) {
      assert.match(lines[line] ?? '', new RegExp(`\\[${id}\\]<|\\|<i?frame|<[a-z]`), `${format} line of ${id}`);
      const marked = lines.findIndex((one) => one.includes(`[${id}]<`));
      if (marked >= 0) assert.equal(line, marked, `${format} line of ${id}`);
    }
  }
  return { enhanced: enhanced.split('\n'), compact: compact.split('\n') };
}

/**
 * One page with a case of each kind: landmarks, a select, a scroll area, a shadow tree and a
 * frame. Nodes with an index are those the agent can address; the others carry just a backend node
 * id.
 */
function shop(): SnapshotRoot {
  const select = node('select', { index: 8, isNew: true, attributes: { name: 'plan' }, text: 'plan' }, [
    node('option', { backendNodeId: 9, text: 'Free' }, [text('Free')]),
    node('option', { backendNodeId: 11, text: 'Pro', attributes: { selected: 'true' } }, [text('Pro')]),
  ]);
  // Set afterwards because the parts are computed from the finished select: its two options give
  // count=2, and the selected one gives current=Pro.
  select.compoundComponents = compoundComponentsFor(select);
  const link = { href: '#deals', role: 'link', ax_name: 'Deals' };
  const email = { type: 'email', name: 'email', placeholder: 'Email' };
  const submit = { type: 'submit', role: 'button', ax_name: 'Create account' };
  // The button in here has no index and gets no line in either text. The frame reports it through
  // hiddenElementsInfo instead.
  const payment = documentOf([
    node('html', { backendNodeId: 22 }, [node('body', { backendNodeId: 23 }, [node('button', { backendNodeId: 24 })])]),
  ]);
  const body = node('body', { backendNodeId: 2 }, [
    node('nav', { backendNodeId: 3, attributes: { 'aria-label': 'Main menu' }, text: 'Main menu' }, [
      node('a', { index: 4, isNew: true, attributes: link, text: 'Deals' }, [text('Deals')]),
    ]),
    node('form', { backendNodeId: 6, attributes: { 'aria-label': 'Sign up' }, text: 'Sign up' }, [
      node('input', { index: 7, attributes: email, text: 'Email' }),
      select,
      node('button', { index: 13, isNew: true, attributes: submit, text: 'Create account' }, [text('Create account')]),
    ]),
    node('div', { index: 15, isNew: true, attributes: { 'aria-label': 'Reviews' }, text: 'Reviews', ...SCROLLING }, [
      node('p', { backendNodeId: 16 }, [text('Great service,   fast\ndelivery')]),
    ]),
    node('x-chat', { backendNodeId: 18, isShadowHost: true }, [
      shadowRoot('open', [node('button', { index: 20, attributes: { 'aria-label': 'Chat' }, text: 'Chat' })], {
        backendNodeId: 19,
      }),
    ]),
    node('iframe', {
      backendNodeId: 21,
      attributes: { title: 'Payment' },
      text: 'Payment',
      contentDocument: payment,
      hiddenElementsInfo: [{ tag: 'button', text: 'Pay', pages: 1.5 }],
    }),
  ]);
  // The quotes in the address are there to show that the document line escapes them.
  return documentOf([node('html', { backendNodeId: 1 }, [body])], 'https://shop.example/"a"');
}

describe('the texts of a page', () => {
  // Built once for the three tests below, which only read the results.
  const root = shop();
  const { enhanced, compact, stats } = textsOf(root);
  const components =
    '(name=Dropdown Toggle,role=button),(name=Options,role=listbox,current=Pro,count=2,options=Free|Pro)';

  it('write the enhanced one', () => {
    // Tabs follow the parents that have a line, so the children of html and body start at the
    // margin. The scroll area is 200 px high with 500 px below the view, which gives 2.5 pages.
    assert.deepEqual(enhanced.split('\n'), [
      '|DOCUMENT| "https://shop.example/\\"a\\""',
      '<nav aria-label="Main menu">Main menu',
      '\t*[4]<a role="link" href="#deals" ax_name="Deals">Deals',
      '<form aria-label="Sign up">Sign up',
      '\t[7]<input type="email" name="email" placeholder="Email">Email',
      `\t*[8]<select name="plan" options="Free|Pro" compound_components="${components}">plan`,
      '\t*[13]<button role="button" type="submit" ax_name="Create account">Create account',
      '*[15]<div aria-label="Reviews" scrollable>Reviews (0.0 pages above, 2.5 pages below)',
      '|SHADOW(open)|<x-chat>',
      '\tOpen Shadow',
      '\t\t[20]<button aria-label="Chat">Chat',
      '\tShadow End',
      '|IFRAME|<iframe title="Payment">Payment',
      '... (1 more elements below - scroll to reveal):',
      '    <button> "Pay" ~1.5 pages down',
    ]);
    // Ten elements have lines; the document line, the shadow marks and the notes on hidden
    // elements are not counted.
    assert.equal(stats.serializedNodeCount, 10);
  });

  it('write the compact one', () => {
    // Here nav, form and the shadow host have no line, so what they hold moves to the margin. The
    // name "Deals" is left out of the attributes because the line below says it.
    assert.deepEqual(compact.split('\n'), [
      '*[4]<a role=link />',
      '\tDeals',
      '[7]<input type=email name=email placeholder=Email />',
      `*[8]<select name=plan compound_components=${components} />`,
      '\tFree',
      '\tPro',
      '*[13]<button type=submit />',
      '\tCreate account',
      '*|scroll element[15]<div aria-label=Reviews /> (0.0 pages above, 2.5 pages below)',
      '\tGreat service, fast delivery',
      'Open Shadow',
      '\t[20]<button aria-label=Chat />',
      'Shadow End',
      '|scroll element|<iframe title=Payment /> (scroll)',
      '... (1 more elements below - scroll to reveal):',
      '    <button> "Pay" ~1.5 pages down',
    ]);
    // Counts the seven element lines, the frame included, but not the lines of words.
    assert.equal(stats.compactSerializedNodeCount, 7);
  });

  it('number their lines', () => {
    const pairs = (format?: string) =>
      [...serializedBackendNodeLineIndexes(root, { format })].map(([id, line]) => `${id}:${line}`).join(' ');
    // Positions start at 0, which is the document line here. The button in the shadow tree is at
    // 10 and not 9 because "Open Shadow" lies between it and its host at 8.
    assert.equal(pairs(), '3:1 4:2 6:3 7:4 8:5 13:6 15:7 18:8 20:10 21:12');
    // The name of the format is read without regard to case. The nodes 3, 6 and 18 are missing
    // because they have no compact line.
    assert.equal(pairs('COMPACT'), '4:0 7:2 8:3 13:6 15:8 20:11 21:13');
    assert.equal(serializedBackendNodeLineIndexes(null).size, 0);
  });
});

describe('several documents', () => {
  it('write an iframe’s document under it, once, and the others with a line of their own', () => {
    const inner = documentOf([node('button', { index: 5 })], 'https://inner.example/');
    const page = documentOf(
      [node('iframe', { backendNodeId: 3, contentDocument: inner }), node('a', { index: 4 })],
      'https://page.example/',
    );
    const other = documentOf([node('button', { index: 9 })]);
    // The inner document is reachable twice, through the iframe and as a child of the root. It
    // must be written only at its first place, or its button would appear with two lines.
    const root: SnapshotRoot = { tag: '#documents', children: [page, inner, other] };
    assert.deepEqual(textsOf(root).enhanced.split('\n'), [
      '|DOCUMENT| "https://page.example/"',
      '|IFRAME|<iframe>',
      '\t[5]<button>',
      '[4]<a>',
      '|DOCUMENT|',
      '[9]<button>',
    ]);
    assert.deepEqual([...serializedBackendNodeLineIndexes(root).values()], [1, 2, 3, 5]);
    // The compact text has no document lines, so the same four nodes are numbered without gaps.
    assert.deepEqual([...serializedBackendNodeLineIndexes(root, { format: 'compact' }).values()], [0, 1, 2, 3]);
  });

  it('take a single node for a document without an address', () => {
    // No document wraps the node, so nothing has marked it and shouldDisplay is set by hand.
    const button = node('button', { index: 9, shouldDisplay: true });
    assert.deepEqual([...serializedBackendNodeLineIndexes(button)], [['9', 0]]);
  });
});

describe('which nodes get a line', () => {
  const button = () => node('button', { index: 9 });

  it('shows frames without their index, and what a covered one holds', () => {
    // The covered frame has no line in the enhanced text, but its button keeps one and moves to
    // the margin. The compact text still writes the frame and sets the button below it.
    const covered = { backendNodeId: 5, ignoredByPaintOrder: true, contentDocument: documentOf([button()]) };
    const { enhanced, compact } = linesOf(
      node('iframe', { index: 3, hasHiddenContent: true }),
      node('frame', { ...covered }),
      node('a', { index: 4 }),
    );
    const more = '... (more content below viewport - scroll to reveal)';
    assert.deepEqual(enhanced, ['|IFRAME|<iframe>', more, '[9]<button>', '[4]<a>']);
    assert.deepEqual(compact, [
      '|scroll element[3]<iframe /> (scroll)',
      more,
      '|scroll element|<frame />',
      '\t[9]<button />',
      '[4]<a />',
    ]);
  });

  it('opens shadow roots, and closes those with something inside', () => {
    // The first root is empty and gets an opening line without "Shadow End". The type in capitals
    // shows that its case does not matter.
    const both = [shadowRoot('open'), shadowRoot('CLOSED', [node('p', {}, [button()])])];
    // A shadow host keeps its enhanced line even when it is covered and excluded, so that its
    // shadow tree has something to hang on. The compact text leaves it out, and the lines move one
    // tab to the left.
    const host = { isShadowHost: true, hasClosedShadowRoot: true, ignoredByPaintOrder: true, excludedByParent: true };
    // Real captures set the type on what lies in a shadow tree.
    const { enhanced, compact } = linesOf(
      node('x-a', host, both),
      node('button', { index: 3, shadowRootType: 'open' }, [text('·')]),
    );
    const open = ['Open Shadow', 'Closed Shadow', '\t[9]<button', 'Shadow End'];
    const written = (end: string) => open.map((line) => line.replace('<button', `<button${end}`));
    assert.deepEqual(enhanced, ['|SHADOW(closed)|<x-a>', ...written('>').map((line) => `\t${line}`), '[3]<button>·']);
    assert.deepEqual(compact, [...written(' />'), '[3]<button />', '\t·']);
  });

  it('gives structure a line where it has words', () => {
    // The section has no words and is skipped, while the li has some and indents its button. A div
    // with words but no index is not enough for a line.
    const { enhanced } = linesOf(
      node('section', {}, [node('li', { text: 'Item' }, [button()]), node('div', { text: 'x' })]),
      node('ul', { text: 'A closed menu', visible: false }),
    );
    assert.deepEqual(enhanced, ['<li>Item', '\t[9]<button>']);
  });

  it('keeps the page’s own scrolling apart', () => {
    // Spreading an undefined index adds no key, so the first body is one the agent cannot address.
    // Its scrolling is then told by the compact text alone.
    const root = (index?: number) => documentOf([node('body', { ...SCROLLING, ...(index && { index }) }, [button()])]);
    const pages = ' (0.0 pages above, 2.5 pages below)';
    assert.equal(textsOf(root()).enhanced, '[9]<button>');
    assert.equal(textsOf(root(2)).enhanced, `[2]<body scrollable>${pages}\n\t[9]<button>`);
    assert.equal(textsOf(root()).compact, `|scroll element|<body />${pages}\n\t[9]<button />`);
  });

  it('tells covered, excluded and nested scroll areas apart in the compact text', () => {
    // The inner area lies in one that already shows its scrolling, so it becomes a plain div line.
    // The excluded area loses its line but not its button, and the covered button leaves its words
    // behind.
    const nested = node('div', SCROLLING, [text('Inside')]);
    const { compact } = linesOf(
      node('div', { ...SCROLLING, ignoredByPaintOrder: true }, [nested]),
      node('div', { ...SCROLLING, excludedByParent: true }, [button()]),
      node('button', { ignoredByPaintOrder: true }, [text('Covered')]),
    );
    assert.deepEqual(compact, [
      '|scroll element|<div /> (0.0 pages above, 2.5 pages below)',
      '\t<div />',
      '\t\tInside',
      '[9]<button />',
      'Covered',
    ]);
  });

  it('collapses pictures in the compact text', () => {
    const title = () => node('title', {}, [text('Cart')]);
    // Three titles go in and one "Cart" comes out. It stands at the margin, so it is not from the
    // first picture, whose content gives way to the collapsed note.
    const { compact } = linesOf(
      node('svg', { index: 3, isNew: true, attributes: { id: 'cart' } }, [title()]),
      node('svg', { excludedByParent: true }, [title()]),
      node('svg', { visible: false }, [title()]),
      button(),
    );
    assert.deepEqual(compact, ['*[3]<svg id=cart /> <!-- SVG content collapsed -->', 'Cart', '[9]<button />']);
  });

  it('leaves the runtime’s own overlays out', () => {
    const { compact } = linesOf(
      node('div', { attributes: { id: '__quor_cursor' } }, [node('svg'), text('Agent')]),
      button(),
    );
    assert.deepEqual(compact, ['[9]<button />']);
  });
});

describe('the words of a line', () => {
  it('are cut, and come from what a nameless element holds', () => {
    const shown = (details: object, ...children: SnapshotNode[]) =>
      linesOf(node('div', { index: 3, ...details }, children)).enhanced[0]!.replace(/^.*?>/, '');
    const icon = node('i', { attributes: { title: 'Bin' } });
    const button = node('button', { index: 4, attributes: { title: 'Keep' } }, [text('Keep')]);
    const hidden = { ...text('Home'), computedStyles: { visibility: 'hidden' } };
    // Visible text comes first and is joined across children. The words of the inner button are
    // not used, since it has an index and a line of its own.
    assert.equal(shown({}, icon, node('b', {}, [text('Delete')]), button, hidden, text('all')), 'Delete all');
    // Without visible text an icon's title is next, even though the hidden text stands before it.
    // Hidden text is the last resort, as the next check shows.
    assert.equal(shown({}, button, hidden, icon), 'Bin');
    assert.equal(shown({}, button, hidden), 'Home');
    assert.equal(shown({ text: 'Trash' }, text('Delete')), 'Trash');
    // The cut is at 180 characters, which is 90 times "x " with the last blank kept.
    assert.equal(shown({ text: ` ${'x '.repeat(200)}` }), 'x '.repeat(90));
  });

  it('are lines of the compact text, single letters too, where a person sees them', () => {
    const invisible = { ...text('Draft'), computedStyles: { visibility: 'hidden' } };
    const away = node('li', { outOfSight: true }, [text('Delete selected')]);
    // A letter or digit is enough for a line, but a lone dot or a private icon character is not.
    const row = node('p', {}, ['4', '·', 'é', '\uf015', '12', '字'].map(text));
    assert.deepEqual(linesOf(row, invisible, away).compact, ['4', 'é', '12', '字']);
  });

  it('stand below an element in the compact text when nothing else says them', () => {
    const under = (attributes: Record<string, string>, children: SnapshotNode[] = []) =>
      linesOf(node('div', { index: 3, text: 'Add to cart', attributes }, children)).compact.slice(1);
    assert.deepEqual(under({}), ['\tAdd to cart']);
    // A bare sign such as "×" does not count as words, so the element's text is written instead of
    // it.
    assert.deepEqual(under({}, [text('×')]), ['\tAdd to cart']);
    // The label says the same once case and outer blanks are ignored, so a line below would only
    // repeat it.
    assert.deepEqual(under({ 'aria-label': ' ADD to cart ' }), []);
    assert.deepEqual(under({}, [text('Add')]), ['\tAdd']);
    assert.deepEqual(under({}, [text('🛒')]), ['\t🛒']);
    // Named by a hidden label, or an option in a list.
    const named = { ax_name: 'Add to cart' };
    assert.deepEqual(under(named, [node('b', {}, [text('×')])]), ['\tAdd to cart']);
    assert.deepEqual(under(named, [node('b', {}, [text('Add to cart')])]), ['\tAdd to cart']);
    // The inner link is numbered and has its own line, so its word sits one level deeper and the
    // outer name is not added.
    assert.deepEqual(under(named, [node('a', { index: 4 }, [text('Add')])]), ['\t[4]<a />', '\t\tAdd']);
  });
});

describe('the attributes of a line', () => {
  it('are quoted after the cut in the enhanced text', () => {
    const long = 'x'.repeat(200);
    const attributes = {
      alt: long,
      href: long,
      title: 'say "hi"\n now',
      value: '  ',
      required: '',
      class: 'a',
      src: 'b',
    };
    // The order is the writer's, not that of the object. Blanks are folded, href is cut at 160 and
    // alt at 80, and quotes are escaped after that, so a cut cannot part a backslash from its
    // quote.
    assert.equal(
      displayAttributesFor(node('input', { attributes, disabled: true, readonly: true })),
      ` title="say \\"hi\\" now" href="${'x'.repeat(160)}" value="" alt="${'x'.repeat(80)}" disabled readonly`,
    );
  });

  it('stand bare and without repeats in the compact text', () => {
    // A long value shared by id and name is written once, but the short "query" twice. A role or
    // type that only repeats the tag is dropped, and the disabled flag replaces the empty
    // attribute with "true".
    const cases: [string, NodeDetails, string][] = [
      ['input', { attributes: { name: 'search-input', id: 'search-input' } }, 'id=search-input'],
      ['input', { attributes: { name: 'query', id: 'query' } }, 'id=query name=query'],
      ['a', { attributes: { title: 'Read more', 'aria-label': 'Read more' } }, 'title=Read more aria-label=Read more'],
      ['button', { attributes: { role: 'Button', type: 'button', disabled: '' }, disabled: true }, 'disabled=true'],
      ['div', { attributes: { role: 'generic', href: '/', ax_name: 'x', invalid: ' false ' } }, ''],
      ['img', { attributes: { alt: `  ${'x'.repeat(120)}` } }, `alt=${'x'.repeat(100)}`],
    ];
    for (const [tag, details, expected] of cases) assert.equal(compactAttributesFor(node(tag, details)), expected);
  });
});

describe('a page made to exhaust its reader', () => {
  /** Marked by hand: the marks of a tree this deep are the builder's to make. */
  function nested(depth: number): SnapshotRoot {
    // Built from the inside out in a loop, so button 1 is the deepest node and the tree can be
    // made deeper than recursion would allow.
    let inner = node('button', { index: 1, shouldDisplay: true });
    for (let index = 2; index <= depth; index++) inner = node('div', { index, shouldDisplay: true }, [inner]);
    const marks = { shouldDisplay: false, hasDisplayDescendant: true } as const;
    return { tag: '#document', nodeType: 9, documentUrl: '', frameId: '', children: [inner], ...marks };
  }

  it('gives a text of limited length, however deep it nests', () => {
    const shallow = textsOf(nested(5000));
    // The button lies thousands of levels deep, but indentation stops at 512 tabs; otherwise the
    // length of the text would grow with the square of the depth.
    assert.ok(shallow.enhanced.endsWith(`${'\t'.repeat(512)}[1]<button>`));

    // Even with 512 tabs a line, 100,000 lines come to about 51 million characters, well over the
    // limit, so both texts must end with the note.
    const root = nested(100_000);
    const { enhanced, compact } = textsOf(root);
    for (const written of [enhanced, compact]) {
      assert.ok(written.length < 17 * 1024 * 1024);
      assert.match(written.slice(-60), /\n\.\.\. \(page too large - the rest is left out\)$/);
    }
    // The line table is not shortened with the text: it still gives the deepest node, the last of
    // 100,000 lines counted from 0.
    assert.equal(serializedBackendNodeLineIndexes(root).get('1'), 99_999);
  });

  it('gives one when a single name fills memory', () => {
    const tag = `x-${'a'.repeat(1024 * 1024)}`;
    // The nodes share one name of about a million characters, so the tree is small, but written
    // out 2000 times it would pass two billion characters. The length therefore has to be limited
    // while writing, not afterwards.
    const { enhanced } = textsOf(documentOf(Array.from({ length: 2000 }, (_, at) => node(tag, { index: at + 1 }))));
    assert.ok(enhanced.length < 17 * 1024 * 1024);
  });
});
