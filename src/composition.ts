import { registerHandlers } from './bridge/index.js';
import { createRuntimeStub, startBrowserRuntimeServer } from './browser-runtime/index.js';
import type { BrowserWindow, Engine } from './engine/contract.js';
import { messagesNotBuiltYet, requestsNotBuiltYet } from './not-built-yet.js';
import {
  type BrowserHost,
  configureSpellChecker,
  declareMediaProtocol,
  type EarlyShell,
  installApplicationMenu,
  installMediaPermissions,
  type MainWindow,
  registerMediaProtocol,
  type Shell,
  setUpDesktopServices,
  setUpFileServices,
  setUpMainWindow,
  shellHandlers,
  shellMessageHandlers,
  startShell,
  windowHandlers,
  windowMessageHandlers,
} from './shell/index.js';

export interface Composed {
  getMainWindow(): BrowserWindow | null;
  backend: Shell['backend'];
}

/** Builds the shell's parts and joins them. */
export function compose(engine: Engine, earlyShell: EarlyShell): Composed {
  let desktop: ReturnType<typeof setUpDesktopServices>;
  let files: ReturnType<typeof setUpFileServices>;
  let mainWindow: MainWindow | null = null;
  const getMainWindow = (): BrowserWindow | null => mainWindow?.current ?? null;
  const runtime = keepRuntimeServer();

  const { backend } = startShell(engine, earlyShell, {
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
  return { getMainWindow, backend };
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
