import { execFileSync } from 'node:child_process';

const QUERY_TIMEOUT_MS = 5000;
const VALUE_LINE = /^(\S+)\s+REG_(?:SZ|EXPAND_SZ|MULTI_SZ|DWORD|QWORD|BINARY|NONE)\s+(.*)$/;

export type ProgramRunner = (command: string, args: string[]) => string;

export interface UserVariableOptions {
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  exec?: ProgramRunner;
}

const query: ProgramRunner = (command, args) =>
  execFileSync(command, args, {
    encoding: 'utf8',
    windowsHide: true,
    timeout: QUERY_TIMEOUT_MS,
    stdio: ['ignore', 'pipe', 'ignore'],
  });

/** The value called `name` in the output of `reg query`. */
export function parseRegQueryValue(output: string, name: string): string | null {
  for (const line of output.split(/\r?\n/)) {
    const match = VALUE_LINE.exec(line.trim());
    if (match?.[1]?.toLowerCase() === name.toLowerCase()) return match[2] ?? null;
  }
  return null;
}

/** Replaces `%NAME%`; a reference to a variable without a value stays as written. */
export function expandWindowsEnvRefs(value: string, env: NodeJS.ProcessEnv): string {
  return value.replace(/%([^%]+)%/g, (reference, name: string) => {
    const key = Object.keys(env).find((candidate) => candidate.toLowerCase() === name.toLowerCase());
    return (key && env[key]) || reference;
  });
}

/**
 * A variable that the user set after logging in: programs started from the desktop inherit the environment of the
 * login, so only the registry knows it. Null off Windows and when there is none.
 */
export function readWindowsUserEnvVar(name: string, options: UserVariableOptions = {}): string | null {
  const { platform = process.platform, env = process.env, exec = query } = options;
  if (platform !== 'win32' || !name) return null;
  let output: string;
  try {
    output = exec('reg', ['query', 'HKCU\\Environment', '/v', name]);
  } catch {
    // The tool fails when there is no such value.
    return null;
  }
  const value = parseRegQueryValue(output, name);
  return (value && expandWindowsEnvRefs(value, env).trim()) || null;
}
