/*
 * Builds machines and installations in memory, so that searches for any platform can be tested on
 * any host. Questions about files and commands are answered from the lists a test passes in, and
 * log lines are collected for it to read. Both builders spread the remaining options last, so a
 * test can replace any default.
 */
import type { Installation } from '../../../src/shell/backend/installation.js';
import type { Machine } from '../../../src/shell/backend/machine.js';

export interface FakeMachineOptions extends Partial<Machine> {
  /** Regular files; the folders above them exist too. */
  files?: string[];
  folders?: string[];
  /** Outputs by command line; any other command fails. */
  outputs?: Record<string, string>;
}

/** Another computer, as far as the searches can tell. */
export function fakeMachine({ files = [], folders = [], outputs = {}, ...rest }: FakeMachineOptions): Machine {
  return {
    platform: 'linux',
    env: {},
    isWsl: false,
    fileExists: (path) => files.includes(path),
    // A listed file proves a folder only if a separator follows the prefix: `/a/bc` does not make
    // `/a/b` exist.
    directoryExists: (path) =>
      folders.includes(path) || files.some((file) => /^[\\/]/.test(file.slice(path.length)) && file.startsWith(path)),
    run: (command, args) => {
      // The key is the command and its arguments joined by single spaces, so it must match the
      // call exactly.
      const output = outputs[[command, ...args].join(' ')];
      if (output === undefined) throw new Error('exit status 1');
      return output;
    },
    canStartQuorBackend: (python) => !!python,
    ...rest,
  };
}

export function fakePlaces(machine: Machine, rest: Partial<Installation> = {}): Installation & { lines: string[] } {
  const lines: string[] = [];
  // Only win32 gets Windows paths; a darwin machine gets the same ones as linux.
  const windows = machine.platform === 'win32';
  return {
    machine,
    isPackaged: false,
    appRoot: windows ? 'C:\\repo\\apps\\desktop' : '/repo/apps/desktop',
    resourcesPath: null,
    execPath: windows ? 'C:\\Program Files\\Quor\\Quor.exe' : '/opt/quor/quor',
    userData: '/nowhere/user-data',
    homeFolder: windows ? 'C:\\Users\\Ada' : '/home/ada',
    activeQuorRoot: windows ? 'C:\\Users\\Ada\\quor-agent' : '/home/ada/.quor/quor-agent',
    log: (text) => lines.push(text),
    lines,
    ...rest,
  };
}
