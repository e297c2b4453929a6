/*
 * Works out from an element's layout boxes and attributes what can be done with it and how far it
 * is scrolled. The client box gives the visible size; the scroll box gives the size of the content
 * and, as its x and y, the offset. Without both boxes an element has no scroll record and does not
 * count as scrollable. The records are later put into words for the element texts.
 */
import type { LayoutInfo } from './layout.js';
import type { AttributeMap, ElementCapabilities, ElementRect, ScrollInfo, SnapshotNode } from './types.js';

/**
 * Any type not listed, unknown or missing counts as typeable, since browsers treat an unknown type
 * as a text field.
 */
const NON_TYPEABLE_INPUT_TYPES = new Set([
  'button',
  'checkbox',
  'color',
  'file',
  'hidden',
  'image',
  'radio',
  'range',
  'reset',
  'submit',
]);
const SCROLLING_OVERFLOW = new Set(['auto', 'scroll', 'overlay']);

type ScrollLayout = Partial<Pick<LayoutInfo, 'clientRects' | 'scrollRects' | 'computedStyles'>> | null;

/**
 * Takes both content larger than the box and a style that lets it scroll. For a height of 100,
 * content of 101 does not count as larger, but 102 does.
 */
export function isScrollableByLayout(_tag: string, layoutInfo: ScrollLayout = {}): boolean {
  const { clientRects: client, scrollRects: content, computedStyles: styles } = layoutInfo ?? {};
  if (!client || !content) return false;
  // A pixel of overflow comes from rounding.
  const overflows = (content.height || 0) > (client.height || 0) + 1 || (content.width || 0) > (client.width || 0) + 1;
  if (!overflows) return false;
  // An axis without a style of its own falls back to `overflow`, and one scrolling axis is enough.
  return ['overflow', 'overflow-x', 'overflow-y'].some((name) =>
    SCROLLING_OVERFLOW.has((styles?.[name] || styles?.overflow || '').toLowerCase()),
  );
}

/** Whether text can be typed into an element of these attributes. */
export function isTypeable(tag: string, attributes: AttributeMap): boolean {
  // The role is asked before the input type, so a `div` with the role `textbox` is typeable.
  if (tag === 'textarea') return true;
  const role = attributes.role?.toLowerCase();
  if (role === 'textbox' || role === 'searchbox') return true;
  return tag === 'input' && !NON_TYPEABLE_INPUT_TYPES.has(attributes.type?.toLowerCase() ?? '');
}

export function capabilitiesFor(
  tag: string,
  attributes: AttributeMap,
  layoutInfo: ScrollLayout = {},
): ElementCapabilities {
  const typeable = isTypeable(tag, attributes);
  const selectable = tag === 'select';
  const upload = tag === 'input' && attributes.type?.toLowerCase() === 'file';
  const scrollable = isScrollableByLayout(tag, layoutInfo);
  // Elements with nothing special share one frozen record, so a caller must replace it rather than
  // write to it.
  if (!typeable && !selectable && !upload && !scrollable) return PLAIN;
  return { clickable: true, typeable, selectable, upload, scrollable };
}

/** Of most elements. */
const PLAIN: ElementCapabilities = Object.freeze({
  clickable: true,
  typeable: false,
  selectable: false,
  upload: false,
  scrollable: false,
});

/** As `scrollInfoFor`, with one record for all elements that share their boxes. */
export function sharedScrollInfo(): typeof scrollInfoFor {
  // Keyed by the box object itself, not by its numbers: equal boxes held in different objects are
  // computed separately.
  const known = new Map<ElementRect, { client: ElementRect; info: ScrollInfo | null }>();
  return (layoutInfo) => {
    const { clientRects: client, scrollRects: content } = layoutInfo ?? {};
    if (!client || !content) return null;
    const same = known.get(content);
    // The client box must be the same object too. If another one comes with known content, its
    // record takes the place of the earlier one.
    if (same?.client === client) return same.info;
    const info = scrollInfoFor(layoutInfo);
    known.set(content, { client, info });
    return info;
  };
}

/**
 * With content 1000 high at offset 300 in a box 400 high, 300 remain below. That is 50% of the 600
 * that can be scrolled, with 0.8 pages above (0.75 rounded), 0.8 below and 2.5 in total.
 */
export function scrollInfoFor(layoutInfo: ScrollLayout = {}): ScrollInfo | null {
  const { clientRects: client, scrollRects: content } = layoutInfo ?? {};
  if (!client || !content) return null;
  const scrollTop = atLeastZero(content.y);
  const scrollLeft = atLeastZero(content.x);
  const scrollableHeight = atLeastZero(content.height);
  const scrollableWidth = atLeastZero(content.width);
  const visibleHeight = atLeastZero(client.height);
  const visibleWidth = atLeastZero(client.width);
  // Held at zero for an offset that lies past the end of the content.
  const contentBelow = atLeastZero(scrollableHeight - visibleHeight - scrollTop);
  const contentRight = atLeastZero(scrollableWidth - visibleWidth - scrollLeft);
  // A box without height would mean dividing by zero, so the caller names the answer for it: no
  // pages above or below, and one in total.
  const pages = (height: number, without: number) => (visibleHeight ? tenths(height / visibleHeight) : without);
  return {
    scrollTop,
    scrollLeft,
    scrollableHeight,
    scrollableWidth,
    visibleHeight,
    visibleWidth,
    contentAbove: scrollTop,
    contentBelow,
    contentLeft: scrollLeft,
    contentRight,
    verticalScrollPercentage: percentage(scrollTop, scrollableHeight - visibleHeight),
    horizontalScrollPercentage: percentage(scrollLeft, scrollableWidth - visibleWidth),
    pagesAbove: pages(scrollTop, 0),
    pagesBelow: pages(contentBelow, 0),
    totalPages: pages(scrollableHeight, 1),
    canScrollUp: scrollTop > 0,
    canScrollDown: contentBelow > 0,
    canScrollLeft: scrollLeft > 0,
    canScrollRight: contentRight > 0,
  };
}

/**
 * Missing and NaN measures become 0 as well, so no sum above can turn into NaN through them.
 */
function atLeastZero(value: number): number {
  return Math.max(value || 0, 0);
}

/**
 * Content no larger than its box has no range to scroll, and stands at 0.
 */
function percentage(offset: number, range: number): number {
  return range > 0 ? tenths((100 * offset) / range) : 0;
}

/** To one decimal, halves upward also below zero. */
export function tenths(value: number): number {
  // For example, 0.25 gives 0.3, while -0.25 gives -0.2.
  return Math.round(value * 10) / 10;
}

/** What both element texts say of an element's scrolling, without the brackets; often empty. */
export function scrollInfoTextFor(
  node:
    | Partial<Pick<SnapshotNode, 'tag' | 'scrollInfo' | 'hasHiddenContent' | 'hiddenElementsInfo'>>
    | null
    | undefined,
): string {
  if (!node) return '';
  // A frame gets no figures, only a word when something in it is hidden.
  if (node.tag === 'iframe' || node.tag === 'frame')
    return node.hasHiddenContent || node.hiddenElementsInfo?.length ? 'scroll' : '';
  const info = node.scrollInfo;
  if (!info) return '';
  const parts: string[] = [];
  // Compares sizes alone, without the pixel of tolerance or the look at styles that
  // `isScrollableByLayout` has.
  if (info.scrollableHeight > info.visibleHeight)
    parts.push(`${info.pagesAbove.toFixed(1)} pages above, ${info.pagesBelow.toFixed(1)} pages below`);
  if (info.scrollableWidth > info.visibleWidth)
    parts.push(`horizontal ${Math.round(info.horizontalScrollPercentage)}%`);
  // With both directions the text reads like `0.8 pages above, 0.8 pages below horizontal 50%`.
  return parts.join(' ');
}
