import { statSync } from 'node:fs';
import { basename, dirname, isAbsolute, resolve } from 'node:path';
import { fileExists } from '../../base/files.js';

export const TERMINAL_TYPE = 'xterm-256color';
const SHELLS = ['/bin/zsh', '/bin/bash', '/bin/sh'];
const DEFAULT_COLS = 80;
const DEFAULT_ROWS = 24;
const MIN_SIZE = 2;

export interface ShellCommand {
  file: string;
  args: string[];
  /** The file name, for the UI; missing on Windows. */
  shell?: string;
}

/** The user's interactive login shell. */
export function terminalShellCommand(
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform = process.platform,
  exists: (path: string) => boolean = fileExists,
): ShellCommand {
  if (platform === 'win32') return { file: env.COMSPEC || 'cmd.exe', args: [] };
  const own = env.SHELL ?? '';
  const file = isAbsolute(own) && exists(own) ? own : (SHELLS.find(exists) ?? '/bin/sh');
  const shell = basename(file);
  return { file, args: [/zsh|bash/.test(shell) ? '-il' : '-i'], shell };
}

const COLOR_SETTINGS = ['NO_COLOR', 'FORCE_COLOR', 'COLORFGBG'];

export function terminalShellEnv(
  env: NodeJS.ProcessEnv,
  appVersion: string,
  platform: NodeJS.Platform = process.platform,
): Record<string, string> {
  const result: Record<string, string> = {};
  for (const [name, value] of Object.entries(env)) {
    // A shell started by a package script has that script's settings, which would steer the user's own package manager.
    if (value !== undefined && !name.startsWith('npm_') && !COLOR_SETTINGS.includes(name)) result[name] = value;
  }
  if (!result.LC_CTYPE && !hasNamedUtf8Locale(result, platform)) result.LC_CTYPE = 'UTF-8';
  return {
    ...result,
    COLORTERM: 'truecolor',
    TERM: TERMINAL_TYPE,
    TERM_PROGRAM: 'Quor',
    TERM_PROGRAM_VERSION: appVersion,
  };
}

/** Only macOS has a locale called "UTF-8". Elsewhere that name would switch a working UTF-8 locale off. */
function hasNamedUtf8Locale(env: Record<string, string>, platform: NodeJS.Platform): boolean {
  return platform !== 'darwin' && /utf-?8/i.test(env.LC_ALL || env.LANG || '');
}

/** The requested folder, or the folder of a requested file; else the user's home. */
export function safeTerminalCwd(requested: unknown, home: string): string {
  const path = resolve(typeof requested === 'string' && requested ? requested : home);
  try {
    return statSync(path).isDirectory() ? path : dirname(path);
  } catch {
    // Gone, or closed to us: the shell could not start there.
    return home;
  }
}

export function terminalSize(cols: unknown, rows: unknown): { cols: number; rows: number } {
  const size = (value: unknown, fallback: number) => Math.max(MIN_SIZE, Number.parseInt(String(value), 10) || fallback);
  return { cols: size(cols, DEFAULT_COLS), rows: size(rows, DEFAULT_ROWS) };
}
