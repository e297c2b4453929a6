/*
 * Runs the window code against a FakeWindow and plain objects, so no real window, page or backend
 * is needed. The first three tests call the reload limit, the address check and the console filter
 * directly. The others go through openWindow, which builds a MainWindow around a fake engine and
 * hands back the objects its callbacks read and write. Such a test sets a flag in state, raises a
 * window or page event, and then compares calls with the expected order.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Engine } from '../../../src/engine/contract.js';
import { MainWindow } from '../../../src/shell/window/main-window.js';
import { consoleErrorOf, isInside } from '../../../src/shell/window/page-guard.js';
import { PageLifeline } from '../../../src/shell/window/page-lifeline.js';
import { FakeWindow } from './fake-window.js';

// Both windows report to one lifeline, so the reloads at 0, 1000 and 2000 use up a shared
// allowance of three. The killed page takes no share of it, or the crash at 2000 would already be
// one too many.
test('A crashed page comes back three times a minute, whatever window it is in', async () => {
  const log: string[] = [];
  const crashes: string[] = [];
  let now = 0;
  let gone = 0;
  const lifeline = new PageLifeline({
    log: (text) => log.push(text),
    recordCrash: (reason) => crashes.push(reason),
    onGone: () => {
      gone++;
    },
    now: () => now,
  });
  const window = () => {
    const made = new FakeWindow({ x: 0, y: 0, width: 1000, height: 700 });
    lifeline.watch(made.asWindow);
    return made.webContents;
  };
  // Tells whether the page got a call after the event was handled. The count is taken after emit
  // and compared one setImmediate later, so only work deferred past the handler is seen.
  const lose = async (page: ReturnType<typeof window>, reason: string, at: number) => {
    now = at;
    page.emit('render-process-gone', {}, { reason, exitCode: 9 });
    const before = page.calls.length;
    await new Promise(setImmediate);
    return page.calls.length > before;
  };
  const first = window();
  assert.equal(await lose(first, 'killed', 0), false);
  assert.equal(await lose(first, 'crashed', 0), true);
  assert.equal(await lose(first, 'oom', 1000), true);
  const second = window();
  assert.equal(await lose(second, 'crashed', 2000), true);
  assert.equal(await lose(second, 'crashed', 59_999), false);
  assert.equal(log.at(-1), '[renderer] suppressing reload: 3 crashes within 60000ms (likely a crash loop)');
  // The reload at 0 is now 60000 ms old and no longer counts, which leaves those at 1000 and 2000.
  // The refused crash at 59999 must not count either, or this one would be refused too.
  assert.equal(await lose(second, 'crashed', 60_000), true);
  assert.deepEqual([gone, crashes.length], [6, 5]);
});

test('The page stays within its own folder or server', () => {
  const files = { url: 'file:///app/ui/index.html', isDevServer: false };
  const server = { url: 'http://localhost:5173/', isDevServer: true };
  // A bare prefix match is not enough, since ui-old begins like ui, while a name such as ..a is
  // ordinary. URL parsing turns %2e%2e into a step up but leaves %2F encoded, so the two need
  // separate handling. For a server, the scheme, host and port must all agree.
  const cases: [target: string, home: typeof files, inside: boolean][] = [
    ['file:///app/ui/other.html?x#y', files, true],
    ['file:///app/ui/..a/b.html', files, true],
    ['file:///app/ui-old/index.html', files, false],
    ['file:///app/ui/%2e%2e/secret.html', files, false],
    ['file:///app/ui/%2F..%2Fx', files, false],
    ['https://example.com/app/ui/', files, false],
    ['not a url', files, false],
    ['http://localhost:5173/deep/page', server, true],
    ['http://localhost:5174/', server, false],
    ['https://localhost:5173/', server, false],
    ['http://localhost:5173.example.com/', server, false],
    ['file:///app/ui/index.html', server, false],
    ['data:text/html,x', server, false],
  ];
  for (const [target, home, inside] of cases) assert.equal(isInside(target, home), inside, target);
});

test('Only errors of the console are kept, in either form', () => {
  const record = { message: 'Boom', level: 'error' as const, sourceId: 'file:///a.js', lineNumber: 12 };
  // The record decides when it has a level: the positional 1 beside it is ignored. An empty record
  // falls back on the positional values, where 3 is an error and 2 is not.
  assert.equal(consoleErrorOf(record, [1, 'Boom', 12, 'file:///a.js']), 'Boom (file:///a.js:12)');
  assert.equal(consoleErrorOf({ ...record, level: 'warning' }, []), null);
  assert.equal(consoleErrorOf({}, [3, 'Boom', 12, 'file:///a.js']), 'Boom (file:///a.js:12)');
  assert.equal(consoleErrorOf({}, [2, 'Hm', 12, 'file:///a.js']), null);
});

function openWindow(t: TestContext, platform: NodeJS.Platform) {
  const home = mkdtempSync(join(tmpdir(), 'quor-window-'));
  t.after(() => rmSync(home, { recursive: true }));
  const window = new FakeWindow({ x: 0, y: 0, width: 400, height: 624 });
  // Nothing is loaded here, so the tests emit did-finish-load themselves.
  Object.assign(window, { loadURL: async () => {} });
  Object.assign(window.webContents, { setWindowOpenHandler: () => {} });
  const display = { workArea: { x: 0, y: 0, width: 1920, height: 1080 } };
  // The callbacks read these flags when they are called, so a test may change them after the
  // window exists.
  const state = { operating: false, quitting: false, held: false };
  const calls: string[] = [];
  const engine = {
    app: { getAppPath: () => home },
    screen: { getAllDisplays: () => [display], getDisplayMatching: () => display },
    BrowserWindow: class {
      /**
       * An object returned from a constructor replaces the new instance, so each new BrowserWindow
       * is the same FakeWindow, even after a close.
       */
      constructor() {
        // biome-ignore lint/correctness/noConstructorReturn: The window is watched from outside.
        return window;
      }
    },
  } as unknown as Engine;
  const note = (name: string) => () => {
    calls.push(name);
  };
  const mainWindow = new MainWindow({
    engine,
    home,
    platform,
    getUiAddress: () => ({ url: 'file:///ui/index.html', isDevServer: false }),
    host: {
      hideAllBrowserViews: () => {},
      hideBrowserScrim: () => {},
      syncAllSessionBackgroundThrottling: note('throttling'),
      hasOperatingBrowserSessions: () => state.operating,
      // Notes whether the view handed over is the window's own contentView, by identity.
      releaseBrowserViewsForClosedWindow: (view) => calls.push(`release ${view === (window.contentView as unknown)}`),
      releaseHost: note('release host'),
    },
    isAppQuitting: () => state.quitting,
    holdClose: (event) => {
      if (state.held) event.preventDefault();
      return state.held;
    },
    recordCrash: () => {},
    broadcastBootProgress: note('boot progress'),
    startBackend: note('backend'),
    openExternalUrl: () => {},
    copyImageFromUrl: async () => {},
    saveImageFromUrl: async () => {},
    log: () => {},
  });
  mainWindow.createWindow();
  return { mainWindow, window, state, calls };
}

test('A closed window lets go of the visited pages, unless the page must save or the agent works on', (t) => {
  const { mainWindow, window, state, calls } = openWindow(t, 'linux');
  // A held close must leave everything in place: nothing is released while the window stays.
  state.held = true;
  assert.equal(window.raise('close').defaultPrevented, true);
  assert.deepEqual(calls, []);
  state.held = false;
  state.operating = true;
  assert.equal(window.raise('close').defaultPrevented, false);
  window.raise('closed');
  assert.deepEqual(calls, ['release true', 'release host']);
  assert.equal(mainWindow.current, null);

  const mac = openWindow(t, 'darwin');
  // On macOS a working agent turns the close into a hide, and throttling is brought up to date.
  // Quitting overrides this, or the window would keep the app from ending.
  mac.state.operating = true;
  assert.equal(mac.window.raise('close').defaultPrevented, true);
  assert.deepEqual([mac.window.calls.at(-1), mac.calls], [['hide'], ['throttling']]);
  mac.state.quitting = true;
  assert.equal(mac.window.raise('close').defaultPrevented, false);
});

test('Only the first load starts the backend, and the page is told where things stand', (t) => {
  const { window, calls } = openWindow(t, 'linux');
  window.webContents.emit('did-finish-load', {});
  // A reload finishes loading too, but must not start a second backend.
  window.webContents.emit('did-finish-load', {});
  assert.deepEqual(calls, ['boot progress', 'backend']);
  const state = { isFullscreen: false, nativeOverlayWidth: 128, windowButtonPosition: null };
  assert.deepEqual(window.webContents.sent, [['quor:window-state-changed', state]]);
  window.raise('will-enter-full-screen');
  assert.deepEqual(window.webContents.sent.at(-1), ['quor:window-state-changed', { ...state, isFullscreen: true }]);
});

test('A card that is opened again after a close is locked again', (t) => {
  const { mainWindow, window } = openWindow(t, 'darwin');
  window.raise('closed');
  // Emptied so that index 0 is the first call of the second creation. A lock remembered from the
  // closed window would make the card look finished and skip setBounds.
  window.calls.length = 0;
  mainWindow.createWindow();
  assert.equal(window.calls[0]?.[0], 'setBounds');
});
