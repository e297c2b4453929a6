import { logicalChildrenFor } from './node-tree.js';
import { scrollInfoTextFor } from './scroll-info.js';
import type { SnapshotDocumentRoot, SnapshotNode, SnapshotRoot } from './types.js';

/** One line of an element-tree text: an element's own, or a text that stands alone. */
export interface TreeLine {
  depth: number;
  element: SnapshotNode | null;
  text: string;
}

/**
 * - `omitted`: no line, for the node or for what is in it
 * - `transparent`: no line; its content stands in its place
 * - `text`: one bare line, when there are words
 * - `element`: a line, with its content one level deeper
 * - `collapsed`: a line for all of it
 */
export type NodeForm = 'omitted' | 'transparent' | 'text' | 'element' | 'collapsed';

/** What the two texts of a tree do differently. */
export interface TreeTextFormat {
  /** A shadow root that is not omitted has the same lines in both texts, whatever else this says. */
  formOf(node: SnapshotNode): NodeForm;
  /** Words of a text node, or those that an element's line lacks and that follow below it. */
  wordsOf(node: SnapshotNode): string;
  /** Without the indent. */
  elementLine(node: SnapshotNode): string;
  hasDocumentLines: boolean;
}

export function isFrame(node: Pick<SnapshotNode, 'tag'>): boolean {
  return node.tag === 'iframe' || node.tag === 'frame';
}

export function isShadowRoot(node: Pick<SnapshotNode, 'nodeType' | 'shadowRootType'>): boolean {
  return node.nodeType === 11 && Boolean(node.shadowRootType);
}

export function shadowHostMark(node: SnapshotNode): string {
  if (!node.isShadowHost) return '';
  return `|SHADOW(${node.hasClosedShadowRoot ? 'closed' : 'open'})|`;
}

export function scrollSuffix(node: SnapshotNode): string {
  const text = scrollInfoTextFor(node);
  return text && ` (${text})`;
}

/** What an iframe holds outside its viewport. */
function hiddenContentRows({ hiddenElementsInfo: hidden, hasHiddenContent }: SnapshotNode): string[] {
  if (hidden?.length) {
    return [
      `... (${hidden.length} more elements below - scroll to reveal):`,
      ...hidden.map(({ tag, text, pages }) => `    <${tag}> "${text}" ~${pages} pages down`),
    ];
  }
  return hasHiddenContent ? ['... (more content below viewport - scroll to reveal)'] : [];
}

function closingRows(node: SnapshotNode, hasContent: boolean): string[] {
  if (isShadowRoot(node)) return hasContent ? ['Shadow End'] : [];
  return isFrame(node) ? hiddenContentRows(node) : [];
}

interface Step {
  node: SnapshotNode;
  depth: number;
  /** Set once the node's content has its turn: how many lines there were before it. */
  linesBefore?: number;
}

/**
 * The lines of one node and its content. Everything that writes or counts lines goes through here, so that a line's
 * number and its place agree. Keeps its own stack: a script can nest elements deeper than calls can go.
 */
function* linesOfNode(top: SnapshotNode, format: TreeTextFormat): Generator<TreeLine> {
  const steps: Step[] = [{ node: top, depth: 0 }];
  let count = 0;
  const line = (depth: number, text: string, element: SnapshotNode | null = null): TreeLine => {
    count += 1;
    return { depth, element, text };
  };
  for (let step = steps.pop(); step; step = steps.pop()) {
    const { node, depth, linesBefore } = step;
    if (linesBefore !== undefined) {
      for (const row of closingRows(node, count > linesBefore)) yield line(depth, row);
      continue;
    }
    const form = format.formOf(node);
    if (form === 'omitted') continue;
    const shadowRoot = isShadowRoot(node);
    if (shadowRoot) yield line(depth, `${node.shadowRootType.toLowerCase() === 'closed' ? 'Closed' : 'Open'} Shadow`);
    else if (form === 'element' || form === 'collapsed') yield line(depth, '', node);
    if (form === 'collapsed') continue;

    const hasOwnLine = shadowRoot || form === 'element';
    const below = hasOwnLine ? depth + 1 : depth;
    const words = shadowRoot || form === 'transparent' ? '' : format.wordsOf(node);
    if (words) yield line(below, words);
    if (hasOwnLine) steps.push({ node, depth, linesBefore: count });
    const children = logicalChildrenFor(node);
    for (let at = children.length - 1; at >= 0; at--) steps.push({ node: children[at]!, depth: below });
  }
}

/** The documents that no iframe holds; those stand inside their iframe. */
function topDocuments(root: SnapshotRoot): SnapshotDocumentRoot[] {
  if (root.tag !== '#documents') return [root];
  const owned = new Set<SnapshotDocumentRoot>();
  const open = (root.children ?? []).flatMap((document) => document.children ?? []);
  for (let node = open.pop(); node; node = open.pop()) {
    if (node.contentDocument && isFrame(node)) owned.add(node.contentDocument);
    for (const child of node.children ?? []) open.push(child);
  }
  const top = root.children.filter((document) => !owned.has(document));
  return top.length ? top : root.children;
}

export function* linesOfTree(root: SnapshotRoot, format: TreeTextFormat): Generator<TreeLine> {
  const several = root.tag === '#documents' && root.children.length > 1;
  for (const { documentUrl, children } of topDocuments(root)) {
    if (format.hasDocumentLines && (several || documentUrl)) {
      const url = documentUrl ? ` ${JSON.stringify(documentUrl)}` : '';
      yield { depth: 0, element: null, text: `|DOCUMENT|${url}` };
    }
    for (const node of children) yield* linesOfNode(node, format);
  }
}
