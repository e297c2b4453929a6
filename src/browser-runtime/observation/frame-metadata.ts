import type { Protocol } from 'devtools-protocol';
import { errorText, textOf } from '../../base/text.js';
import type { AttachedTarget } from '../cdp/target-manager.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';

/** A frame that hangs is not waited for any longer. As long as a look at it, which goes on at the same time. */
const FRAME_LIMIT_MS = 10_000;

/** One frame of a tab, and how its document is reached. The protocol's own fields come with it. */
export interface FrameRecord extends Partial<Protocol.Page.Frame> {
  frameId: string;
  /** Both name the target that shows the frame; empty for what the tab's own session reaches. */
  frameTargetId: string;
  targetId: string;
  sessionId: string;
  targetType: string;
  targetUrl: string;
  parentFrameId: string;
  childFrameIds: string[];
  isCrossOrigin: boolean | undefined;
  parentTargetId?: string;
  parentSessionId?: string;
  /** The element that shows the frame, in the document around it. */
  frameOwnerBackendNodeId?: number;
  backendNodeId?: number;
  frameOwnerNodeId?: number;
  nodeId?: number;
  frameOwnerUnavailable?: true;
}

export interface FrameMetadata {
  frames: FrameRecord[];
  byFrameId: Map<string, FrameRecord>;
  byTargetId: Map<string, FrameRecord>;
}

interface TreeSource {
  frames: Map<string, FrameRecord>;
  /** The tree whose frames come first. */
  after?: Promise<void>;
  targetId?: string | undefined;
  sessionId?: string | undefined;
  target?: { type?: string; url?: string } | null | undefined;
}

const TOLD_FIELDS = [
  'frameId',
  'id',
  'url',
  'securityOrigin',
  'mimeType',
  'frameTargetId',
  'targetId',
  'sessionId',
  'targetType',
  'targetUrl',
  'parentFrameId',
  'parentTargetId',
  'parentSessionId',
  'childFrameIds',
  'isCrossOrigin',
  'backendNodeId',
  'nodeId',
  'frameOwnerBackendNodeId',
  'frameOwnerNodeId',
  'frameOwnerUnavailable',
] as const satisfies (keyof FrameRecord)[];

export const frameMetadataOperations = {
  /** All frames of the tab, those of other sites included. A tree that can't be read costs only itself, and one limit. */
  async _collectFrameMetadata(entry: WorkbenchEntry): Promise<FrameMetadata> {
    const frames = new Map<string, FrameRecord>();
    const read = async (name: string, source: Omit<TreeSource, 'frames'>) => {
      await this._collectFrameTreeFromSession(entry, { frames, ...source }).catch((error) => {
        this.log(`browser-runtime frame tree collection failed for ${name}: ${errorText(error)}`);
      });
      await source.after;
    };
    const targets = entry.targetManager.attachedTargets();
    let last = read('main target', { target: { type: 'page', url: this._visibleUrl(entry) } });
    for (const { sessionId, targetId, target } of targets) {
      if (sessionId) last = read(`target ${targetId || sessionId}`, { sessionId, targetId, target, after: last });
    }
    await last;
    await this._populateFrameOwnerMetadata(entry, frames);
    const list = [...frames.values()];
    const byTargetId = new Map<string, FrameRecord>();
    for (const record of list) {
      if (record.targetId && !byTargetId.has(record.targetId)) byTargetId.set(record.targetId, record);
    }
    return { frames: list, byFrameId: frames, byTargetId };
  },

  async _collectFrameTreeFromSession(entry: WorkbenchEntry, source: TreeSource): Promise<void> {
    const { frames, sessionId, targetId = '', target } = source;
    const { client } = entry;
    client.send('Page.enable', {}, sessionId).catch(() => {});
    const answer = client.send('Page.getFrameTree', undefined, sessionId, FRAME_LIMIT_MS);
    const [{ frameTree }] = await Promise.all([answer, source.after]);
    const own = {
      frameTargetId: targetId,
      targetId,
      sessionId: sessionId ?? '',
      targetType: textOf(target?.type).toLowerCase(),
      targetUrl: textOf(target?.url),
    };
    const visit = ({ frame, childFrames = [] }: Protocol.Page.FrameTree, listedUnder: string) => {
      const frameId = textOf(frame?.id);
      if (!frameId) return;
      const childFrameIds = childFrames.map((child) => textOf(child.frame?.id)).filter(Boolean);
      const parentFrameId = frame.parentId || listedUnder;
      const isolation = frame.crossOriginIsolatedContextType;
      const isOther = own.targetType === 'iframe';
      const isCrossOrigin = isOther || (isolation ? isolation !== 'NotIsolated' : undefined);
      const known = frames.get(frameId);
      if (!known) {
        frames.set(frameId, { ...frame, frameId, ...own, parentFrameId, childFrameIds, isCrossOrigin });
      } else {
        known.childFrameIds = [...new Set([...known.childFrameIds, ...childFrameIds])];
        known.parentFrameId ||= parentFrameId;
        known.isCrossOrigin = Boolean(known.isCrossOrigin || isCrossOrigin);
        if (isOther || (!known.sessionId && sessionId)) {
          Object.assign(known, Object.fromEntries(Object.entries(own).filter(([, value]) => value)));
          // Until such a frame is there, the page around it still shows an empty document in its place.
          if (isOther) known.loaderId = frame.loaderId;
        }
      }
      for (const child of childFrames) visit(child, frameId);
    };
    if (frameTree) visit(frameTree, '');
  },

  /** Each frame's element lies in the document around it, which another session may reach. */
  async _populateFrameOwnerMetadata({ client }: WorkbenchEntry, frames: Map<string, FrameRecord>): Promise<void> {
    const find = async (record: FrameRecord) => {
      const parent = frames.get(record.parentFrameId);
      if (!parent) return;
      record.parentTargetId = parent.frameTargetId;
      record.parentSessionId = parent.sessionId;
      const session = parent.sessionId || undefined;
      client.send('DOM.enable', {}, session).catch(() => {});
      try {
        const { frameId } = record;
        const owner = await client.send('DOM.getFrameOwner', { frameId }, session, FRAME_LIMIT_MS);
        const { backendNodeId, nodeId } = owner;
        if (backendNodeId != null) Object.assign(record, { backendNodeId, frameOwnerBackendNodeId: backendNodeId });
        if (nodeId != null) Object.assign(record, { nodeId, frameOwnerNodeId: nodeId });
      } catch {
        record.frameOwnerUnavailable = true;
      }
    };
    await Promise.all(Array.from(frames.values(), find));
  },

  _frameForTarget(attached: Partial<AttachedTarget> | null, metadata: FrameMetadata | null): FrameRecord | null {
    if (!attached || !metadata) return null;
    const targetId = textOf(attached.targetId);
    const url = textOf(attached.target?.url);
    const byId = targetId && metadata.byTargetId.get(targetId);
    const byUrl = () => metadata.frames.find((frame) => url && (frame.targetUrl === url || frame.url === url));
    return byId || byUrl() || null;
  },

  /** Without what is missing or empty. */
  _compactFrameMetadata(record: Partial<FrameRecord> = {}): Partial<FrameRecord> {
    const fields = TOLD_FIELDS.map((name) => [name, record[name]] as const);
    return Object.fromEntries(fields.filter(([, value]) => value !== undefined && value !== null && value !== ''));
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type FrameMetadataOperations = typeof frameMetadataOperations;
