import type { ResourceType } from '../../contract.js';
import type { Host } from '../host/host.js';
import { RequestGate } from '../host/request-gate.js';
import type { HeldRequest } from '../host/request-gate.page.js';
import { isInnerFile, withoutFragment } from '../protocol/addresses.js';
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
  let isHolding = false;
  let tried: Promise<void> | null = null;
  const paused = new Set<string>();

  // Uploads will be slow, since all goes on being paused over the protocol.
  const doWithout = (error: Error) => connection.logFailure('holding requests in the host page', error);
  /** Lets the gate decide alone once it has held a request: another Chromium might tell of them and not wait. */
  const tryGate = async (url: string) => {
    // Chromium tells of what it pauses before the host page can tell of the same request. One more answer makes sure.
    await connection.root.send('Browser.getVersion');
    requests.onPaused = () => {};
    if (paused.has(withoutFragment(url))) throw new Error('it did not wait');
    await requests.leaveToGate();
    isHolding = true;
  };

  const decide = (request: HeldRequest, answer: (isCancelled: boolean) => void) => {
    const { url, type, isLedAway, hasBody, partition: name } = request;
    // Those for local files are paused later on, and decided there. None takes a body.
    if (!isHolding || isInnerFile(url)) {
      answer(isHolding && hasBody);
      return;
    }
    const resourceType = TYPES[type] ?? (type as ResourceType);
    partition(name).beforeRequest({ url, resourceType }, (isCancelled) => {
      if (hasBody && !isCancelled) {
        requests.redirects.passWithBody(url, () => answer(false));
        return;
      }
      if (isLedAway && !isCancelled) requests.redirects.expect(url);
      answer(isCancelled);
    });
  };
  const hold = (request: HeldRequest, answer: (isCancelled: boolean) => void) => {
    tried ??= tryGate(request.url).catch(doWithout);
    tried.then(() => decide(request, answer));
  };
  const open = async () => {
    await requests.pauseAll();
    requests.onPaused = (url) => paused.add(withoutFragment(url));
    await new RequestGate(host.session, hold).open();
  };
  open().catch((error: Error) => {
    requests.onPaused = () => {};
    doWithout(error);
  });
}
