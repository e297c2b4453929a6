import { type ChildProcess, spawn } from 'node:child_process';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { canBeRun, findProgram } from '../../../base/programs.js';
import { OFF_SCREEN } from '../host/host-window.js';
import { STRAY_GATE_SWITCH } from '../host/stray-gate.js';
import { BLOCKED_HOST, FILES_HOST } from '../protocol/addresses.js';
import { Connection } from '../protocol/connection.js';
import { pathWithoutMenu } from './menu-entry.js';

const OLDEST_CHROMIUM = 140;
const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome'];
/** A start that has not answered by then never will. */
const START_LIMIT_MS = 60_000;
/** A process that ends closes its pipes a little before. */
const LAST_BREATH_MS = 1000;

/** What pages must do without. */
const LEFT_OUT = [
  // Their requests pass by the hook: redirects too, and what is sent once the view has gone.
  'BackgroundFetch',
  'FetchLaterAPI',
  'Reporting',
  'NetworkErrorLogging',
  // So do theirs, and no view can show their dialogs: without them sites offer other ways to sign in and to pay.
  'FedCm',
  'WebPayments',
  // Chromium crashes when a view's page asks for one.
  'WebIdentityDigitalCredentials',
];

/** The start failed in a way that the user can mend; the message is one sentence. */
export class EngineStartError extends Error {
  override name = 'EngineStartError';
}

export interface ChromiumOptions {
  userData: string;
  headless: boolean;
  /** Where the host page is served. */
  hostPort: number;
  switches: readonly string[];
  /** Where crash dumps go; without it they last until the next start. */
  crashDumps?: string;
  log?: ((line: string) => void) | undefined;
}

export function findChromium(env: NodeJS.ProcessEnv): string {
  const chosen = env.QUOR_CHROMIUM;
  if (chosen) {
    if (canBeRun(chosen)) return chosen;
    throw new EngineStartError(`QUOR_CHROMIUM names ${chosen}, which is not a program that can be run.`);
  }
  for (const name of NAMES) {
    const found = findProgram(name, { env });
    if (found) return found;
  }
  throw new EngineStartError(
    'Chromium is missing: install it (on Debian: sudo apt-get install chromium) or name it in QUOR_CHROMIUM.',
  );
}

export interface Chromium {
  process: ChildProcess;
  connection: Connection;
  /** Resolves once the process has ended, with words that say how. */
  ended: Promise<string>;
  /** Resolves with such words as soon as it is of no more use; then it can still be running. */
  lost: Promise<string>;
  /** The last line that it wrote about its troubles. */
  lastWords(): string;
}

export function startChromium(program: string, options: ChromiumOptions): Chromium {
  const args = [
    '--remote-debugging-pipe',
    '--no-first-run',
    '--no-default-browser-check',
    // Else a bar above the page warns of the switches below whenever the window opens together with Chromium.
    '--test-type',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    // A failed page would load itself again, which looks like a new navigation.
    '--disable-auto-reload',
    // Else keys are lost, also the user's that are to stop the agent, until a new document has painted.
    '--allow-pre-commit-input',
    '--disable-quic',
    `--user-data-dir=${options.userData}`,
    '--enable-features=IsolatedWebApps,IsolatedWebAppDevMode,ControlledFrame',
    `--disable-features=${LEFT_OUT.join()}`,
    `--host-resolver-rules=${[
      ...['shell.localhost', BLOCKED_HOST].map((host) => `MAP ${host} 127.0.0.1:${options.hostPort}`),
      // Else one that nobody answers would go to a server on this machine.
      `MAP ${FILES_HOST} ~NOTFOUND`,
    ]}`,
    // Without it a covered window makes all its pages "hidden", and pictures of them never come.
    '--disable-backgrounding-occluded-windows',
    STRAY_GATE_SWITCH,
    // Else it makes a line for its log of whatever a page says in its console, and holds up all others for as long.
    '--log-level=1',
    ...options.switches,
  ];
  if (options.headless) args.push('--headless=new');
  // The window opens before it is to be seen.
  else args.push(`--window-position=${OFF_SCREEN},0`);
  if (process.getuid?.() === 0) args.push('--no-sandbox');
  const env = {
    ...process.env,
    PATH: pathWithoutMenu(options.userData, process.env.PATH),
    BREAKPAD_DUMP_LOCATION: options.crashDumps ?? clearUnwantedDumps(options.userData),
  };
  const child = spawn(program, args, {
    env,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // In a process group of its own, so that Ctrl+C in a terminal reaches only the shell, which may hold the quit.
    detached: process.platform !== 'win32',
  });
  let lastWords = '';
  child.stderr!.setEncoding('utf8').on('data', (text: string) => {
    lastWords = (lastWords + text).slice(-2000);
  });
  const ended = new Promise<string>((resolve) => {
    child.once('error', (error) => resolve(`Chromium could not be started: ${error.message}`));
    child.once('exit', (code, signal) => resolve(`Chromium ended ${signal ? `by ${signal}` : `with code ${code}`}`));
  });
  const connection = new Connection(child.stdio[4] as Readable, child.stdio[3] as Writable, options.log);
  const unreachable = connection.closed.then(async () => {
    await pause(LAST_BREATH_MS, undefined, { ref: false });
    return 'Chromium can no longer be reached';
  });
  return {
    process: child,
    connection,
    ended,
    lost: Promise.race([ended, unreachable]),
    lastWords: () =>
      lastWords
        .trim()
        .split('\n')
        .at(-1)!
        .replace(/^\[.*?\] |\.$/g, ''),
  };
}

/** Chromium writes dumps in any case, and by itself to a place outside the profile that nobody clears. */
function clearUnwantedDumps(userData: string): string {
  const folder = join(userData, 'Crashpad');
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch {
    // The next start tries again.
  }
  return folder;
}

/** Waits for the first answers. Nothing is left of a start that fails, and the error says what happened. */
export async function finishStart<T>(chromium: Chromium, answers: Promise<T>): Promise<T> {
  const { connection, ended } = chromium;
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new EngineStartError('Chromium did not answer within a minute.')), START_LIMIT_MS);
  });
  const gone = ended.then((how): never => {
    const words = chromium.lastWords();
    throw new EngineStartError(`${how} before it had opened a window${words ? `: ${words}` : ''}.`);
  });
  gone.catch(() => {
    // A later end is told by `ended`.
  });
  // One that hangs would outlive this process.
  const end = () => chromium.process.kill('SIGKILL');
  process.once('exit', end);
  try {
    return await Promise.race([gone, late, answers]).catch((error: Error) => {
      if (error instanceof EngineStartError) throw error;
      // A lost connection is only the sign of an end whose reason is on its way.
      if (connection.isClosed) return Promise.race([gone, late]);
      throw new EngineStartError(`Chromium could not open a window: ${error.message}.`);
    });
  } catch (error) {
    chromium.process.kill('SIGKILL');
    await ended;
    throw error;
  } finally {
    clearTimeout(timer);
    process.removeListener('exit', end);
  }
}

/** The version's number; fails when it is too old. */
export function checkVersion(product: string): string {
  const version = product.split('/')[1] ?? '';
  if (Number.parseInt(version, 10) >= OLDEST_CHROMIUM) return version;
  throw new EngineStartError(`${product} is too old: Quor needs Chromium ${OLDEST_CHROMIUM} or later.`);
}
