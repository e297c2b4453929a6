import { Host } from '../host/host.js';
import type { HostOrder } from '../host/host.page.js';
import type { HostServer } from '../host/host-server.js';
import { HostWindow } from '../host/host-window.js';
import { RequestGate } from '../host/request-gate.js';
import { UNSEEN_VIEW } from '../host/surface.js';
import { readClientHints } from '../page/client-hints.js';
import { Requests } from '../partition/requests.js';
import { DEFAULT_PARTITION, FILES_HOST, FIRST_VIEW, startAddress } from '../protocol/addresses.js';
import { type Chromium, checkVersion } from './browser-process.js';
import type { LaunchOptions } from './launch.js';

/** Chromium with its one window open and empty. */
export interface Launched {
  readonly requests: Requests;
  readonly gate: RequestGate;
  /** Resolves once nothing that views request passes by. */
  readonly guarded: Promise<void>;
  /** The targets of views that have begun by now, by the view's number. */
  readonly viewTargets: Map<number, string>;
  readonly chromium: Chromium;
  readonly host: Host;
  readonly window: HostWindow;
  readonly server: HostServer;
  readonly userAgent: string;
  readonly clientHints: Awaited<ReturnType<typeof readClientHints>>;
  readonly version: string;
}

/** The shell's page usually comes from a file. */
const FIRST_VIEW_ORDER: HostOrder = {
  order: 'create',
  view: FIRST_VIEW,
  partition: DEFAULT_PARTITION,
  style: UNSEEN_VIEW,
  start: startAddress(FIRST_VIEW, `http://${FILES_HOST}/`, false),
};

/** Opens the one window, and gives the first view its frame. */
export async function openHost(
  chromium: Chromium,
  server: HostServer,
  { headless, settings }: LaunchOptions,
  isOpening: boolean,
): Promise<Launched> {
  const { root } = chromium.connection;
  const told = root.send('Browser.getVersion').then((answer) => ({ ...answer, version: checkVersion(answer.product) }));
  const viewTargets = new Map<number, string>();
  const requests = new Requests(chromium.connection);
  requests.onStart = (view, targetId) => viewTargets.set(view, targetId);
  requests.start().catch(() => {
    // Chromium has ended, which the first answers tell.
  });
  // Node takes its time over the first one. The shell's own page would have to wait for it.
  new Response();
  const [{ userAgent, version }, host] = await Promise.all([
    told,
    Host.open(chromium.connection, isOpening, [FIRST_VIEW_ORDER]),
  ]);
  const gate = new RequestGate(host.session);
  const guarded = gate.open().catch((error: Error) => {
    chromium.connection.logFailure('holding requests in the host page', error);
    return requests.pauseAll(root);
  });
  const [window, clientHints] = await Promise.all([
    HostWindow.open({
      root,
      host,
      isHeadless: headless,
      setDisplays: (displays) => {
        settings.displays = displays;
      },
    }),
    readClientHints(host.session, version),
  ]);
  return { chromium, host, window, requests, gate, guarded, viewTargets, server, userAgent, clientHints, version };
}
