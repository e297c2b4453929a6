import { fold } from './decoding.js';
import type { ObservedElement, PaginationCandidate, PaginationInfo, PaginationKind } from './types.js';

const SEARCHED_ATTRIBUTES = [
  'id',
  'class',
  'name',
  'rel',
  'href',
  'title',
  'alt',
  'value',
  'placeholder',
  'aria-label',
  'data-testid',
  'data-test',
  'data-qa',
];

/** Units of one value that are looked at: an address may hold a whole file, and each element of that page repeats it. */
const READ_OF_VALUE = 1024;
const LONGEST_HAYSTACK = 4096;

const NEXT_TEXTS = new Set(
  [
    ['next', 'next page', 'more', 'load more', 'show more', '>', '›', '»'],
    ['下一页', '下一頁', '下页', '下頁', '下一', '后一页', '後一頁', '后页', '後頁'],
    ['更多', '加载更多', '載入更多', '查看更多'],
  ].flat(),
);
const PREVIOUS_TEXTS = new Set(
  [
    ['prev', 'previous', 'previous page', 'back', '<', '‹', '«'],
    ['上一页', '上一頁', '上页', '上頁', '上一', '前一页', '前一頁', '前页', '前頁'],
  ].flat(),
);
const NEXT_WORDS =
  /\b(?:next|load more|show more)\b|page[-_ ]?next|next[-_ ]?page|下一页|下一頁|加载更多|載入更多|查看更多/i;
const PREVIOUS_WORDS = /\b(?:prev|previous)\b|page[-_ ]?prev|prev(?:ious)?[-_ ]?page|上一页|上一頁/i;
const MORE_WORDS = /more|更多/i;

const DISABLED_WORDS = /\b(?:disabled|inactive|unavailable)\b/i;

/** All that an element says of itself, in one text to search. */
export function haystackForElement(element?: Partial<ObservedElement> | null): string {
  const { text, tag, role, type, selector, documentUrl, attributes } = element ?? {};
  const values = [
    text,
    tag,
    role,
    type,
    selector,
    documentUrl,
    ...SEARCHED_ATTRIBUTES.map((name) => attributes?.[name]),
  ];
  const given = values.filter((value) => value !== undefined && value !== null && value !== '');
  const joined = given.map((value) => String(value).slice(0, READ_OF_VALUE)).join(' ');
  return fold(joined.slice(0, LONGEST_HAYSTACK));
}

/** A name before a colon, as in `disabled:opacity-50`, styles a state that the element need not be in. */
function saysDisabled(className: string): boolean {
  return (
    DISABLED_WORDS.test(className) &&
    className.split(/\s+/).some((name) => DISABLED_WORDS.test(name.slice(name.lastIndexOf(':') + 1)))
  );
}

export function isDisabledElement(element?: Partial<ObservedElement> | null): boolean {
  const attributes = element?.attributes ?? {};
  return (
    element?.disabled === true ||
    attributes.disabled !== undefined ||
    attributes['aria-disabled'] === 'true' ||
    saysDisabled((attributes.class ?? '').slice(0, READ_OF_VALUE))
  );
}

function kindOf(element: ObservedElement, haystack: string): PaginationKind | null {
  const rel = element.attributes?.rel?.toLowerCase();
  if (rel === 'next') return 'next';
  if (rel === 'prev') return 'previous';
  const text = fold((element.text ?? '').slice(0, READ_OF_VALUE)).toLowerCase();
  if (NEXT_TEXTS.has(text) || NEXT_WORDS.test(haystack)) return MORE_WORDS.test(haystack) ? 'loadMore' : 'next';
  return PREVIOUS_TEXTS.has(text) || PREVIOUS_WORDS.test(haystack) ? 'previous' : null;
}

/** What the detection asks about each element; the runtime host may put its own in place. */
export interface PaginationTests {
  haystackForElement?: typeof haystackForElement;
  isDisabledElement?: typeof isDisabledElement;
}

/** Finds the controls that lead on, back or to more items, and marks them in the given elements. */
export function detectPagination(elements: ObservedElement[] = [], tests: PaginationTests = {}): PaginationInfo {
  const search = tests.haystackForElement ?? haystackForElement;
  const isDisabled = tests.isDisabledElement ?? isDisabledElement;
  const candidates: PaginationCandidate[] = [];
  for (const element of elements) {
    const { index, text = '', tag = '', selector = '', role, type, attributes } = element;
    // Without the page's own address: one such as `/login?next=/cart` says nothing of the controls on it.
    const kind = kindOf(element, search({ text, tag, role, type, selector, attributes }));
    if (!kind) continue;
    const disabled = isDisabled(element);
    element.pagination = { kind, disabled };
    candidates.push({ index, kind, text, tag, selector, disabled });
  }
  return paginationOf(candidates);
}

/** What the controls of a page lead to, given in the order of the page. */
export function paginationOf(candidates: PaginationCandidate[]): PaginationInfo {
  const first = (kind: PaginationKind) => candidates.find((one) => one.kind === kind && !one.disabled) ?? null;
  const [next, previous, loadMore] = [first('next'), first('previous'), first('loadMore')];
  return {
    next,
    previous,
    loadMore,
    candidates,
    hasNext: Boolean(next ?? loadMore),
    hasPrevious: Boolean(previous),
  };
}
