/*
 * Starts Chromium and holds what the engine's parts share: the connection, the host and its
 * window, the living pages and the focused one. The constructor is private, so a core comes from
 * `start`, which first has the local server and a free profile, then runs the browser, and builds
 * the object once host and window are open. From then on browser events drive it: new, changed,
 * crashed and ended targets are passed to the requests, the popups and the page with that target.
 * `stop` closes the server and waits until the browser has ended.
 */
import type { Protocol } from 'devtools-protocol';
import type { NativeImage, TestSettings } from '../contract.js';
import { viewStartingAt } from './addresses.js';
import { type Chromium, checkVersion, findChromium, finishStart, startChromium } from './browser-process.js';
import type { Connection } from './connection.js';
import { Downloads } from './downloads.js';
import { Host, openingSwitch } from './host.js';
import { type HostServer, startHostServer } from './host-server.js';
import { HostWindow, paintUnseen } from './host-window.js';
import type { Ipc } from './ipc.js';
import type { Page } from './page.js';
import type { Partition } from './partition.js';
import { Permissions } from './permissions.js';
import { Popups } from './popups.js';
import { childProcesses } from './process-memory.js';
import { freeProfile } from './profile-holder.js';
import { Requests } from './requests.js';
import { SpareFrame } from './spare-frame.js';

export interface CoreOptions {
  userData: string;
  headless: boolean;
  switches: readonly string[];
  crashDumps: string | undefined;
  settings: TestSettings;
  ipc: Ipc;
  partition(name: string): Partition;
  image(bytes: Uint8Array): NativeImage;
  /** Null when the user doesn't want the file after all. */
  askWhereToSave(name: string): Promise<string | null>;
}

/** What the engine's parts share once Chromium runs. */
export class Core {
  readonly connection: Connection;
  readonly host: Host;
  readonly window: HostWindow;
  readonly requests: Requests;
  readonly popups: Popups;
  readonly permissions: Permissions;
  /**
   * Field initializers run before the constructor's body, so `SpareFrame` receives a core whose
   * connection, host and window are not set yet.
   */
  readonly spare = new SpareFrame(this);
  readonly userAgent: string;
  readonly version: string;
  readonly options: CoreOptions;
  readonly chromium: Chromium;
  /** Living pages, by their target. */
  readonly pages = new Map<string, Page>();
  focused: Page | null = null;
  /** Where the last context menu was asked for, in the window. */
  pointer = { x: 0, y: 0 };
  /**
   * Callbacks that wait for a frame, by the view number in its address. Each is removed once it
   * has been called.
   */
  readonly #frames = new Map<number, (targetId: string) => void>();
  readonly #server: HostServer;
  #lastId = 0;

  private constructor(
    options: CoreOptions,
    chromium: Chromium,
    host: Host,
    window: HostWindow,
    server: HostServer,
    version: { userAgent: string; number: string },
  ) {
    this.options = options;
    this.chromium = chromium;
    this.connection = chromium.connection;
    this.host = host;
    this.window = window;
    this.#server = server;
    this.userAgent = version.userAgent;
    this.version = version.number;
    // The parts from here on are made after the connection, host and window are assigned, because
    // three of them receive this half-built core.
    this.requests = new Requests(this.connection);
    this.popups = new Popups(this);
    this.permissions = new Permissions(this);
    new Downloads(this);
    // Last, because its handlers use the requests and popups made above.
    this.#follow();
  }

  static async start(options: CoreOptions): Promise<Core> {
    const program = findChromium(process.env);
    // Both are needed before the launch: Chromium gets the server's port as `hostPort`, and runs
    // on this profile.
    const [server] = await Promise.all([startHostServer(), freeProfile(options.userData)]);
    try {
      const opening = openingSwitch(options.userData);
      // Without an opening switch Chromium starts with no window. `Host.open` is told below which
      // of the two cases it meets.
      const switches = [opening ?? '--no-startup-window', ...options.switches];
      // `switches` comes after the spread, so the extended list replaces the one in `options`.
      const chromium = startChromium(program, { ...options, switches, hostPort: server.port });
      const { browser } = chromium.connection;
      const open = async () => {
        const [version, host] = await Promise.all([
          browser.send('Browser.getVersion').then((told) => ({ ...told, number: checkVersion(told.product) })),
          Host.open(chromium.connection, opening !== null),
        ]);
        const window = await HostWindow.open({
          browser,
          host,
          isHeadless: options.headless,
          setDisplays: (displays) => {
            options.settings.displays = displays;
          },
        });
        return new Core(options, chromium, host, window, server, version);
      };
      // The `await` matters: without it a rejected start would pass by the `catch`, and the server
      // would stay open.
      return await finishStart(chromium, open());
    } catch (error) {
      server.close();
      throw error;
    }
  }

  nextId(): number {
    // Counts up before it answers, so the first id is 1 and none comes twice from one core.
    this.#lastId += 1;
    return this.#lastId;
  }

  focusMoved(page: Page | null): void {
    if (this.focused === page) return;
    const before = this.focused;
    // Set before the two calls, so that code they run already finds the new page here. Going from
    // A to B tells A false, then B true; going from A to null tells only A.
    this.focused = page;
    before?.focusChanged(false);
    page?.focusChanged(true);
  }

  /** Calls back with the target of a new frame. */
  onFrameTarget(view: number, use: (targetId: string) => void): void {
    // A second callback for the same view replaces one that still waits.
    this.#frames.set(view, use);
  }

  processes(): { pid: number; type: string }[] {
    return [{ pid: process.pid, type: 'Browser' }, ...childProcesses(this.chromium.process.pid!)];
  }

  async stop(): Promise<void> {
    this.#server.close();
    this.connection.browser.post('Browser.close');
    // Chromium ends by itself when its pipe closes; this is for one that hangs.
    const timer = setTimeout(() => this.chromium.process.kill('SIGKILL'), 3000);
    await this.chromium.ended;
    // A timer left running would keep the event loop alive for the rest of the three seconds.
    clearTimeout(timer);
  }

  #follow(): void {
    const { browser } = this.connection;
    this.window.onMinimized = (isMinimized) => {
      paintUnseen(this.host.session, isMinimized);
      for (const page of this.pages.values()) page.run((session) => paintUnseen(session, isMinimized));
    };
    // Of the types in the filter below, `service_worker` and `shared_worker` end in "worker" and
    // are added to the requests; `webview` and `other` are not.
    browser.on('Target.targetCreated', ({ targetInfo }) => {
      this.#seen(targetInfo);
      this.popups.targetCreated(targetInfo);
      if (targetInfo.type.endsWith('worker')) this.requests.addWorker(targetInfo.targetId);
    });
    // A target may get its address only after it was created, so changes are searched for a
    // waiting view too.
    browser.on('Target.targetInfoChanged', ({ targetInfo }) => this.#seen(targetInfo));
    browser.on('Target.targetDestroyed', ({ targetId }) => {
      // Targets that are no page of this core find nothing here, but the requests still forget
      // them.
      this.pages.get(targetId)?.destroy();
      this.requests.removeTarget(targetId);
    });
    browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      this.requests.targetCrashed(targetId);
      this.pages.get(targetId)?.processGone(status, errorCode);
    });
    this.requests.addOwn(this.host.targetId);
    // Sent after the handlers are in place, because Chromium then also reports the targets that
    // already exist.
    browser.post('Target.setDiscoverTargets', {
      discover: true,
      filter: ['webview', 'other', 'service_worker', 'shared_worker'].map((type) => ({ type })),
    });
    this.requests.start().catch(() => {});
  }

  #seen(info: Protocol.Target.TargetInfo): void {
    const view = viewStartingAt(info.url);
    if (view === null) return;
    // Called once for a view: the entry goes away next, so later changes of the same target find
    // no callback.
    this.#frames.get(view)?.(info.targetId);
    this.#frames.delete(view);
  }
}
