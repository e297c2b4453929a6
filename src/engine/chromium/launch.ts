/*
 * Starts the browser process and takes it down again. A local server and a free profile come
 * first, since the process is given the server's port; then the host and its window are opened
 * over the connection. The caller gets all the handles in one object, which it hands back to end
 * both server and process.
 */
import type { TestSettings } from '../contract.js';
import { type Chromium, checkVersion, findChromium, finishStart, startChromium } from './browser-process.js';
import { Host, openingSwitch } from './host.js';
import { type HostServer, startHostServer } from './host-server.js';
import { HostWindow } from './host-window.js';
import { freeProfile } from './profile-holder.js';

export interface LaunchOptions {
  userData: string;
  headless: boolean;
  switches: readonly string[];
  crashDumps: string | undefined;
  settings: TestSettings;
}

/** Chromium with its one window open and empty. */
export interface Launched {
  readonly chromium: Chromium;
  readonly host: Host;
  readonly window: HostWindow;
  readonly server: HostServer;
  readonly userAgent: string;
  readonly version: string;
}

export async function launch(options: LaunchOptions): Promise<Launched> {
  const program = findChromium(process.env);
  const [server] = await Promise.all([startHostServer(), freeProfile(options.userData)]);
  try {
    const opening = openingSwitch(options.userData);
    // A null opening switch starts Chromium without a window, and `open` is told so by `isOpening`
    // being false.
    const switches = [opening ?? '--no-startup-window', ...options.switches];
    const chromium = startChromium(program, { ...options, switches, hostPort: server.port });
    // Without `await` here, a failed start would pass by the `catch` and leave the server open.
    return await finishStart(chromium, open(chromium, server, options, opening !== null));
  } catch (error) {
    server.close();
    throw error;
  }
}

async function open(
  chromium: Chromium,
  server: HostServer,
  { headless, settings }: LaunchOptions,
  isOpening: boolean,
): Promise<Launched> {
  const { browser } = chromium.connection;
  // A version that `checkVersion` throws on rejects here, before any `HostWindow` is opened.
  const [{ userAgent, version }, host] = await Promise.all([
    browser.send('Browser.getVersion').then((told) => ({ ...told, version: checkVersion(told.product) })),
    Host.open(chromium.connection, isOpening),
  ]);
  const window = await HostWindow.open({
    browser,
    host,
    isHeadless: headless,
    setDisplays: (displays) => {
      settings.displays = displays;
    },
  });
  return { chromium, host, window, server, userAgent, version };
}

export async function endLaunched({ chromium, server }: Launched): Promise<void> {
  server.close();
  chromium.connection.browser.post('Browser.close');
  // Chromium ends by itself when its pipe closes; this is for one that hangs.
  const timer = setTimeout(() => chromium.process.kill('SIGKILL'), 3000);
  await chromium.ended;
  // After an end within 3000 ms, a timer left pending would keep Node running until it fires.
  clearTimeout(timer);
}
