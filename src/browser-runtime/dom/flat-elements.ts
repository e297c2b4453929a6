/*
 * Lists the actionable elements of a capture directly from its node arrays, without building a
 * tree. buildSnapshotElements goes through the documents in order and numbers what elementsOf
 * yields, until the limit is reached. For each document, elementsOf joins nodes and layout by node
 * index, drops overlays and whatever has no box or is hidden by style, then keeps what can be
 * acted on. The string reader and the click listener ids are shared by all documents, while layout
 * and overlays are worked out anew, since node indexes count within one document.
 */
import { OBSERVE_COMPUTED_STYLES } from './capture.js';
import {
  applyLiveFormState,
  attributesFromPairs,
  limitedReader,
  nodeNameFor,
  nodeText,
  parentIndexesFor,
  parseRareBoolean,
  readString,
} from './decoding.js';
import { isInteractiveNode } from './interactive.js';
import { buildLayoutLookup, isHiddenByStyle } from './layout.js';
import { isDisabled, isReadonly } from './node-tree.js';
import { isQuorOverlayNode } from './quor-overlay.js';
import { capabilitiesFor, scrollInfoFor } from './scroll-info.js';
import type { CapturedDocument, CapturedNodes, ObservedElement, SnapshotCapture } from './types.js';

/** Nodes from an element upward that are searched for one of the runtime's own overlays, the element included. */
const OVERLAY_SEARCH_DEPTH = 80;

export interface FlatElementOptions {
  /** The first element's index until observe gives the final ones. */
  startIndex?: number;
  /**
   * For all documents together, 300 unless given; 0 gives an empty list.
   */
  maxElements?: number;
  jsClickListenerBackendIds?: Iterable<number> | null;
  devicePixelRatio?: number;
}

export interface FlatElements {
  elements: ObservedElement[];
  /**
   * documentCount covers the whole capture, including documents that were not reached because the
   * limit came first.
   */
  stats: { documentCount: number; elementCount: number };
}

type TextReader = ReturnType<typeof limitedReader>;

/** Whether a node lies in one of the runtime's own overlays. */
function overlayTest(nodes: CapturedNodes, heldText: TextReader): (nodeIndex: number) => boolean {
  const overlays = new Set<number>();
  for (const [nodeIndex, type] of (nodes.nodeType ?? []).entries()) {
    if (type === 1 && isQuorOverlayNode({ attributes: attributesFromPairs(nodes.attributes?.[nodeIndex], heldText) }))
      overlays.add(nodeIndex);
  }
  const parents = parentIndexesFor(nodes);
  return (nodeIndex) => {
    if (!overlays.size) return false;
    let at: number | undefined = nodeIndex;
    // Step 0 is the node itself, so an overlay 79 parents up is still found and one 80 up is not.
    // A missing or negative parent ends the climb earlier.
    for (let step = 0; step < OVERLAY_SEARCH_DEPTH && at !== undefined && at >= 0; step++) {
      if (overlays.has(at)) return true;
      at = parents[at];
    }
    return false;
  };
}

interface CaptureFacts {
  strings: string[];
  heldText: TextReader;
  clickListeners: ReadonlySet<number>;
  ratio: number | undefined;
}

function* elementsOf(
  document: CapturedDocument,
  { strings, heldText, clickListeners, ratio }: CaptureFacts,
): Generator<Omit<ObservedElement, 'index'>> {
  const nodes = document.nodes ?? {};
  const layout = buildLayoutLookup(document, strings, OBSERVE_COMPUTED_STYLES, ratio);
  const isOverlay = overlayTest(nodes, heldText);
  for (const [nodeIndex, nodeType] of (nodes.nodeType ?? []).entries()) {
    const tag = nodeNameFor(strings, nodes, nodeIndex);
    // The overlay test comes last because it may climb through many parents.
    if (nodeType !== 1 || !tag || tag === '#document' || isOverlay(nodeIndex)) continue;
    const layoutInfo = layout.get(nodeIndex);
    if (!layoutInfo?.bounds || isHiddenByStyle(layoutInfo)) continue;
    const attributes = attributesFromPairs(nodes.attributes?.[nodeIndex], heldText);
    // Has to run before the interactivity test, nodeText and the yielded element, which all read
    // these attributes.
    applyLiveFormState(nodes, nodeIndex, tag, attributes);
    // An id of 0 becomes null as well, and a node without an id cannot match a click listener.
    const backendNodeId = nodes.backendNodeId?.[nodeIndex] || null;
    const hasJsClickListener = backendNodeId !== null && clickListeners.has(backendNodeId);
    // The capture's own clickable flag is enough; the rules are asked only without it. No children
    // are handed over, so rules that look inside an element find nothing there.
    if (
      !parseRareBoolean(nodes.isClickable, nodeIndex) &&
      !isInteractiveNode({ attributes, layoutInfo, tag, node: { hasJsClickListener } })
    )
      continue;
    // The index is left out because numbering runs on across documents, which only the caller
    // knows.
    yield {
      tag,
      role: attributes.role ?? '',
      type: (attributes.type ?? '').toLowerCase(),
      text: nodeText(strings, nodes, nodeIndex, attributes, layoutInfo, null),
      selector: '',
      framePath: [],
      path: [],
      source: 'snapshot',
      backendNodeId,
      frameId: readString(strings, document.frameId),
      documentUrl: readString(strings, document.documentURL),
      paintOrder: layoutInfo.paintOrder ?? null,
      attributes,
      capabilities: capabilitiesFor(tag, attributes, layoutInfo),
      disabled: isDisabled(attributes),
      readonly: isReadonly(attributes),
      scroll: null,
      scrollInfo: scrollInfoFor(layoutInfo),
      rect: layoutInfo.bounds,
      hasJsClickListener,
    };
  }
}

/** The elements of a capture without its tree: what observe falls back on when the tree gave none. */
export function buildSnapshotElements(
  capture: SnapshotCapture | null | undefined,
  options: FlatElementOptions = {},
): FlatElements {
  const { maxElements = 300, devicePixelRatio, jsClickListenerBackendIds } = options;
  const clickListeners = new Set(jsClickListenerBackendIds ?? []);
  // Missing, unreadable and 0 all become 1.
  const startIndex = Number(options.startIndex) || 1;
  const { strings = [], documents = [] } = capture ?? {};
  const facts = { strings, heldText: limitedReader(strings), clickListeners, ratio: devicePixelRatio };
  const elements: ObservedElement[] = [];
  for (const document of documents) {
    // Spares the next document its layout and overlay work once the list is full.
    if (elements.length >= maxElements) break;
    for (const element of elementsOf(document, facts)) {
      // With a startIndex of 5 and two elements already listed, the next one gets 7.
      elements.push({ index: startIndex + elements.length, ...element });
      if (elements.length >= maxElements) break;
    }
  }
  return { elements, stats: { documentCount: documents.length, elementCount: elements.length } };
}
