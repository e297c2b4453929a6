/*
 * Checks how an index from the agent becomes an element, and which targets are refused before a
 * click. startLookup fills a tab's selector map, optionally clears it for a given reason, and
 * counts the looks that a lookup makes by itself. Its find turns the outcome into one short text,
 * so a case shows the element or error and whether the page was observed again. The last two tests
 * call the checks on a target directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ObservedElement } from '../../../src/browser-runtime/dom/types.js';
import { startTabs } from '../fake-tabs.js';

const element = (index: number, more: object = {}) =>
  ({ index, tag: 'button', text: `Element ${index}`, attributes: {}, ...more }) as ObservedElement;

/** A tab whose observation shows the given elements, and what the last change of its map was. */
function startLookup(seen: ObservedElement[], reason = 'updated') {
  const { runtime, open } = startTabs();
  const entry = open('s');
  let observed = 0;
  runtime.observe = async () => {
    observed += 1;
    entry.selectorMap.update(seen);
    return {} as never;
  };
  entry.selectorMap.update(seen);
  // Clearing comes after the update, as it empties the map and leaves the reason that the lookup
  // goes by.
  if (reason !== 'updated') entry.selectorMap.clear(reason);
  const find = async (index: unknown, token?: unknown) => {
    const before = observed;
    try {
      const found = await runtime._elementForAction(entry, index, token, 'click');
      return `${found.text}${observed > before ? ', observed' : ''}`;
    } catch (error) {
      const { code, message, details } = error as { code?: string; message: string; details?: { reason?: string } };
      // Puts together what there is, such as "STALE_ELEMENT_REFERENCE, navigation". An error
      // without a code shows its message instead.
      return [code ?? message, details?.reason, observed > before && 'observed'].filter(Boolean).join(', ');
    }
  };
  return { runtime, entry, find };
}

test('an index means what the agent saw under it, or nothing', async () => {
  const seen = [element(3), element(7), element(8, { disabled: true })];
  // After a click the page is observed again and the index is looked up in the new map. After a
  // navigation it is refused without a look, as the same number could mean something else on
  // another page. An unknown index in a current map gets one new look before it counts as not
  // found.
  const cases: [reason: string, index: unknown, answer: string][] = [
    ['updated', 7, 'Element 7'],
    ['updated', ' 7 ', 'Element 7'],
    ...[undefined, null, '', ' ', 'seven', Number.NaN].map(
      (index) => ['updated', index, 'index is required'] as [string, unknown, string],
    ),
    ['updated', 8, 'ELEMENT_DISABLED'],
    ['updated', 9, 'ELEMENT_NOT_FOUND, observed'],
    ['navigation', 3, 'STALE_ELEMENT_REFERENCE, navigation'],
    ['click', 3, 'Element 3, observed'],
    ['click', 8, 'ELEMENT_DISABLED, observed'],
  ];
  for (const [reason, index, answer] of cases) {
    assert.equal(await startLookup(seen, reason).find(index), answer, `${reason} ${index}`);
  }
});

test('a decision counts only for the look that it was made on', async () => {
  const { runtime, entry, find } = startLookup([element(3)]);
  const token = runtime._browserDecisionToken('s');
  assert.equal(await find(3, token), 'Element 3');
  // Without a token an unknown index leads to another look. With one it doesn't, since the
  // decision belongs to the look already made.
  assert.equal(await find(4, token), 'ELEMENT_NOT_FOUND');
  // The index 4 exists from now on, but the token is from before this update, so the decision is
  // still refused.
  entry.selectorMap.update([element(3), element(4)]);
  assert.equal(await find(4, token), 'STALE_ELEMENT_REFERENCE, selector-generation');
});

test('a target that is no longer what the agent takes it for is refused', () => {
  const { runtime } = startTabs();
  const back = element(5, { text: 'Back', attributes: { role: 'button' } });
  // The reason lists the fields that don't fit. Text is compared without outer spaces or case, and
  // a part is enough: " bA " fits "Back". A tag has to be whole, so "butt" is refused. Blank or
  // null fields, and an expectation that is a list or missing, are not checked.
  const cases: [expected: unknown, reason: string][] = [
    [{ role: 'button', text: 'Submit' }, 'text'],
    [{ text: ' bA ' }, ''],
    [{ tag: 'butt', name: 'Bac', label: 'ack' }, 'name,tag'],
    [{ role: '', text: '  ', tag: null }, ''],
    [['Submit'], ''],
    [undefined, ''],
  ];
  for (const [expected, reason] of cases) {
    let refused = '';
    try {
      runtime._assertExpectedElement(back, expected, 'click');
    } catch (error) {
      refused = (error as { details: { reason: string } }).details.reason;
    }
    assert.equal(refused, reason, JSON.stringify(expected));
  }
});

test('what has an action of its own is not clicked', () => {
  const { runtime } = startTabs();
  const refusal = (target: object) => runtime._clickValidationError(target);
  // The answer is a message, or an empty text if the target may be clicked. The capability alone
  // makes a div count as a list to select from. The message names the target by its index, or by
  // its point if it was given by coordinates.
  assert.match(refusal(element(2, { tag: 'div', capabilities: { selectable: true } })), /<select>.*element index 2/);
  assert.match(refusal(element(2, { tag: 'input', attributes: { type: 'FILE' } })), /upload/);
  assert.match(refusal({ tag: 'select', coordinate: { x: 1, y: 2 } }), /\(1, 2\)/);
  assert.equal(refusal(element(2)), '');
});
