/*
 * Starts the shell in a forked process and hands the test an object to drive it with. Calls travel
 * over the IPC channel, where `talk` gives each one a number and matches the reply to it. Requests
 * to the backend go over HTTP instead, with an address and a token that the page or the backend
 * itself supplies. A start waits first for the engine and then for the page; after that, the
 * child's exit settles `exited`, fails calls still pending and removes the temporary folder.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isAlive } from './processes.js';
import { removeProfile } from './profile.js';
import { PYTHON } from './python.js';
import type { Members } from './shell-process.js';
import { until } from './until.js';
import './watch.js';

const here = dirname(fileURLToPath(import.meta.url));
const repository = join(here, '..', '..', '..');
/**
 * Covers both waits of a start together, not each one.
 */
const START_LIMIT_MS = 60_000;

export interface ShellOptions {
  env?: Record<string, string>;
  /** The Quor home. */
  home?: string;
  userData?: string;
  args?: string[];
  /** The folder of the UI page's files. */
  ui?: string;
  backendRoot?: string;
  /** Needs a display. */
  headed?: boolean;
  /** Do not wait for the backend. */
  withoutBackend?: boolean;
}

/**
 * Names, arguments and results are checked against the object in the shell's process. The import
 * is of types alone, so that module never runs in the test's process.
 */
type Ask = <Name extends keyof Members>(
  name: Name,
  ...args: Parameters<Members[Name]>
) => Promise<Awaited<ReturnType<Members[Name]>>>;

export interface RunningShell {
  pid: number;
  home: string;
  userData: string;
  ui: { evaluate<T = unknown>(source: string): Promise<T> };
  /** One request to the browser runtime, as the backend sends it. */
  rpc(action: string, id: string, params?: object, extra?: object): Promise<{ status: number; body: unknown }>;
  backend: {
    env(): Promise<Record<string, string>>;
    requests(): Promise<{ method: string; path: string; headers: Record<string, string>; body: string }[]>;
    say(command: object | object[]): Promise<void>;
  };
  views: () => ReturnType<Members['views']> | Promise<ReturnType<Members['views']>>;
  clickAt(x: number, y: number, options?: { button?: 'left' | 'right'; clickCount?: number }): Promise<void>;
  type(text: string): Promise<void>;
  press(key: string): Promise<void>;
  picture(path: string): Promise<void>;
  /** The desktop log's lines; complete once the shell has ended. */
  log(): string[];
  /** What the engine recorded, and what a test may answer or raise. */
  platform: { ask: Ask };
  /** The process's own output. */
  output(): string;
  /** Resolves with the exit code, however the shell ends. */
  exited: Promise<number | null>;
  /** Quits the way a user does; rejects when a process is left over. */
  stop(): Promise<number | null>;
}

/** Starts the real shell in a process of its own, and resolves once its page is loaded and the backend is ready. */
export async function startShell(options: ShellOptions = {}): Promise<RunningShell> {
  // Holds whatever the caller gives no place for, and goes when the child exits. A `home` or
  // `userData` that must survive for a second start has to be passed in from elsewhere.
  const made = mkdtempSync(join(tmpdir(), 'quor-shell-'));
  const home = options.home ?? join(made, 'quor');
  const userData = options.userData ?? join(made, 'user-data');
  mkdirSync(home, { recursive: true });
  // Taken out so that a shell without `headed` finds no display, even on a machine that has one.
  const { DISPLAY: _display, WAYLAND_DISPLAY: _wayland, ...inherited } = process.env;
  // `options.env` is spread last, so a test can replace any of the variables set here.
  const child = fork(join(here, 'shell-process.js'), options.args ?? [], {
    execArgv: ['--enable-source-maps'],
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    env: {
      ...(options.headed ? process.env : inherited),
      HOME: made,
      QUOR_HOME: home,
      QUOR_DESKTOP_USER_DATA_DIR: userData,
      QUOR_DESKTOP_PYTHON: PYTHON,
      QUOR_DESKTOP_QUOR_ROOT: options.backendRoot ?? join(repository, 'dev', 'backend'),
      QUOR_DESKTOP_WEB_DIST: options.ui ?? join(repository, 'dev', 'ui'),
      // Fault reports of failed starts must not leave the machine.
      QUOR_SERVER_BASE: 'http://127.0.0.1:9',
      ...options.env,
    },
  });
  // Both streams are joined in the order their text arrives. The encoding set below keeps a
  // character whole when it is split between two chunks.
  let output = '';
  for (const stream of [child.stdout!, child.stderr!]) {
    stream.setEncoding('utf8').on('data', (text) => {
      output += text;
    });
  }
  const logFile = join(home, 'logs', 'desktop.log');
  const readLog = () => (existsSync(logFile) ? readFileSync(logFile, 'utf8').trimEnd().split('\n') : []);
  let lastLog: string[] | null = null;
  const exited = new Promise<number | null>((resolve) => {
    child.once('exit', (code) => {
      // Read before the removal below, since the default home, and the log with it, lies in that
      // folder.
      lastLog = readLog();
      resolve(code);
      void removeProfile(made);
    });
  });
  const { ask, ready } = talk(child);
  // An exit counts as a failed start here, even with code 0. Without this, the first race would
  // wait for a ready message that can't come any more.
  const gone = exited.then((code): never => {
    throw new Error(`The shell ended with ${code} before it was ready:\n${output}`);
  });
  gone.catch(() => {});
  // Rejects nothing by itself: the kill makes the child exit, and that ends whichever wait is
  // pending.
  const late = setTimeout(() => child.kill('SIGKILL'), START_LIMIT_MS);
  await Promise.race([ready, gone]);
  const evaluate = <T>(source: string) => ask('evaluate', source) as Promise<T>;
  // Answers once the page has loaded.
  await Promise.race([
    evaluate(options.withoutBackend ? 'true' : 'quorDesktop.getConnection().then(() => true)'),
    gone,
  ]);
  clearTimeout(late);

  // Asks the page for the connection each time, so a changed address or token is picked up.
  // Headers given in `init` are replaced by the token's.
  const request = async (path: string, init: RequestInit = {}) => {
    const { baseUrl, token } = await evaluate<{ baseUrl: string; token: string }>('quorDesktop.getConnection()');
    const response = await fetch(baseUrl + path, { ...init, headers: { 'X-Quor-Session-Token': token } });
    if (!response.ok) throw new Error(`${path} answered ${response.status}: ${await response.text()}`);
    return response.json();
  };
  let backendEnv: Record<string, string> | null = null;
  const env = async () => {
    // Kept only after a success; when the request fails, the next call tries again.
    backendEnv ??= (await request('/api/dev/env')) as Record<string, string>;
    return backendEnv;
  };
  return {
    pid: child.pid!,
    home,
    userData,
    ui: { evaluate },
    // Returns the status instead of throwing, so a test can look at a refusal too. `extra` comes
    // last in the body, beside `params`, and can replace any of the three fields.
    rpc: async (action, id, params = {}, extra = {}) => {
      const { ELECTRON_BROWSER_RUNTIME_URL: url, ELECTRON_BROWSER_RUNTIME_TOKEN: token } = await env();
      const response = await fetch(url!, {
        method: 'POST',
        headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
        body: JSON.stringify({ action, id, params, ...extra }),
      });
      return { status: response.status, body: await response.json() };
    },
    backend: {
      env,
      requests: () => request('/api/dev/requests') as ReturnType<RunningShell['backend']['requests']>,
      say: (command) => request('/api/dev/say', { method: 'POST', body: JSON.stringify(command) }) as Promise<void>,
    },
    views: () => ask('views'),
    clickAt: (x, y, how = {}) => ask('clickAt', x, y, how),
    // Goes by code points, so a character outside the basic plane is one press and not two halves.
    // Each press is answered before the next.
    type: async (text) => {
      for (const character of text) await ask('press', character);
    },
    press: (key) => ask('press', key),
    picture: (path) => ask('picture', path),
    // After the exit the file may be gone, so the copy taken then is used.
    log: () => lastLog ?? readLog(),
    platform: { ask },
    output: () => output,
    exited,
    stop: async () => {
      // The list has to be fetched before quitting, as nobody can answer afterwards. For a shell
      // that has already ended it is empty, and `stop` just returns the exit code.
      const started = child.exitCode === null && child.signalCode === null ? await ask('processIds') : [];
      // The process may be gone before it replies, which rejects this call although the quit
      // worked.
      if (child.connected) ask('quit').catch(() => {});
      const code = await exited;
      const left = () => started.filter((pid) => pid !== child.pid && isAlive(pid));
      // Chromium's own children see a little later that it has gone.
      await until('no process is left of the shell', () => !left().length, left);
      return code;
    },
  };
}

function talk(child: ChildProcess): { ask: Ask; ready: Promise<void> } {
  const waiting = new Map<number, { resolve: (value: never) => void; reject: (error: Error) => void }>();
  // The first call gets 1, so 0 stays free: a message without an id, such as the ready one, looks
  // up 0 and finds no call.
  let lastId = 0;
  let isReady: () => void;
  const ready = new Promise<void>((resolve) => {
    isReady = resolve;
  });
  child.on('message', (message: { id?: number; value?: never; error?: string; ready?: true }) => {
    if (message.ready) isReady();
    const call = waiting.get(message.id ?? 0);
    waiting.delete(message.id ?? 0);
    // Only `error` decides. A member that returns nothing sends no `value`, because JSON drops
    // undefined, and still resolves.
    if (message.error === undefined) call?.resolve(message.value as never);
    else call?.reject(new Error(message.error));
  });
  // Otherwise a test would wait forever for replies to these calls.
  child.once('exit', () => {
    for (const { reject } of waiting.values()) reject(new Error('The shell has ended'));
  });
  const ask: Ask = (name, ...args) =>
    new Promise((resolve, reject) => {
      lastId += 1;
      waiting.set(lastId, { resolve: resolve as (value: never) => void, reject });
      child.send({ id: lastId, name, args });
    });
  return { ask, ready };
}
