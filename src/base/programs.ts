/*
 * Searches PATH folder by folder for a file that this user may execute, without starting it.
 */
import { accessSync, constants, statSync } from 'node:fs';
import { posix, win32 } from 'node:path';

export interface ProgramSearch {
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  isProgram?: (file: string) => boolean;
}

/** The first program of this name in the folders of the search path. */
export function findProgram(name: string, search: ProgramSearch = {}): string | null {
  const { env = process.env, platform = process.platform, isProgram = canBeRun } = search;
  const isWindows = platform === 'win32';
  // Path rules follow the requested platform, not the running one.
  const { delimiter, join } = isWindows ? win32 : posix;
  const extensions = isWindows ? (env.PATHEXT || '.COM;.EXE;.BAT;.CMD').split(';').filter(Boolean) : [];
  // The bare name comes first: "git" on Windows tries git, git.COM, git.EXE and so on in one
  // folder before the next.
  const names = ['', ...extensions].map((extension) => name + extension);
  for (const folder of (env.PATH ?? '').split(delimiter).filter(Boolean)) {
    const found = names.map((each) => join(folder, each)).find(isProgram);
    if (found) return found;
  }
  return null;
}

export function canBeRun(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    // Folders can pass the execute check too, hence the second look.
    return statSync(file).isFile();
  } catch {
    // Missing, or not for this user.
    return false;
  }
}
