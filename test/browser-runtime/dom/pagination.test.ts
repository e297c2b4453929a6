/*
 * Checks how controls for the next page, the previous page and more items are recognised among
 * observed elements. Detection both returns a summary and writes what it found on the elements
 * themselves, and the tests look at both. The words it searches and the test for disabled controls
 * are also checked on their own, since they decide what is matched and what may be chosen.
 */
import assert from 'node:assert/strict';
import { describe, it } from 'node:test';
import {
  detectPagination,
  haystackForElement,
  isDisabledElement,
} from '../../../src/browser-runtime/dom/pagination.js';
import type { ObservedElement } from '../../../src/browser-runtime/dom/types.js';
import { observed } from './tree.js';

const control = (text: string, attributes: Record<string, string> = {}) => observed(1, 'a', { text, attributes });

describe('pagination', () => {
  it('knows the controls by relation, words and addresses', () => {
    // The order of the rules shows where signs disagree: rel wins over the text, so 'Load more'
    // with rel 'Next' is next, and a class of 'btn-more' wins over the text 'Next'. Bare words
    // such as 'Back' and 'More' count only when they are the whole text. The address of the
    // document itself is no sign, or every link on a login page with 'next=' would match.
    const cases: [ObservedElement, string | undefined][] = [
      [control('Load more', { rel: 'Next' }), 'next'],
      [control('Next', { rel: 'prev' }), 'previous'],
      [control('Older', { rel: 'previous' }), 'previous'],
      [control(' NEXT\n page '), 'next'],
      [control('»'), 'next'],
      [control('‹'), 'previous'],
      [control('Back'), 'previous'],
      [control('Back to top'), undefined],
      [control('下一页'), 'next'],
      [control('上一頁'), 'previous'],
      [control('更多'), 'loadMore'],
      [control('Next', { class: 'btn-more' }), 'loadMore'],
      [control('More'), 'loadMore'],
      [control('More news'), undefined],
      [control('2', { id: 'xpagenextx' }), 'next'],
      [control('2', { href: '/previous_page' }), 'previous'],
      [control('Nextcloud'), undefined],
      [observed(1, 'a', { text: 'Log in', documentUrl: 'https://shop.example/login?next=/cart' }), undefined],
    ];
    for (const [element, kind] of cases) {
      // The returned summary is ignored here; the kind is read from the element.
      detectPagination([element]);
      assert.equal(element.pagination?.kind, kind, JSON.stringify(element.attributes) + element.text);
    }
  });

  it('names the first of each kind that can be used', () => {
    const elements = [
      observed(1, 'button', { text: '上一页' }),
      observed(2, 'a', { text: 'Next', disabled: true }),
      observed(3, 'a', { text: 'Next', selector: '#next' }),
      observed(4, 'a', { text: 'Next' }),
      observed(5, 'button', { text: 'Load more', attributes: { class: 'disabled' } }),
      observed(6, 'a', { text: 'Home' }),
    ];
    const found = detectPagination(elements);
    // Element 2 is disabled, so next is 3 and not the equal 4. The only loadMore control is
    // disabled by its class, which leaves null. Disabled controls still count as candidates, so
    // there are five: all but 'Home'.
    assert.deepEqual([found.previous?.index, found.next?.index, found.loadMore], [1, 3, null]);
    assert.deepEqual([found.hasNext, found.hasPrevious, found.candidates.length], [true, true, 5]);
    assert.deepEqual(found.next, {
      index: 3,
      kind: 'next',
      text: 'Next',
      tag: 'a',
      selector: '#next',
      disabled: false,
    });
    assert.deepEqual(elements[4]?.pagination, { kind: 'loadMore', disabled: true });
    // The key must be absent, not merely undefined.
    assert.equal('pagination' in elements[5]!, false);
    // The element has no words of its own; the function passed in supplies them.
    assert.equal(detectPagination([observed(1, 'a')], { haystackForElement: () => 'Next' }).next?.index, 1);
  });

  it('searches all that an element says of itself, within limits', () => {
    // Text, tag and rel are joined by single spaces, and the blank title adds nothing.
    assert.equal(haystackForElement(control(' Next\n', { rel: 'next', title: ' ' })), 'Next a next');
    assert.equal(haystackForElement(null), '');
    // A data address can be a million characters long, so what is searched must be cut.
    assert.ok(haystackForElement(control('x', { href: `data:${'x'.repeat(1e6)}` })).length < 2000);
  });

  it('sees what can’t be used', () => {
    // The disabled attribute counts by being there, as in HTML, so even 'false' disables. For
    // aria-disabled only the exact text 'true' does. A class counts when 'disabled' ends it after
    // a hyphen or colon, in any case, but not after an underscore or a letter.
    const cases: [Record<string, string>, boolean][] = [
      [{ disabled: 'false' }, true],
      [{ 'aria-disabled': 'true' }, true],
      [{ 'aria-disabled': 'TRUE' }, false],
      [{ class: 'btn btn-DISABLED' }, true],
      [{ class: 'is_disabled notdisabled' }, false],
      // Classes that only say how the control would look.
      [{ class: 'btn disabled:opacity-50 data-[disabled]:pointer-events-none' }, false],
      [{ class: 'md:disabled' }, true],
    ];
    for (const [attributes, expected] of cases)
      assert.equal(isDisabledElement(control('Next', attributes)), expected, JSON.stringify(attributes));
    assert.equal(isDisabledElement(), false);
  });
});
