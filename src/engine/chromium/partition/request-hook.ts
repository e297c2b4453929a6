import type { ResourceType } from '../../contract.js';
import type { HeldRequest, Verdict } from '../host/request-gate.page.js';
import type { StrayRequest } from '../host/stray-gate.page.js';
import { askedSocket, isFailing, isForMailProgram, isInnerFile, isStart } from '../protocol/addresses.js';
import type { KnownFrames, RequestingPage } from './known-frames.js';
import { askPartitions, type Partition } from './partition.js';

const TYPES: Record<string, ResourceType> = {
  main_frame: 'mainFrame',
  sub_frame: 'subFrame',
  csp_report: 'cspReport',
  webbundle: 'other',
  websocket: 'webSocket',
  webtransport: 'other',
  xmlhttprequest: 'xhr',
};

const typeOf = (type: string) => TYPES[type] ?? (type as ResourceType);

export interface RequestHookParts {
  pages: ReadonlyMap<string, RequestingPage & { id: number }>;
  partition(name: string): Partition;
  /** A page is about to send a body. Paused, it would come here as a whole, and a large one would end Chromium. */
  beforeUpload(targetId: string, isForm: boolean): void;
}

/** Asks the partition of a view about what that requests. */
export function askHook({ pages, partition, beforeUpload }: RequestHookParts) {
  return ({ url, type, view, partition: name, hasBody }: HeldRequest, answer: (verdict: Verdict) => void): void => {
    const isMainFrame = type === 'main_frame';
    const page = isMainFrame || hasBody ? [...pages.values()].find(({ id }) => id === view) : undefined;
    if (isForMailProgram(url) || (isMainFrame && page?.takeRefused(url))) answer('refuse');
    // Those for local files are paused later on, and decided there. None takes a body.
    else if (isInnerFile(url)) answer(hasBody ? 'refuse' : 'go');
    // Its own first document can lead back there until that is out of its history.
    else if (isMainFrame && isStart(url)) answer(page ? 'refuse' : 'go');
    else {
      partition(name).beforeRequest({ url, resourceType: typeOf(type) }, (isCancelled) => {
        if (hasBody && page) beforeUpload(page.targetId, type.endsWith('_frame'));
        if (!isCancelled) answer('go');
        else answer(isMainFrame ? 'fail' : 'refuse');
      });
    }
  };
}

/** Asks about what belongs to no view, at the partitions that it may come from. */
export function askAboutStray(frames: KnownFrames) {
  return ({ url, type, initiator = url }: StrayRequest, answer: (verdict: Verdict) => void): void => {
    const isOwn = isStart(url) || isFailing(url) || isInnerFile(url) || askedSocket(url) !== null;
    const partitions = isOwn ? [] : frames.partitionsSending(initiator);
    askPartitions(partitions, { url, resourceType: typeOf(type) }, (isCancelled) =>
      answer(isCancelled ? 'refuse' : 'go'),
    );
  };
}
