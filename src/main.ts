import { readFileSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { registerHandlers } from './bridge/index.js';
import { createRuntimeStub, startBrowserRuntimeServer } from './browser-runtime/index.js';
import { createChromiumEngine } from './engine/chromium/engine.js';
import type { BrowserWindow, Engine } from './engine/contract.js';
import { messagesNotBuiltYet, requestsNotBuiltYet } from './not-built-yet.js';
import {
  type BrowserHost,
  configureSpellChecker,
  declareMediaProtocol,
  installApplicationMenu,
  installMediaPermissions,
  type MainWindow,
  registerMediaProtocol,
  setUpDesktopServices,
  setUpFileServices,
  setUpMainWindow,
  shellHandlers,
  shellMessageHandlers,
  startShell,
  windowHandlers,
  windowMessageHandlers,
} from './shell/index.js';

const here = dirname(fileURLToPath(import.meta.url));
const repository = dirname(dirname(here));

export interface MainOptions {
  /** Keeps records of what a person would see, and lets tests answer for the user. */
  isTest?: boolean;
}

/** Builds the engine and the shell on it; everything after that follows from events. */
export function main({ isTest = false }: MainOptions = {}): Engine {
  const engine = createChromiumEngine({
    appPath: here,
    resourcesPath: join(repository, 'build'),
    version: JSON.parse(readFileSync(join(repository, 'package.json'), 'utf8')).version,
    userData: defaultUserData(),
    headless: !hasDisplay(),
    isTest,
  });
  let desktop: ReturnType<typeof setUpDesktopServices>;
  let files: ReturnType<typeof setUpFileServices>;
  let mainWindow: MainWindow | null = null;
  const getMainWindow = (): BrowserWindow | null => mainWindow?.current ?? null;
  const runtime = keepRuntimeServer();

  startShell(engine, {
    getMainWindow,
    getWindowState: () => mainWindow!.state,
    ensureBrowserRuntimeServer: runtime.ensure,
    scheduleSupportDiagnosticReconcile: () => {},
    load: {
      schemes: () => declareMediaProtocol(engine.protocol),
      workbench: (shell) => {
        runtime.log = shell.log.rememberLog;
        desktop = setUpDesktopServices(shell);
        files = setUpFileServices(shell, getMainWindow);
        const { openExternalUrl } = desktop;
        const { copyImageFromUrl, saveImageFromUrl } = files;
        mainWindow = setUpMainWindow(shell, { host: noBrowser, openExternalUrl, copyImageFromUrl, saveImageFromUrl });
      },
      channels: (shell) => {
        const { rememberLog: log } = shell.log;
        registerHandlers(
          { ipcMain: engine.ipcMain, getMainWindow, log },
          {
            ...shellHandlers(shell),
            ...windowHandlers(engine, mainWindow!),
            ...desktop.handlers,
            ...files.handlers,
            ...requestsNotBuiltYet,
          },
          {
            ...shellMessageHandlers(shell),
            ...windowMessageHandlers(engine, mainWindow!, log),
            ...messagesNotBuiltYet,
          },
        );
      },
    },
    ready: {
      menu: (shell) => installApplicationMenu(shell, mainWindow!),
      'microphone permissions': () => installMediaPermissions(engine.session),
      'media scheme': () => registerMediaProtocol(engine.protocol),
      'spell checker': ({ log }) => configureSpellChecker(engine, log.rememberLog),
      'draft partitions': () => {},
      'main window': () => mainWindow!.createWindow(),
      'memory governor': () => {},
    },
    teardown: {
      terminals: () => desktop.endTerminals(),
      'memory governor': () => {},
      'preview watchers': () => files.closePreviewWatchers(),
      'browser runtime': runtime.close,
    },
  });
  return engine;
}

/** There are no browser views yet that the main window would have to hide or release. */
const noBrowser: BrowserHost = {
  hideAllBrowserViews: () => true,
  hideBrowserScrim: () => true,
  syncAllSessionBackgroundThrottling: () => {},
  hasOperatingBrowserSessions: () => false,
  releaseBrowserViewsForClosedWindow: () => {},
  releaseHost: () => {},
};

/** Every backend of this process gets the same endpoint; a failed start stays failed until the quit. */
function keepRuntimeServer() {
  let server: ReturnType<typeof startBrowserRuntimeServer> | null = null;
  const keeper = {
    log: (_text: string) => {},
    ensure: () => {
      server ??= startBrowserRuntimeServer({ runtime: createRuntimeStub(), log: (text) => keeper.log(text) }).then(
        (started) => {
          keeper.log(`[browser] runtime rpc listening at ${started.url}`);
          return started;
        },
      );
      return server;
    },
    close: () => {
      server
        ?.then(({ close }) => close())
        .catch((error: Error) => keeper.log(`[browser] runtime rpc close failed: ${error.message}`));
      server = null;
    },
  };
  return keeper;
}

function defaultUserData(): string {
  const home = homedir();
  if (process.platform === 'win32') return join(process.env.APPDATA || join(home, 'AppData', 'Roaming'), 'Quor');
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support', 'Quor');
  return join(process.env.XDG_CONFIG_HOME || join(home, '.config'), 'Quor');
}

function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

if (process.argv[1] && import.meta.url === pathToFileURL(realpathSync(process.argv[1])).href) main();
