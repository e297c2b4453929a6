import { join } from 'node:path';
import type {
  BrowserWindow,
  BrowserWindowOptions,
  Engine,
  EngineTest,
  PowerEvents,
  WebContents,
  WebPreferences,
} from '../contract.js';
import { Application } from './app.js';
import { EngineStartError } from './browser-process.js';
import { createClipboard } from './clipboard.js';
import { PartitionCookies } from './cookies.js';
import { Core } from './core.js';
import { createDesktopShell, createRecordedShell } from './desktop-shell.js';
import { createDialogs } from './dialogs.js';
import { createEvent, TypedEmitter } from './emitter.js';
import { createFromBuffer } from './image/native-image.js';
import { InstanceLock } from './instance-lock.js';
import { Ipc } from './ipc.js';
import { systemKey, testKey } from './key-store.js';
import { createMenus } from './menus.js';
import { createNotifications, createRecordedNotifications } from './notification.js';
import { Page } from './page.js';
import { Partition } from './partition.js';
import { PartitionFolders } from './partition-folders.js';
import { createRecords, createTestSettings } from './records.js';
import { createSafeStorage } from './safe-storage.js';
import { createScreen } from './screen.js';
import { clickAt, picture, press } from './test-input.js';
import { View } from './view.js';
import { Window } from './window.js';

export interface ChromiumEngineOptions {
  appPath: string;
  resourcesPath: string;
  version: string;
  userData: string;
  headless: boolean;
  /** Keeps records, and lets tests answer for the user. */
  isTest: boolean;
  /** Ends the process; tests that run the engine in their own process only note the code. */
  exit?: (code: number) => void;
}

const DEFAULT_PARTITION = 'persist:quor-shell';
/** How long a quit waits for Chromium's start, in milliseconds. */
const START_PATIENCE = 5000;

/** Builds the engine at once; Chromium starts when the caller's own turn is over, unless it has asked to quit. */
export function createChromiumEngine(options: ChromiumEngineOptions): Engine {
  const { records, record } = createRecords(options.isTest);
  const settings = createTestSettings(options.resourcesPath);
  const ipc = new Ipc();
  const windows = new Set<Window>();
  const partitions = new Map<string, Partition>();
  const menus = createMenus({ core: () => started(), record });
  const dialogs = createDialogs({ core: () => started() });
  let core: Core | null = null;
  let folders: PartitionFolders | null = null;
  let crashDumps: string | undefined;

  const started = (): Core => {
    if (!core) throw new Error('The engine is not ready yet');
    return core;
  };
  const app = new Application({
    appPath: options.appPath,
    version: options.version,
    userData: options.userData,
    settings,
    lock: (folder) => new InstanceLock({ folder, argv: process.argv, cwd: process.cwd() }),
    record,
    windows,
    processes: () => core?.processes() ?? [{ pid: process.pid, type: 'Browser' }],
    exit: (code) => void end(code),
  });

  const quit = () => app.quit();
  const signals = ['SIGTERM', 'SIGINT', 'SIGHUP'] as const;
  for (const signal of signals) process.on(signal, quit);
  const end = async (code: number) => {
    // A Chromium that is still starting can't be told to end yet; one that hangs ends with this process.
    await Promise.race([booted, new Promise((resolve) => setTimeout(resolve, START_PATIENCE).unref())]);
    await core?.stop();
    for (const signal of signals) process.removeListener(signal, quit);
    app.releaseLock();
    (options.exit ?? process.exit)(code);
  };
  const fail = (message: string) => {
    console.error(message);
    app.fail();
  };

  const partition = (name: string): Partition => {
    const wanted = name || DEFAULT_PARTITION;
    let found = partitions.get(wanted);
    if (!found) {
      folders ??= new PartitionFolders(app.getPath('userData'));
      found = new Partition(wanted, {
        folder: (of) => folders!.claim(of),
        watchRequests: () => app.whenReady().then(() => started().requests.watchAll()),
        clear: (of, types) => withPage(of, (page) => page.clearData(types)),
        cookies: (of) => new PartitionCookies((use) => withPage(of, (page) => page.ask(use))),
      });
      partitions.set(wanted, found);
    }
    return found;
  };
  /** Storage can only be reached through a page; one is made for the time when none is open. */
  const withPage = async <T>(of: Partition, use: (page: Page) => Promise<T>): Promise<T> => {
    const open = [...started().pages.values()].find((page) => page.partition === of && !page.isCrashed());
    const page = open ?? new Page(started(), { session: of });
    try {
      return await use(page);
    } finally {
      if (!open) page.destroy();
    }
  };

  const boot = async () => {
    if (app.hasEnded) return;
    try {
      const userData = app.getPath('userData');
      folders ??= new PartitionFolders(userData);
      folders.prune();
      core = await Core.start({
        userData,
        headless: options.headless,
        switches: app.switches,
        crashDumps,
        settings,
        ipc,
        partition,
        image: createFromBuffer,
        askWhereToSave: async (name) => {
          const defaultPath = join(app.getPath('downloads'), name);
          return (await dialogs.dialog.showSaveDialog({ defaultPath })).filePath ?? null;
        },
      });
    } catch (error) {
      if (!(error instanceof EngineStartError)) throw error;
      fail(error.message);
      return;
    }
    if (app.hasEnded) return;
    Object.assign(versions, { chrome: core.version });
    const seen = () => [...windows].findLast((window) => window.isVisible()) ?? [...windows].at(0);
    core.window.onClose = () => seen()?.close();
    core.chromium.ended.then((how) => {
      if (app.hasEnded) return;
      for (const page of [...started().pages.values()]) page.destroy();
      fail(`${how}; Quor can't go on without it.`);
    });
    app.becomeReady();
  };
  const booted = new Promise<void>((resolve, reject) => {
    setImmediate(() => boot().then(resolve, reject));
  });

  const versions = { electron: options.version, chrome: '', node: process.versions.node };
  const windowParts = { core: started, settings, record, windows, closed: () => app.windowClosed() };
  const test: EngineTest = {
    records,
    settings,
    raise: (target, event, ...args) => {
      if (!(target instanceof TypedEmitter)) throw new TypeError('Only objects with listeners can raise events');
      (target as TypedEmitter<Record<string, unknown[]>>).emit(event, createEvent(), ...args);
    },
    answerDialogs: dialogs.answerWith,
    get menu() {
      return menus.last();
    },
    clickAt: (_window, x, y, how) => clickAt(started(), x, y, how),
    press: (_window, key) => press(started(), key),
    picture: () => picture(started()),
    processIds: () => core?.processes().map(({ pid }) => pid) ?? [],
  };
  return {
    versions,
    app,
    BrowserWindow: class extends Window {
      constructor(windowOptions: BrowserWindowOptions) {
        super(windowParts, windowOptions);
      }

      static getAllWindows(): BrowserWindow[] {
        return [...windows];
      }

      static fromWebContents(page: WebContents): BrowserWindow | null {
        return [...windows].find(({ webContents }) => webContents === page) ?? null;
      }
    },
    WebContentsView: class extends View {
      constructor(viewOptions?: { webPreferences?: WebPreferences; webContents?: WebContents }) {
        super(started(), viewOptions);
      }
    },
    session: {
      get defaultSession() {
        return partition(DEFAULT_PARTITION);
      },
      fromPartition: partition,
    },
    get protocol() {
      return partition(DEFAULT_PARTITION).protocol;
    },
    ipcMain: ipc,
    dialog: dialogs.dialog,
    Menu: menus.Menu,
    clipboard: createClipboard(),
    nativeImage: { createFromBuffer },
    Notification: options.isTest ? createRecordedNotifications(record) : createNotifications(),
    shell: options.isTest ? createRecordedShell(record) : createDesktopShell(),
    safeStorage: createSafeStorage(
      options.isTest
        ? testKey({ settings, folder: () => app.getPath('userData') })
        : systemKey({ application: 'quor-desktop', label: 'Quor' }),
    ),
    systemPreferences: {},
    screen: createScreen(settings),
    powerMonitor: new TypedEmitter<PowerEvents>(),
    crashReporter: {
      start: (reporter) => {
        crashDumps = app.getPath('crashDumps');
        record('crashReporter.start', reporter);
      },
    },
    ...(options.isTest ? { test } : {}),
  };
}
