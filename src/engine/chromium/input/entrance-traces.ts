/*
 * Takes a protocol message with its method name and returns it, cut in place, or null where it
 * tells of a hidden frame. Events are matched by the frame or target they name, while document,
 * frame tree and snapshot answers lose the holder or its frames. `KeyEntrance` knows which frames
 * are hidden.
 */
import type { Protocol } from 'devtools-protocol';
import { KEYS_HOLDER_ID } from '../../../base/page-script.js';
import type { KeyEntrance } from './key-entrance.js';

type Snapshot = Protocol.DOMSnapshot.CaptureSnapshotResponse;

/** Frees what a protocol client gets from the traces of a page's key entrance; null withholds an event that is one. */
export function withoutEntrance(entrance: KeyEntrance, method: string, message: object): object | null {
  // This has to come first: `isHidden` also records the frame by its script's source, and `has`
  // relies on that for later events.
  if (method === 'Page.frameAttached') {
    return entrance.isHidden(message as Protocol.Page.FrameAttachedEvent) ? null : message;
  }
  const { frameId, frame, targetInfo, targetId, context, node } = message as {
    frameId?: string;
    frame?: { id: string };
    targetInfo?: { targetId: string };
    targetId?: string;
    context?: { auxData?: { frameId?: string } };
    node?: Protocol.DOM.Node;
  };
  const about = frameId ?? frame?.id ?? targetInfo?.targetId ?? targetId ?? context?.auxData?.frameId;
  if (about !== undefined && entrance.has(about)) return null;
  if (method === 'DOM.childNodeInserted' && isHolder(node!)) return null;
  if (method === 'DOM.getDocument') {
    const root = (message as Protocol.DOM.GetDocumentResponse).root.children?.find(({ nodeType }) => nodeType === 1);
    // It lies in the head, or in the root of a document without one.
    for (const parent of root ? [root, ...(root.children ?? [])] : []) {
      const left = parent.children?.filter((child) => !isHolder(child));
      if (left) Object.assign(parent, { children: left, childNodeCount: left.length });
    }
  }
  if (method === 'Page.getFrameTree' || method === 'Page.getResourceTree') {
    const { frameTree } = message as Protocol.Page.GetFrameTreeResponse;
    const left = frameTree.childFrames?.filter((child) => !entrance.has(child.frame.id));
    if (left) frameTree.childFrames = left;
  }
  if (method === 'DOMSnapshot.captureSnapshot') removeHolder(message as Snapshot);
  return message;
}

function isHolder({ attributes = [] }: Protocol.DOM.Node): boolean {
  // Names and values alternate in this list, so the holder is found only while its id is the first
  // attribute.
  return attributes[0] === 'id' && attributes[1] === KEYS_HOLDER_ID;
}

/** A snapshot's nodes stand in lists of equal length, parents before their children, or in short lists with indexes. */
function removeHolder({ documents, strings }: Snapshot): void {
  const id = strings.indexOf(KEYS_HOLDER_ID);
  if (id === -1) return;
  const { nodes, layout } = documents[0]!;
  const parents = nodes.parentIndex!;
  const first = nodes.attributes!.findIndex((attributes) => attributes[1] === id);
  if (first === -1) return;
  let end = first + 1;
  // Descendants follow directly, each with a parent at `first` or later: if `first` is 5 and the
  // next parents are 5, 6 and 2, `end` becomes 8 and `count` 3.
  while (parents[end]! >= first) end += 1;
  const count = end - first;
  const moved = (index: number) => (index < first ? index : index - count);
  for (const list of Object.values(nodes)) {
    if (Array.isArray(list)) {
      list.splice(first, count);
      continue;
    }
    const { index, value } = list as Protocol.DOMSnapshot.RareStringData;
    const from = index.findIndex((at) => at >= first);
    if (from === -1) continue;
    // Indexes ascend, so the holder's entries are one run: with 5 and 8 as bounds, [2, 6, 9] loses
    // the 6, and 9 becomes 6.
    const to = index.findIndex((at) => at >= end);
    const gone = (to === -1 ? index.length : to) - from;
    index.splice(from, gone);
    value?.splice(from, gone);
    for (let at = from; at < index.length; at++) index[at]! -= count;
  }
  // `parents` is the list that the loop has already shortened, so only its values are left to
  // move.
  nodes.parentIndex = parents.map(moved);
  // The holder is not displayed and has no layout entries to drop.
  layout.nodeIndex = layout.nodeIndex.map(moved);
}
