/*
 * Builds the whole engine object around a Chromium process that may still be starting. What needs
 * the browser mostly takes a function for it, `started`, which throws until the launch has
 * resolved and `becomeReady` has set the browser. The closures share one set of windows and one
 * map of partitions, so windows, sessions and the test interface see the same state. Work on
 * storage goes from a partition to a page in it, borrowed or made for the purpose. Losing Chromium
 * or its host window ends in `fail`, which reports it and destroys the open pages.
 */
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
import { Browser } from './browser.js';
import { createClipboard } from './desktop/clipboard.js';
import { createDesktopShell, createRecordedShell } from './desktop/desktop-shell.js';
import { systemKey, testKey } from './desktop/key-store.js';
import { createNotifications, createRecordedNotifications } from './desktop/notification.js';
import { createSafeStorage } from './desktop/safe-storage.js';
import { createScreen } from './desktop/screen.js';
import { clickAt, picture, point, press } from './input/test-input.js';
import { Ipc } from './page/ipc.js';
import { Page } from './page/page.js';
import { PartitionCookies } from './partition/cookies.js';
import { Partition } from './partition/partition.js';
import { DEFAULT_PARTITION } from './protocol/addresses.js';
import { createEvent, TypedEmitter } from './protocol/emitter.js';
import type { EarlyEngine } from './start/early-engine.js';
import type { Launched } from './start/launch.js';
import { createDialogs } from './window/dialogs.js';
import { createMenus } from './window/menus.js';
import { View } from './window/view.js';
import { Window } from './window/window.js';

/** The whole engine, complete at once; it is ready when Chromium is. */
export function createChromiumEngine(earlyEngine: EarlyEngine): Engine {
  const { options, app, settings, records, record, windows, crashReporter } = earlyEngine;
  const ipc = new Ipc();
  const partitions = new Map<string, Partition>();
  // The arrow puts off the lookup: `started` is a const declared further down, so passing it
  // directly here would throw.
  const menus = createMenus({ browser: () => started(), record });
  const dialogs = createDialogs({ browser: () => started() });
  let browser: Browser | null = null;

  const started = (): Browser => {
    if (!browser) throw new Error('The engine is not ready yet');
    return browser;
  };

  const partition = (name: string): Partition => {
    const wanted = name || DEFAULT_PARTITION;
    // One object for each name, because `withPage` finds a partition's pages by identity.
    let found = partitions.get(wanted);
    if (!found) {
      found = new Partition(wanted, {
        folder: (of) => earlyEngine.folders().claim(of),
        clear: (of, types) => withPage(of, (page) => page.clearData(types)),
        cookies: (of) => new PartitionCookies((use) => withPage(of, (page) => page.ask(use))),
      });
      partitions.set(wanted, found);
    }
    return found;
  };
  /** Storage can only be reached through a page; one is made for the time when none is open. */
  const withPage = async <T>(of: Partition, use: (page: Page) => Promise<T>): Promise<T> => {
    // A crashed page can't answer, so it is passed over. Before the engine is ready `started`
    // throws, which rejects the promise.
    const open = [...started().pages.values()].find((page) => page.partition === of && !page.isCrashed());
    const page = open ?? new Page(started(), { session: of });
    try {
      // The await matters: without it the finally block would destroy a new page while its work is
      // still running.
      return await use(page);
    } finally {
      if (!open) page.destroy();
    }
  };

  const becomeReady = (launched: Launched | null) => {
    // In both cases `browser` stays null, and `started` goes on throwing.
    if (!launched || app.hasEnded) return;
    browser = new Browser(launched, {
      userData: app.getPath('userData'),
      headless: options.headless,
      settings,
      ipc,
      partition,
      askWhereToSave: async (name) => {
        const defaultPath = join(app.getPath('downloads'), name);
        return (await dialogs.dialog.showSaveDialog({ defaultPath })).filePath ?? null;
      },
    });
    // Changes the object that the engine has already handed out, so its holders see the version
    // too. The const below is set by then, as promise callbacks run after this function has
    // returned.
    Object.assign(versions, { chrome: launched.version });
    // The last visible window in the set's order, or else the first of all. With A and B visible
    // and C hidden, it is B.
    const seen = () => [...windows].findLast((window) => window.isVisible()) ?? [...windows].at(0);
    launched.window.onClose = () => seen()?.close();
    const fail = (how: string) => {
      // Once the app has ended, losing Chromium is no failure.
      if (app.hasEnded) return;
      earlyEngine.fail(`${how}; Quor can't go on without it.`);
      // Whatever still waits for one of them fails now.
      for (const page of [...started().pages.values()]) page.destroy();
    };
    launched.chromium.lost.then(fail);
    // All views go with it.
    launched.host.session.on('Inspector.targetCrashed', () => fail('The window has crashed'));
    // Comes last, so that whatever reacts to it finds the browser in place.
    app.becomeReady();
  };
  earlyEngine.launched.then(becomeReady);

  const versions = { electron: options.version, chrome: '', node: process.versions.node };
  const windowParts = { browser: started, settings, record, windows, closed: () => app.windowClosed() };
  const test: EngineTest = {
    records,
    settings,
    raise: (target, event, ...args) => {
      if (!(target instanceof TypedEmitter)) throw new TypeError('Only objects with listeners can raise events');
      (target as TypedEmitter<Record<string, unknown[]>>).emit(event, createEvent(), ...args);
    },
    answerDialogs: dialogs.answerWith,
    // A getter, so each read gives the menu that is last at that moment.
    get menu() {
      return menus.last();
    },
    clickAt: (_window, x, y, how) => clickAt(started(), x, y, how),
    point: (_window, ...event) => point(started(), ...event),
    press: (_window, key, held) => press(started(), key, held),
    picture: () => picture(started()),
    processIds: () => earlyEngine.processes().map(({ pid }) => pid),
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
        // Needs the browser at once, so a view made too early throws here; a window is given the
        // function instead.
        super(started(), viewOptions);
      }
    },
    session: {
      get defaultSession() {
        return partition(DEFAULT_PARTITION);
      },
      fromPartition: (name, { cache = true } = {}) => {
        const found = partition(name);
        // Only switches the cache off. After a call with `cache: false`, a later one for the same
        // name without it gets the same partition, still uncached.
        if (!cache) found.isCached = false;
        return found;
      },
    },
    get protocol() {
      return partition(DEFAULT_PARTITION).protocol;
    },
    ipcMain: ipc,
    dialog: dialogs.dialog,
    Menu: menus.Menu,
    clipboard: createClipboard(started),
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
    crashReporter,
    ...(options.isTest ? { test } : {}),
  };
}
