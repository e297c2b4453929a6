/*
 * Turns the flat columns of a capture into one tree of node records per document. Control runs
 * through `buildDocuments`: it makes the records of a document, links them, lists them parents
 * first, and hands that list to the stages that mark nodes out of sight and lend label places.
 * Records start with shared frozen empties and unset links, which later steps replace rather than
 * write into. The long loops are generators that yield at intervals, so a caller decides how the
 * work is spread. The remaining helpers settle which source of an attribute wins and how a walk
 * passes into a nested document.
 */
import type { Pieces } from '../../base/turns.js';
import { OBSERVE_COMPUTED_STYLES } from './capture.js';
import { markOutOfSight, viewOf } from './clipping.js';
import {
  applyLiveFormState,
  attributesFromPairs,
  compact,
  contentDocumentIndexFor,
  limitedReader,
  nodeNameFor,
  nodeText,
  nodeTypeName,
  parentIndexesFor,
  parseRareValue,
  readString,
  shadowRootTypeFor,
  typedValue,
} from './decoding.js';
import { lendLabelPlaces } from './label-places.js';
import { buildLayoutLookup, isDrawnByLabel, isHiddenByStyle, type LayoutLookup, toCssPixels } from './layout.js';
import { capabilitiesFor, type scrollInfoFor, sharedScrollInfo } from './scroll-info.js';
import type {
  AccessibilityEntry,
  AccessibilitySummary,
  AttributeMap,
  CapturedDocument,
  CapturedNodes,
  SnapshotCapture,
  SnapshotDocument,
  SnapshotDocumentRoot,
  SnapshotNode,
} from './types.js';

const MAX_VALUE = 500;

/**
 * Knowledge that comes from outside the capture. The accessibility entries and click listeners are
 * found by backend node id, so a node without one gets neither.
 */
export interface NodeFacts {
  accessibility?: Pick<AccessibilitySummary, 'byBackendNodeId'> | null | undefined;
  jsClickListenerBackendIds: ReadonlySet<number>;
  devicePixelRatio: number;
}

export interface BuiltDocuments {
  builtDocuments: SnapshotDocument[];
  /** Every element that had a box, hidden ones too. */
  seenBackendNodeIds: Set<number>;
}

/**
 * A missing capture gives an empty list and an empty set. The steps for a document depend on their
 * order: linking needs all its records, and the parents-first list needs the links.
 */
export function* buildDocuments(capture: SnapshotCapture | null | undefined, facts: NodeFacts): Pieces<BuiltDocuments> {
  const strings = capture?.strings ?? [];
  const heldText = limitedReader(strings);
  const seenBackendNodeIds = new Set<number>();
  const builtDocuments: SnapshotDocument[] = [];
  for (const [index, document] of (capture?.documents ?? []).entries()) {
    const nodes = yield* buildNodes(document, { strings, heldText, facts });
    for (const node of nodes) {
      if (node.nodeIndex % 1024 === 0) yield;
      if (node.nodeType === 1 && node.backendNodeId !== null && node.rect) seenBackendNodeIds.add(node.backendNodeId);
    }
    // Linking finds a parent by its place in `nodes`, which works because `buildNodes` puts each
    // record at its own `nodeIndex`.
    const documentRoots = yield* linkNodes(nodes, parentIndexesFor(document.nodes ?? {}));
    // The root is no member of `nodes`, and linking leaves the `parent` of the top nodes null, so
    // a walk upwards ends at a top node and does not reach this record.
    const root: SnapshotDocumentRoot = {
      tag: '#document',
      nodeType: 9,
      documentUrl: readString(strings, document.documentURL),
      frameId: readString(strings, document.frameId),
      children: documentRoots,
      shouldDisplay: false,
      hasDisplayDescendant: false,
    };
    // An offset that cannot be converted (null or NaN) counts as not scrolled.
    const scrollTop = toCssPixels(document.scrollOffsetY, facts.devicePixelRatio) || 0;
    const scrollLeft = toCssPixels(document.scrollOffsetX, facts.devicePixelRatio) || 0;
    // One list serves both stages below and is kept in the result, so that later passes need not
    // walk the tree again.
    const ordered = yield* parentsFirst(documentRoots);
    yield* markOutOfSight(ordered, viewOf(ordered, { left: scrollLeft, top: scrollTop }));
    yield* lendLabelPlaces(ordered);
    builtDocuments.push({ index, scrollTop, root, documentRoots, nodes, ordered });
  }
  return { builtDocuments, seenBackendNodeIds };
}

/**
 * The `nodeName` column sets the number of nodes; without it the document has none. The other
 * columns may be shorter or absent, since each is read with a fallback.
 */
function* buildNodes(document: CapturedDocument, shared: CaptureReader): Pieces<SnapshotNode[]> {
  const { strings, facts } = shared;
  const reader: NodeReader = {
    ...shared,
    nodes: document.nodes ?? {},
    layout: buildLayoutLookup(document, strings, OBSERVE_COMPUTED_STYLES, facts.devicePixelRatio),
    documentUrl: readString(strings, document.documentURL),
    frameId: readString(strings, document.frameId),
    scrollInfo: sharedScrollInfo(),
  };
  const nodes = new Array<SnapshotNode>(reader.nodes.nodeName?.length ?? 0);
  for (let at = 0; at < nodes.length; at++) {
    nodes[at] = buildNode(reader, at);
    // Pauses after the nodes 255, 511 and so on, thus after each full 256.
    if (at % 256 === 255) yield;
  }
  return nodes;
}

/**
 * Made once for a capture and handed to each of its documents, because positions in all of them
 * point into the same `strings`.
 */
interface CaptureReader {
  strings: readonly string[];
  /** For texts that the nodes keep. */
  heldText: (position: unknown) => string;
  facts: NodeFacts;
}

/**
 * Adds what belongs to one document. `scrollInfo` remembers earlier answers, so its memory lasts
 * no longer than the building of that document.
 */
interface NodeReader extends CaptureReader {
  nodes: CapturedNodes;
  layout: LayoutLookup;
  documentUrl: string;
  frameId: string;
  scrollInfo: typeof scrollInfoFor;
}

/**
 * Works from the columns alone and looks at no other record. That is why links, display flags and
 * frame contents start empty here.
 */
function buildNode(reader: NodeReader, nodeIndex: number): SnapshotNode {
  const { strings, nodes, facts } = reader;
  const nodeType = nodes.nodeType?.[nodeIndex];
  const isElement = nodeType === 1;
  const typeName = nodeTypeName(nodeType);
  const name = nodeNameFor(strings, nodes, nodeIndex);
  // An element without a name keeps an empty tag; any other nameless node takes the name of its
  // type.
  const tag = name || (isElement ? '' : typeName);
  // An id of 0 becomes null just like a missing one, so the lookups below treat both as having no
  // id.
  const backendNodeId = nodes.backendNodeId?.[nodeIndex] || null;
  const accessibility =
    backendNodeId === null ? undefined : facts.accessibility?.byBackendNodeId?.get(Number(backendNodeId));
  const layoutInfo = reader.layout.get(nodeIndex);
  const rect = layoutInfo?.bounds ?? null;
  // Has to come before the fields below: `role`, `type`, `disabled`, `readonly` and the
  // capabilities read the completed attributes, so a role known only to the accessibility tree
  // reaches them too.
  const attributes = attributesOf(reader, nodeIndex, tag, accessibility);
  const type = (attributes.type ?? '').toLowerCase();
  const computedStyles = layoutInfo?.computedStyles ?? NO_STYLES;
  // The capture gives what styles add before and after an element as elements of such names.
  const isShown = isElement && !tag.startsWith('::') && !isHiddenByStyle(layoutInfo);
  // A node without a box is never visible. One with a box is visible if styles do not hide it, or
  // if it counts as drawn by its label although they do.
  return {
    nodeIndex,
    nodeType,
    nodeTypeName: typeName,
    tag,
    role: attributes.role ?? '',
    type,
    text: nodeText(strings, nodes, nodeIndex, attributes, layoutInfo, accessibility),
    rawText: nodeType === 3 ? nodeValue(reader, nodeIndex) : '',
    attributes,
    rect,
    visible: rect !== null && (isShown || isDrawnByLabel({ tag, type, computedStyles })),
    outOfSight: false,
    interactive: false,
    disabled: isDisabled(attributes),
    readonly: isReadonly(attributes),
    capabilities: isElement ? capabilitiesFor(tag, attributes, layoutInfo) : NO_CAPABILITIES,
    scrollInfo: isElement ? reader.scrollInfo(layoutInfo) : null,
    computedStyles,
    backendNodeId,
    frameId: reader.frameId,
    documentUrl: reader.documentUrl,
    paintOrder: layoutInfo?.paintOrder ?? null,
    children: NONE,
    parent: null,
    index: null,
    source: 'enhanced-snapshot',
    shouldDisplay: false,
    hasDisplayDescendant: false,
    isNew: false,
    excludedByParent: false,
    ignoredByPaintOrder: false,
    compoundComponents: NONE,
    isCompoundComponent: false,
    contentDocumentIndex: contentDocumentIndexFor(nodes, nodeIndex),
    contentDocument: null,
    hiddenElementsInfo: NONE,
    hasHiddenContent: false,
    shadowRootType: shadowRootTypeFor(strings, nodes, nodeIndex),
    isShadowHost: false,
    hasClosedShadowRoot: false,
    hasJsClickListener: backendNodeId !== null && facts.jsClickListenerBackendIds.has(Number(backendNodeId)),
  };
}

// Most nodes keep these; a stage that has something to tell puts its own in their place.
const NONE = Object.freeze([]) as unknown as never[];
/**
 * Shared by all nodes that are not elements, and frozen so that a write through one of them cannot
 * change the rest.
 */
const NO_CAPABILITIES = Object.freeze({});
const NO_STYLES = Object.freeze({});

/**
 * The mere presence of `disabled` counts, even as an empty string, as HTML has it. The ARIA
 * attribute must be exactly `true`.
 */
export function isDisabled(attributes: AttributeMap): boolean {
  return attributes.disabled !== undefined || attributes['aria-disabled'] === 'true';
}

/**
 * Presence decides here too: `readonly="false"` still makes a field read-only, while
 * `aria-readonly="false"` does not.
 */
export function isReadonly(attributes: AttributeMap): boolean {
  return attributes.readonly !== undefined || attributes['aria-readonly'] === 'true';
}

/** The page's own attributes and live form state, then what only the accessibility tree knows. */
function attributesOf(
  { strings, nodes, heldText }: NodeReader,
  nodeIndex: number,
  tag: string,
  accessibility: AccessibilityEntry | undefined,
): AttributeMap {
  // Later sources build on earlier ones: the markup first, then live form state, then typed text,
  // and the accessibility tree last, for gaps only.
  const attributes = attributesFromPairs(nodes.attributes?.[nodeIndex], heldText);
  applyLiveFormState(nodes, nodeIndex, tag, attributes);
  const isField = tag === 'input' || tag === 'textarea';
  const typed = isField ? compact(typedValue(strings, nodes, nodeIndex), MAX_VALUE) : '';
  // Typed text replaces the `value` of the markup, which holds only the initial value. An empty
  // result leaves that attribute alone.
  if (typed) attributes.value = typed;
  if (accessibility) {
    fillFromAccessibility(attributes, accessibility);
    // Runs after the filling above, so a `value` among the accessibility attributes goes before
    // the entry's own value.
    if (isField && accessibility.value && !attributes.value) attributes.value = compact(accessibility.value, MAX_VALUE);
  }
  return attributes;
}

/** Adds accessibility facts where the page is silent: an attribute that it set is never replaced. */
export function fillFromAccessibility(attributes: AttributeMap, entry: AccessibilityEntry): void {
  // Only undefined counts as missing here: an empty string from the page stays.
  for (const name in entry.attributes) {
    if (attributes[name] === undefined) attributes[name] = entry.attributes[name]!;
  }
  // For these two an empty string counts as missing as well.
  if (entry.role && !attributes.role) attributes.role = entry.role;
  if (entry.name && !attributes.ax_name) attributes.ax_name = entry.name;
}

/** The engine gives a dense list of node values; a sparse column is read too. */
function nodeValue({ nodes, heldText }: NodeReader, nodeIndex: number): string {
  return heldText(parseRareValue(nodes.nodeValue, nodeIndex));
}

/** Joins parents and children; returns the nodes without a parent. */
function* linkNodes(nodes: SnapshotNode[], parents: readonly number[]): Pieces<SnapshotNode[]> {
  const roots: SnapshotNode[] = [];
  // The first pass counts the children of each parent, so that the second can allocate each list
  // once.
  const counts = new Uint32Array(nodes.length);
  for (const node of nodes) {
    if (node.nodeIndex % 1024 === 0) yield;
    // A missing entry, -1 or an index past the end all find no node, which makes the node a root.
    const parent = nodes[parents[node.nodeIndex] ?? -1];
    if (parent) {
      node.parent = parent;
      counts[parent.nodeIndex]!++;
    } else {
      roots.push(node);
    }
  }
  // Lists of the exact length: growing them by pushing takes several times the memory on a big page.
  const filled = new Uint32Array(nodes.length);
  // Runs in index order, so siblings keep the order of the capture. With children 5 and 9 of node
  // 4, `counts[4]` is 2, and `filled[4]` goes from 0 to 1 to 2 as they take places 0 and 1.
  for (const node of nodes) {
    if (node.nodeIndex % 1024 === 0) yield;
    const parent = node.parent;
    if (!parent) continue;
    const at = parent.nodeIndex;
    // Only the first child finds `filled` at 0. The new list replaces the frozen shared one, which
    // a leaf keeps.
    if (!filled[at]) parent.children = new Array(counts[at]);
    parent.children[filled[at]!++] = node;
  }
  return roots;
}

/**
 * The nodes below and with `roots`, in document order: walked forwards, parents come before their children, and
 * backwards, children before their parents. Pages can nest too deep for recursion.
 */
function* parentsFirst(roots: readonly SnapshotNode[]): Pieces<SnapshotNode[]> {
  const ordered: SnapshotNode[] = [];
  // The stack gives back its last entry first, so the roots go in reversed.
  const open = roots.toReversed();
  for (let node = open.pop(); node; node = open.pop()) {
    if (ordered.push(node) % 1024 === 0) yield;
    // Pushed last to first, so the first child is taken next, with all below it, before its
    // sibling. If A holds B and C, and B holds D, the result is A, B, D, C.
    for (let at = node.children.length - 1; at >= 0; at--) open.push(node.children[at]!);
  }
  return ordered;
}

/** A node's children, then the top nodes of its content document: every walk that crosses frames goes this way. */
export function logicalChildrenFor(
  node: (Pick<SnapshotNode, 'children'> & Partial<Pick<SnapshotNode, 'contentDocument'>>) | null | undefined,
): readonly SnapshotNode[] {
  const children = Array.isArray(node?.children) ? node.children : [];
  const content = node?.contentDocument?.children;
  // Without frame content this is the node's own list, not a copy, so callers must not change it.
  return content?.length ? [...children, ...content] : children;
}
