/*
 * Assembles the running application from the engine, the early shell and the hooks that other
 * modules hand in. The services are built first and merged into one shell object, which each load
 * step then receives at once and each ready step after the engine's "ready" event. Both lists of
 * names fix the order in which their steps run, whatever the order of the keys in the records.
 * Quit requests go to the quit sequence, whose teardown combines the hooks with steps for the log,
 * the support maintenance and the backend built here.
 */
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { errorText } from '../../base/text.js';
import type { App, BrowserWindow, Engine } from '../../engine/contract.js';
import { recordSupportDiagnostic } from '../../support/index.js';
import { BootProgress } from '../backend/boot-progress.js';
import type { Installation } from '../backend/installation.js';
import { type Machine, thisMachine } from '../backend/machine.js';
import { BackendSupervisor, type SupervisorOptions } from '../backend/supervisor.js';
import { DesktopLog } from '../desktop-log.js';
import { FaultReporter } from '../fault-report.js';
import { readAnalyticsIdentity } from '../quor-home.js';
import { type EarlyShell, presentWindow } from './early-shell.js';
import { QuitSequence, type Teardown } from './quit.js';
import { ensureWslWindowsFonts } from './wsl-fonts.js';

const LINK_SCHEME = 'quor';

/**
 * What other modules do at the end of the load, in this order and before the engine is ready: privileged schemes count
 * only then, and every channel has its handler before a page can call it.
 */
export const LOAD_STEPS = ['schemes', 'workbench', 'channels'] as const;
/**
 * A record over the list's names, so a name added to the list without a function to run for it
 * fails to compile.
 */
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
/**
 * Steps that runReadySteps supplies itself. A new name in READY_STEPS that is not added here
 * becomes a required hook for the other modules.
 */
type OwnReadyStep = 'protocol client' | 'fonts' | 'power listeners' | 'activation';
export type ReadySteps = Record<Exclude<ReadyStep, OwnReadyStep>, (shell: Shell) => void>;

export interface ShellHooks
  extends Pick<
    SupervisorOptions,
    'getWindowState' | 'ensureBrowserRuntimeServer' | 'scheduleSupportDiagnosticReconcile' | 'onBackendGone'
  > {
  getMainWindow(): BrowserWindow | null;
  load: LoadSteps;
  ready: ReadySteps;
  /**
   * The three names left out are filled in by buildServices, which holds the objects they end.
   */
  teardown: Omit<Teardown, 'support maintenance' | 'log' | 'backend'>;
}

interface Services {
  readonly installation: Installation;
  readonly log: DesktopLog;
  readonly progress: BootProgress;
  readonly backend: BackendSupervisor;
  readonly quit: QuitSequence;
}

/** What start-up has fixed for the life of the process. */
export interface Shell extends EarlyShell, Services {
  readonly engine: Engine;
}

/** The start-up's second half, up to the moment when the engine gets ready; the rest follows by itself. */
export function startShell(engine: Engine, earlyShell: EarlyShell, hooks: ShellHooks): Shell {
  const { app } = engine;
  // Later spreads win: a service would replace a field of the same name from the early shell.
  const shell: Shell = { engine, ...earlyShell, ...buildServices(engine, earlyShell, hooks) };

  // Runs within this call, and nothing catches here: a load step that throws keeps the "ready" and
  // quit listeners below from being attached.
  for (const name of LOAD_STEPS) hooks.load[name](shell);
  // A process without the single-instance lock still runs the load steps and listens for quits,
  // but none of the ready steps, so it opens no main window. The listener must be attached before
  // the event, because `once` does not replay one that has passed.
  if (earlyShell.hasSingleInstanceLock) app.once('ready', () => runReadySteps(shell, hooks));
  app.on('before-quit', shell.quit.onQuitRequested);
  // On macOS the process goes on without windows, and the activation step can open one again.
  // Elsewhere this quit passes through the "before-quit" listener above.
  app.on('window-all-closed', () => {
    if (process.platform !== 'darwin') app.quit();
  });
  return shell;
}

/**
 * Creates the services in the order of their dependencies. Only the backend and the quit sequence
 * need each other: the backend asks whether a quit has begun, and the teardown stops the backend.
 * Closures on both sides bridge that.
 */
function buildServices({ app }: Engine, earlyShell: EarlyShell, hooks: ShellHooks): Services {
  const { isWsl, send, home, paths, buildCommit, support } = earlyShell;
  const appVersion = app.getVersion();
  const log = new DesktopLog(paths.desktopLog);
  // Handed on below as a bare function, so it has to work without being called on the log object.
  const { rememberLog } = log;
  const readIdentity = () => readAnalyticsIdentity(home);
  const faults = new FaultReporter({ appVersion, buildCommit, readIdentity, log: rememberLog });
  const progress = new BootProgress({ log: rememberLog, broadcast: (state) => send('quor:boot-progress', state) });
  const installation = installationOf(app, thisMachine(isWsl), paths.activeQuorRoot, rememberLog);
  const backend: BackendSupervisor = new BackendSupervisor({
    installation,
    home,
    appVersion,
    buildCommit,
    log,
    progress,
    // `quit` is declared further down, so it may be read only when this is called later. A call
    // from within the supervisor's constructor would throw a ReferenceError.
    isAppQuitting: () => quit.isAppQuitting,
    getWindowState: hooks.getWindowState,
    ensureBrowserRuntimeServer: hooks.ensureBrowserRuntimeServer,
    reportBootFault: (reason, message) => faults.reportBootFault(reason, message),
    recordSupportDiagnostic: (kind, payload) =>
      recordSupportDiagnostic(support?.supportDiagnosticsStore ?? null, kind, payload),
    scheduleSupportDiagnosticReconcile: hooks.scheduleSupportDiagnosticReconcile,
    onBackendGone: hooks.onBackendGone,
    sendBackendExit: (notice) => send('quor:backend-exit', notice),
  });
  const quit = new QuitSequence({
    app,
    getMainWindow: hooks.getMainWindow,
    log: rememberLog,
    teardown: {
      ...hooks.teardown,
      'support maintenance': () => support?.stopMaintenance(),
      // Synchronous, because the teardown calls its steps one after another and waits for no
      // promise.
      log: () => log.flushDesktopLogBufferSync(),
      backend: () => backend.stopForQuit(),
    },
  });
  return { installation, log, progress, backend, quit };
}

/**
 * Nothing here catches, so a step that throws cancels those after it. The shell's own steps for
 * links, fonts and power events therefore handle their failures themselves.
 */
function runReadySteps(shell: Shell, { ready, getMainWindow }: ShellHooks): void {
  const { engine, isWsl, log, send } = shell;
  const steps: Record<ReadyStep, (shell: Shell) => void> = {
    ...ready,
    'protocol client': () => registerQuorProtocolClient(engine.app, log.rememberLog),
    fonts: () => ensureWslWindowsFonts({ isWsl, log: log.rememberLog }),
    'power listeners': () => registerPowerResumeListeners(engine, () => send('quor:power-resume')),
    // Only attaches the listener. As the last step it comes after the main window's first
    // creation, so an early activation can't open a second one.
    activation: () =>
      engine.app.on('activate', () => {
        // Asked anew each time, since the window may have been closed or replaced since the last
        // activation.
        const window = getMainWindow();
        // Runs the main window step again, so that step must bear being run more than once. With
        // one hidden main window the count is 1, and the window is shown instead; if only other
        // windows are left, nothing happens.
        if (!engine.BrowserWindow.getAllWindows().length) ready['main window'](shell);
        else if (window && !window.isDestroyed() && !window.isVisible()) presentWindow(window);
      }),
  };
  for (const name of READY_STEPS) steps[name](shell);
}

/**
 * The getters ask the engine at each read, while the plain fields are fixed by this call: a later
 * change of the user data path would not show here.
 */
function installationOf(app: App, machine: Machine, activeQuorRoot: string, log: (text: string) => void): Installation {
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
    // In a development run the first argument names the application's folder. With `.` as that
    // argument, the system gets the engine's executable plus the absolute folder, since a link may
    // be opened from any working directory. Without an argument the plain registration is used.
    const folder = app.defaultApp ? app.argv[1] : undefined;
    return folder === undefined
      ? app.setAsDefaultProtocolClient(LINK_SCHEME)
      : app.setAsDefaultProtocolClient(LINK_SCHEME, app.execPath, [resolve(folder)]);
  } catch (error) {
    log(`Protocol registration failed: ${errorText(error)}`);
    return false;
  }
}

/** A sleep can silently drop the page's connection to the backend. */
function registerPowerResumeListeners({ powerMonitor }: Engine, sendPowerResume: () => void): void {
  // One sleep can bring both events, and then the page is told twice. If the first registration
  // throws, the second is not tried.
  try {
    powerMonitor.on('resume', sendPowerResume);
    powerMonitor.on('unlock-screen', sendPowerResume);
  } catch {
    // Some desktops have no such events; the page then finds out by itself.
  }
}
