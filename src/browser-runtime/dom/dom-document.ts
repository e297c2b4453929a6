/*
 * Builds a list of observed elements from a DOM tree instead of from a layout capture. `walk`
 * yields each node with the frame, document URL and shadow state it inherits, and
 * `buildDomDocumentElements` picks out the wanted controls until its limit is reached. Attributes
 * are parsed first, then filled from the accessibility entry, and only then read for role, text
 * and state. A second walk counts the nodes of the whole tree.
 */
import { attributesFromPairs, compact, TEXT_ATTRIBUTES } from './decoding.js';
import { fillFromAccessibility, isDisabled, isReadonly } from './node-tree.js';
import { isTypeable } from './scroll-info.js';
import type { SnapshotOptions } from './snapshot-service.js';
import type { AccessibilityEntry, AttributeMap, ObservedElement } from './types.js';

/** What is read of a node of `DOM.getDocument`. */
export interface DomNode {
  nodeType?: number;
  nodeName?: string;
  localName?: string;
  nodeId?: number;
  backendNodeId?: number;
  /**
   * A flat list of name, value, name, value.
   */
  attributes?: string[];
  nodeValue?: string;
  frameId?: string;
  documentURL?: string;
  children?: DomNode[];
  shadowRoots?: DomNode[];
  shadowRootType?: string;
  contentDocument?: DomNode;
}

export interface DomDocumentOptions extends Omit<SnapshotOptions, 'devicePixelRatio'> {
  /**
   * Number of the first element found. Zero, a missing value or one that isn't a number counts as
   * 1.
   */
  startIndex?: number | undefined;
  /** Elements that are known already. */
  excludeBackendNodeIds?: Iterable<number> | null | undefined;
  source?: string | undefined;
}

export interface DomDocumentStats {
  nodeCount: number;
  /**
   * From `domDocumentStats` this counts all element nodes; `buildDomDocumentElements` replaces it
   * with the number of elements it returns.
   */
  elementCount: number;
  shadowRootCount: number;
  contentDocumentCount: number;
}

const SHADOW_TREE_CONTROLS = new Set(['input', 'button', 'select', 'textarea', 'a']);

/**
 * A node with the context handed down to it. `frameId` comes from above, so a node's own `frameId`
 * has to be preferred by whoever reads the step.
 */
interface Step {
  node: DomNode;
  frameId: string;
  documentUrl: string;
  inShadowTree: boolean;
}

/** In document order: children, then shadow trees, then the document of a frame. */
function* walk(root: DomNode | null | undefined): Generator<Step> {
  const open: Step[] = root ? [{ node: root, frameId: '', documentUrl: '', inShadowTree: false }] : [];
  for (let step = open.pop(); step; step = open.pop()) {
    // Yields before anything below is pushed, so a consumer that stops early spares the rest of
    // the tree.
    yield step;
    const { node } = step;
    const below = {
      frameId: node.frameId || step.frameId,
      documentUrl: node.documentURL || step.documentUrl,
      inShadowTree: step.inShadowTree,
    };
    const { children = [], shadowRoots = [], contentDocument: content } = node;
    // The last pushed is the first popped: the frame's document goes on first and the children
    // last, which gives the promised order. The document's own URL replaces the one inherited from
    // the frame element.
    if (content) open.push({ ...below, node: content, documentUrl: content.documentURL || below.documentUrl });
    for (const child of shadowRoots.toReversed()) {
      // Chromium's own trees hold parts of a control, such as the button of a file input.
      open.push({ ...below, node: child, inShadowTree: child.shadowRootType !== 'user-agent' });
    }
    for (const child of children.toReversed()) open.push({ ...below, node: child });
  }
}

/**
 * Finds what a capture can't show for want of a box: file inputs, which pages hide behind a styled picker, and controls
 * in shadow trees. The tree has no geometry, so nothing else is judged here.
 */
export function buildDomDocumentElements(
  domDocument: DomNode | { root?: DomNode } | null | undefined,
  options: DomDocumentOptions = {},
): { elements: ObservedElement[]; stats: DomDocumentStats & { jsClickListenerCount: number } } {
  // Takes either an object that holds the tree under `root` or the root node itself.
  const root = domDocument && 'root' in domDocument && domDocument.root ? domDocument.root : (domDocument as DomNode);
  const { accessibility, maxElements = 300, previousState, source = 'dom-document' } = options;
  const startIndex = Number(options.startIndex) || 1;
  const listeners = new Set(options.jsClickListenerBackendIds ?? []);
  const excluded = new Set(options.excludeBackendNodeIds ?? []);
  // Without a previous state this set is empty, and each element found is marked as new.
  const known = new Set(previousState?.backendNodeIds);
  const elements: ObservedElement[] = [];
  for (const step of walk(root)) {
    if (elements.length >= maxElements) break;
    const id = Number(step.node.backendNodeId);
    // A missing id turns into NaN and is skipped here like zero, since the listener, accessibility
    // and novelty lookups all go by this id.
    if (step.node.nodeType !== 1 || !id || excluded.has(id)) continue;
    const tag = (step.node.localName || step.node.nodeName || '').toLowerCase();
    const attributes = attributesFromDomNode(step.node.attributes);
    const type = (attributes.type ?? '').toLowerCase();
    // Hidden inputs are left out because a user can't operate them.
    const isShadowControl =
      step.inShadowTree && SHADOW_TREE_CONTROLS.has(tag) && !(tag === 'input' && type === 'hidden');
    if (type !== 'file' && !isShadowControl) continue;
    const entry = accessibility?.byBackendNodeId?.get(id);
    // Changes `attributes` in place, so it must run before the role, text, capabilities and
    // disabled state are read from them.
    if (entry) fillFromAccessibility(attributes, entry);
    elements.push({
      index: startIndex + elements.length,
      tag,
      role: attributes.role ?? '',
      type,
      text: domDocumentNodeText(step.node, attributes, entry),
      selector: '',
      framePath: [],
      path: [],
      source,
      backendNodeId: id,
      nodeId: step.node.nodeId || null,
      frameId: step.node.frameId || step.frameId,
      documentUrl: step.documentUrl,
      paintOrder: null,
      attributes,
      capabilities: {
        clickable: true,
        typeable: isTypeable(tag, attributes),
        selectable: tag === 'select',
        upload: tag === 'input' && type === 'file',
        scrollable: false,
      },
      disabled: isDisabled(attributes),
      readonly: isReadonly(attributes),
      scroll: null,
      scrollInfo: null,
      rect: null,
      hasJsClickListener: listeners.has(id),
      isNew: !known.has(id),
    });
  }
  return {
    elements,
    stats: {
      ...domDocumentStats(root),
      elementCount: elements.length,
      jsClickListenerCount: elements.filter((element) => element.hasJsClickListener).length,
    },
  };
}

export function attributesFromDomNode(raw: readonly unknown[] | null | undefined): AttributeMap {
  // Null and undefined items become empty text; a pair with an empty name is then dropped.
  return attributesFromPairs(raw, (item) => String(item ?? ''));
}

export function domDocumentNodeText(
  node: DomNode,
  attributes: AttributeMap,
  accessibility?: Pick<AccessibilityEntry, 'name'> | null,
): string {
  // The first non-empty attribute in the order of `TEXT_ATTRIBUTES` wins, then the accessibility
  // name, then the node's value.
  const named = TEXT_ATTRIBUTES.find((name) => attributes[name]);
  return compact((named && attributes[named]) || accessibility?.name || node.nodeValue);
}

export function domDocumentStats(root: DomNode | null | undefined): DomDocumentStats {
  const stats = { nodeCount: 0, elementCount: 0, shadowRootCount: 0, contentDocumentCount: 0 };
  for (const { node } of walk(root)) {
    stats.nodeCount++;
    if (node.nodeType === 1) stats.elementCount++;
    // Counted at the host, so that Chromium's own shadow trees are included.
    stats.shadowRootCount += node.shadowRoots?.length ?? 0;
    if (node.contentDocument) stats.contentDocumentCount++;
  }
  return stats;
}
