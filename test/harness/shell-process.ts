import { writeFileSync } from 'node:fs';
import type { BrowserWindow, DialogRequest } from '../../src/engine/contract.js';
import { main } from '../../src/main.js';
import { FeedUpdater } from './updater.js';

/** The shell's own process in tests: the real start, and a way for the test to look and act inside. */
const { engine, composed } = await main({ isTest: true });
const { browserViews } = composed.browser.host;
const platform = engine.test!;
const dialogAnswers: { filePaths?: string[]; response?: number }[] = [];
const dialogs: DialogRequest[] = [];
platform.answerDialogs((request) => {
  dialogs.push(JSON.parse(JSON.stringify(request)));
  return dialogAnswers.shift();
});

const mainWindow = (): BrowserWindow => {
  const [window] = engine.BrowserWindow.getAllWindows();
  if (!window) throw new Error('The shell has no window');
  return window;
};

/** What `startShell` can ask for; arguments and results travel as JSON. */
export const members = {
  evaluate: (source: string) => mainWindow().webContents.executeJavaScript(source, true),
  state: () => {
    const [window] = engine.BrowserWindow.getAllWindows();
    return {
      windows: engine.BrowserWindow.getAllWindows().length,
      loaded: Boolean(window && !window.webContents.isLoading() && window.webContents.getURL()),
      visible: window?.isVisible() ?? false,
      bounds: window?.getBounds() ?? null,
    };
  },
  /** The live tab pages, those that are not shown included. */
  views: () =>
    Array.from(browserViews, ([tabId, view]) => ({
      tabId,
      url: view.webContents?.getURL() ?? '',
      bounds: view.getBounds(),
      visible: mainWindow().contentView.children.includes(view) && (view.getVisible?.() ?? true),
    })),
  clickAt: (x: number, y: number, options?: { button?: 'left' | 'right'; clickCount?: number }) =>
    platform.clickAt(mainWindow(), x, y, options),
  point: (type: 'mouseMoved' | 'mousePressed' | 'mouseReleased', x: number, y: number, held = true) =>
    platform.point(mainWindow(), type, x, y, held),
  press: (key: string) => platform.press(mainWindow(), key),
  picture: async (path: string) => writeFileSync(path, await platform.picture(mainWindow())),
  records: () => platform.records.map(({ name, args }) => ({ name, args: JSON.parse(JSON.stringify(args)) })),
  dialogs: () => dialogs,
  answerDialog: (answer: { filePaths?: string[]; response?: number }) => void dialogAnswers.push(answer),
  menu: () => platform.menu?.items.map(({ label, role, type }) => label ?? role ?? type ?? '') ?? null,
  clickMenu: (label: string) => platform.menu!.click(label),
  set: (settings: object) => void Object.assign(platform.settings, settings),
  raise: (target: 'app' | 'powerMonitor' | 'window' | 'page', event: string, ...args: unknown[]) => {
    const targets = { app: () => engine.app, powerMonitor: () => engine.powerMonitor, window: mainWindow };
    platform.raise(target === 'page' ? mainWindow().webContents : targets[target](), event, ...args);
  },
  /** Resolves once the page's process is gone; its crash dump is written by then. */
  crashPage: () =>
    new Promise<void>((resolve) => {
      const page = mainWindow().webContents;
      page.once('render-process-gone', () => resolve());
      page.debugger.attach();
      page.debugger.sendCommand('Page.crash').catch(() => page.debugger.detach());
    }),
  /** Plays a packaged build that updates itself from this feed. */
  useUpdater: (feed: string, installed: string) => {
    platform.settings.isPackaged = true;
    engine.app.loadUpdater = async () => new FeedUpdater(engine.app, feed, installed);
  },
  clipboard: () => engine.clipboard.readText(),
  processIds: () => platform.processIds(),
  quit: () => engine.app.quit(),
} satisfies Record<string, (...args: never[]) => unknown>;

export type Members = typeof members;

process.on('message', async ({ id, name, args }: { id: number; name: keyof Members; args: never[] }) => {
  const answer = (reply: object) => process.connected && process.send!({ id, ...reply });
  try {
    const value = await (members[name] as (...args: never[]) => unknown)(...args);
    answer({ value });
  } catch (error) {
    answer({ error: (error as Error).message });
  }
});
// The channel to the test must not keep a shell alive that has nothing else to do.
process.channel?.unref();
/** The test has died and can't end its shell any more. */
const endAlone = () => {
  setTimeout(() => process.exit(1), 10_000);
  engine.app.quit();
};
if (process.connected) process.once('disconnect', endAlone);
else endAlone();
engine.app.whenReady().then(() => process.send?.({ ready: true }));
