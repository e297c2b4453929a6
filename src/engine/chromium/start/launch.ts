import { freeSpace } from '../../../base/files.js';
import type { TestSettings } from '../../contract.js';
import { Host, openingSwitch } from '../host/host.js';
import type { HostOrder } from '../host/host.page.js';
import { type HostServer, startHostServer } from '../host/host-server.js';
import { HostWindow } from '../host/host-window.js';
import { RequestGate } from '../host/request-gate.js';
import { StrayGate } from '../host/stray-gate.js';
import { UNSEEN_VIEW } from '../host/surface.js';
import { readClientHints } from '../page/client-hints.js';
import { Requests } from '../partition/requests.js';
import { DEFAULT_PARTITION, FILES_HOST, FIRST_VIEW, startAddress } from '../protocol/addresses.js';
import {
  type Chromium,
  checkVersion,
  EngineStartError,
  findChromium,
  finishStart,
  startChromium,
} from './browser-process.js';
import { preparePreferences } from './preferences.js';
import { freeProfile } from './profile-holder.js';

export interface LaunchOptions {
  userData: string;
  headless: boolean;
  switches: readonly string[];
  crashDumps: string | undefined;
  settings: TestSettings;
  log: ((line: string) => void) | undefined;
}

/** Chromium with its one window open and empty. */
export interface Launched {
  readonly requests: Requests;
  readonly gate: RequestGate;
  readonly strays: StrayGate;
  /** Resolves once nothing that views request passes by. */
  readonly guarded: Promise<void>;
  /** The same of what belongs to no view, or no longer. */
  readonly strayGuarded: Promise<void>;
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

/** A new profile takes nearly as much, in bytes. With less Chromium hangs, or names a reason that helps nobody. */
const LEAST_SPACE = 5 * 2 ** 20;

export async function launch(options: LaunchOptions): Promise<Launched> {
  if (freeSpace(options.userData) < LEAST_SPACE) {
    throw new EngineStartError(`Quor can't start: the disk with ${options.userData} is full.`);
  }
  const program = findChromium(process.env);
  const [server] = await Promise.all([startHostServer(), freeProfile(options.userData)]);
  try {
    preparePreferences(options.userData);
    const opening = openingSwitch(options.userData);
    const switches = [opening ?? '--no-startup-window', ...options.switches];
    const chromium = startChromium(program, { ...options, switches, hostPort: server.port });
    return await finishStart(chromium, open(chromium, server, options, opening !== null));
  } catch (error) {
    server.close();
    throw error;
  }
}

async function open(
  chromium: Chromium,
  server: HostServer,
  { userData, headless, settings }: LaunchOptions,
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
  const [{ userAgent, version }, host] = await Promise.all([
    told,
    Host.open(chromium.connection, isOpening, [FIRST_VIEW_ORDER]),
  ]);
  const gate = new RequestGate(host.session);
  const strays = new StrayGate(chromium.connection);
  const guarded = gate.open().catch((error: Error) => {
    chromium.connection.logFailure('holding requests in the host page', error);
    return requests.pauseAll(root);
  });
  const strayGuarded = strays.open(userData).catch((error: Error) => {
    chromium.connection.logFailure('holding requests that belong to no view', error);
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
  return {
    chromium,
    host,
    window,
    requests,
    gate,
    strays,
    guarded,
    strayGuarded,
    viewTargets,
    server,
    userAgent,
    clientHints,
    version,
  };
}

/** Only one that hangs takes so long. On a slow disk it may still be writing down the user's logins. */
const ENDING_LIMIT_MS = 10_000;

export async function endLaunched({ chromium, server }: Launched): Promise<void> {
  server.close();
  if (chromium.connection.isClosed) chromium.process.kill();
  else chromium.connection.root.post('Browser.close');
  const timer = setTimeout(() => chromium.process.kill('SIGKILL'), ENDING_LIMIT_MS);
  await chromium.ended;
  clearTimeout(timer);
}
