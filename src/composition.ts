import { registerHandlers } from './bridge/index.js';
import type { BrowserWindow, Engine } from './engine/contract.js';
import {
  browserProtectedFileRoots,
  configureSpellChecker,
  declareMediaProtocol,
  type EarlyShell,
  installApplicationMenu,
  installMediaPermissions,
  type MainWindow,
  registerMediaProtocol,
  type Shell,
  sensitiveFileBlockReason,
  setUpDesktopServices,
  setUpFileServices,
  setUpMainWindow,
  shellHandlers,
  shellMessageHandlers,
  startShell,
  Updates,
  windowHandlers,
  windowMessageHandlers,
} from './shell/index.js';
import { type SupportChannels, setUpSupportChannels } from './support/index.js';
import { type BrowserServices, setUpBrowser } from './workbench/host/index.js';

export interface Composed {
  getMainWindow(): BrowserWindow | null;
  backend: Shell['backend'];
  log(line: string): void;
  browser: BrowserServices;
}

/** Builds the shell's parts and joins them. */
export function compose(engine: Engine, earlyShell: EarlyShell): Composed {
  let desktop: ReturnType<typeof setUpDesktopServices>;
  let files: ReturnType<typeof setUpFileServices>;
  let mainWindow: MainWindow | null = null;
  const getMainWindow = (): BrowserWindow | null => mainWindow?.current ?? null;
  let browser: BrowserServices;
  let support: SupportChannels;

  const { backend, log } = startShell(engine, earlyShell, {
    getMainWindow,
    getWindowState: () => mainWindow!.state,
    ensureBrowserRuntimeServer: () => browser.ensureBrowserRuntimeServer(),
    scheduleSupportDiagnosticReconcile: (delayMs) => support.scheduleSupportDiagnosticReconcile(delayMs),
    onBackendGone: () => browser.endAgentTurns('backend-exit'),
    load: {
      schemes: () => declareMediaProtocol(engine.protocol),
      workbench: (shell) => {
        browser = setUpBrowser({
          engine,
          getMainWindow,
          send: shell.send,
          log: shell.log.rememberLog,
          isAppQuitting: () => shell.quit.isAppQuitting,
          protectedFiles: { protectedFileRoots: browserProtectedFileRoots(shell.home), sensitiveFileBlockReason },
        });
        desktop = setUpDesktopServices(shell);
        files = setUpFileServices(shell, getMainWindow);
        const { openExternalUrl } = desktop;
        const { copyImageFromUrl, saveImageFromUrl } = files;
        mainWindow = setUpMainWindow(shell, {
          host: browser.windowHooks,
          openExternalUrl,
          copyImageFromUrl,
          saveImageFromUrl,
        });
      },
      channels: (shell) => {
        const { rememberLog: log } = shell.log;
        support = setUpSupportChannels({
          stores: shell.support,
          engine,
          getMainWindow,
          callBackend: (path, options) => shell.backend.callPrivateDiagnosticBackend(path, options),
          log,
          build: {
            appVersion: engine.app.getVersion(),
            buildCommit: shell.buildCommit,
            runtimeVersion: engine.versions.electron,
            isPackaged: shell.isPackaged,
          },
        });
        registerHandlers(
          { ipcMain: engine.ipcMain, getMainWindow, log },
          {
            ...shellHandlers(shell),
            ...windowHandlers(engine, mainWindow!),
            ...desktop.handlers,
            ...files.handlers,
            ...browser.handlers,
            ...new Updates({ engine, isPackaged: () => shell.installation.isPackaged, log }).handlers,
            ...support.handlers,
          },
          {
            ...shellMessageHandlers(shell),
            ...windowMessageHandlers(engine, mainWindow!, log),
            ...browser.messageHandlers,
          },
        );
      },
    },
    ready: {
      menu: (shell) => installApplicationMenu(shell, mainWindow!),
      'microphone permissions': () => installMediaPermissions(engine.session),
      'media scheme': () => registerMediaProtocol(engine.protocol),
      'spell checker': ({ log }) => configureSpellChecker(engine, log.rememberLog),
      'draft partitions': () => browser.reapOrphanDraftPartitions(),
      'main window': () => mainWindow!.createWindow(),
      'memory governor': () => browser.governor.start(),
    },
    teardown: {
      terminals: () => desktop.endTerminals(),
      'memory governor': () => browser.governor.stop(),
      'preview watchers': () => files.closePreviewWatchers(),
      'browser runtime': () => browser.closeBrowserRuntime(),
    },
  });
  return { getMainWindow, backend, log: log.rememberLog, browser: browser! };
}
