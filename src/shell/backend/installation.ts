import type { Machine } from './machine.js';
import { pathsOf } from './machine.js';

/** Where things lie for this run of the shell. Nothing here is cached: each call looks again. */
export interface Installation {
  readonly machine: Machine;
  readonly isPackaged: boolean;
  /** The application's own folder or archive. */
  readonly appRoot: string;
  /** A packaged build's interpreter and backend source lie here. */
  readonly resourcesPath: string | null;
  readonly execPath: string;
  readonly userData: string;
  /** The user's home folder. */
  readonly homeFolder: string;
  /** The copy of the backend in the Quor home; only version information looks there. */
  readonly activeQuorRoot: string;
  log(text: string): void;
}

/** In a development run this is the source checkout. */
export function sourceRepoRoot(installation: Installation): string {
  return pathsOf(installation.machine.platform).resolve(installation.appRoot, '..', '..');
}

export function isQuorSourceRoot(root: string, machine: Machine): boolean {
  return (
    machine.directoryExists(root) && machine.fileExists(pathsOf(machine.platform).join(root, 'quor_cli', 'main.py'))
  );
}

/** The absolute form of a path that an environment variable names, or null when it is unset or empty. */
export function pathFromEnv(name: string, machine: Machine): string | null {
  const value = machine.env[name];
  return value ? pathsOf(machine.platform).resolve(value) : null;
}
