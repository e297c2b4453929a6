import { spawnSync } from 'node:child_process';

export const PROBE_TIMEOUT_MS = 5000;

/** The package alone may import while a module that the first chat needs is missing. */
export const BACKEND_IMPORT_PROBE = [
  'certifi',
  'fastapi',
  'quor_cli.main',
  'quor_cli.runtime_provider',
  'jiter',
  'uvicorn',
]
  .map((module) => `import ${module}`)
  .join('; ');

const DETAIL_MAX_CHARS = 2000;

export interface ProbeFailure {
  timedOut: boolean;
  /** The start of what the interpreter wrote to its error output. */
  stderr: string;
  message: string;
}

export interface ProbeOptions {
  env?: Record<string, string>;
  /** An interpreter that ran out of time is unproven, not broken: the last candidate may still be taken. */
  allowTimeoutPass?: boolean;
  onFailure?: (failure: ProbeFailure) => void;
  timeoutMs?: number;
}

/** Whether the interpreter can import the backend. Blocks for up to 5 s; never throws. */
export function canStartQuorBackend(pythonPath: string | null | undefined, options: ProbeOptions = {}): boolean {
  if (!pythonPath) return false;
  const run = spawnSync(pythonPath, ['-P', '-c', BACKEND_IMPORT_PROBE], {
    env: { ...process.env, ...options.env },
    stdio: ['ignore', 'ignore', 'pipe'],
    encoding: 'utf8',
    windowsHide: true,
    timeout: options.timeoutMs ?? PROBE_TIMEOUT_MS,
    // This thread waits for the end, so the end must not depend on the interpreter's good will.
    killSignal: 'SIGKILL',
  });
  if (run.status === 0) return true;
  const timedOut =
    (run.error as NodeJS.ErrnoException | undefined)?.code === 'ETIMEDOUT' ||
    (run.signal === 'SIGTERM' && run.status === null);
  options.onFailure?.({
    timedOut,
    stderr: (run.stderr ?? '').slice(0, DETAIL_MAX_CHARS),
    message: run.error?.message ?? `Import probe ended with ${run.signal ?? `exit code ${run.status}`}`,
  });
  return timedOut && options.allowTimeoutPass === true;
}
