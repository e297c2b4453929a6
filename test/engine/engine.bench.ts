import { type ChildProcess, fork } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { Host, openingSwitch } from '../../src/engine/chromium/host/host.js';
import { startHostServer } from '../../src/engine/chromium/host/host-server.js';
import { findChromium, startChromium } from '../../src/engine/chromium/start/browser-process.js';
import type { WebContents } from '../../src/engine/contract.js';
import { median } from '../bench/median.js';
import { missing, startDisplay } from '../harness/display.js';
import { addView, load, next, startEngine, type TestEngine } from '../harness/engine.js';
import { type Site, startSite } from '../harness/site.js';
import { openBare, targetSession } from './bare-chromium.js';

const RUNS = 12;
const MESSAGES = 300;
/** Nobody looks at a page for less before opening the next one; by then Chromium is at rest, too. In milliseconds. */
const LOOK_MS = 500;
const PAGE = '<!doctype html><title>Page</title><body style="font:16px sans-serif">A page with a few words.</body>';
/** When the page painted first, on the clock that all processes share. */
const FIRST_PAINT = `new Promise((done) => new PerformanceObserver((list) => {
  done(performance.timeOrigin + list.getEntries()[0].startTime);
}).observe({ type: 'paint', buffered: true }))`;

const now = () => performance.timeOrigin + performance.now();
const look = () => new Promise((resolve) => setTimeout(resolve, LOOK_MS));

export async function run(report: (line: string) => void): Promise<void> {
  const site = await startSite({ '/': PAGE, '/unending': `${PAGE}<img src="/never">`, '/never': () => {} });
  const engine = await startEngine();
  try {
    await views(engine, site, report);
    await messages(engine, site, report);
    await memory(engine, site, report);
  } finally {
    await engine.stop();
  }
  await site.close();
  await startUp('without a screen', undefined, report);
  if (missing('Xvfb')) return;
  const display = await startDisplay();
  await startUp('in a real window', display.name, report);
  await display.stop();
}

async function startUp(where: string, display: string | undefined, report: (line: string) => void): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'quor-bench-'));
  writeFileSync(join(folder, 'index.html'), PAGE);
  const shells: number[] = [];
  const bare: number[] = [];
  const frames: number[] = [];
  // The first start of each makes its profile and does not count.
  for (let run = 0; run <= RUNS; run++) {
    shells.push(await shellStart(folder, display));
    bare.push(await bareStart(folder, display));
    frames.push(await frameStart(folder, display));
  }
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  const [ours, plain, framed] = [shells, bare, frames].map((times) => median(times.slice(1))) as [
    number,
    number,
    number,
  ];
  report(
    `start to first paint ${where}: shell ${ours.toFixed(0)} ms, bare Chromium ${plain.toFixed(0)} ms, ratio ${(ours / plain).toFixed(2)} (at most 1.4); ` +
      `Chromium with the page in a frame, as views need it, ${framed.toFixed(0)} ms, ratio ${(ours / framed).toFixed(2)}`,
  );
}

async function shellStart(folder: string, display: string | undefined): Promise<number> {
  const { DISPLAY: _display, WAYLAND_DISPLAY: _wayland, ...env } = process.env;
  const started = now();
  const child = fork(fileURLToPath(new URL('../harness/shell-process.js', import.meta.url)), {
    execArgv: [],
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    env: {
      ...env,
      ...(display ? { DISPLAY: display } : {}),
      HOME: folder,
      QUOR_HOME: join(folder, 'quor'),
      QUOR_DESKTOP_USER_DATA_DIR: join(folder, 'shell'),
      QUOR_DESKTOP_WEB_DIST: folder,
      QUOR_SERVER_BASE: 'http://127.0.0.1:9',
    },
  });
  await answer(child, (message) => message.ready === true);
  // Evaluates once the page has loaded.
  child.send({ id: 1, name: 'evaluate', args: [FIRST_PAINT] });
  const { value } = await answer(child, (message) => message.id === 1);
  child.send({ id: 2, name: 'quit', args: [] });
  await new Promise((resolve) => child.once('exit', resolve));
  return value! - started;
}

type Message = { ready?: true; id?: number; value?: number };

function answer(child: ChildProcess, isWanted: (message: Message) => boolean): Promise<Message> {
  return new Promise((resolve) => {
    const listener = (message: Message) => {
      if (!isWanted(message)) return;
      child.off('message', listener);
      resolve(message);
    };
    child.on('message', listener);
  });
}

/** The same program with the same switches, opening the page as its own window. */
async function bareStart(folder: string, display: string | undefined): Promise<number> {
  if (display) process.env.DISPLAY = display;
  const started = now();
  const { connection, ended } = startChromium(findChromium(process.env), {
    userData: join(folder, 'bare'),
    headless: !display,
    hostPort: 9,
    switches: [`--app=${pathToFileURL(join(folder, 'index.html')).href}`],
  });
  const page = await targetSession(connection, ({ type, url }) => type === 'page' && url.startsWith('file:'));
  const paint = () =>
    page.send('Runtime.evaluate', { expression: FIRST_PAINT, awaitPromise: true, returnByValue: true });
  // The first try can meet the document that the page is just leaving.
  const { result } = await paint().catch(paint);
  connection.root.post('Browser.close');
  await ended;
  return result.value - started;
}

/** What a page costs that can have views above it, without any shell. */
async function frameStart(folder: string, display: string | undefined): Promise<number> {
  const site = await startSite({ '/': PAGE });
  const server = await startHostServer();
  const userData = join(folder, 'frame');
  const opening = openingSwitch(userData);
  const started = now();
  const { connection, ended } = startChromium(findChromium(process.env), {
    userData,
    headless: !display,
    hostPort: server.port,
    switches: [opening ?? '--no-startup-window'],
  });
  const style = { left: '0', top: '0', width: '100%', height: '100%' };
  const frame = { order: 'create', view: 1, partition: 'persist:bare', style, start: site.url('/') } as const;
  await Host.open(connection, opening !== null, [frame]);
  const page = await targetSession(connection, ({ type, url }) => type === 'webview' && url === frame.start);
  const paint = () =>
    page.send('Runtime.evaluate', { expression: FIRST_PAINT, awaitPromise: true, returnByValue: true });
  const { result } = await paint().catch(paint);
  connection.root.post('Browser.close');
  await ended;
  server.close();
  await site.close();
  return result.value - started;
}

/** A bare frame starts a process, too: it is always the only one of its partition. Nothing else opens meanwhile. */
async function views(engine: TestEngine, site: Site, report: (line: string) => void): Promise<void> {
  const bare = await openBare(site.url('/'));
  const window = new engine.BrowserWindow({ show: true, width: 1000, height: 800 });
  await load(window.webContents, site.url('/'));
  const add = (partition: string) => addView(engine, window, [0, 0, 800, 600], { webPreferences: { partition } }).page;
  const open = async (partition: string, times: number[]): Promise<WebContents> => {
    const started = performance.now();
    const page = add(partition);
    await page.loadURL(site.url('/'));
    times.push(performance.now() - started);
    return page;
  };
  const theirs: number[] = [];
  /** Each in a partition of its own, which Chromium has to set up. */
  const theirFirst: number[] = [];
  const first: number[] = [];
  const further: number[] = [];
  const atOnce: number[] = [];
  const beside: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    await look();
    theirs.push(await bare.frame());
    await look();
    theirFirst.push(await bare.frame(`bare ${run}`));
    await look();
    const pages = [await open(`session ${run}`, first)];
    await look();
    pages.push(await open(`session ${run}`, further));
    pages.push(await open(`session ${run}`, atOnce));
    for (const page of pages) page.close();

    await look();
    theirs.push(await bare.frame());
    const unending = add(`loading ${run}`);
    unending.loadURL(site.url('/unending')).catch(() => {});
    await next(unending, 'dom-ready');
    await look();
    const other = await open(`loading ${run}`, beside);
    for (const page of [unending, other]) page.close();
  }
  await bare.close();
  window.destroy();
  const compare = (name: string, times: number[], bare = theirs) =>
    report(
      `opening ${name}: ${median(times).toFixed(0)} ms, a bare frame ${median(bare).toFixed(0)} ms, ratio ${(median(times) / median(bare)).toFixed(2)}`,
    );
  compare('a view in a session that has one (at most 1.2)', further);
  compare('a view beside one that still loads (at most 1.2)', beside);
  compare('a view in the moment in which another one has loaded (at most 1.2)', atOnce);
  compare('the first view of a session (at most 1.2)', first, theirFirst);
}

async function messages(engine: TestEngine, site: Site, report: (line: string) => void): Promise<void> {
  const preload = join(engine.userData, 'bench.cjs');
  writeFileSync(preload, "engineBridge.expose('ask', () => engineBridge.invoke('bench'));");
  engine.ipcMain.handle('bench', () => 1);
  const window = new engine.BrowserWindow({ show: true, webPreferences: { preload } });
  await load(window.webContents, site.url('/'));
  const bare = await openBare(site.url('/'));
  const evaluate = await bare.inFrame();
  const ours: number[] = [];
  const theirs: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    const time = await window.webContents.executeJavaScript(`(async () => {
      const started = performance.now();
      for (let turn = 0; turn < ${MESSAGES}; turn++) await ask();
      return (performance.now() - started) / ${MESSAGES};
    })()`);
    ours.push(time as number);
    const started = performance.now();
    for (let turn = 0; turn < MESSAGES; turn++) await evaluate('1');
    theirs.push((performance.now() - started) / MESSAGES);
  }
  await bare.close();
  window.destroy();
  const ratio = median(ours) / median(theirs);
  report(
    `request from the page and back: ${median(ours).toFixed(2)} ms, a bare evaluation ${median(theirs).toFixed(2)} ms, ratio ${ratio.toFixed(2)} (at most 2)`,
  );
}

async function memory(engine: TestEngine, site: Site, report: (line: string) => void): Promise<void> {
  const window = new engine.BrowserWindow({ show: true, width: 1000, height: 800 });
  const pages = Array.from({ length: 10 }, () => addView(engine, window, [0, 0, 800, 600]).page);
  await Promise.all(pages.map((page) => page.loadURL(site.url('/'))));
  globalThis.gc?.();
  const { rss, heapUsed } = process.memoryUsage();
  const mb = (bytes: number) => (bytes / 1_048_576).toFixed(0);
  report(`the shell process with ten views open: ${mb(rss)} MB, of which ${mb(heapUsed)} MB is live heap`);
  window.destroy();
}
