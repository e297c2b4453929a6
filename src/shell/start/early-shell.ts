import { resolve } from 'node:path';
import { makeFolder } from '../../base/files.js';
import type { SendToPage } from '../../bridge/index.js';
import type { App, BrowserWindow, Engine } from '../../engine/contract.js';
import {
  openSupportAttachments,
  openSupportDiagnostics,
  type SupportAttachmentStore,
  type SupportDiagnostics,
} from '../../support/index.js';
import { applyGpuSwitches, detectRemoteDisplay, isWslEnvironment } from '../platform.js';
import { quorPaths, resolveQuorHome } from '../quor-home.js';
import { loadTerminalLibrary } from '../terminal/terminal-library.js';
import { APP_NAME } from '../vendor.js';
import { readWindowsUserEnvVar } from '../windows-registry.js';
import { type InstallStamp, loadInstallStamp, reportInstallStamp } from './install-stamp.js';
import { LaunchAttributionRecord } from './launch-attribution.js';

const APP_USER_MODEL_ID = 'com.drovane.quor';

/** What a start needs before Chromium's own, which takes longer than loading all the rest. */
type StartingEngine = Pick<Engine, 'app' | 'crashReporter'>;

/** Settled before anything of the user's is opened. */
interface Entry {
  /** False also for a bare engine that was handed the application's folder, whatever its executable is called. */
  readonly isPackaged: boolean;
  readonly isWsl: boolean;
  readonly hasSingleInstanceLock: boolean;
  /** The address of a development server that serves the UI, or null. */
  readonly devServer: string | null;
  readonly terminalLibrary: unknown;
  readonly attribution: LaunchAttributionRecord;
  /** Reaches the main window's page, or nobody. */
  readonly send: SendToPage;
}

interface Home {
  readonly home: string;
  readonly paths: ReturnType<typeof quorPaths>;
  readonly installStamp: InstallStamp | null;
  /** The revision that the build was made from; empty when unknown. */
  readonly buildCommit: string;
  /** Null without the single-instance lock. */
  readonly support: (SupportDiagnostics & { supportAttachmentStore: SupportAttachmentStore }) | null;
}

export interface EarlyShell extends Entry, Home {}

/**
 * The first half of the start. A process that finds another one running hands over its command line and ends: it opens
 * no store, window or backend.
 */
export function startEarlyShell(engine: StartingEngine, getMainWindow: () => BrowserWindow | null): EarlyShell {
  const entry = enter(engine.app, getMainWindow);
  const home = openHome(engine, entry);
  setIdentity(engine.app);
  return { ...entry, ...home };
}

function enter(app: App, getMainWindow: () => BrowserWindow | null): Entry {
  const send: SendToPage = (channel, ...payload) => {
    const window = getMainWindow();
    if (!window || window.isDestroyed() || window.webContents.isDestroyed()) return;
    window.webContents.send(channel, ...payload);
  };
  const terminalLibrary = loadTerminalLibrary(app.resourcesPath || null);
  // The lock and everything stored belong to the user-data folder.
  overrideUserData(app);
  const isWsl = isWslEnvironment();
  const attribution = new LaunchAttributionRecord({
    argv: app.argv,
    onUpdate: (current) => send('quor:launch-attribution-updated', current),
  });
  app.on('open-url', (event, url) => {
    event.preventDefault();
    attribution.updateLaunchAttribution([url]);
  });
  const hasSingleInstanceLock = takeSingleInstanceLock(app, (argv) => {
    attribution.updateLaunchAttribution(argv);
    presentWindow(getMainWindow());
  });
  applyGpuSwitches(app, { remoteDisplay: detectRemoteDisplay(), isWsl });
  return {
    isPackaged: app.isPackaged && !app.defaultApp,
    isWsl,
    hasSingleInstanceLock,
    devServer: process.env.QUOR_DESKTOP_DEV_SERVER || null,
    terminalLibrary,
    attribution,
    send,
  };
}

function openHome({ app, crashReporter }: StartingEngine, { isPackaged, hasSingleInstanceLock }: Entry): Home {
  const installStamp = loadInstallStamp({ resourcesPath: app.resourcesPath, appRoot: app.getAppPath() });
  reportInstallStamp(installStamp, isPackaged);
  const buildCommit = installStamp?.commit ?? '';
  const home = resolveQuorHome({ readUserVariable: readWindowsUserEnvVar });
  const paths = quorPaths(home);
  const diagnostics = { diagnosticsRoot: paths.supportDiagnosticsRoot, appVersion: app.getVersion(), buildCommit };
  const staging = { rootDir: paths.supportAttachmentsStagingRoot, anchorDir: home };
  const support = hasSingleInstanceLock
    ? {
        supportAttachmentStore: openSupportAttachments(staging),
        ...openSupportDiagnostics({ app, crashReporter, ...diagnostics }),
      }
    : null;
  return { home, paths, installStamp, buildCommit, support };
}

function overrideUserData(app: App): void {
  const folder = process.env.QUOR_DESKTOP_USER_DATA_DIR;
  if (!folder) return;
  // A failure ends the start: going on would touch the data that the user wanted left alone.
  makeFolder(resolve(folder));
  app.setPath('userData', resolve(folder));
}

function takeSingleInstanceLock(app: App, onSecondInstance: (argv: string[]) => void): boolean {
  const taken = app.requestSingleInstanceLock();
  if (taken) app.on('second-instance', (_event, argv) => onSecondInstance(argv));
  else app.quit();
  return taken;
}

function setIdentity(app: App): void {
  app.setName(APP_NAME);
  // Windows takes the title and icon of notifications from it.
  if (process.platform === 'win32') app.setAppUserModelId(APP_USER_MODEL_ID);
  app.setAboutPanelOptions({ applicationName: APP_NAME, copyright: 'Copyright © Drovane. All rights reserved.' });
}

export function presentWindow(window: BrowserWindow | null): void {
  if (!window || window.isDestroyed()) return;
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}
