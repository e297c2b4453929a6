import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildAccessibilitySummary } from '../../../src/browser-runtime/dom/accessibility-summary.js';
import { snapshotBelongsToTarget } from '../../../src/browser-runtime/dom/capture.js';
import { buildDomDocumentElements } from '../../../src/browser-runtime/dom/dom-document.js';
import { buildEnhancedSnapshotState } from '../../../src/browser-runtime/dom/snapshot-service.js';
import { type Recorded, type RecordedName, recorded } from './fixtures.js';

function stateOf(page: Recorded) {
  return buildEnhancedSnapshotState(page.capture, {
    accessibility: buildAccessibilitySummary(page.accessibility),
    jsClickListenerBackendIds: page.jsClickListenerBackendIds,
    devicePixelRatio: page.devicePixelRatio,
  });
}

const read = (name: RecordedName) => stateOf(recorded(name));

test('a form shows what is typed, ticked and chosen now', () => {
  const { elements, stats } = read('form');
  const shown = (name: string) => {
    const { attributes, text, disabled } = elements.find((element) => element.attributes.name === name)!;
    return { value: attributes.value, checked: attributes.checked, text, disabled };
  };
  const field = { checked: undefined, disabled: false };
  assert.deepEqual(shown('email'), { ...field, value: 'new@example.com', text: 'new@example.com' });
  assert.deepEqual(shown('password'), { ...field, value: 'correct horse', text: 'correct horse' });
  assert.deepEqual(shown('about'), { ...field, value: 'I build boats', text: 'I build boats' });
  assert.equal(shown('news').checked, 'false');
  assert.equal(shown('terms').checked, 'true');
  assert.equal(elements.find(({ text }) => text === 'Create account')?.disabled, true);
  assert.ok(!elements.some(({ tag, attributes }) => tag === 'label' && attributes.for), 'its input is enough');
  assert.equal(elements.find(({ attributes }) => attributes.name === 'photo')?.rect, null);
  assert.equal(stats.noLayoutFileInputCount, 1);
  assert.equal(stats.jsClickListenerCount, 1);
  assert.ok(stats.textChars > 100, 'the words of the text nodes');
});

test('a sheet over a list leaves the products above it, and none of what the runtime draws', () => {
  const { elements, text, compactText, stats } = read('shop');
  assert.deepEqual(
    elements.filter(({ tag }) => tag === 'a' || tag === 'button').map((element) => element.text),
    ['Deals', 'Cart', 'Lamp Lamp', 'Buy lamp', 'Chair Chair', 'Buy chair', 'Accept'],
  );
  assert.ok(!text.includes('Table') && compactText.includes('Buy table'), 'covered controls keep their words');
  assert.ok(!`${text}${compactText}`.includes('Agent'));
  assert.ok(stats.ignoredByPaintOrderCount > 0 && stats.excludedByParentCount > 0);
});

test('frames of the same site stand under their iframe, those of other sites in captures of their own', () => {
  const page = recorded('frames');
  const { text, traversalRoots, stats } = stateOf(page);
  const untilHints = text.replace(/ (role|ax_name)="[^"]*"/g, '').replace(/\[\d+\]/g, '[n]');
  assert.equal(
    untilHints,
    `|DOCUMENT| "http://a.localhost/frames.html"
|IFRAME|<iframe title="Address">Address
	*[n]<input name="street" placeholder="Street">Street
	|IFRAME|<iframe title="Map">Map
		*[n]<button>Zoom in
... (1 more elements below - scroll to reveal):
    <button> "Save address" ~2.4 pages down
|IFRAME|<iframe title="Payment">Payment
*[n]<button>Pay now`,
  );
  assert.equal(stats.documentCount, 3);
  assert.ok(traversalRoots.every(({ documentUrl }) => documentUrl === page.url));

  const [payment] = page.frames;
  assert.ok(payment && !text.includes('Card number'));
  assert.deepEqual(
    stateOf(payment).elements.map((element) => element.text),
    ['Card number', 'Confirm'],
  );
  assert.ok(snapshotBelongsToTarget(payment.capture, `${payment.url}#step`));
  assert.ok(!snapshotBelongsToTarget(page.capture, payment.url));
});

test('controls in shadow trees are found, those without a box by the DOM tree alone', () => {
  const page = recorded('shadow');
  const { elements, text, seenBackendNodeIds, stats } = stateOf(page);
  assert.deepEqual(
    elements.map((element) => element.text),
    ['search', 'Search', 'Help', 'Unable to play media.', 'Photo'],
  );
  // The engine marks every node inside a shadow tree, and gives no shadow roots.
  assert.ok(!text.includes('Shadow'));
  assert.equal(stats.shadowOpenCount + stats.shadowClosedCount, 0);

  const supplement = buildDomDocumentElements(page.document, { excludeBackendNodeIds: seenBackendNodeIds });
  const hidden = page.document.root.children![1]!.children![1]!.children![0]!.shadowRoots![0]!.children!.at(-1)!;
  assert.equal(supplement.elements[0]?.backendNodeId, hidden.backendNodeId);
  assert.ok(supplement.elements.every(({ backendNodeId }) => !seenBackendNodeIds.has(backendNodeId!)));
});

test('scroll containers can be addressed where nothing inside can, at any pixel ratio', () => {
  const plain = read('scroll');
  assert.deepEqual(
    plain.elements.map(({ text, capabilities, scrollInfo }) => [text, capabilities.scrollable, scrollInfo?.pagesAbove]),
    [
      ['Terms', true, 0.6],
      ['Order 1', false, 0],
      ['Sizes', true, 0],
      ['Small', false, 0],
    ],
  );
  const sharp = read('scroll-ratio-2');
  assert.equal(sharp.text, plain.text);
  for (const [at, { rect }] of sharp.elements.entries()) {
    const other = plain.elements[at]!.rect!;
    // Letters are a little narrower or wider on the finer grid.
    for (const edge of ['left', 'top', 'right', 'bottom'] as const) {
      assert.ok(Math.abs(rect![edge] - other[edge]) < 1, `${edge}: ${rect![edge]} and ${other[edge]}`);
    }
  }
});

test('what a person can use has an index and words, what nobody can see has neither', () => {
  const { elements, text, compactText } = read('menus');
  const lines = text.split('\n').slice(1);
  assert.deepEqual(
    lines.map((line) => line.replace(/\[\d+\]<(\w+).*?>/, '$1: ').replace(/<iframe.*>/, '')),
    [
      '*a: Four',
      '*input: I accept the terms',
      '*a: Offer of the day',
      '*div: Delete all',
      '*button: Next month',
      '|IFRAME|Answer',
      '\t*body: ',
      '\t\t*p: Dear all',
      '*button: Pay',
    ],
  );
  assert.equal(elements.length, lines.length);
  assert.match(compactText, /^Row\n4\nis\nnot\npaid\.$/m);
  assert.doesNotMatch(compactText, /Skip|Drafts|Delete selected|Copy/);
});
