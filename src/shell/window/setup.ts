/*
 * Wires the main window and the application menu to what start-up has prepared. The window gets
 * callbacks instead of values where the answer can change later. The menu comes second, since its
 * entries act on the window that the first function returns.
 */
import { pathToFileURL } from 'node:url';
import type { Menu } from '../../engine/contract.js';
import { recordSupportDiagnostic } from '../../support/index.js';
import { resolveRendererIndex } from '../backend/locations.js';
import type { Shell } from '../start/start-up.js';
import { buildApplicationMenu } from './application-menu.js';
import { MainWindow, type MainWindowOptions } from './main-window.js';

/** The main window on what start-up has fixed; it opens with `createWindow`. */
export function setUpMainWindow(
  shell: Shell,
  hooks: Pick<MainWindowOptions, 'host' | 'openExternalUrl' | 'copyImageFromUrl' | 'saveImageFromUrl'>,
): MainWindow {
  const { engine, home, devServer, installation, log, quit, progress, backend, support, buildCommit } = shell;
  return new MainWindow({
    ...hooks,
    engine,
    home,
    log: log.rememberLog,
    // Worked out anew at each call. pathToFileURL escapes what a URL can't hold as it is: a folder
    // 'My App' becomes 'My%20App'.
    getUiAddress: () =>
      devServer
        ? { url: devServer, isDevServer: true }
        : { url: pathToFileURL(resolveRendererIndex(installation)).href, isDevServer: false },
    // Read at each call; the plain value would stay as it was at setup.
    isAppQuitting: () => quit.isAppQuitting,
    holdClose: (event) => quit.holdWindowClose(event),
    // An exit code that is no safe integer is left out of the record instead of being stored as it
    // is. Without support the store is passed as null.
    recordCrash: (reason, exitCode) =>
      recordSupportDiagnostic(support?.supportDiagnosticsStore ?? null, 'RENDERER_CRASH', {
        message: `Desktop renderer ${reason}`,
        reason,
        processType: 'renderer',
        ...(Number.isSafeInteger(exitCode) ? { exitCode } : {}),
        appVersion: engine.app.getVersion(),
        buildCommit,
        platform: process.platform,
        arch: process.arch,
      }),
    broadcastBootProgress: () => progress.broadcastBootProgress(),
    // Nobody waits for the start, so its rejection has to end here in the log: the stack if there
    // is one, else the message, else the value itself.
    startBackend: () => {
      backend.startQuor().catch((error) => log.rememberLog(error?.stack || String(error?.message ?? error)));
    },
  });
}

export function installApplicationMenu({ engine }: Shell, window: MainWindow): void {
  const menu: Menu | null =
    process.platform === 'darwin'
      ? engine.Menu.buildFromTemplate(
          buildApplicationMenu({
            openSettings: () => window.ask('quor:open-settings'),
            openUpdates: () => window.ask('quor:open-updates'),
            closeFrontmost: () => window.closeFrontmost(),
            zoom: (change) => window.zoom(change),
          }),
        )
      : null;
  // Null takes the menu away, and its shortcuts with it, on every platform but macOS.
  engine.Menu.setApplicationMenu(menu);
}
