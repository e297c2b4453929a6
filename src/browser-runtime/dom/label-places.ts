import type { Pieces } from '../../base/turns.js';
import type { SnapshotNode } from './types.js';

/**
 * Pages draw switches and the like by a label, and leave the checkbox or radio button itself without a box. It then stands
 * transparent in its label's place, so that the agent sees its state and can press it. Takes nodes whose visibility is known.
 */
export function* lendLabelPlaces(ordered: readonly SnapshotNode[]): Pieces<void> {
  const boxless: SnapshotNode[] = [];
  const labels = new Map<string, SnapshotNode>();
  for (const [at, node] of ordered.entries()) {
    if (at % 1024 === 1023) yield;
    if (node.tag === 'input' && !node.rect && (node.type === 'checkbox' || node.type === 'radio')) boxless.push(node);
    else if (node.tag === 'label' && node.visible && node.attributes.for) labels.set(node.attributes.for, node);
  }
  for (const node of boxless) {
    const label = labels.get(node.attributes.id ?? '') ?? labelAround(node);
    if (!label?.visible) continue;
    const { rect, paintOrder, computedStyles } = label;
    const transparent = { ...computedStyles, opacity: '0' };
    Object.assign(node, { rect, paintOrder, computedStyles: transparent, visible: true, outOfSight: false });
    // The accessibility tree, which says so otherwise, leaves out what has no box.
    node.attributes.checked ??= 'false';
  }
}

function labelAround({ parent }: SnapshotNode): SnapshotNode | null {
  let node = parent;
  while (node && node.tag !== 'label') node = node.parent;
  return node;
}
