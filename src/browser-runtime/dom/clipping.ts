import type { Box } from './rect-union.js';
import type { SnapshotNode } from './types.js';

/** Where an element's content can show; null for anywhere. */
interface Clips {
  flow: Box | null;
  /** For content with `position: absolute`, which only the elements that it is placed by cut off. */
  placed: Box | null;
}

const ANYWHERE: Clips = { flow: null, placed: null };
const NOWHERE: Box = { left: 0, top: 0, right: 0, bottom: 0 };

function overlap(a: Box, b: Box | null): Box {
  if (!b) return a;
  const left = Math.max(a.left, b.left);
  const top = Math.max(a.top, b.top);
  const right = Math.min(a.right, b.right);
  const bottom = Math.min(a.bottom, b.bottom);
  return left < right && top < bottom ? { left, top, right, bottom } : NOWHERE;
}

/** The overflow of `html` and `body` belongs to the window. */
function cutsContent({ tag, computedStyles: { overflow } }: SnapshotNode): boolean {
  return Boolean(overflow) && overflow !== 'visible' && tag !== 'html' && tag !== 'body';
}

/**
 * What is left to see of the nodes that elements around them cut off, such as the rows of a closed menu. Takes nodes in
 * document order.
 */
export function clippedBoxes(ordered: readonly SnapshotNode[]): Map<SnapshotNode, Box> {
  const boxes = new Map<SnapshotNode, Box>();
  const clipsIn = new Map<SnapshotNode, Clips>();
  for (const node of ordered) {
    const around = (node.parent && clipsIn.get(node.parent)) ?? ANYWHERE;
    // The styles of a text are those of its element.
    const position = (node.nodeType === 1 && node.computedStyles.position) || 'static';
    const clip = position === 'fixed' ? null : position === 'absolute' ? around.placed : around.flow;
    if (clip && node.rect) boxes.set(node, overlap(node.rect, clip));
    if (!node.children.length) continue;
    const flow = cutsContent(node) ? overlap(node.rect ?? NOWHERE, clip) : clip;
    const placed = position === 'static' ? around.placed : flow;
    if (flow || placed) clipsIn.set(node, flow === around.flow && placed === around.placed ? around : { flow, placed });
  }
  return boxes;
}
