import type { SnapshotNode, SnapshotRoot } from '../dom/index.js';

/** Where a frame of another site stands. */
export interface FramePlace {
  sessionId: string;
  /** Of the frame around it; empty for the page itself. */
  parentSessionId?: string | undefined;
  frameOwnerBackendNodeId?: number | null | undefined;
}

/**
 * The frames that nobody sees, such as those that only count visitors: their documents know nothing of it and look as
 * if they were shown. The trees are by session, the page's own under an empty text.
 */
export function hiddenFrames(
  frames: readonly FramePlace[],
  trees: ReadonlyMap<string, SnapshotRoot | readonly SnapshotNode[]>,
): Set<string> {
  if (!frames.length) return new Set();
  const ids = new Set(frames.map(({ frameOwnerBackendNodeId }) => frameOwnerBackendNodeId));
  const owners = new Map(Array.from(trees, ([session, tree]) => [session, findAll(tree, ids)]));
  const isHidden = ({ sessionId, parentSessionId = '', frameOwnerBackendNodeId: id }: FramePlace): boolean => {
    const owner = owners.get(parentSessionId)?.get(id);
    if (owner) {
      const { visible, outOfSight, rect } = owner;
      if (!visible || outOfSight || !rect || rect.width <= 1 || rect.height <= 1) return true;
    }
    const around = parentSessionId !== sessionId && frames.find((frame) => frame.sessionId === parentSessionId);
    return around ? isHidden(around) : false;
  };
  return new Set(frames.filter(isHidden).map(({ sessionId }) => sessionId));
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
