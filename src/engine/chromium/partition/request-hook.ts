import type { ResourceType } from '../../contract.js';
import type { Host } from '../host/host.js';
import { RequestGate } from '../host/request-gate.js';
import type { HeldRequest } from '../host/request-gate.page.js';
import { isInnerFile } from '../protocol/addresses.js';
import type { Connection } from '../protocol/connection.js';
import type { Partition } from './partition.js';
import type { Requests } from './requests.js';

const TYPES: Record<string, ResourceType> = {
  csp_report: 'cspReport',
  websocket: 'webSocket',
  xmlhttprequest: 'xhr',
};

export interface RequestHookParts {
  connection: Connection;
  host: Host;
  requests: Requests;
  partition(name: string): Partition;
}

/** Asks each partition about every request of its views. */
export function hookRequests({ connection, host, requests, partition }: RequestHookParts): void {
  const decide = (held: HeldRequest, answer: (isCancelled: boolean) => void) => {
    const { url, type, isRedirected } = held;
    // Those for local files are paused later on, and decided there.
    if (isInnerFile(url)) {
      answer(false);
      return;
    }
    const resourceType = TYPES[type] ?? (type as ResourceType);
    partition(held.partition).beforeRequest({ url, resourceType }, (isCancelled) => {
      if (isRedirected && !isCancelled) requests.redirected(url);
      answer(isCancelled);
    });
  };
  const open = async () => {
    await requests.pauseAll();
    await new RequestGate(host.session, decide).open();
    await requests.leaveToGate();
  };
  // Without the gate all goes on being paused over the protocol.
  open().catch((error: Error) => connection.logFailure('holding requests, so that uploads will be slow', error));
}
