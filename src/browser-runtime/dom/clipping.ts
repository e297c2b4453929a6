import type { Pieces } from '../../base/turns.js';
import { _opacityHidden } from './layout.js';
import type { Box } from './rect-union.js';
import type { ElementRect, SnapshotNode } from './types.js';

/** Where content can show; null for anywhere. */
type Clip = Box | null;

/** Where an element's content can show. */
interface Clips {
  flow: Clip;
  /** For content with `position: absolute`, which only the elements that it is placed by cut off. */
  placed: Clip;
}

interface ClipRules {
  page: Clip;
  /** For what is fixed to the window. */
  window: Clip;
  /** Where the content of a node can show that itself can show in `around`. */
  inside: (node: SnapshotNode, around: Clip) => Clip;
}

const NOWHERE: Box = { left: 0, top: 0, right: 0, bottom: 0 };

function overlap(a: Box, b: Clip): Box {
  if (!b) return a;
  const left = Math.max(a.left, b.left);
  const top = Math.max(a.top, b.top);
  const right = Math.min(a.right, b.right);
  const bottom = Math.min(a.bottom, b.bottom);
  return left < right && top < bottom ? { left, top, right, bottom } : NOWHERE;
}

/** Inline boxes can't cut, and the overflow of `html` and `body` belongs to the window. */
function cutsContent({ tag, computedStyles: { overflow, display } }: SnapshotNode): boolean {
  return Boolean(overflow) && overflow !== 'visible' && display !== 'inline' && tag !== 'html' && tag !== 'body';
}

/** Where an element lets its content show. With `clip` it may cut off one way only. */
function openingOf({ rect, computedStyles: styles }: SnapshotNode): Box {
  const { left, top, right, bottom } = rect ?? NOWHERE;
  const far = Number.POSITIVE_INFINITY;
  return {
    ...(styles['overflow-x'] === 'visible' ? { left: -far, right: far } : { left, right }),
    ...(styles['overflow-y'] === 'visible' ? { top: -far, bottom: far } : { top, bottom }),
  };
}

/** Tells of each node where it and its content can show. Takes nodes in document order. */
function* followClips(
  ordered: readonly SnapshotNode[],
  { page, window, inside }: ClipRules,
  tell: (node: SnapshotNode, clip: Clip, within: Clip) => void,
): Pieces<void> {
  const top: Clips = { flow: page, placed: page };
  const clipsIn = new Array<Clips | undefined>(ordered.length);
  for (const [at, node] of ordered.entries()) {
    if (at % 1024 === 1023) yield;
    const around = (node.parent && clipsIn[node.parent.nodeIndex]) ?? top;
    // The styles of a text are those of its element.
    const position = (node.nodeType === 1 && node.computedStyles.position) || 'static';
    const clip = position === 'fixed' ? window : position === 'absolute' ? around.placed : around.flow;
    const flow = node.nodeType === 1 && cutsContent(node) ? inside(node, clip) : clip;
    tell(node, clip, flow);
    if (!node.children.length) continue;
    const placed = position === 'static' ? around.placed : flow;
    clipsIn[node.nodeIndex] = flow === around.flow && placed === around.placed ? around : { flow, placed };
  }
}

/** What is left to see of the nodes that elements around them cut off now, scrolled as they are. */
export function* clippedBoxes(ordered: readonly SnapshotNode[]): Pieces<Map<SnapshotNode, Box>> {
  const boxes = new Map<SnapshotNode, Box>();
  const inside = (node: SnapshotNode, around: Clip) => overlap(openingOf(node), around);
  yield* followClips(ordered, { page: null, window: null, inside }, (node, clip) => {
    if (clip && node.rect) boxes.set(node, overlap(node.rect, clip));
  });
  return boxes;
}

const SCROLLING = new Set(['auto', 'scroll', 'overlay']);

/** Where the content of an element can be brought by scrolling. */
function reachableInside(node: SnapshotNode, around: Clip): Box {
  const styles = node.computedStyles;
  const seen = overlap(openingOf(node), around);
  if (seen === NOWHERE) return NOWHERE;
  const across = SCROLLING.has(styles['overflow-x'] || styles.overflow || '');
  const down = SCROLLING.has(styles['overflow-y'] || styles.overflow || '');
  return {
    left: across ? Number.NEGATIVE_INFINITY : seen.left,
    right: across ? Number.POSITIVE_INFINITY : seen.right,
    top: down ? Number.NEGATIVE_INFINITY : seen.top,
    bottom: down ? Number.POSITIVE_INFINITY : seen.bottom,
  };
}

/** Pages push these away and draw them by their labels, which stay where the box belongs. */
const DRAWN_BY_LABELS = new Set(['checkbox', 'radio', 'file']);

/** Pages hide fields so behind widgets of their own, and the fields still work. */
const FIELDS = new Set(['input', 'select', 'textarea']);

/** Words for screen readers, beside what they tell of: often just outside the box around them. */
function isPoint({ width, height }: Pick<ElementRect, 'width' | 'height'>): boolean {
  return width <= 1 && height <= 1;
}

/** In pixels. Closed menus with a margin show as much of their first row, where nothing is written yet. */
const EDGE = 6;

function isCutOff(rect: ElementRect, clip: Box): boolean {
  const seen = overlap(rect, clip);
  const isEdge = (shown: number, whole: number) => shown < EDGE && shown < whole / 4;
  return seen === NOWHERE || isEdge(seen.bottom - seen.top, rect.height) || isEdge(seen.right - seen.left, rect.width);
}

/** Code editors type into a text area alone in an empty box. */
function standsAlone({ parent }: SnapshotNode): boolean {
  // At most a blank before and after it.
  return (
    !!parent && parent.children.length <= 3 && parent.children.filter(({ nodeType }) => nodeType === 1).length === 1
  );
}

/** Where a document can be scrolled to, and what of it the window shows now. */
export interface DocumentView {
  page: Box;
  window: Box | null;
}

/** Right-to-left pages grow to the left. */
export function viewOf(ordered: readonly SnapshotNode[], scrolled: { left: number; top: number }): DocumentView {
  const far = Number.POSITIVE_INFINITY;
  const size = ordered[0]?.nodeType === 9 ? ordered[0].rect : null;
  const html = ordered[0]?.children.find(({ tag }) => tag === 'html');
  const body = html?.children.find(({ tag }) => tag === 'body');
  const growsLeft = [html, body].some((node) => node?.attributes.dir?.toLowerCase() === 'rtl');
  const { left, top } = scrolled;
  return {
    page: { left: growsLeft ? -far : 0, top: 0, right: growsLeft && size ? size.width : far, bottom: far },
    window: size && { left, top, right: left + size.width, bottom: top + size.height },
  };
}

/** Whether an element that is shown itself shows nothing of a node in it. A capture has boxes for it all the same. */
function hidesInside({ tag, attributes, children, computedStyles: styles }: SnapshotNode, node: SnapshotNode): boolean {
  if (_opacityHidden(styles) || styles['content-visibility'] === 'hidden') return true;
  if (tag !== 'details' || attributes.open !== undefined) return false;
  return node.tag !== 'summary' || node !== children.find((child) => child.tag === 'summary');
}

/**
 * Marks what nobody can get to see by scrolling, although its own styles show it: rows of closed menus, drawers beside the
 * window, skip links above the page, and all that an element of no opacity or a closed one holds. Takes nodes in document
 * order.
 */
export function* markOutOfSight(ordered: readonly SnapshotNode[], view: DocumentView): Pieces<void> {
  const isUnseen = new Uint8Array(ordered.length);
  yield* followClips(ordered, { ...view, inside: reachableInside }, (node, clip, within) => {
    const { parent, rect, tag } = node;
    if (parent && (isUnseen[parent.nodeIndex] || hidesInside(parent, node))) {
      isUnseen[node.nodeIndex] = 1;
      node.outOfSight = true;
      node.visible = false;
    }
    if (node.nodeType !== 1 || isUnseen[node.nodeIndex]) return;
    if (tag === 'input' && DRAWN_BY_LABELS.has(node.type)) node.outOfSight = Boolean(parent?.outOfSight);
    else if (tag === 'textarea' && standsAlone(node)) node.outOfSight = Boolean(parent?.parent?.outOfSight);
    else if (rect && isPoint(rect)) node.outOfSight = Boolean(parent?.outOfSight);
    else if (rect) node.outOfSight = clip !== null && isCutOff(rect, clip);
    else node.outOfSight = within === NOWHERE || Boolean(parent?.outOfSight);
    if (node.outOfSight || (rect && isPoint(rect) && !FIELDS.has(tag))) node.visible = false;
  });
}
