import { formatCompoundComponents, normalizedAttributeSourceFor } from './compound-components.js';
import { compact } from './decoding.js';
import { wordsInside } from './element-words.js';
import { isCssHiddenNode, isHiddenText } from './layout.js';
import { logicalChildrenFor } from './node-tree.js';
import { isQuorOverlayNode } from './quor-overlay.js';
import { indexMark, SCROLL_MARK } from './text-lines.js';
import { isFrame, scrollSuffix, shadowHostMark, type TreeTextFormat } from './text-tree.js';
import type { SnapshotNode } from './types.js';

const LONGEST_TEXT = 180;
/** One alone is a separator or an icon. */
const SINGLE_SIGN = /^[^\p{L}\p{N}\u{10000}-\u{10ffff}]$/u;
const LONGEST_VALUE = 100;
/** Units of a value that are looked at: a page can give the same endless one to every element. */
const READ_OF_VALUE = 4096;

export const COMPACT_INCLUDE_ATTRIBUTES = [
  ...['title', 'type', 'checked', 'id', 'name', 'role', 'value', 'placeholder', 'data-date-format', 'alt'],
  ...['aria-label', 'aria-expanded', 'data-state', 'aria-checked'],
  ...['aria-valuemin', 'aria-valuemax', 'aria-valuenow', 'aria-placeholder'],
  ...['pattern', 'min', 'max', 'minlength', 'maxlength', 'step', 'accept', 'multiple', 'inputmode'],
  ...['autocomplete', 'aria-autocomplete', 'list', 'data-mask', 'data-inputmask', 'data-datepicker'],
  ...['format', 'expected_format', 'contenteditable', 'pseudo', 'selected', 'expanded', 'pressed', 'disabled'],
  ...['invalid', 'valuemin', 'valuemax', 'valuenow', 'keyshortcuts', 'haspopup', 'multiselectable', 'required'],
  ...['valuetext', 'level', 'busy', 'live'],
];

/** They say something by their name alone, even when another attribute has the same value. */
const KEPT_DUPLICATES = new Set(['format', 'expected_format', 'placeholder', 'value', 'aria-label', 'title']);
/** Units. Short values, such as "true", are the same by chance. */
const LONGEST_CHANCE_VALUE = 5;

/** Their own text is a value or a label that their attributes show. */
const TAGS_WITHOUT_WORDS = new Set(['input', 'select', 'textarea', 'iframe', 'frame', 'svg']);
const LABEL_ATTRIBUTES = ['aria-label', 'placeholder', 'title', 'alt', 'value', 'name'];

export function compactTextNode(node: SnapshotNode): string {
  const text = isHiddenText(node) ? '' : compact(node.text, LONGEST_TEXT);
  return SINGLE_SIGN.test(text) ? '' : text;
}

/** Whether an element gets a line: what the agent can act on or scroll, frames and pictures. */
export function compactElementShouldEmit(node: SnapshotNode): boolean {
  if (node.nodeType !== 1) return false;
  if (node.tag === 'svg' || node.interactive) return true;
  return (Boolean(node.capabilities?.scrollable) || isFrame(node)) && !node.outOfSight && !isCssHiddenNode(node);
}

/** A scroll container directly inside another one is not called one. */
export function compactShouldShowScroll(node: SnapshotNode): boolean {
  if (isFrame(node)) return true;
  if (!node.capabilities?.scrollable) return false;
  return node.tag === 'html' || node.tag === 'body' || !node.parent?.capabilities?.scrollable;
}

/** Whether an element's text stands neither in its attributes nor in a text node below it. */
export function shouldSynthesizeCompactText(node: SnapshotNode): boolean {
  const text = compactTextNode(node).toLowerCase();
  if (!text || TAGS_WITHOUT_WORDS.has(node.tag)) return false;
  const isValueOf = (name: string) => compact(node.attributes?.[name], LONGEST_TEXT).toLowerCase() === text;
  if (LABEL_ATTRIBUTES.some(isValueOf)) return false;
  // The accessible name has no place among the attributes, but mostly comes from the words inside.
  if (isValueOf('ax_name')) return !hasLinesWithin(node);
  return !logicalChildrenFor(node).some(isWritten);
}

function isWritten(node: SnapshotNode): boolean {
  return node.nodeType === 3 && compactTextNode(node) !== '';
}

/** Looks into no element that has a line itself, so that all elements of a page together are looked at once. */
function hasLinesWithin(top: SnapshotNode): boolean {
  const open = [...logicalChildrenFor(top)];
  for (let node = open.pop(); node; node = open.pop()) {
    if (node.interactive || isWritten(node)) return true;
    for (const child of logicalChildrenFor(node)) open.push(child);
  }
  return false;
}

function saysNothing(name: string, value: string, tag: string): boolean {
  const word = value.toLowerCase();
  switch (name) {
    case 'role':
      return word === tag || word === 'generic';
    case 'type':
      return word === tag;
    case 'invalid':
      return word === 'false';
    case 'required':
      return word === 'false' || word === '0' || word === 'no';
    default:
      return false;
  }
}

export function compactAttributeEntriesFor(node: SnapshotNode): [name: string, value: string][] {
  const source = normalizedAttributeSourceFor(node);
  const entries: [string, string][] = [];
  const seen = new Set<string>();
  for (const name of COMPACT_INCLUDE_ATTRIBUTES) {
    const value = source[name]?.slice(0, READ_OF_VALUE).trim() || (name === 'disabled' && node.disabled ? 'true' : '');
    if (!value) continue;
    if (value.length > LONGEST_CHANCE_VALUE) {
      if (seen.has(value) && !KEPT_DUPLICATES.has(name)) continue;
      seen.add(value);
    }
    if (!saysNothing(name, value, node.tag)) entries.push([name, compact(value, LONGEST_VALUE)]);
  }
  const components = formatCompoundComponents(node.compoundComponents);
  if (components) {
    const at = components.indexOf('=');
    entries.push([components.slice(0, at), components.slice(at + 2, -1)]);
  }
  return entries;
}

export function compactAttributesFor(node: SnapshotNode): string {
  return compactAttributeEntriesFor(node)
    .map(([name, value]) => `${name}=${value}`)
    .join(' ');
}

function markOf(node: SnapshotNode, scrolls: boolean): string {
  const mark = scrolls ? SCROLL_MARK : '';
  if (node.interactive) return indexMark(node, mark);
  return mark && `${mark}|`;
}

/** Controls with the page's words between them. */
export const COMPACT_FORMAT: TreeTextFormat = {
  hasDocumentLines: false,
  formOf(node) {
    if (node.nodeType === 3) return 'text';
    if (node.nodeType !== 1) return 'transparent';
    if (isQuorOverlayNode(node) || (node.tag === 'svg' && !node.visible)) return 'omitted';
    if (node.excludedByParent || !compactElementShouldEmit(node)) return 'transparent';
    return node.tag === 'svg' ? 'collapsed' : 'element';
  },
  wordsOf(node) {
    const text = compactTextNode(node);
    if (text) return node.nodeType === 3 || shouldSynthesizeCompactText(node) ? text : '';
    if (!node.interactive || TAGS_WITHOUT_WORDS.has(node.tag) || hasLinesWithin(node)) return '';
    // Here a single sign is what a person goes by, such as the cross that closes something.
    return compact(node.text || wordsInside(node, LONGEST_TEXT), LONGEST_TEXT);
  },
  elementLine(node) {
    const collapsed = node.tag === 'svg';
    const scrolls = !collapsed && compactShouldShowScroll(node);
    const attributes = compactAttributesFor(node);
    const tag = `${shadowHostMark(node)}${markOf(node, scrolls)}<${node.tag}${attributes && ` ${attributes}`} />`;
    if (collapsed) return `${tag} <!-- SVG content collapsed -->`;
    return tag + (scrolls ? scrollSuffix(node) : '');
  },
};
