import type { DebuggerClient } from './debugger-client.js';
import type { CdpArguments, CdpMethod } from './protocol.js';

type Client = Pick<DebuggerClient, 'send'>;

/** Not waiting: a target that waits for its debugger blocks the page that opens it. */
export const AUTO_ATTACH = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true } as const;

/**
 * Switches on what a tab's own session has to report: without these domains there are no document commits, scripts for
 * new documents, lasting bindings, requests or security states. Each new attachment has lost them.
 */
export async function enablePageDomains(client: Client): Promise<void> {
  await Promise.all([
    attempt(client, 'Page.enable'),
    attempt(client, 'Runtime.enable'),
    attempt(client, 'Network.enable'),
    attempt(client, 'DOM.enable'),
    attempt(client, 'Page.setLifecycleEventsEnabled', { enabled: true }),
    attempt(client, 'Security.enable'),
  ]);
}

/** The same for the session of a frame of another site, whose own such frames report only to it. */
export async function enableFrameDomains(
  client: Client,
  sessionId: string,
  { network }: { network: boolean },
): Promise<void> {
  await Promise.all([
    attempt(client, 'Target.setAutoAttach', AUTO_ATTACH, sessionId),
    attempt(client, 'Page.enable', undefined, sessionId),
    network && attempt(client, 'Network.enable', undefined, sessionId),
  ]);
}

/** A frame can be gone before it answers, and a page does with fewer reports what it can. */
async function attempt<Method extends CdpMethod>(
  client: Client,
  method: Method,
  ...rest: CdpArguments<Method>
): Promise<void> {
  await client.send(method, ...rest).catch(() => {});
}
