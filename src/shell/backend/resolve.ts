/*
 * Chooses which Python backend the shell is to run and describes the choice as plain data;
 * spawning is left to the caller. A candidate needs a source root, an interpreter and a passed
 * import probe, else its builder returns null and the next one is tried. When none is left, the
 * result is a `backend-missing` descriptor instead of an exception, and `ensureRuntime` turns that
 * into an error. The dashboard arguments are fixed in the descriptor, the port among them, so it
 * fits only the start that it was resolved for.
 */
import { PRODUCT_SITE } from '../vendor.js';
import { type Installation, isQuorSourceRoot, pathFromEnv, sourceRepoRoot } from './installation.js';
import { pathsOf } from './machine.js';
import { createPackagedBackendEnv } from './packaged.js';
import type { ProbeFailure } from './probe.js';
import { findPythonForRoot } from './python.js';

const DEVELOPMENT_START_COMMAND = 'npm start';

/** What the backend's start spawns. */
export interface RunnableBackend {
  kind: 'python';
  label: string;
  command: string;
  args: string[];
  env: Record<string, string>;
  root: string;
  bootstrap: false;
  shell: false;
}
/**
 * `kind` tells the two shapes apart; `isPackaged` later picks the error text.
 */
export interface MissingBackend {
  kind: 'backend-missing';
  label: string;
  command: null;
  args: string[];
  env: Record<string, string>;
  bootstrap: false;
  shell: false;
  isPackaged: boolean;
  platform: string;
}
export type BackendDescriptor = RunnableBackend | MissingBackend;

/**
 * The first usable of: the root that the user names (in packaged builds too), the packaged backend, the development
 * checkout. Blocks while the candidates are probed, at most 5 s each.
 */
export function resolveQuorBackend(dashboardArgs: string[], installation: Installation): BackendDescriptor {
  const { machine, isPackaged } = installation;
  const fromSource = (root: string) =>
    isQuorSourceRoot(root, machine)
      ? createPythonBackend(root, `Quor source at ${root}`, dashboardArgs, installation)
      : null;
  // A named root that turns out unusable doesn't end the search: its null falls through to the
  // next candidate.
  const explicitRoot = pathFromEnv('QUOR_DESKTOP_QUOR_ROOT', machine);
  return (
    (explicitRoot && fromSource(explicitRoot)) ||
    createBundledBackend(dashboardArgs, installation) ||
    (!isPackaged && fromSource(sourceRepoRoot(installation))) || {
      kind: 'backend-missing',
      label: 'Quor backend not found',
      command: null,
      args: dashboardArgs,
      env: {},
      bootstrap: false,
      shell: false,
      isPackaged,
      platform: machine.platform,
    }
  );
}

/**
 * Expects a root that the caller has already checked. Without an interpreter it gives null and
 * logs nothing itself.
 */
export function createPythonBackend(
  root: string,
  label: string,
  dashboardArgs: string[],
  installation: Installation,
): RunnableBackend | null {
  const { machine, log } = installation;
  const python = findPythonForRoot(root, machine);
  if (!python) return null;
  const inherited = machine.env.PYTHONPATH;
  // The root comes first, so its modules win over inherited ones of the same name: `/src/quor` and
  // an inherited `/opt/lib` give `/src/quor:/opt/lib` on Linux. The probe gets this same
  // environment, so it tests the imports that the real start will make.
  const env = {
    PYTHONPATH: inherited ? root + pathsOf(machine.platform).delimiter + inherited : root,
    QUOR_INSTALL_METHOD: 'dev',
  };
  const onFailure = (failure: ProbeFailure) =>
    log(`${label} import probe failed: ${failure.stderr || failure.message}`);
  if (!machine.canStartQuorBackend(python, { env, onFailure })) {
    log(`Ignoring ${label}: backend import probe failed for ${python}`);
    return null;
  }
  return runnable(label, python, dashboardArgs, env, root);
}

/**
 * The interpreter and source among the application's resources. As the last candidate of a packaged build it passes a
 * probe that ran out of time: a slow first start (cold disk, virus scan) is no broken install.
 */
export function createBundledBackend(dashboardArgs: string[], installation: Installation): RunnableBackend | null {
  const { machine, resourcesPath, log } = installation;
  // `isPackaged` isn't asked here, so a development run that has a resources path tries this
  // candidate before its checkout.
  if (!resourcesPath) return null;
  const path = pathsOf(machine.platform);
  // In order of preference: with both files present `bin/python3.11` is taken, and with neither
  // the candidate is dropped.
  const programs = machine.platform === 'win32' ? ['python.exe'] : ['bin/python3.11', 'bin/python3'];
  const python = programs.map((program) => path.join(resourcesPath, 'python', program)).find(machine.fileExists);
  const root = path.join(resourcesPath, 'quor-src');
  if (!python || !isQuorSourceRoot(root, machine)) return null;
  const env = createPackagedBackendEnv(root, machine.env.PYTHONPATH, path.delimiter);
  const onFailure = ({ timedOut, stderr, message }: ProbeFailure) =>
    log(`bundled backend import probe ${timedOut ? 'timed out (proceeding)' : 'failed'}: ${stderr || message}`);
  if (!machine.canStartQuorBackend(python, { env, onFailure, allowTimeoutPass: true })) {
    log(`Ignoring bundled backend: import probe failed for ${python}`);
    return null;
  }
  return runnable('bundled Quor backend', python, dashboardArgs, env, root);
}

function runnable(
  label: string,
  command: string,
  dashboardArgs: string[],
  env: Record<string, string>,
  root: string,
): RunnableBackend {
  // `-P` keeps Python from putting the working directory on the module path, where a stray
  // `quor_cli` folder would shadow the real package; interpreters before 3.11 reject the flag. The
  // dashboard arguments must follow the module name, or Python would read them as its own options.
  const args = ['-P', '-m', 'quor_cli.main', ...dashboardArgs];
  return { kind: 'python', label, command, args, env, root, bootstrap: false, shell: false };
}

export function missingBackendError(isPackaged: boolean): Error {
  return new Error(
    isPackaged
      ? `Quor 后端资源缺失或已损坏（安装包不完整）。请从 ${PRODUCT_SITE} 重新下载并安装 Quor。`
      : `未找到 Quor 后端。开发模式请设置 QUOR_DESKTOP_QUOR_ROOT 指向源码检出（或在仓库内运行 ${DEVELOPMENT_START_COMMAND}）后重启。`,
  );
}

export interface RuntimeHooks {
  /** Makes every later start fail with the same error until the user asks for another try. */
  latch(error: Error): void;
  advance(phase: string, message: string, progress: number): Promise<void>;
}

export async function ensureRuntime(descriptor: BackendDescriptor, hooks: RuntimeHooks): Promise<RunnableBackend> {
  if (descriptor.kind === 'backend-missing') {
    const error = missingBackendError(descriptor.isPackaged);
    // The latch gets the very error that is thrown, so later requests report the same failure as
    // this start.
    hooks.latch(error);
    throw error;
  }
  // Lies between the supervisor's 28 before resolving and its 84 before the spawn. An aborted
  // start rejects here.
  await hooks.advance('runtime.external', `Using ${descriptor.label}`, 32);
  return descriptor;
}
