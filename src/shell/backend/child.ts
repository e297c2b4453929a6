import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import { hiddenWindowsChildOptions } from '../windows-child.js';
import type { RunnableBackend } from './resolve.js';

/** The browser runtime that the backend is told to use. */
export const DESKTOP_BROWSER_RUNTIME = 'electron';

/** A line that stays without an end is logged after this pause, or when it grows beyond the limit. */
const LINE_PAUSE_MS = 50;
const LINE_MAX_CHARS = 65_536;
/** How long output may follow the exit of the process that wrote it. */
const DRAIN_TIMEOUT_MS = 500;

export interface BackendSettings {
  home: string;
  cwd: string;
  webDist: string;
  token: string;
  /** DER SubjectPublicKeyInfo in base64url. */
  verifyKey: string;
  runtime: { url: string; token: string };
}

/** Later entries win, so that nothing inherited or brought along by a candidate can redirect the backend. */
export function backendEnvironment(
  inherited: NodeJS.ProcessEnv,
  candidate: Record<string, string>,
  settings: BackendSettings,
): NodeJS.ProcessEnv {
  return {
    ...inherited,
    QUOR_HOME: settings.home,
    ...candidate,
    TERMINAL_CWD: settings.cwd,
    QUOR_DESKTOP_SESSION_TOKEN: settings.token,
    QUOR_DESKTOP_DIAGNOSTIC_VERIFY_KEY: settings.verifyKey,
    QUOR_BROWSER_RUNTIME: DESKTOP_BROWSER_RUNTIME,
    ELECTRON_BROWSER_RUNTIME_URL: settings.runtime.url,
    ELECTRON_BROWSER_RUNTIME_TOKEN: settings.runtime.token,
    QUOR_WEB_DIST: settings.webDist,
  };
}

export function spawnBackend(
  backend: RunnableBackend,
  env: NodeJS.ProcessEnv,
  settings: BackendSettings,
  log: (text: string) => void,
): ChildProcess {
  const options: SpawnOptions = {
    cwd: settings.cwd,
    env: backendEnvironment(env, backend.env, settings),
    shell: backend.shell,
    stdio: ['ignore', 'pipe', 'pipe'],
  };
  const child = spawn(backend.command, backend.args, hiddenWindowsChildOptions(options));
  const secrets = [settings.token, settings.runtime.token];
  for (const stream of [child.stdout, child.stderr]) {
    // A shell that has run out of files gets no pipes; the child's error event tells.
    if (stream) relayOutput(stream, secrets, log);
  }
  // A fault may end the shell without a quit. After a quit the backend has had its signal.
  const endWithShell = () => {
    if (!child.killed) child.kill('SIGTERM');
  };
  process.once('exit', endWithShell);
  child.once('close', () => process.removeListener('exit', endWithShell));
  return child;
}

/**
 * Logs a pipe's text by whole lines where it can: the log recognises credentials by their surroundings and would miss
 * one that the pipe has cut in two. The shell's own secrets have no such surroundings and are hidden here.
 */
export function relayOutput(stream: Readable, secrets: string[], log: (text: string) => void): void {
  let pending = '';
  let timer: NodeJS.Timeout | undefined;
  const take = (length: number) => {
    const text = pending.slice(0, length);
    pending = pending.slice(length);
    if (text) log(secrets.reduce((rest, secret) => rest.replaceAll(secret, '[REDACTED_TOKEN]'), text));
  };
  stream.setEncoding('utf8');
  stream.on('data', (text: string) => {
    clearTimeout(timer);
    pending += text;
    take(pending.lastIndexOf('\n') + 1);
    if (pending.length > LINE_MAX_CHARS) take(pending.lastIndexOf(' ') + 1 || pending.length);
    if (pending) timer = setTimeout(() => take(pending.length), LINE_PAUSE_MS).unref();
  });
  stream.on('error', (error) => log(`Quor backend output lost: ${error.message}`));
  const finish = () => {
    clearTimeout(timer);
    take(pending.length);
  };
  // The end comes before the process's own "close", after which the log's last lines are quoted.
  stream.on('end', finish);
  stream.on('close', finish);
}

export function hasExited(child: ChildProcess): boolean {
  return child.exitCode !== null || child.signalCode !== null;
}

/** Asks a child to end, and forces it after the grace period or when the shell ends before. Resolves when it is gone. */
export function endChild(child: ChildProcess, killAfterMs: number): Promise<void> {
  const kill = () => child.kill('SIGKILL');
  const timer = setTimeout(kill, killAfterMs).unref();
  process.once('exit', kill);
  child.kill('SIGTERM');
  return new Promise((resolve) => {
    child.once('exit', () => {
      clearTimeout(timer);
      process.removeListener('exit', kill);
      resolve();
    });
  });
}

/** Calls back once the output of an exited child has arrived; a process that it left behind may hold the pipes open. */
export function afterOutput(child: ChildProcess, callback: () => void): void {
  const finish = () => {
    clearTimeout(timer);
    child.removeListener('close', finish);
    callback();
  };
  const timer = setTimeout(finish, DRAIN_TIMEOUT_MS);
  child.once('close', finish);
}
