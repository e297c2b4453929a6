import { findProgram } from '../../base/programs.js';
import { isWindowsBinaryPathInWsl } from '../platform.js';
import { type Machine, pathsOf } from './machine.js';

/** In order of preference. Newer versions lack prebuilt forms of some of the backend's native dependencies. */
const WINDOWS_VERSIONS = ['3.11', '3.12', '3.13'];

/** An existing file for a command name or path; whether it may be executed is not tested. */
export function findOnPath(command: string, machine: Machine): string | null {
  if (!command) return null;
  const { platform, env, isWsl, fileExists } = machine;
  const path = pathsOf(platform);
  const isPath =
    path.isAbsolute(command) || command.includes(path.sep) || (platform === 'win32' && command.includes('/'));
  if (isPath) return fileExists(command) && !isWindowsBinaryPathInWsl(command, { isWsl }) ? command : null;

  return findProgram(command, { env, platform, isProgram: fileExists });
}

/** The interpreter for a source tree: the user's choice, the tree's own environment, then the system's. */
export function findPythonForRoot(root: string, machine: Machine): string | null {
  const { platform, env, fileExists } = machine;
  const chosen = env.QUOR_DESKTOP_PYTHON;
  if (chosen && fileExists(chosen)) return chosen;
  const inside = platform === 'win32' ? ['Scripts', 'python.exe'] : ['bin', 'python'];
  const own = ['.venv', 'venv'].map((folder) => pathsOf(platform).join(root, folder, ...inside)).find(fileExists);
  return own ?? findSystemPython(machine);
}

/**
 * On Windows a `python.exe` from the search path is never taken: it may be the store's redirector, which opens a store
 * window in place of running.
 */
export function findSystemPython(machine: Machine): string | null {
  if (machine.platform !== 'win32') return findOnPath('python3', machine) ?? findOnPath('python', machine);
  return registeredPython(machine) ?? installedPython(machine) ?? launcherPython(machine);
}

function registeredPython({ run, fileExists }: Machine): string | null {
  for (const hive of ['HKLM', 'HKCU']) {
    for (const version of WINDOWS_VERSIONS) {
      const key = `${hive}\\SOFTWARE\\Python\\PythonCore\\${version}\\InstallPath`;
      const folder = outputOf(run, 'reg', ['query', key, '/ve', '/reg:64']).match(/REG_SZ[ \t]+(.*\S)/)?.[1];
      const python = folder && pathsOf('win32').join(folder, 'python.exe');
      if (python && fileExists(python)) return python;
    }
  }
  return null;
}

function installedPython({ env, fileExists }: Machine): string | null {
  const path = pathsOf('win32');
  const parents = [env.ProgramFiles || 'C:\\Program Files'];
  if (env.LOCALAPPDATA) parents.push(path.join(env.LOCALAPPDATA, 'Programs', 'Python'));
  for (const version of WINDOWS_VERSIONS) {
    const folder = `Python${version.replace('.', '')}`;
    const python = parents.map((parent) => path.join(parent, folder, 'python.exe')).find(fileExists);
    if (python) return python;
  }
  return null;
}

function launcherPython(machine: Machine): string | null {
  const launcher = findOnPath('py.exe', machine);
  if (!launcher) return null;
  for (const version of WINDOWS_VERSIONS) {
    const args = [`-${version}`, '-c', 'import sys; print(sys.executable)'];
    const python = outputOf(machine.run, launcher, args).trim();
    if (python && machine.fileExists(python)) return python;
  }
  return null;
}

function outputOf(run: Machine['run'], command: string, args: string[]): string {
  try {
    return run(command, args);
  } catch {
    // No such key, version or program: the search goes on with the next.
    return '';
  }
}
