import { withTexts } from '../../base/long-texts.js';
import { atOnce, type Pieces } from '../../base/turns.js';
import { compoundComponentsFor } from './compound-components.js';
import { applyContainmentPruning } from './containment.js';
import { compactDomText, enhancedDomText } from './dom-text.js';
import { hasDisplayDescendant, shouldDisplayNode, textOfNode } from './enhanced-text.js';
import { coverContent, linkContentDocuments, markIframeContentVisibility, markShadowHosts } from './frames.js';
import { applyInteractiveDetection } from './interactive.js';
import { buildDocuments, logicalChildrenFor } from './node-tree.js';
import { applyPaintOrderFiltering } from './paint-order.js';
import { isQuorOverlayNode } from './quor-overlay.js';
import { isFrame } from './text-tree.js';
import type {
  AccessibilitySummary,
  DomState,
  ElementCapabilities,
  EnhancedSnapshotState,
  EnhancedSnapshotStats,
  ObservedElement,
  SnapshotCapture,
  SnapshotDocument,
  SnapshotNode,
} from './types.js';

export interface SnapshotOptions {
  /** The most element records. Every node is still walked, counted and shown. */
  maxElements?: number | undefined;
  /** What the previous observation of the same document left, to tell which elements are new. */
  previousState?: Pick<DomState, 'backendNodeIds'> | null | undefined;
  accessibility?: Pick<AccessibilitySummary, 'byBackendNodeId'> | null | undefined;
  jsClickListenerBackendIds?: Iterable<number> | null | undefined;
  devicePixelRatio?: number | undefined;
}

/**
 * Turns one capture into what the agent sees of a page: the indexed elements and both element-tree texts. Pure; every
 * stage is one pass over the nodes and speaks to the next only through marks on them.
 */
export function buildEnhancedSnapshotState(
  capture: SnapshotCapture | null | undefined,
  options: SnapshotOptions = {},
): EnhancedSnapshotState {
  return atOnce(enhancedSnapshotState(capture, options));
}

/** The same in pieces: a large page takes longer than anything else should wait. */
export function* enhancedSnapshotState(
  capture: SnapshotCapture | null | undefined,
  options: SnapshotOptions = {},
): Pieces<EnhancedSnapshotState> {
  const { accessibility, devicePixelRatio = 1, maxElements = 300, previousState } = options;
  const jsClickListenerBackendIds = new Set(options.jsClickListenerBackendIds ?? []);
  const stats = emptyStats();
  stats.jsClickListenerCount = jsClickListenerBackendIds.size;

  const facts = { accessibility, jsClickListenerBackendIds, devicePixelRatio };
  const { builtDocuments, seenBackendNodeIds } = yield* buildDocuments(capture, facts);
  stats.documentCount = builtDocuments.length;
  for (const { nodes } of builtDocuments) stats.nodeCount += nodes.length;

  yield;
  const owned = linkContentDocuments(builtDocuments);
  const topDocuments = builtDocuments.filter(({ index }) => !owned.has(index));
  const traversalRoots = topDocuments.flatMap(({ documentRoots }) => documentRoots);
  yield;
  for (const { ordered } of builtDocuments) markShadowHosts(ordered);
  yield;
  stats.hiddenIframeElementCount = markIframeContentVisibility(topDocuments, builtDocuments);
  yield;
  for (const document of builtDocuments) yield* markDocument(document, stats);
  if (owned.size) coverContent(builtDocuments, stats);

  yield;
  const known = new Set(previousState?.backendNodeIds);
  yield;
  const elements = yield* indexElements(traversalRoots, { maxElements, known }, stats);
  for (const { root } of topDocuments) root.hasDisplayDescendant = hasDisplayDescendant(root);

  const roots = builtDocuments.map((document) => document.root);
  const root = roots.length === 1 ? roots[0]! : { tag: '#documents' as const, children: roots };
  const text = yield* enhancedDomText(root, stats);
  const compactText = yield* compactDomText(root, stats);
  const built = {
    root,
    traversalRoots,
    elements,
    stats,
    seenBackendNodeIds,
    state: {
      backendNodeIds: backendNodeIdsOf(elements),
      elementCount: elements.length,
      serializedNodeCount: stats.serializedNodeCount,
      compactSerializedNodeCount: stats.compactSerializedNodeCount,
    },
  };
  return withTexts(built, { text, compactText });
}

export function backendNodeIdsOf(elements: readonly ObservedElement[]): number[] {
  const ids: number[] = [];
  for (const { backendNodeId } of elements) if (backendNodeId) ids.push(Number(backendNodeId));
  return ids;
}

/** Finishes one document: those that come later in the capture are still unmarked. */
function* markDocument(document: SnapshotDocument, stats: EnhancedSnapshotStats): Pieces<void> {
  yield* applyInteractiveDetection(document);
  for (const [at, node] of document.ordered.entries()) {
    if (at % 1024 === 1023) yield;
    const components = compoundComponentsFor(node);
    if (!components.length) continue;
    node.compoundComponents = components;
    node.isCompoundComponent = true;
    stats.compoundComponentCount++;
  }
  yield* applyPaintOrderFiltering(document, stats);
  yield* applyContainmentPruning(document, stats);
}

/**
 * Gives the indexes, on the way down and through frames, and then the display marks, from the leaves up. What the
 * runtime draws over the page is left out with all it holds.
 */
function* indexElements(
  roots: readonly SnapshotNode[],
  { maxElements, known }: { maxElements: number; known: ReadonlySet<number> },
  stats: EnhancedSnapshotStats,
): Pieces<ObservedElement[]> {
  const elements: ObservedElement[] = [];
  const listed: SnapshotNode[] = [];
  const reached: SnapshotNode[] = [];
  const open = roots.toReversed();
  for (let node = open.pop(); node; node = open.pop()) {
    if (node.nodeType === 1 && isQuorOverlayNode(node)) continue;
    if (reached.push(node) % 1024 === 0) yield;
    if (node.interactive) {
      const qualifies = !node.excludedByParent && !node.ignoredByPaintOrder;
      if (qualifies && elements.length < maxElements) {
        // Also the count of the elements so far, which stands in for a missing id.
        node.index = node.backendNodeId === null ? elements.length + 1 : Number(node.backendNodeId);
        node.isNew = node.backendNodeId !== null && !known.has(Number(node.backendNodeId));
        elements.push(elementOf(node, node.index));
        listed.push(node);
      } else {
        if (qualifies) stats.truncatedInteractiveCount++;
        node.interactive = false;
      }
    }
    countNode(node, stats);
    if (node.nodeType === 3) stats.textChars += node.rawText.trim().length;
    const children = logicalChildrenFor(node);
    for (let at = children.length - 1; at >= 0; at--) open.push(children[at]!);
  }
  stats.interactiveCount = elements.length;
  // An agent that is to be sure of its target names it by what it has read.
  for (const [at, node] of listed.entries()) {
    if (at % 1024 === 1023) yield;
    elements[at]!.text ||= textOfNode(node);
  }
  for (let at = reached.length - 1; at >= 0; at--) {
    if (at % 1024 === 0) yield;
    const node = reached[at]!;
    node.shouldDisplay = shouldDisplayNode(node);
    node.hasDisplayDescendant = hasDisplayDescendant(node);
  }
  return elements;
}

function countNode(node: SnapshotNode, stats: EnhancedSnapshotStats): void {
  stats.totalElements++;
  if (node.nodeType !== 1) return;
  stats.elementCount++;
  if (node.tag === 'input' && node.type === 'file' && !node.rect) stats.noLayoutFileInputCount++;
  if (node.tag === 'a') stats.linkCount++;
  else if (isFrame(node)) stats.iframeCount++;
  else if (node.tag === 'img') stats.imageCount++;
  if (node.hasClosedShadowRoot) stats.shadowClosedCount++;
  else if (node.isShadowHost) stats.shadowOpenCount++;
}

/** Shares the node's records: they are final. */
function elementOf(node: SnapshotNode, index: number): ObservedElement {
  return {
    index,
    tag: node.tag,
    role: node.role,
    type: node.type,
    text: node.text,
    selector: '',
    framePath: [],
    path: [],
    source: node.source,
    backendNodeId: node.backendNodeId,
    frameId: node.frameId,
    documentUrl: node.documentUrl,
    paintOrder: node.paintOrder,
    attributes: node.attributes,
    capabilities: node.capabilities as ElementCapabilities,
    disabled: node.disabled,
    readonly: node.readonly,
    scroll: null,
    scrollInfo: node.scrollInfo,
    rect: node.rect,
    isNew: node.isNew,
    // Told later. A copy that gets one more member has a shape of its own in V8, three times as large as the record.
    accessibility: undefined,
  };
}

function emptyStats(): EnhancedSnapshotStats {
  return {
    documentCount: 0,
    nodeCount: 0,
    elementCount: 0,
    interactiveCount: 0,
    serializedNodeCount: 0,
    compactSerializedNodeCount: 0,
    compoundComponentCount: 0,
    excludedByParentCount: 0,
    ignoredByPaintOrderCount: 0,
    hiddenIframeElementCount: 0,
    truncatedInteractiveCount: 0,
    totalElements: 0,
    textChars: 0,
    linkCount: 0,
    iframeCount: 0,
    imageCount: 0,
    shadowOpenCount: 0,
    shadowClosedCount: 0,
    noLayoutFileInputCount: 0,
    jsClickListenerCount: 0,
  };
}
