import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import type { SendToPage } from '../bridge/index.js';
import type { App, BrowserWindow, Engine } from '../engine/contract.js';
import { openSupportDiagnostics, recordSupportDiagnostic, type SupportDiagnostics } from '../support/index.js';
import { type Machine, thisMachine } from './backend/machine.js';
import type { Places } from './backend/places.js';
import { BackendSupervisor, type SupervisorOptions } from './backend/supervisor.js';
import { BootProgress } from './boot-progress.js';
import { DesktopLog } from './desktop-log.js';
import { FaultReporter } from './fault-report.js';
import { type InstallStamp, loadInstallStamp, reportInstallStamp } from './install-stamp.js';
import { LaunchAttributionRecord } from './launch-attribution.js';
import { applyGpuSwitches, detectRemoteDisplay, isWslEnvironment } from './platform.js';
import { QuitSequence, type Teardown } from './quit.js';
import { quorPaths, readAnalyticsIdentity, resolveQuorHome } from './quor-home.js';
import { loadTerminalLibrary } from './terminal-library.js';
import { APP_NAME } from './vendor.js';
import { readWindowsUserEnvVar } from './windows-registry.js';
import { ensureWslWindowsFonts } from './wsl-fonts.js';

const APP_USER_MODEL_ID = 'com.drovane.quor';
const LINK_SCHEME = 'quor';

/**
 * What other modules do at the end of the load, in this order and before the engine is ready: privileged schemes count
 * only then, and every channel has its handler before a page can call it.
 */
export const LOAD_STEPS = ['schemes', 'workbench', 'channels'] as const;
export type LoadSteps = Record<(typeof LOAD_STEPS)[number], (shell: Shell) => void>;

/** What happens once the engine is ready, in this order. Other modules fill all steps but the shell's own. */
export const READY_STEPS = [
  'protocol client',
  'menu',
  'microphone permissions',
  'media scheme',
  'fonts',
  'spell checker',
  'power listeners',
  'draft partitions',
  'main window',
  'memory governor',
  'activation',
] as const;
type ReadyStep = (typeof READY_STEPS)[number];
type OwnReadyStep = 'protocol client' | 'fonts' | 'power listeners' | 'activation';
export type ReadySteps = Record<Exclude<ReadyStep, OwnReadyStep>, (shell: Shell) => void>;

export interface Neighbours
  extends Pick<
    SupervisorOptions,
    'getWindowState' | 'ensureBrowserRuntimeServer' | 'scheduleSupportDiagnosticReconcile'
  > {
  getMainWindow(): BrowserWindow | null;
  load: LoadSteps;
  ready: ReadySteps;
  teardown: Omit<Teardown, 'support maintenance' | 'log' | 'backend'>;
}

/** Settled before anything of the user's is opened. */
interface Entry {
  readonly engine: Engine;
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
  readonly support: SupportDiagnostics | null;
}

interface Services {
  readonly places: Places;
  readonly log: DesktopLog;
  readonly progress: BootProgress;
  readonly backend: BackendSupervisor;
  readonly quit: QuitSequence;
}

/** What start-up has fixed for the life of the process. */
export interface Shell extends Entry, Home, Services {}

/**
 * The whole start-up, up to the moment when the engine gets ready; the rest follows by itself. A process that finds
 * another one running hands over its command line and ends: it loads, but opens no store, window or backend.
 */
export function startShell(engine: Engine, neighbours: Neighbours): Shell {
  const { app } = engine;
  const entry = enter(engine, neighbours.getMainWindow);
  const home = openHome(entry);
  setIdentity(app);
  const shell: Shell = { ...entry, ...home, ...buildServices(entry, home, neighbours) };

  for (const name of LOAD_STEPS) neighbours.load[name](shell);
  if (entry.hasSingleInstanceLock) app.once('ready', () => runReadySteps(shell, neighbours));
  app.on('before-quit', shell.quit.onQuitRequested);
  app.on('window-all-closed', () => {
    if (process.platform !== 'darwin') app.quit();
  });
  return shell;
}

function enter(engine: Engine, getMainWindow: Neighbours['getMainWindow']): Entry {
  const { app } = engine;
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
    engine,
    isPackaged: app.isPackaged && !app.defaultApp,
    isWsl,
    hasSingleInstanceLock,
    devServer: process.env.QUOR_DESKTOP_DEV_SERVER || null,
    terminalLibrary,
    attribution,
    send,
  };
}

function openHome({ engine, isPackaged, hasSingleInstanceLock }: Entry): Home {
  const { app, crashReporter } = engine;
  const installStamp = loadInstallStamp({ resourcesPath: app.resourcesPath, appRoot: app.getAppPath() });
  reportInstallStamp(installStamp, isPackaged);
  const buildCommit = installStamp?.commit ?? '';
  const home = resolveQuorHome({ readUserVariable: readWindowsUserEnvVar });
  const paths = quorPaths(home);
  const diagnostics = { diagnosticsRoot: paths.supportDiagnosticsRoot, appVersion: app.getVersion(), buildCommit };
  const support = hasSingleInstanceLock ? openSupportDiagnostics({ app, crashReporter, ...diagnostics }) : null;
  return { home, paths, installStamp, buildCommit, support };
}

function buildServices({ engine, isWsl, send }: Entry, settled: Home, neighbours: Neighbours): Services {
  const { app } = engine;
  const { home, paths, buildCommit, support } = settled;
  const appVersion = app.getVersion();
  const log = new DesktopLog(paths.desktopLog);
  const { rememberLog } = log;
  const readIdentity = () => readAnalyticsIdentity(home);
  const faults = new FaultReporter({ appVersion, buildCommit, readIdentity, log: rememberLog });
  const progress = new BootProgress({ log: rememberLog, broadcast: (state) => send('quor:boot-progress', state) });
  const places = placesOf(app, thisMachine(isWsl), paths.activeQuorRoot, rememberLog);
  const backend: BackendSupervisor = new BackendSupervisor({
    places,
    home,
    appVersion,
    buildCommit,
    log,
    progress,
    isAppQuitting: () => quit.isAppQuitting,
    getWindowState: neighbours.getWindowState,
    ensureBrowserRuntimeServer: neighbours.ensureBrowserRuntimeServer,
    reportBootFault: (reason, message) => faults.reportBootFault(reason, message),
    recordSupportDiagnostic: (kind, payload) =>
      recordSupportDiagnostic(support?.supportDiagnosticsStore ?? null, kind, payload),
    scheduleSupportDiagnosticReconcile: neighbours.scheduleSupportDiagnosticReconcile,
    sendBackendExit: (notice) => send('quor:backend-exit', notice),
  });
  const quit = new QuitSequence({
    app,
    getMainWindow: neighbours.getMainWindow,
    log: rememberLog,
    teardown: {
      ...neighbours.teardown,
      'support maintenance': () => support?.stopMaintenance(),
      log: () => log.flushDesktopLogBufferSync(),
      backend: () => backend.stopForQuit(),
    },
  });
  return { places, log, progress, backend, quit };
}

function runReadySteps(shell: Shell, { ready, getMainWindow }: Neighbours): void {
  const { engine, isWsl, log, send } = shell;
  const steps: Record<ReadyStep, (shell: Shell) => void> = {
    ...ready,
    'protocol client': () => registerQuorProtocolClient(engine.app, log.rememberLog),
    fonts: () => ensureWslWindowsFonts({ isWsl, log: log.rememberLog }),
    'power listeners': () => registerPowerResumeListeners(engine, () => send('quor:power-resume')),
    activation: () =>
      engine.app.on('activate', () => {
        const window = getMainWindow();
        if (!engine.BrowserWindow.getAllWindows().length) ready['main window'](shell);
        else if (window && !window.isDestroyed() && !window.isVisible()) presentWindow(window);
      }),
  };
  for (const name of READY_STEPS) steps[name](shell);
}

function overrideUserData(app: App): void {
  const folder = process.env.QUOR_DESKTOP_USER_DATA_DIR;
  if (!folder) return;
  // A failure ends the start: going on would touch the data that the user wanted left alone.
  mkdirSync(resolve(folder), { recursive: true });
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

function placesOf(app: App, machine: Machine, activeQuorRoot: string, log: (text: string) => void): Places {
  return {
    machine,
    get isPackaged() {
      return app.isPackaged && !app.defaultApp;
    },
    appRoot: app.getAppPath(),
    get resourcesPath() {
      return app.resourcesPath || null;
    },
    execPath: app.execPath,
    userData: app.getPath('userData'),
    homeFolder: homedir(),
    activeQuorRoot,
    log,
  };
}

/** Makes `quor://` links start this application, and in a development run not a bare engine. */
export function registerQuorProtocolClient(app: App, log: (text: string) => void): boolean {
  try {
    const folder = app.defaultApp ? app.argv[1] : undefined;
    return folder === undefined
      ? app.setAsDefaultProtocolClient(LINK_SCHEME)
      : app.setAsDefaultProtocolClient(LINK_SCHEME, app.execPath, [resolve(folder)]);
  } catch (error) {
    log(`Protocol registration failed: ${error instanceof Error ? error.message : error}`);
    return false;
  }
}

/** A sleep can silently drop the page's connection to the backend. */
function registerPowerResumeListeners({ powerMonitor }: Engine, sendPowerResume: () => void): void {
  try {
    powerMonitor.on('resume', sendPowerResume);
    powerMonitor.on('unlock-screen', sendPowerResume);
  } catch {
    // Some desktops have no such events; the page then finds out by itself.
  }
}

function presentWindow(window: BrowserWindow | null): void {
  if (!window || window.isDestroyed()) return;
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}
