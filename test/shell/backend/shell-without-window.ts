/*
 * Builds the surroundings that a backend start needs, in a temporary folder, and hands a test the
 * supervisor together with arrays that record its callbacks. A local HTTP server takes the place
 * of the reporting service and keeps the parsed bodies, so a test sees what would have been sent.
 * The environment object is shared by the installation, the progress and the fault reporter, so a
 * test that changes it must do so before the start that should see it. Cleanup stops the
 * supervisor first and then kills the processes that still carry this home in their environment.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { BackendExit, BootProgressState } from '../../../src/bridge/index.js';
import { BootProgress } from '../../../src/shell/backend/boot-progress.js';
import type { Installation } from '../../../src/shell/backend/installation.js';
import { type Machine, thisMachine } from '../../../src/shell/backend/machine.js';
import { BackendSupervisor, type SupervisorOptions } from '../../../src/shell/backend/supervisor.js';
import { DesktopLog } from '../../../src/shell/desktop-log.js';
import { FaultReporter } from '../../../src/shell/fault-report.js';
import { PYTHON } from '../../harness/python.js';

/**
 * Resolved from the working directory, so the tests have to be run from the root of the
 * repository.
 */
export const DEV_BACKEND = join(process.cwd(), 'dev', 'backend');
export const RUNTIME_TOKEN = 'runtime-token-0123456789-0123456789-0123456';

/** Removed at the very end, since a log may write to them until then. */
const folders: string[] = [];
// An exit handler gets no further turn of the event loop, hence the synchronous removal; `force`
// lets a folder pass that is already gone.
process.once('exit', () => {
  for (const folder of folders) rmSync(folder, { recursive: true, force: true });
});

export interface ShellSetup extends Partial<SupervisorOptions> {
  /** Commands that the stand-in backend runs before it listens. */
  commands?: object[];
  env?: NodeJS.ProcessEnv;
}

/** Everything that the backend's start needs, with a real log and real fault reports, but no window. */
export async function shellWithoutWindow(t: TestContext, { commands = [], env = {}, ...options }: ShellSetup = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'quor-shell-'));
  folders.push(folder);
  const home = join(folder, 'home');
  mkdirSync(home);

  const reports: { errorCode: string; properties: { message: string } }[] = [];
  const vendor = createServer((request, response) => {
    let body = '';
    request.on('data', (chunk) => {
      body += chunk;
    });
    request.on('end', () => {
      reports.push(JSON.parse(body));
      response.end('{}');
    });
  });
  // Port 0 lets the system choose a free port, which is known only once the server listens; the
  // URL below depends on this wait.
  await new Promise<void>((resolve) => vendor.listen(0, '127.0.0.1', resolve));
  const vendorUrl = `http://127.0.0.1:${(vendor.address() as AddressInfo).port}`;

  // Later entries win: the harness overrides what the test process inherited, and a test's own
  // `env` overrides both.
  const machine: Machine = {
    ...thisMachine(false),
    env: {
      ...process.env,
      QUOR_DESKTOP_QUOR_ROOT: DEV_BACKEND,
      QUOR_DESKTOP_PYTHON: PYTHON,
      QUOR_DESKTOP_CWD: folder,
      QUOR_DEV_BACKEND: JSON.stringify(commands),
      PYTHONDONTWRITEBYTECODE: '1',
      QUOR_SERVER_BASE: vendorUrl,
      ...env,
    },
  };
  const log = new DesktopLog(join(home, 'logs', 'desktop.log'));
  const installation: Installation = {
    machine,
    isPackaged: false,
    appRoot: join(folder, 'app', 'desktop'),
    resourcesPath: null,
    execPath: process.execPath,
    userData: folder,
    homeFolder: folder,
    activeQuorRoot: join(home, 'quor-agent'),
    log: log.rememberLog,
  };
  const states: BootProgressState[] = [];
  const diagnostics: Record<string, unknown>[] = [];
  const notices: BackendExit[] = [];
  const progress = new BootProgress({
    log: log.rememberLog,
    broadcast: (state) => states.push(state),
    env: machine.env,
  });
  const faults = new FaultReporter({
    appVersion: '1.2.3',
    buildCommit: 'abcdef0',
    readIdentity: () => ({}),
    log: log.rememberLog,
    env: machine.env,
  });
  // An object rather than a boolean, so that a test can flip the flag after the supervisor has
  // been built.
  const quit = { requested: false };
  const backend = new BackendSupervisor({
    installation,
    home,
    appVersion: '1.2.3',
    buildCommit: 'abcdef0',
    log,
    progress,
    isAppQuitting: () => quit.requested,
    getWindowState: () => ({ isFullscreen: false, nativeOverlayWidth: 128, windowButtonPosition: null }),
    ensureBrowserRuntimeServer: async () => ({ url: 'http://127.0.0.1:1/rpc', token: RUNTIME_TOKEN }),
    reportBootFault: (reason, message) => faults.reportBootFault(reason, message),
    recordSupportDiagnostic: (_kind, payload) => diagnostics.push(payload),
    scheduleSupportDiagnosticReconcile: () => {},
    onBackendGone: () => {},
    sendBackendExit: (notice) => notices.push(notice),
    ...options,
  });

  // Killing comes after the polite stop, for children that ignore it. Open connections are closed
  // before the server, because `close` calls back only when none is left.
  t.after(async () => {
    backend.stopForQuit();
    for (const id of backendsOf(home)) kill(id);
    vendor.closeAllConnections();
    await new Promise((resolve) => vendor.close(resolve));
  });
  return { backend, folder, home, log, installation, progress, states, diagnostics, notices, reports, quit };
}

/** The ids of the processes that were started for this Quor home. */
export function backendsOf(home: string): number[] {
  // Needs Linux. The entries in `environ` are separated by NUL, and a whole entry is compared, so
  // the home `/tmp/a/home` doesn't match `/tmp/a/home2`.
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .filter((id) => {
      try {
        return readFileSync(`/proc/${id}/environ`, 'utf8').split('\0').includes(`QUOR_HOME=${home}`);
      } catch {
        // Gone meanwhile, or not ours to look at.
        return false;
      }
    })
    .map(Number);
}

function kill(id: number): void {
  try {
    process.kill(id, 'SIGKILL');
  } catch {
    // It has just ended by itself.
  }
}
