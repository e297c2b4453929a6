import type { ResourceType } from '../../contract.js';
import type { HeldRequest, Verdict } from '../host/request-gate.page.js';
import { isForMailProgram, isInnerFile, viewStartingAt } from '../protocol/addresses.js';
import type { RequestingPage } from './known-frames.js';
import type { Partition } from './partition.js';

const TYPES: Record<string, ResourceType> = {
  main_frame: 'mainFrame',
  sub_frame: 'subFrame',
  csp_report: 'cspReport',
  webbundle: 'other',
  websocket: 'webSocket',
  webtransport: 'other',
  xmlhttprequest: 'xhr',
};

export interface RequestHookParts {
  pages: ReadonlyMap<string, RequestingPage & { id: number }>;
  partition(name: string): Partition;
  /** A page is about to send a body. Paused, it would come here as a whole, and a large one would end Chromium. */
  beforeUpload(targetId: string): void;
}

/** Asks the partition of a view about what that requests. */
export function askHook({ pages, partition, beforeUpload }: RequestHookParts) {
  return ({ url, type, view, partition: name, hasBody }: HeldRequest, answer: (verdict: Verdict) => void): void => {
    const isMainFrame = type === 'main_frame';
    const page = isMainFrame || hasBody ? [...pages.values()].find(({ id }) => id === view) : undefined;
    if (isForMailProgram(url) || (isMainFrame && page?.takeRefused(url))) answer('refuse');
    // Those for local files are paused later on, and decided there. None takes a body.
    else if (isInnerFile(url)) answer(hasBody ? 'refuse' : 'go');
    else if (isMainFrame && viewStartingAt(url) === view) answer('go');
    else {
      partition(name).beforeRequest({ url, resourceType: TYPES[type] ?? (type as ResourceType) }, (isCancelled) => {
        if (hasBody && page) beforeUpload(page.targetId);
        if (!isCancelled) answer('go');
        else answer(isMainFrame ? 'fail' : 'refuse');
      });
    }
  };
}
