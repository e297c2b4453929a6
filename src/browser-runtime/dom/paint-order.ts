import type { Pieces } from '../../base/turns.js';
import { clippedBoxes } from './clipping.js';
import { isDrawnByLabel } from './layout.js';
import { RectUnion, type Span } from './rect-union.js';
import type { ElementRect, EnhancedSnapshotStats, SnapshotDocument, SnapshotNode } from './types.js';

const LEAST_COVERING_OPACITY = 0.8;

/** Whether a node covers what is painted below it. A style that the capture left out counts as opaque. */
export function shouldAddToPaintUnion({ computedStyles }: Pick<SnapshotNode, 'computedStyles'>): boolean {
  if (Number(computedStyles.opacity || 1) < LEAST_COVERING_OPACITY) return false;
  const background = (computedStyles['background-color'] ?? '').trim().toLowerCase();
  return background !== 'transparent' && background !== 'rgba(0, 0, 0, 0)';
}

/** What a modal dialog keeps from all else is painted by no node of a capture. */
const BACKDROP = { left: -Infinity, top: -Infinity, right: Infinity, bottom: Infinity };

function isModal({ tag, attributes, computedStyles }: SnapshotNode): boolean {
  return tag === 'dialog' && computedStyles.overlay === 'auto' && !('popover' in attributes);
}

interface Painted {
  node: SnapshotNode;
  /** What has to be covered for the node to be. */
  rect: ElementRect;
  /** The places of what is there, with all it holds, in the document's order. */
  own: Span;
}

/** The nodes that are painted, the topmost layer first, each layer in document order. */
function* layersOf({ nodes, ordered }: Pick<SnapshotDocument, 'nodes' | 'ordered'>): Pieces<Painted[][]> {
  const sizes = new Uint32Array(nodes.length).fill(1);
  for (let at = ordered.length - 1; at >= 0; at--) {
    if (at % 1024 === 0) yield;
    const { nodeIndex, parent } = ordered[at]!;
    if (parent) sizes[parent.nodeIndex]! += sizes[nodeIndex]!;
  }
  const places = new Uint32Array(nodes.length);
  const layers = new Map<number, Painted[]>();
  for (const [place, node] of ordered.entries()) {
    if (place % 1024 === 0) yield;
    places[node.nodeIndex] = place;
    // The picture of such a box lies over it, within the element around both.
    const shown = isDrawnByLabel(node) && node.parent?.rect ? node.parent : node;
    const order = shown.paintOrder === null ? Number.NaN : Number(shown.paintOrder);
    if (!shown.rect || !Number.isFinite(order)) continue;
    const from = places[shown.nodeIndex]!;
    const painted = { node, rect: shown.rect, own: { from, to: from + sizes[shown.nodeIndex]! } };
    const layer = layers.get(order);
    if (layer) layer.push(painted);
    else layers.set(order, [painted]);
  }
  return [...layers].sort(([a], [b]) => b - a).map(([, layer]) => layer);
}

/**
 * Marks the nodes of one document that are wholly covered by what is painted above them. What a control holds never covers
 * it: a click there is a click on the control. Needs the marks of interactive elements.
 */
export function* applyPaintOrderFiltering(
  document: Pick<SnapshotDocument, 'nodes' | 'ordered'>,
  stats: Pick<EnhancedSnapshotStats, 'ignoredByPaintOrderCount'>,
): Pieces<void> {
  const clipped = yield* clippedBoxes(document.ordered);
  const union = new RectUnion();
  const topFirst = yield* layersOf(document);
  for (const [at, layer] of topFirst.entries()) {
    for (const [place, { node, rect, own }] of layer.entries()) {
      if (place % 64 === 63) yield;
      if (!union.contains(rect, node.interactive ? own : undefined)) continue;
      node.ignoredByPaintOrder = true;
      stats.ignoredByPaintOrderCount++;
    }
    // Nodes of one layer never cover each other, and nothing lies below the last, which is most of a page.
    if (at === topFirst.length - 1) break;
    for (const [place, { node, rect, own }] of layer.entries()) {
      if (place % 64 === 63) yield;
      const box = clipped.get(node) ?? rect;
      if (box.left < box.right && shouldAddToPaintUnion(node)) union.add(box, own.from);
      if (isModal(node)) union.add(BACKDROP, own.from);
    }
  }
}
