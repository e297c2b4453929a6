import { compact } from './decoding.js';
import { hasInteractionSignal } from './interactive.js';
import { isHiddenByStyle } from './layout.js';
import { tenths } from './scroll-info.js';
import { isFrame, isShadowRoot } from './text-tree.js';
import type { EnhancedSnapshotStats, HiddenElementInfo, SnapshotDocument, SnapshotNode } from './types.js';

const MAX_COLLECTED_HINTS = 50;
const MAX_HINTS = 10;
const MAX_HINT_TEXT = 40;

/** Joins the documents of iframes to their iframes. Returns the capture positions of the documents that have one. */
export function linkContentDocuments(builtDocuments: readonly SnapshotDocument[] = []): Set<number> {
  const ownerOf = new Map<number, number>();
  for (const document of builtDocuments) {
    for (const node of document.nodes) {
      if (node.contentDocumentIndex === null || !isFrame(node)) continue;
      const content = builtDocuments[node.contentDocumentIndex];
      // One owner for each document and no circles, or the walks would never end.
      if (!content || ownerOf.has(content.index) || isWithin(document.index, content.index, ownerOf)) continue;
      node.contentDocument = content.root;
      ownerOf.set(content.index, document.index);
    }
  }
  return new Set(ownerOf.keys());
}

function isWithin(document: number, ancestor: number, ownerOf: ReadonlyMap<number, number>): boolean {
  for (let at: number | undefined = document; at !== undefined; at = ownerOf.get(at)) if (at === ancestor) return true;
  return false;
}

export function markShadowHosts(nodes: readonly SnapshotNode[]): void {
  for (const node of nodes) {
    const host = node.parent;
    if (host?.nodeType !== 1 || !isShadowRoot(node)) continue;
    host.isShadowHost = true;
    if (node.shadowRootType.toLowerCase() === 'closed') host.hasClosedShadowRoot = true;
  }
}

/** An iframe that is being looked into. */
interface FrameView {
  frame: SnapshotNode;
  height: number;
  hints: HiddenElementInfo[];
  hidesContent: boolean;
}

/**
 * Marks what lies above or below an iframe's viewport as not visible, and notes on the iframe what could be acted on
 * there. Content of nested frames is measured against every frame around it. Returns how many notes were made.
 */
export function markIframeContentVisibility(
  topDocuments: readonly SnapshotDocument[],
  builtDocuments: readonly SnapshotDocument[],
): number {
  const views: FrameView[] = [];
  const lookInto = ({ ordered, scrollTop }: SnapshotDocument, within: readonly FrameView[]) => {
    const isHidden = within.at(-1)?.frame.outOfSight ?? false;
    for (const node of ordered) {
      if (isHidden) hide(node);
      else if (within.length) markHidden(node, scrollTop, within);
      // Its document knows nothing of it.
      if (isFrame(node) && (isTooSmallFrame(node) || isHiddenByStyle(node))) hide(node);
      if (!node.contentDocument) continue;
      const view: FrameView = { frame: node, height: node.rect?.height ?? 0, hints: [], hidesContent: false };
      views.push(view);
      // A page holds a thousand frames at most, so this can't go too deep.
      lookInto(builtDocuments[node.contentDocumentIndex!]!, [...within, view]);
    }
  };
  for (const document of topDocuments) lookInto(document, []);
  let count = 0;
  for (const { frame, hints, hidesContent } of views) {
    frame.hiddenElementsInfo = hints.sort((a, b) => a.pages - b.pages).slice(0, MAX_HINTS);
    frame.hasHiddenContent = hidesContent && !hints.length;
    count += frame.hiddenElementsInfo.length;
  }
  return count;
}

/** Without any size it still has its border. */
export function isTooSmallFrame({ rect }: Pick<SnapshotNode, 'rect'>): boolean {
  return !rect || rect.width < 5 || rect.height < 5;
}

/** What lies in a covered frame is covered as well, although nothing in its own document lies over it. */
export function coverContent(
  documents: readonly SnapshotDocument[],
  stats: Pick<EnhancedSnapshotStats, 'ignoredByPaintOrderCount'>,
): void {
  const covered = new Set<SnapshotNode['contentDocument']>();
  for (const { root, ordered } of documents) {
    for (const node of ordered) {
      if (covered.has(root) && !node.ignoredByPaintOrder) {
        node.ignoredByPaintOrder = true;
        stats.ignoredByPaintOrderCount++;
      }
      if (node.contentDocument && node.ignoredByPaintOrder) covered.add(node.contentDocument);
    }
  }
}

function hide(node: SnapshotNode): void {
  node.visible = false;
  node.outOfSight = true;
}

function markHidden(node: SnapshotNode, scrollTop: number, within: readonly FrameView[]): void {
  if (!node.visible || !node.rect) return;
  const top = node.rect.top - scrollTop;
  const bottom = node.rect.bottom - scrollTop;
  let signal: boolean | undefined;
  for (const view of within) {
    if (view.height <= 0 || (top < view.height && bottom > 0)) continue;
    node.visible = false;
    view.hidesContent = true;
    if (view.hints.length >= MAX_COLLECTED_HINTS) continue;
    signal ??= hasInteractionSignal(node);
    if (!signal) continue;
    const pages = tenths(top / view.height);
    view.hints.push({ tag: node.tag || '?', text: hiddenElementLabel(node), pages });
  }
}

export function hiddenElementLabel({ text, attributes }: Pick<SnapshotNode, 'text' | 'attributes'>): string {
  const label = text || attributes.placeholder || attributes.title || attributes['aria-label'] || attributes.name;
  return compact(label, MAX_HINT_TEXT) || '(no label)';
}
