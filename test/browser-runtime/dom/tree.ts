/*
 * Builds snapshot nodes, document roots and observed elements by hand, so that tests of the text
 * writers need neither a browser nor a capture. A tree is made from the leaves up, as children are
 * passed to the call that makes their parent, and that call links them back to it. Wrapping the
 * finished tree in a document comes last, because that step computes the display marks of its
 * nodes with the real functions.
 */
import { hasDisplayDescendant, shouldDisplayNode } from '../../../src/browser-runtime/dom/enhanced-text.js';
import { logicalChildrenFor } from '../../../src/browser-runtime/dom/node-tree.js';
import type { ObservedElement, SnapshotDocumentRoot, SnapshotNode } from '../../../src/browser-runtime/dom/types.js';

/** `index` makes a node interactive, `scrollable` says what its capabilities say. */
export interface NodeDetails extends Partial<SnapshotNode> {
  scrollable?: boolean;
}

/** A finished snapshot node, as the stages of the builder leave it. */
export function node(tag: string, details: NodeDetails = {}, children: SnapshotNode[] = []): SnapshotNode {
  // Taken out of the details because a node keeps it inside its capabilities. The rest is spread
  // over the defaults at the end, so given capabilities replace that object whole.
  const { scrollable = false, ...marks } = details;
  // An index also serves as the backend node id unless one is given: index 9 makes an interactive
  // node with id 9. Index 0 counts as well, since only undefined means none.
  const made: SnapshotNode = {
    nodeIndex: 0,
    nodeType: 1,
    nodeTypeName: 'element',
    tag,
    role: '',
    type: '',
    text: '',
    rawText: '',
    attributes: {},
    rect: null,
    visible: true,
    outOfSight: false,
    interactive: marks.index !== undefined,
    disabled: false,
    readonly: false,
    capabilities: { scrollable },
    scrollInfo: null,
    computedStyles: {},
    backendNodeId: marks.index ?? null,
    frameId: '',
    documentUrl: '',
    paintOrder: null,
    children,
    parent: null,
    index: null,
    source: 'enhanced-snapshot',
    shouldDisplay: false,
    hasDisplayDescendant: false,
    isNew: false,
    excludedByParent: false,
    ignoredByPaintOrder: false,
    compoundComponents: [],
    isCompoundComponent: false,
    contentDocumentIndex: null,
    contentDocument: null,
    hiddenElementsInfo: [],
    hasHiddenContent: false,
    shadowRootType: '',
    isShadowHost: false,
    hasClosedShadowRoot: false,
    hasJsClickListener: false,
    ...marks,
  };
  // A child belongs to one parent. Passing it to a second call would point it at the new node
  // while the old one still lists it.
  for (const child of children) child.parent = made;
  return made;
}

export function text(words: string): SnapshotNode {
  return node('#text', { nodeType: 3, text: words });
}

export function shadowRoot(type: string, children: SnapshotNode[] = [], details: NodeDetails = {}): SnapshotNode {
  return node('#document-fragment', { nodeType: 11, shadowRootType: type, ...details }, children);
}

function markDisplay(top: SnapshotNode): void {
  // Children are marked before their parent, so their marks are settled when the parent is asked
  // about its descendants.
  for (const child of logicalChildrenFor(top)) markDisplay(child);
  top.shouldDisplay = shouldDisplayNode(top);
  top.hasDisplayDescendant = hasDisplayDescendant(top);
}

/**
 * Marks are computed once, here, so a node changed later keeps its old ones. The root's own marks
 * are fixed, even without children, and the top nodes keep a null parent.
 */
export function documentOf(children: SnapshotNode[], documentUrl = ''): SnapshotDocumentRoot {
  for (const child of children) markDisplay(child);
  const marks = { shouldDisplay: false, hasDisplayDescendant: true } as const;
  return { tag: '#document', nodeType: 9, documentUrl, frameId: '', children, ...marks };
}

/** An element as observe holds it. */
export function observed(index: number, tag: string, details: Partial<ObservedElement> = {}): ObservedElement {
  return {
    index,
    tag,
    role: '',
    type: '',
    text: '',
    selector: '',
    framePath: [],
    path: [],
    attributes: {},
    capabilities: { clickable: true, typeable: false, selectable: false, upload: false, scrollable: false },
    disabled: false,
    readonly: false,
    scroll: null,
    rect: null,
    ...details,
  };
}
