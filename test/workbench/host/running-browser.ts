import type { BrowserWindow, WebContents } from '../../../src/engine/contract.js';
import { setUpBrowser } from '../../../src/workbench/host/index.js';
import { startEngine } from '../../harness/engine.js';

export { until } from '../../harness/until.js';

type Handlers = ReturnType<typeof setUpBrowser>['handlers'];

export const PANE = { x: 100, y: 50, width: 640, height: 400 };

/** On a slow machine a view would be given up while its test still needs it. A test of just that sets its own. */
const KEEPING_VIEWS = { QUOR_LIVE_VIEW_BUDGET: '100', QUOR_VIEW_IDLE_TTL_MS: '3600000', QUOR_MEM_GOVERNOR: '0' };

/** The browser workbench over a real engine in the test's own process, with a window whose page only keeps quiet. */
export async function startBrowser(options: Parameters<typeof startEngine>[0] = {}) {
  for (const [name, value] of Object.entries(KEEPING_VIEWS)) process.env[name] ??= value;
  const engine = await startEngine(options);
  const state = { isAppQuitting: false, window: null as BrowserWindow | null };
  const openWindow = async () => {
    state.window = new engine.BrowserWindow({ width: 1000, height: 700, webPreferences: { partition: 'ui' } });
    const { contentView } = state.window;
    state.window.on('close', () => browser.windowHooks.releaseBrowserViewsForClosedWindow(contentView));
    state.window.on('closed', () => browser.windowHooks.releaseHost(contentView));
    await state.window.loadURL('data:text/html,<title>UI</title>');
    return state.window;
  };
  const log: string[] = [];
  /** What the UI page was told, as it was at that moment. */
  const events: { type: string; payload: Record<string, unknown> }[] = [];
  /** The other messages to the UI page, each with its channel. */
  const messages: unknown[][] = [];
  const browser = setUpBrowser({
    engine,
    getMainWindow: () => state.window,
    send: (channel, ...payload) => {
      if (channel === 'quor:browser:event') events.push(structuredClone(payload[0]) as (typeof events)[number]);
      else messages.push([channel, ...payload]);
    },
    log: (text) => log.push(text),
    isAppQuitting: () => state.isAppQuitting,
    protectedFiles: { protectedFileRoots: [engine.userData], sensitiveFileBlockReason: () => null },
  });
  for (const [channel, handler] of Object.entries(browser.messageHandlers)) {
    engine.ipcMain.on(channel, (event, message) => handler(event, message));
  }
  await openWindow();
  let stopped: Promise<number> | undefined;
  return {
    engine,
    openWindow,
    state,
    log,
    events,
    messages,
    browser,
    host: browser.host,
    /** One request of the UI page. */
    ask: <Channel extends keyof Handlers>(channel: Channel, request: object = {}) =>
      browser.handlers[channel](request) as ReturnType<Handlers[Channel]>,
    lastEvent: (type: string) => events.findLast((event) => event.type === type)?.payload,
    /** The tabs whose pages the window shows. */
    shown: () =>
      [...browser.host.browserViews]
        .filter(([, view]) => state.window?.contentView.children.includes(view) && view.getVisible?.())
        .map(([tabId]) => tabId),
    stop: () => {
      if (stopped) return stopped;
      state.isAppQuitting = true;
      browser.governor.stop();
      browser.closeBrowserRuntime();
      stopped = engine.stop();
      return stopped;
    },
  };
}

export type RunningBrowser = Awaited<ReturnType<typeof startBrowser>>;

/** Ends the page's process, and resolves once the engine has told. */
export async function crash(page: WebContents | undefined): Promise<void> {
  if (!page || page.isDestroyed() || page.isCrashed()) return;
  const gone = new Promise<void>((resolve) => {
    page.once('render-process-gone', () => resolve());
    page.once('destroyed', () => resolve());
  });
  if (!page.debugger.isAttached()) page.debugger.attach();
  // A dead page never answers.
  page.debugger.sendCommand('Page.crash').catch(() => {});
  await gone;
}
