/*
 * Checks how elements and separately observed frame targets are written as text, and how a frame's
 * text is placed in the text of the page around it. The first groups test the pieces on handmade
 * elements: a single line, a frame's block, the list of what a tree text lacks, and the placing of
 * blocks under their iframes. The last group runs a recorded page and its frame through the real
 * state builder and compares the complete result. Expected texts are compared line by line, so
 * indentation and order count as much as the words.
 */
import assert from 'node:assert/strict';
import { describe, it } from 'node:test';
import { buildAccessibilitySummary } from '../../../src/browser-runtime/dom/accessibility-summary.js';
import { formatElementsText } from '../../../src/browser-runtime/dom/element-lines.js';
import { buildEnhancedSnapshotState } from '../../../src/browser-runtime/dom/snapshot-service.js';
import {
  formatSupplementalElementsText,
  formatTargetFrameBlock,
  remapTargetFrameText,
  stitchTargetFramesIntoDomText,
} from '../../../src/browser-runtime/dom/target-frames.js';
import type { ObservedElement, TargetObservation } from '../../../src/browser-runtime/dom/types.js';
import { type Recorded, recorded } from './fixtures.js';
import { documentOf, node, observed } from './tree.js';

/**
 * The details come last, so a test can move an element to another frame or clear its frameId.
 */
function inFrame(index: number, tag: string, details: Partial<ObservedElement> = {}): ObservedElement {
  return observed(index, tag, { source: 'target-session', frameId: 'child', ...details });
}

/**
 * An observation that knows only its frame. Empty strings and a null owner leave no trace in the
 * header, so a test sees just the fields that it sets.
 */
function observation(details: Partial<TargetObservation> = {}): TargetObservation {
  return {
    sessionId: '',
    targetId: '',
    targetType: 'iframe',
    targetUrl: '',
    frameId: 'child',
    parentFrameId: '',
    parentTargetId: '',
    parentSessionId: '',
    frameOwnerBackendNodeId: null,
    frameOwnerNodeId: null,
    frameOwnerUnavailable: false,
    text: '',
    compactText: '',
    textIndexKind: 'none',
    compactTextIndexKind: 'none',
    pageText: '',
    ...details,
  };
}

const HEADER = '|TARGET_FRAME frameId="child"|';

describe('element lines', () => {
  it('tell what an element is, in a fixed order', () => {
    const scrollable = { clickable: true, typeable: true, selectable: false, upload: false, scrollable: true };
    // The index is one above 2 to the 31st power. Arithmetic on signed 32-bit integers would turn
    // it negative in the text.
    const all = observed(2147483649, 'input', {
      role: 'searchbox',
      type: 'text',
      text: 'Say "hi"',
      isNew: true,
      attributes: { name: 'a "b"', placeholder: 'c' },
      capabilities: scrollable,
      pagination: { kind: 'next', disabled: false },
      source: 'snapshot',
      frameId: 'f',
      disabled: true,
      readonly: true,
    });
    // Of the capabilities only scrolling is written, though clickable and typeable are true as
    // well. What follows the bracket is the first thing known of text, selector and document URL,
    // so the second element shows #a and not u, and the last one shows nothing.
    assert.deepEqual(
      formatElementsText([
        all,
        observed(2, 'a', { selector: '#a', documentUrl: 'u' }),
        observed(3, 'a', { documentUrl: 'u' }),
        observed(4, 'a'),
      ]).split('\n'),
      [
        '*[2147483649]<input role="searchbox" type="text" name="a \\"b\\"" placeholder="c" scrollable pagination="next" ' +
          'snapshot frame="f" disabled readonly>Say "hi"',
        '[2]<a>#a',
        '[3]<a>u',
        '[4]<a>',
      ],
    );
    assert.equal(formatElementsText(), '');
  });
});

describe('the block of a frame target', () => {
  // One element under three numbers: 1001 is what the agent uses, 901 and 1 are what a frame's own
  // text may use. The kind of index given with a text tells which of the two to look up.
  const button = inFrame(1001, 'button', { backendNodeId: 901, selectorIndex: 1 });

  it('carries the agent’s indexes, and a line for each element that the text lacks', () => {
    // No line of the text below carries 902, so this element has to get a line of its own at the
    // end of the block.
    const upload = inFrame(1002, 'input', { backendNodeId: 902, type: 'file', text: 'Receipt' });
    // Only the mark that opens a line is translated: the second [901] is part of the button's
    // words and stays. No element has the number 7, so that mark stays too.
    const shown = observation({
      text: '[901]<button>Pay [901]<b\n[7]<a>',
      textIndexKind: 'backendNodeId',
      pageText: 'x',
    });
    assert.deepEqual(formatTargetFrameBlock([button, upload], '\t', { observation: shown }).split('\n'), [
      `\t${HEADER}`,
      '\t\t[1001]<button>Pay [901]<b',
      '\t\t[7]<a>',
      '\t\t[1002]<input type="file" target frame="child">Receipt',
    ]);
  });

  it('takes the text of the asked format, with the page’s words where only a list of elements is known', () => {
    // The two texts count differently: [1] in the first is a selector index, [901] in the compact
    // one a backend node id. Both mean the same button and have to come out as 1001.
    const shown = observation({
      text: '[1]<button>Pay',
      textIndexKind: 'selectorIndex',
      pageText: 'Pay here\n\n  Total 3',
      compactText: '|SHADOW(open)|*|scroll element[901]<div />',
      compactTextIndexKind: 'backendNodeId',
      frameOwnerBackendNodeId: 0,
      frameOwnerUnavailable: true,
    });
    // An owner id of 0 is written, since only null means that none is known. A truthiness test
    // would lose it.
    const header = '|TARGET_FRAME frameId="child" ownerBackendNodeId=0 ownerUnavailable=true|';
    const block = (format?: string) => formatTargetFrameBlock([button], '', { observation: shown, format }).split('\n');
    // The page's words come first. The blank line between them is dropped, while the two spaces
    // before the total are kept behind the added tab.
    assert.deepEqual(block(), [header, '\tPay here', '\t  Total 3', '\t[1001]<button>Pay']);
    // The mark is found although shadow and scroll signs stand before it, and the button gets no
    // second line because the text already shows it. The page's words are left out here.
    assert.deepEqual(block('compact'), [header, '\t|SHADOW(open)|*|scroll element[1001]<div />']);
    assert.equal(formatTargetFrameBlock(), '|TARGET_FRAME |');
  });

  it('replaces the mark at the start of a line alone', () => {
    // Only the first line is to change. The others have a space after the mark, another tag before
    // it, plain words before it, or a leading zero that makes it a different number.
    const lines = ['\t*[901]<a>', '[901] <a>', '|IFRAME|<iframe>[901]<a>', 'see [901]<a>', '[0901]<a>'];
    assert.deepEqual(remapTargetFrameText(lines.join('\n'), [button]).split('\n'), ['\t*[1001]<a>', ...lines.slice(1)]);
  });
});

describe('what a tree text lacks', () => {
  it('follows it, by frame', () => {
    // The last element has no frame id, so its group is known by the session alone.
    const elements = [
      inFrame(3, 'a', { isNew: true, text: 'New' }),
      observed(1, 'button', { source: 'snapshot' }),
      inFrame(4, 'b', { frameId: '', sessionId: 's' }),
    ];
    // Elements of the page itself come first under their own heading, though here one stands
    // between two frame elements. The frames follow in the order in which they first appear.
    assert.deepEqual(formatSupplementalElementsText(elements).split('\n'), [
      '|ADDITIONAL|',
      '[1]<button snapshot>',
      HEADER,
      '\t*[3]<a target frame="child">New',
      '|TARGET_FRAME sessionId="s"|',
      '\t[4]<b target>',
    ]);
    // An element stands under every observation that it matches; one without elements still has its header.
    const targetObservations = [observation(), observation({ sessionId: 's' }), observation({ frameId: 'other' })];
    // Element 4 is passed before element 3 here, and the block that holds both keeps that order.
    const text = formatSupplementalElementsText(elements.slice(2).concat(elements[0]!), { targetObservations });
    assert.deepEqual(text.split('\n'), [
      HEADER,
      '\t*[3]<a target frame="child">New',
      '|TARGET_FRAME frameId="child" sessionId="s"|',
      '\t[4]<b target>',
      '\t*[3]<a target frame="child">New',
      '|TARGET_FRAME frameId="other"|',
    ]);
    assert.equal(formatSupplementalElementsText(), '');
  });

  it('is written by the given writers', () => {
    // Each stub returns a fixed word, so the result shows which writer was asked for which part,
    // and that the parts are joined by line breaks.
    const writers = { formatElementsText: () => 'own', formatTargetFrameBlock: () => 'block' };
    const text = formatSupplementalElementsText([observed(1, 'a'), inFrame(2, 'a')], {}, writers);
    assert.equal(text, '|ADDITIONAL|\nown\nblock');
  });
});

describe('placing frame targets in a tree text', () => {
  const root = documentOf([
    node('section', { text: 'Pay' }, [node('iframe', { backendNodeId: 777 }), node('iframe', { backendNodeId: 778 })]),
    node('button', { index: 9 }),
  ]);
  // Has to show the same nodes as the tree above, in the same order. The two iframe lines are
  // identical and carry no number, so the text alone can not tell which of them is 777 and which
  // is 778.
  const text = '<section>Pay\n\t|IFRAME|<iframe>\n\t|IFRAME|<iframe>\n[9]<button>';

  it('puts each block under its iframe', () => {
    // The frame of the second iframe is listed first on purpose: the result has to follow the tree
    // and not this list. No node has the id 779, and the input belongs to no frame target, so both
    // must be handed back.
    const elements = [
      inFrame(5, 'a', { frameId: 'second', frameOwnerBackendNodeId: 778 }),
      inFrame(4, 'button', { frameOwnerBackendNodeId: 777, text: 'Inside' }),
      observed(1, 'input', { source: 'dom-document' }),
      inFrame(6, 'a', { frameId: 'lost', frameOwnerBackendNodeId: 779 }),
    ];
    // Shares its iframe with the child frame. Both blocks go under it, the observed one ahead of
    // the one known only by its elements.
    const twin = observation({ frameId: 'twin', frameOwnerBackendNodeId: 777 });
    const homeless = observation({ frameId: 'homeless', frameOwnerUnavailable: true });
    const stitched = stitchTargetFramesIntoDomText(text, root, elements, { targetObservations: [homeless, twin] });
    assert.deepEqual(stitched.text.split('\n'), [
      '<section>Pay',
      '\t|IFRAME|<iframe>',
      '\t\t|TARGET_FRAME frameId="twin" ownerBackendNodeId=777|',
      '\t\t|TARGET_FRAME frameId="child" ownerBackendNodeId=777|',
      '\t\t\t[4]<button target frame="child">Inside',
      '\t|IFRAME|<iframe>',
      '\t\t|TARGET_FRAME frameId="second" ownerBackendNodeId=778|',
      '\t\t\t[5]<a target frame="second">',
      '[9]<button>',
    ]);
    // What found no place is returned in its old order, for the caller to write elsewhere. Losing
    // it here would hide those elements from the agent.
    assert.deepEqual(stitched.remaining, [elements[2], elements[3]]);
    assert.deepEqual(stitched.remainingTargetObservations, [homeless]);
    // Counts blocks, not iframes: two under 777 and one under 778.
    assert.equal(stitched.inlinedTargetFrameCount, 3);
  });

  it('hands all back when there is nothing to place or no tree', () => {
    const own = [observed(1, 'a')];
    const unchanged = { text, remaining: own, remainingTargetObservations: [], inlinedTargetFrameCount: 0 };
    assert.deepEqual(stitchTargetFramesIntoDomText(text, root, own), unchanged);
    // The owner id would fit an iframe of the tree, but without the tree it can not be looked up,
    // so the observation comes back unplaced.
    const targetObservations = [observation({ frameOwnerBackendNodeId: 777 })];
    assert.deepEqual(stitchTargetFramesIntoDomText(text, null, own, { targetObservations }), {
      ...unchanged,
      remainingTargetObservations: targetObservations,
    });
  });
});

describe('a recorded page with a frame of another site', () => {
  // The page and its frame are separate recordings and go through the same two steps: the
  // accessibility answer is summed up first, and the builder then takes it beside the capture.
  const stateOf = ({ capture, accessibility }: Recorded) =>
    buildEnhancedSnapshotState(capture, { accessibility: buildAccessibilitySummary(accessibility) });
  const page = recorded('frames');
  const frame = page.frames[0]!;
  const [state, inner] = [stateOf(page), stateOf(frame)];
  const { frameId, frameOwnerBackendNodeId, url: targetUrl } = frame;
  // Numbers the frame's elements from 2147483648 upwards, far from the page's own numbers such as
  // 16 or 24. The second element becomes 2147483649.
  const elements = inner.elements.map((element, at) => ({
    ...element,
    index: 2147483648 + at,
    source: 'target-session',
    frameId,
  }));
  // The frame's texts still carry backend node ids. Declaring that kind lets each mark be
  // exchanged for the index given above.
  const shown = observation({
    frameId,
    frameOwnerBackendNodeId,
    targetUrl,
    text: inner.text,
    compactText: inner.compactText,
    textIndexKind: 'backendNodeId',
    compactTextIndexKind: 'backendNodeId',
  });
  // The format key is left out altogether when no format is given, so the first comparison
  // exercises the default.
  const stitched = (text: string, format?: string) => {
    const options = { targetObservations: [shown], ...(format && { format }) };
    return stitchTargetFramesIntoDomText(text, state.root, elements, options).text.split('\n');
  };
  const header = '|TARGET_FRAME frameId="FRAME-4" ownerBackendNodeId=14 url="http://b.localhost/payment.html"|';

  it('reads as one text', () => {
    // The block stands one tab deeper than its iframe line and before the button that follows.
    // Both frame elements already appear in the frame's text, so no extra lines are added for
    // them.
    assert.deepEqual(stitched(state.text), [
      '|DOCUMENT| "http://a.localhost/frames.html"',
      '|IFRAME|<iframe role="iframe" title="Address" ax_name="Address">Address',
      '\t*[24]<input role="textbox" name="street" placeholder="Street" ax_name="Street">Street',
      '\t|IFRAME|<iframe role="iframe" title="Map" ax_name="Map">Map',
      '\t\t*[37]<button role="button" ax_name="Zoom in">Zoom in',
      '... (1 more elements below - scroll to reveal):',
      '    <button> "Save address" ~2.4 pages down',
      '|IFRAME|<iframe role="iframe" title="Payment" ax_name="Payment">Payment',
      `\t${header}`,
      '\t\t|DOCUMENT| "http://b.localhost/payment.html"',
      '\t\t*[2147483648]<input role="textbox" name="card" placeholder="Card number" ax_name="Card number">Card number',
      '\t\t*[2147483649]<button role="button" ax_name="Confirm">Confirm',
      '*[16]<button role="button" ax_name="Pay now">Pay now',
    ]);
    // The compact text marks the iframe itself as [14], the same number that the header names as
    // the owner.
    assert.deepEqual(stitched(state.compactText, 'compact'), [
      'Checkout',
      '*|scroll element[12]<iframe title=Address /> (scroll)',
      '\t*[24]<input name=street role=textbox placeholder=Street />',
      '\t|scroll element|<iframe title=Map />',
      '\t\t*[37]<button />',
      '\t\t\tZoom in',
      '\tSave address',
      '... (1 more elements below - scroll to reveal):',
      '    <button> "Save address" ~2.4 pages down',
      '*|scroll element[14]<iframe title=Payment />',
      `\t${header}`,
      '\t\t*[2147483648]<input name=card role=textbox placeholder=Card number />',
      '\t\t*[2147483649]<button />',
      '\t\t\tConfirm',
      '*[16]<button />',
      '\tPay now',
    ]);
  });
});
