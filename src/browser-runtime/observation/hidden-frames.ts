import { isTooSmallFrame, type SnapshotNode, type SnapshotRoot } from '../dom/index.js';

/** Where a frame of another site stands. */
export interface FramePlace {
  sessionId: string;
  /** Of the frame around it; empty for the page itself. */
  parentSessionId?: string | undefined;
  frameOwnerBackendNodeId?: number | null | undefined;
}

/**
 * The frames that nobody sees, such as those that only count visitors, and those that lie under something: their documents
 * know nothing of it and look as if they were shown. By session, as the trees are, the page's own under an empty text.
 */
export function unseenFrames(
  frames: readonly FramePlace[],
  trees: ReadonlyMap<string, SnapshotRoot | readonly SnapshotNode[]>,
): Map<string, 'hidden' | 'covered'> {
  const unseen = new Map<string, 'hidden' | 'covered'>();
  if (!frames.length) return unseen;
  const ids = new Set(frames.map(({ frameOwnerBackendNodeId }) => frameOwnerBackendNodeId));
  const owners = new Map(Array.from(trees, ([session, tree]) => [session, findAll(tree, ids)]));
  const stateOf = ({
    sessionId,
    parentSessionId = '',
    frameOwnerBackendNodeId: id,
  }: FramePlace): 'hidden' | 'covered' | undefined => {
    const owner = owners.get(parentSessionId)?.get(id);
    if (owner && (!owner.visible || owner.outOfSight || isTooSmallFrame(owner))) return 'hidden';
    const around = parentSessionId !== sessionId && frames.find((frame) => frame.sessionId === parentSessionId);
    const outer = around ? stateOf(around) : undefined;
    return outer ?? (owner?.ignoredByPaintOrder ? 'covered' : undefined);
  };
  for (const frame of frames) {
    const state = stateOf(frame);
    if (state) unseen.set(frame.sessionId, state);
  }
  return unseen;
}

type Id = FramePlace['frameOwnerBackendNodeId'];

function findAll(tree: SnapshotRoot | readonly SnapshotNode[], ids: ReadonlySet<Id>): Map<Id, SnapshotNode> {
  const found = new Map<Id, SnapshotNode>();
  const open: SnapshotNode[] = [];
  const add = (nodes: readonly unknown[]) => {
    for (const node of nodes) open.push(node as SnapshotNode);
  };
  add('children' in tree ? tree.children : tree);
  for (let node = open.pop(); node; node = open.pop()) {
    if (node.backendNodeId !== null && ids.has(node.backendNodeId)) found.set(node.backendNodeId, node);
    add(node.children);
    if (node.contentDocument) add(node.contentDocument.children);
  }
  return found;
}
