import { clippedBoxes } from './clipping.js';
import { RectUnion } from './rect-union.js';
import type { EnhancedSnapshotStats, SnapshotNode } from './types.js';

const LEAST_COVERING_OPACITY = 0.8;

/** Whether a node covers what is painted below it. A style that the capture left out counts as opaque. */
export function shouldAddToPaintUnion({ computedStyles }: Pick<SnapshotNode, 'computedStyles'>): boolean {
  if (Number(computedStyles.opacity || 1) < LEAST_COVERING_OPACITY) return false;
  const background = (computedStyles['background-color'] ?? '').trim().toLowerCase();
  return background !== 'transparent' && background !== 'rgba(0, 0, 0, 0)';
}

/** Marks the nodes of one document, given in order, that are wholly covered by what is painted above them. */
export function applyPaintOrderFiltering(
  nodes: readonly SnapshotNode[],
  stats: Pick<EnhancedSnapshotStats, 'ignoredByPaintOrderCount'>,
): void {
  const layers = new Map<number, SnapshotNode[]>();
  for (const node of nodes) {
    const order = node.paintOrder === null ? Number.NaN : Number(node.paintOrder);
    if (!node.rect || !Number.isFinite(order)) continue;
    const layer = layers.get(order);
    if (layer) layer.push(node);
    else layers.set(order, [node]);
  }
  const clipped = clippedBoxes(nodes);
  const union = new RectUnion();
  const topFirst = [...layers].sort(([a], [b]) => b - a).map(([, layer]) => layer);
  for (const [at, layer] of topFirst.entries()) {
    for (const node of layer) {
      if (!union.contains(node.rect!)) continue;
      node.ignoredByPaintOrder = true;
      stats.ignoredByPaintOrderCount++;
    }
    // Nodes of one layer never cover each other, and nothing lies below the last, which is most of a page.
    if (at === topFirst.length - 1) break;
    for (const node of layer) {
      const box = clipped.get(node) ?? node.rect!;
      if (box.left < box.right && shouldAddToPaintUnion(node)) union.add(box);
    }
  }
}
