import { execFileSync } from 'node:child_process';
import { type PlatformPath, posix, win32 } from 'node:path';
import { directoryExists, fileExists } from '../../base/files.js';
import { hiddenWindowsChildOptions } from '../windows-child.js';
import type { ProgramRunner } from '../windows-registry.js';
import { canStartQuorBackend } from './probe.js';

/** What the searches for a backend ask of the computer; handing in another one plays another system. */
export interface Machine {
  readonly platform: NodeJS.Platform;
  readonly env: NodeJS.ProcessEnv;
  readonly isWsl: boolean;
  fileExists(path: string): boolean;
  directoryExists(path: string): boolean;
  /** Runs a program to its end and answers its standard output; throws when it fails. */
  readonly run: ProgramRunner;
  readonly canStartQuorBackend: typeof canStartQuorBackend;
}

export function thisMachine(isWsl: boolean): Machine {
  return {
    platform: process.platform,
    env: process.env,
    isWsl,
    fileExists,
    directoryExists,
    canStartQuorBackend,
    run: (command, args) =>
      execFileSync(command, args, {
        ...hiddenWindowsChildOptions({}),
        encoding: 'utf8',
        stdio: ['ignore', 'pipe', 'ignore'],
      }),
  };
}

export function pathsOf(platform: NodeJS.Platform): PlatformPath {
  return platform === 'win32' ? win32 : posix;
}
