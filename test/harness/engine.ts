import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach } from 'node:test';
import { createChromiumEngine } from '../../src/engine/chromium/engine.js';
import { startEarlyEngine } from '../../src/engine/chromium/start/early-engine.js';
import type {
  BrowserWindow,
  Engine,
  EngineTest,
  LoadOptions,
  WebContents,
  WebContentsView,
} from '../../src/engine/contract.js';
import { removeProfile } from './profile.js';
import './watch.js';

/** Those that tests have added, the inner one's last, and how many there were when each of these tests began. */
const views: WebContentsView[] = [];
const counts: number[] = [];
beforeEach(() => void counts.push(views.length));
// Those that a failed test leaves would take keys and clicks from the next one.
afterEach(() => {
  for (const { webContents } of views.splice(counts.pop()!)) webContents?.close();
});

export interface TestEngine extends Engine {
  readonly test: EngineTest;
  /** Quits and resolves with the exit code. */
  stop(): Promise<number>;
  readonly userData: string;
}

/**
 * A real engine in the test's own process, headless unless it gets a display. The profile goes with it unless the test
 * brought its own.
 */
export async function startEngine(
  options: { userData?: string; display?: string; switches?: Record<string, string | undefined> } = {},
): Promise<TestEngine> {
  const userData = options.userData ?? mkdtempSync(join(tmpdir(), 'quor-engine-'));
  let isStopping = false;
  let ended: (code: number) => void;
  const exitCode = new Promise<number>((resolve) => {
    ended = resolve;
  });
  if (options.display) process.env.DISPLAY = options.display;
  const engine = createChromiumEngine(
    startEarlyEngine({
      appPath: process.cwd(),
      resourcesPath: process.cwd(),
      version: '0.0.0',
      userData,
      headless: !options.display,
      isTest: true,
      exit: (code) => {
        ended(code);
        // A signal that ends the engine is meant for the test's process too.
        if (!isStopping) setImmediate(() => process.exit(code || 1));
      },
    }),
  );
  for (const [name, value] of Object.entries(options.switches ?? {})) engine.app.commandLine.appendSwitch(name, value);
  engine.app.on('window-all-closed', () => {});
  engine.app.setPath('downloads', join(userData, 'Downloads'));
  await Promise.race([
    engine.app.whenReady(),
    exitCode.then((code) => {
      throw new Error(`The engine ended with ${code} before it was ready`);
    }),
  ]);
  return Object.assign(engine as TestEngine, {
    userData,
    stop: async () => {
      isStopping = true;
      engine.app.quit();
      const code = await exitCode;
      if (!options.userData) await removeProfile(userData);
      return code;
    },
  });
}

/** Resolves with the arguments of the next such event, without the event object. */
export function next(target: Pick<WebContents, 'once'>, event: Parameters<WebContents['once']>[0]): Promise<unknown[]> {
  return new Promise((resolve) => {
    (target.once as (name: string, listener: (...args: unknown[]) => void) => void)(event, (_event, ...args) =>
      resolve(args),
    );
  });
}

/** A view of the given place on top of a window. */
export function addView(
  engine: Engine,
  window: BrowserWindow,
  bounds: [x: number, y: number, width: number, height: number],
  webPreferences: ConstructorParameters<Engine['WebContentsView']>[0] = { webPreferences: { partition: 'one' } },
): { view: WebContentsView; page: WebContents } {
  const view = new engine.WebContentsView(webPreferences);
  views.push(view);
  const [x, y, width, height] = bounds;
  view.setBounds({ x, y, width, height });
  window.contentView.addChildView(view);
  return { view, page: view.webContents! };
}

/** The colours at some places of a picture, as "rrggbb"; the page reads them. */
export async function colorsAt(
  page: WebContents,
  picture: Buffer,
  places: [x: number, y: number][],
): Promise<string[]> {
  const colors = await page.executeJavaScript(`(async () => {
    const image = new Image();
    image.src = 'data:;base64,${picture.toString('base64')}';
    await image.decode();
    const context = new OffscreenCanvas(image.width, image.height).getContext('2d');
    context.drawImage(image, 0, 0);
    return ${JSON.stringify(places)}.map(([x, y]) =>
      [...context.getImageData(x, y, 1, 1).data.slice(0, 3)].map((part) => part.toString(16).padStart(2, '0')).join(''));
  })()`);
  return colors as string[];
}

/** Resolves once it has loaded. The opener's scripts have it as `popup`. */
export async function openPopup(opener: WebContents, url: string): Promise<WebContents> {
  const opened = new Promise<WebContents>((resolve) => {
    opener.setWindowOpenHandler(() => ({
      action: 'allow',
      createWindow: ({ webContents }) => {
        webContents!.once('did-stop-loading', () => resolve(webContents!));
        return webContents!;
      },
    }));
  });
  await opener.executeJavaScript(`popup = open('${url}'); 1`);
  return opened;
}

/** Loads a page and waits until it has stopped loading, which comes after the load event. */
export async function load(page: WebContents, url: string, options?: LoadOptions): Promise<void> {
  const stopped = next(page, 'did-stop-loading');
  await page.loadURL(url, options);
  await stopped;
}
