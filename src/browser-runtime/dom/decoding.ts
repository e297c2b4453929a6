import { isTypeable } from './scroll-info.js';
import type {
  AccessibilityEntry,
  AttributeMap,
  CapturedNodes,
  RareFlags,
  RareNumbers,
  RareStrings,
  SnapshotCapture,
} from './types.js';

type Strings = readonly string[] | undefined;

/** A page may put a million attributes on one element; no real one comes near this. */
const MAX_ATTRIBUTES = 1000;
/** Units. The capture holds a name once, however long it is; each node would hold its own. */
const MAX_NAME = 200;

/** What a page calls a control by, the best first. */
export const TEXT_ATTRIBUTES = ['aria-label', 'placeholder', 'title', 'alt', 'value', 'name'];

export function readString(strings: Strings, position: unknown): string {
  return typeof position === 'number' ? (strings?.[position] ?? '') : '';
}

/** The node's name in lower case. */
export function nodeNameFor(strings: Strings, nodes: CapturedNodes, nodeIndex: number): string {
  return readString(strings, nodes.nodeName?.[nodeIndex]).slice(0, MAX_NAME).toLowerCase();
}

export function parseAttributes(strings: Strings, raw: readonly number[] | undefined): AttributeMap {
  return attributesFromPairs(raw, (position) => readString(strings, position));
}

/** From a flat list of name, value, name, value. The last value of a repeated name counts. */
export function attributesFromPairs(raw: unknown, read: (item: unknown) => string): AttributeMap {
  const attributes: AttributeMap = {};
  if (!Array.isArray(raw)) return attributes;
  const end = Math.min(raw.length - 1, 2 * MAX_ATTRIBUTES);
  for (let at = 0; at < end; at += 2) {
    const name = read(raw[at]);
    if (name) attributes[name] = read(raw[at + 1]);
  }
  return attributes;
}

/** Where each node stands in a sparse column, made once for each column: a search for every node would be quadratic. */
const positionsByColumn = new WeakMap<readonly number[], Map<number, number>>();

function rarePosition(index: readonly number[] | undefined, nodeIndex: number): number | undefined {
  if (!Array.isArray(index) || !index.length) return undefined;
  let positions = positionsByColumn.get(index);
  if (!positions) {
    positions = new Map();
    for (let at = index.length - 1; at >= 0; at--) positions.set(index[at], at);
    positionsByColumn.set(index, positions);
  }
  return positions.get(nodeIndex);
}

export function parseRareValue(
  rare: RareStrings | RareNumbers | readonly unknown[] | undefined,
  nodeIndex: number,
): unknown {
  if (!rare) return undefined;
  if (Array.isArray(rare)) return rare[nodeIndex];
  const { index, value } = rare as RareStrings;
  if (!Array.isArray(value)) return undefined;
  const position = rarePosition(index, nodeIndex);
  return position === undefined ? undefined : value[position];
}

/** Reads the sparse form only: a dense list gives the empty text. */
export function parseRareString(
  strings: Strings,
  rare: RareStrings | readonly unknown[] | undefined,
  nodeIndex: number,
): string {
  return Array.isArray(rare) ? '' : readString(strings, parseRareValue(rare, nodeIndex));
}

export function parseRareBoolean(rare: RareFlags | undefined, nodeIndex: number): boolean {
  return rarePosition(rare?.index, nodeIndex) !== undefined;
}

/** What is ticked and chosen now wins over the markup. Changes `attributes`. */
export function applyLiveFormState(
  nodes: CapturedNodes,
  nodeIndex: number,
  tag: string,
  attributes: AttributeMap,
): void {
  if (tag === 'option') {
    if (nodes.optionSelected) setFlag(attributes, 'selected', parseRareBoolean(nodes.optionSelected, nodeIndex));
  } else if (tag === 'input' && nodes.inputChecked) {
    const type = attributes.type?.toLowerCase();
    if (type === 'checkbox' || type === 'radio')
      setFlag(attributes, 'checked', parseRareBoolean(nodes.inputChecked, nodeIndex));
  }
}

function setFlag(attributes: AttributeMap, name: string, on: boolean): void {
  if (on) attributes[name] = 'true';
  else delete attributes[name];
}

/** Folds white space and cuts to `max` UTF-16 units. */
export function compact(value: unknown, max = 240): string {
  if (!value) return '';
  const text = String(value);
  // The start of a long text is nearly always enough.
  const start = fold(text.slice(0, 2 * max));
  const folded = start.length < max && text.length > 2 * max ? fold(text) : start;
  return folded.slice(0, max);
}

/** What a folded text doesn't have: most texts are as they should be, and then nothing is copied. */
const LOOSE_SPACE = / \s+|[^\S ]\s*/g;

export function fold(text: string): string {
  return text.replace(LOOSE_SPACE, ' ').trim();
}

const ICONS = /[\u{e000}-\u{f8ff}\u{f0000}-\u{10fffd}]/gu;

/** Icon fonts draw their pictures for characters that say nothing to a reader. */
export function withoutIcons(text: string): string {
  const words = text.replace(ICONS, '');
  return words === text ? text : words.trim();
}

/** Units of text that the nodes of one capture hold together before each long text is cut. */
const MAX_HELD_TEXT = 64 * 1024 * 1024;
const MAX_TEXT_BEYOND = 1000;

/**
 * As `readString`, with a limit on all it gives. The capture holds a text once however many nodes have it, so that a page
 * of a few megabytes could have us read through gigabytes.
 */
export function limitedReader(strings: Strings): (position: unknown) => string {
  let held = 0;
  return (position) => {
    const text = readString(strings, position);
    held += text.length;
    return held > MAX_HELD_TEXT ? text.slice(0, MAX_TEXT_BEYOND) : text;
  };
}

/** The text typed into an input or a text area; empty when there is none. */
export function typedValue(strings: Strings, nodes: CapturedNodes, nodeIndex: number): string {
  return parseRareString(strings, nodes.inputValue, nodeIndex) || parseRareString(strings, nodes.textValue, nodeIndex);
}

/** A control's label: what is typed into it, else what the page calls it. */
export function textFor(strings: Strings, nodes: CapturedNodes, nodeIndex: number, attributes: AttributeMap): string {
  const typed = compact(typedValue(strings, nodes, nodeIndex));
  if (typed) return typed;
  for (const name of TEXT_ATTRIBUTES) {
    const value = attributes[name];
    if (value) return compact(value);
  }
  return compact(parseRareString(strings, nodes.nodeValue, nodeIndex));
}

/** What a person calls a node. The value of a box to tick or of a list is for the form, so that its name comes first. */
export function nodeText(
  strings: Strings,
  nodes: CapturedNodes,
  nodeIndex: number,
  attributes: AttributeMap,
  layoutInfo: { textIndex?: number | undefined } | null | undefined,
  accessibility: Pick<AccessibilityEntry, 'name'> | null | undefined,
): string {
  const name = compact(accessibility?.name);
  const isNamed = nodes.nodeType?.[nodeIndex] === 1 && !isTypeable(nodeNameFor(strings, nodes, nodeIndex), attributes);
  return (
    (isNamed && name) ||
    textFor(strings, nodes, nodeIndex, attributes) ||
    withoutIcons(compact(readString(strings, layoutInfo?.textIndex))) ||
    name
  );
}

export function parentIndexesFor(nodes: CapturedNodes): readonly number[] {
  if (Array.isArray(nodes.parentIndex)) return nodes.parentIndex;
  return Array.isArray(nodes.parentNodeIndex) ? nodes.parentNodeIndex : [];
}

export function nodeTypeName(type: number | undefined): string {
  switch (type) {
    case 1:
      return 'element';
    case 3:
      return 'text';
    case 9:
      return 'document';
    case 11:
      return 'document-fragment';
    default:
      return 'node';
  }
}

/** The capture position of a frame element's document. */
export function contentDocumentIndexFor(nodes: CapturedNodes, nodeIndex: number): number | null {
  const value = parseRareValue(nodes.contentDocumentIndex, nodeIndex);
  if (value === undefined || value === null) return null;
  const position = Number(value);
  return Number.isInteger(position) && position >= 0 ? position : null;
}

export function shadowRootTypeFor(strings: Strings, nodes: CapturedNodes, nodeIndex: number): string {
  const raw = parseRareValue(nodes.shadowRootType, nodeIndex);
  return typeof raw === 'string' ? raw : parseRareString(strings, nodes.shadowRootType, nodeIndex);
}

/** An element of a capture's first document. */
export interface CapturedElement {
  nodeIndex: number;
  tag: string;
  backendNodeId: number;
  /** Whether no script of the page can reach it. */
  isSealed: boolean;
}

/** In the order of the page, but for what styles add before and after elements. */
export function* capturedElements({ strings, documents }: SnapshotCapture): Generator<CapturedElement> {
  const nodes = documents?.[0]?.nodes ?? {};
  for (const [nodeIndex, type] of (nodes.nodeType ?? []).entries()) {
    const tag = type === 1 ? nodeNameFor(strings, nodes, nodeIndex) : '';
    if (!tag || tag.startsWith('::')) continue;
    const shadow = shadowRootTypeFor(strings, nodes, nodeIndex);
    const isSealed = shadow !== '' && shadow !== 'open';
    yield { nodeIndex, tag, backendNodeId: nodes.backendNodeId?.[nodeIndex] ?? 0, isSealed };
  }
}
