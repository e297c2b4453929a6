import { readFileSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import type { Composed } from './composition.js';
import { startEarlyEngine } from './engine/chromium/start/early-engine.js';
import type { BrowserWindow, Engine } from './engine/contract.js';
import { startEarlyShell } from './shell/start/early-shell.js';

const here = dirname(fileURLToPath(import.meta.url));
const repository = dirname(dirname(here));

export interface MainOptions {
  /** Keeps records of what a person would see, and lets tests answer for the user. */
  isTest?: boolean;
}

/** Everything but the little that Chromium's start needs is loaded while that goes on. */
export async function main({ isTest = false }: MainOptions = {}): Promise<{ engine: Engine; composed: Composed }> {
  const headless = !hasDisplay();
  // Until the log is open only what ends the start is told, on the terminal.
  let log = (_line: string): void => {};
  const earlyEngine = startEarlyEngine({
    appPath: here,
    resourcesPath: join(repository, 'build'),
    version: JSON.parse(readFileSync(join(repository, 'package.json'), 'utf8')).version,
    userData: defaultUserData(),
    headless,
    isTest,
    log: (line) => log(line),
  });
  let getMainWindow = (): BrowserWindow | null => null;
  const earlyShell = startEarlyShell(earlyEngine, () => getMainWindow());
  const [{ createChromiumEngine }, { compose }] = await Promise.all([
    import('./engine/chromium/engine.js'),
    import('./composition.js'),
  ]);
  const engine = createChromiumEngine(earlyEngine);
  const composed = compose(engine, earlyShell);
  getMainWindow = composed.getMainWindow;
  log = composed.log;
  if (headless && !isTest) engine.app.once('ready', () => tellState(composed));
  return { engine, composed };
}

/** Without a display nobody sees the window, which would show this. */
function tellState({ getMainWindow, backend }: Composed): void {
  const page = getMainWindow()?.webContents;
  page?.once('did-finish-load', () => {
    console.log(`There is no display, so Quor runs without a window. It shows ${page.getURL()}`);
    backend.ensureBackend().then(
      ({ baseUrl }) => console.log(`The backend answers at ${baseUrl}. Ctrl+C ends Quor.`),
      (error: Error) => console.error(`The backend did not start: ${error.message}`),
    );
  });
}

function defaultUserData(): string {
  const home = homedir();
  if (process.platform === 'win32') return join(process.env.APPDATA || join(home, 'AppData', 'Roaming'), 'Quor');
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support', 'Quor');
  return join(process.env.XDG_CONFIG_HOME || join(home, '.config'), 'Quor');
}

function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

if (process.argv[1] && import.meta.url === pathToFileURL(realpathSync(process.argv[1])).href) {
  await main().catch((error: NodeJS.ErrnoException) => {
    // What the system refuses, such as a folder for the user's data, is for the user to mend.
    if (!error.syscall) throw error;
    const isFull = error.code === 'ENOSPC' && error.path;
    console.error(`Quor can't start: ${isFull ? `the disk with ${error.path} is full` : error.message}.`);
    process.exit(1);
  });
}
