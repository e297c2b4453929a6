import type { Pieces } from '../../base/turns.js';
import type { ElementRect, EnhancedSnapshotStats, SnapshotDocument, SnapshotNode } from './types.js';

/** Controls that take the clicks of what is inside them; an empty list takes any role. */
const PROPAGATING_ELEMENTS = new Map<string, string[]>([
  ['a', []],
  ['button', []],
  ['div', ['button', 'combobox']],
  ['span', ['button', 'combobox']],
  ['input', ['combobox']],
]);
const FORM_ELEMENT_TAGS = new Set(['input', 'select', 'textarea', 'label']);
const INDEPENDENT_INTERACTIVE_ROLES = new Set([
  ...['button', 'link', 'checkbox', 'radio', 'tab', 'menuitem', 'option'],
]);

function roleOf(node: SnapshotNode): string {
  return (node.role || node.attributes.role || '').toLowerCase();
}

export function isPropagatingElement(node: SnapshotNode): boolean {
  const roles = PROPAGATING_ELEMENTS.get(node.tag);
  return roles !== undefined && (!roles.length || roles.includes(roleOf(node)));
}

/** The part of `child` that lies inside `parent`, from 0 to 1. */
export function containmentRatio(child: ElementRect | null, parent: ElementRect | null): number {
  if (!child || !parent) return 0;
  const area = Math.max(child.width, 0) * Math.max(child.height, 0);
  if (!area) return 0;
  const width = Math.min(child.right, parent.right) - Math.max(child.left, parent.left);
  const height = Math.min(child.bottom, parent.bottom) - Math.max(child.top, parent.top);
  return (Math.max(width, 0) * Math.max(height, 0)) / area;
}

function isDecorationIn(node: SnapshotNode, bounds: ElementRect | null, threshold: number): boolean {
  if (!bounds || node.nodeType !== 1 || containmentRatio(node.rect, bounds) < threshold) return false;
  if (FORM_ELEMENT_TAGS.has(node.tag) || isPropagatingElement(node)) return false;
  const { onclick, 'aria-label': label } = node.attributes;
  return onclick === undefined && !label?.trim() && !INDEPENDENT_INTERACTIVE_ROLES.has(roleOf(node));
}

/** Marks the icons and labels inside a document's controls, so that the control alone carries the index. */
export function* applyContainmentPruning(
  { nodes, ordered }: Pick<SnapshotDocument, 'nodes' | 'ordered'>,
  stats: Pick<EnhancedSnapshotStats, 'excludedByParentCount'>,
  threshold = 0.99,
): Pieces<void> {
  /** By node index, the box of the nearest control around what is inside the node. */
  const boundsIn = new Array<ElementRect | null>(nodes.length).fill(null);
  for (const [at, node] of ordered.entries()) {
    if (at % 1024 === 1023) yield;
    const bounds = node.parent && boundsIn[node.parent.nodeIndex]!;
    if (isDecorationIn(node, bounds, threshold)) {
      node.excludedByParent = true;
      stats.excludedByParentCount++;
    }
    boundsIn[node.nodeIndex] = node.rect && isPropagatingElement(node) ? node.rect : bounds;
  }
}
