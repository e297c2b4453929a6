/*
 * Tests `MainWindow` in a running engine with a small page of its own, from placing and resizing
 * to crashes, links, menus and closing. One engine and one `home` folder serve all the tests, so
 * what a window saves is what the next one finds: the order of the tests matters, and each closes
 * the windows it opens. Several of the functions given to `newMainWindow` write a line to `calls`,
 * and `state` is read only when it is asked for, so a test can change it midway.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { type MessageHandlers, type RequestHandlers, registerHandlers } from '../../../src/bridge/index.js';
import type { Display, EngineEvent } from '../../../src/engine/contract.js';
import { windowHandlers, windowMessageHandlers } from '../../../src/shell/index.js';
import { MainWindow } from '../../../src/shell/window/main-window.js';
import { installMediaPermissions } from '../../../src/shell/window/permissions.js';
import { next, startEngine, type TestEngine } from '../../harness/engine.js';
import { until } from '../../harness/until.js';

/**
 * The positions are fixed because the tests click at coordinates: 60, 35 is halfway down the first
 * link, which spans 20 to 50, and 60, 75 is halfway down the second. `heard` collects what the
 * bridge tells the page.
 */
const PAGE = `<!doctype html><title>UI</title><style>a,img,input{position:absolute;left:20px;width:200px;height:30px}</style>
<a style="top:20px" href="https://example.com/">a link</a><a style="top:60px" href="https://example.com/new" target="_blank">new</a>
<input style="top:100px" value="text"><iframe srcdoc="inner"></iframe><script>
window.heard = []; quorDesktop.zoom.onChanged((zoom) => heard.push(zoom.percent));
quorDesktop.onClosePreviewRequested((...args) => heard.push(['close preview', args.length]));
</script>`;
const SIGNED_IN = JSON.stringify({ credential_pool: { quor: [{ source: 'manual:quor-login', access_token: 't' }] } });

let engine: TestEngine;
let mainWindow: MainWindow;
let root: string;
let home: string;
const state = { operating: false, quitting: false, platform: 'linux' as NodeJS.Platform };
const calls: string[] = [];

before(async () => {
  root = mkdtempSync(join(tmpdir(), 'quor-window-'));
  home = join(root, 'home');
  mkdirSync(home);
  writeFileSync(join(root, 'index.html'), PAGE);
  writeFileSync(join(home, 'auth.json'), SIGNED_IN);
  engine = await startEngine();
  installMediaPermissions(engine.session);
  const log = (text: string) => void calls.push(text);
  const getMainWindow = () => mainWindow?.current ?? null;
  mainWindow = newMainWindow('linux');
  registerHandlers(
    { ipcMain: engine.ipcMain, getMainWindow, log },
    {
      ...windowHandlers(engine, mainWindow),
      'quor:api': () => {
        throw new TypeError('Exactly this.');
      },
    } as Partial<RequestHandlers> as RequestHandlers,
    windowMessageHandlers(engine, mainWindow, log) as Partial<MessageHandlers> as MessageHandlers,
  );
});

after(async () => {
  state.quitting = true;
  assert.equal(await engine?.stop(), 0);
  rmSync(root, { recursive: true, force: true });
});

function newMainWindow(platform: NodeJS.Platform): MainWindow {
  const note = (name: string) => () => void calls.push(name);
  return new MainWindow({
    engine,
    home,
    platform,
    getUiAddress: () => ({ url: pathToFileURL(join(root, 'index.html')).href, isDevServer: false }),
    host: {
      hideAllBrowserViews: note('hide views'),
      hideBrowserScrim: () => {},
      syncAllSessionBackgroundThrottling: () => {},
      hasOperatingBrowserSessions: () => state.operating,
      releaseBrowserViewsForClosedWindow: note('release views'),
      releaseHost: () => {},
    },
    isAppQuitting: () => state.quitting,
    holdClose: (_event: EngineEvent) => false,
    recordCrash: (reason) => void calls.push(`diagnostic ${reason}`),
    broadcastBootProgress: () => {},
    startBackend: note('start backend'),
    openExternalUrl: (url) => void calls.push(`open ${url}`),
    copyImageFromUrl: async () => {},
    saveImageFromUrl: async () => {},
    log: (text) => void calls.push(text),
  });
}

async function openWindow(target = mainWindow) {
  // A test then sees only the calls made since its latest window was opened.
  calls.length = 0;
  target.createWindow();
  const window = target.current!;
  const page = window.webContents;
  // Listened for before the load is awaited, since the window may be shown in the meantime and the
  // event would be missed.
  const shown = new Promise<void>((resolve) => void window.once('show', () => resolve()));
  await next(page, 'did-finish-load');
  await shown;
  const ui = (code: string) => page.executeJavaScript(code) as Promise<never>;
  // Input reaches only what has been drawn.
  await ui('new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(() => resolve(true))))');
  const closed = () => new Promise<void>((resolve) => void window.once('closed', () => resolve()));
  return {
    window,
    page,
    ui,
    until: (code: string) => until(code, () => ui(code)),
    close: async () => {
      const gone = closed();
      window.close();
      await gone;
    },
  };
}

function display(id: number, x: number, width: number, height: number): Display {
  const area = { x, y: 0, width, height };
  return { id, bounds: area, workArea: area, scaleFactor: 1 };
}

test('The window comes back where it was, also on a second display, and not on one that is gone', async () => {
  const first = display(1, 0, 1600, 1000);
  engine.test.settings.displays = [first, display(2, 1600, 1920, 1080)];
  // The second display covers x from 1600 to 3520, and the window, from 1800 to 3100, lies wholly
  // on it.
  const place = { x: 1800, y: 100, width: 1300, height: 800 };
  const one = await openWindow();
  assert.deepEqual(one.window.getContentSize(), [1220, 800]);
  one.window.setBounds(place);
  await one.close();
  assert.ok(calls.includes('release views'));

  const two = await openWindow();
  assert.deepEqual(two.window.getBounds(), place);
  two.window.maximize();
  await two.close();
  // The file has the bounds from before maximizing, with a flag beside them; otherwise
  // `unmaximize` in the next window would have no size to go back to.
  const saved = JSON.parse(readFileSync(join(home, 'desktop-workspace-window.json'), 'utf8'));
  assert.deepEqual(saved, { ...place, isMaximized: true });

  engine.test.settings.displays = [first];
  const three = await openWindow();
  assert.equal(three.window.isMaximized(), true);
  three.window.unmaximize();
  // The stored x of 1800 lies beyond the one display left, which ends at 1600. The window must be
  // moved back onto it and keep its size, as 1300 by 800 fits into 1600 by 1000.
  const { x, width, height } = three.window.getBounds();
  assert.deepEqual([width, height], [1300, 800]);
  assert.ok(x >= 0 && x < 1600, `the window stands at ${x}`);
  await three.close();
});

test('The card is locked, and a resize that did not take is told to the page', async () => {
  const { window, ui, close } = await openWindow();
  const before = window.getBounds();
  const card = await ui(`quorDesktop.windowControls.setProfile('login')`);
  const { x, y } = window.getBounds();
  assert.deepEqual(card, { ok: true, enabled: true, bounds: { x, y, width: 400, height: 624 } });
  assert.ok(calls.includes('hide views'));

  // With resizes ignored the window cannot leave the card's size, so the page must hear `ok:
  // false`. The setting is put back before the next attempt, which shows that a refused change can
  // be repeated.
  engine.test.settings.ignoreResizes = true;
  const refused: { ok: boolean; enabled: boolean } = await ui(`quorDesktop.windowControls.setProfile('workspace')`);
  engine.test.settings.ignoreResizes = false;
  assert.deepEqual([refused.ok, refused.enabled], [false, false]);
  const repaired: { ok: boolean } = await ui(`quorDesktop.windowControls.setProfile('workspace')`);
  assert.equal(repaired.ok, true);
  assert.deepEqual([window.getBounds().width, window.getBounds().height], [before.width, before.height]);

  await ui(`quorDesktop.windowControls.setProfile('login')`);
  await close();
  const born = await openWindow();
  assert.deepEqual(born.window.getContentSize(), [400, 624]);
  // Back to the workspace, since the profile outlives the window and the next test would open as a
  // card.
  await born.ui(`quorDesktop.windowControls.setProfile('workspace')`);
  await born.close();
});

test('The desktop is there for the main frame alone, and its failures say just what went wrong', async () => {
  const { ui, close } = await openWindow();
  assert.deepEqual(await ui('[typeof quorDesktop, typeof frames[0].quorDesktop]'), ['object', 'undefined']);
  // `quor:api` is registered to throw this text, and the page must get it with nothing added
  // around it.
  assert.equal(await ui(`quorDesktop.api({}).catch((error) => error.message)`), 'Exactly this.');
  await close();
});

test('A crashed page comes back with its desktop, three times, and the backend starts once', async () => {
  const { page, ui, close } = await openWindow();
  page.debugger.attach();
  for (let crash = 1; crash <= 4; crash++) {
    const gone = next(page, 'render-process-gone');
    // The first three crashes are followed by a load and the fourth is not, so there is nothing to
    // wait for then. Both listeners are set before the crash command, or the events could pass
    // unheard.
    const loaded = crash < 4 ? next(page, 'did-finish-load') : null;
    // The answer never comes.
    page.debugger.sendCommand('Page.crash').catch(() => {});
    await gone;
    await loaded;
    if (loaded) assert.equal(await ui('typeof quorDesktop.getVersion'), 'function');
  }
  assert.equal(page.isCrashed(), true);
  assert.equal(calls.filter((call) => call === 'diagnostic crashed').length, 4);
  // Four loads finished in all, the first and three after crashes, yet the backend was started
  // just once.
  assert.equal(calls.filter((call) => call === 'start backend').length, 1);
  assert.match(calls.at(-1)!, /suppressing reload: 3 crashes/);
  await close();
});

test('Links leave for the system, and menu, clipboard and keys work on the real page', async () => {
  const { window, page, ui, until: untilPage, close } = await openWindow();
  const url = page.getURL();
  await engine.test.clickAt(window, 60, 35);
  await engine.test.clickAt(window, 60, 75);
  await until('both links are open', () => calls.filter((call) => call.startsWith('open')).length === 2);
  assert.deepEqual(calls.slice(-2), ['open https://example.com/', 'open https://example.com/new']);
  assert.equal(page.getURL(), url);

  await engine.test.press(window, 'Control+=');
  await untilPage('heard.length === 1');
  // With no preview active this key must neither reach `heard` nor close the window; the count of
  // 2 below comes from the second press.
  await engine.test.press(window, 'Control+w');
  await ui('quorDesktop.setPreviewShortcutActive(true)');
  // The answer to this request shows that the message sent before it has been handled, so the key
  // press finds the preview active.
  await ui('quorDesktop.zoom.get()');
  await engine.test.press(window, 'Control+w');
  await untilPage('heard.length === 2');
  assert.deepEqual(await ui('heard'), [102, ['close preview', 0]]);
  await ui('quorDesktop.setPreviewShortcutActive(false)');

  let menus = 0;
  page.on('context-menu', () => {
    menus += 1;
  });
  await engine.test.clickAt(window, 60, 35, { button: 'right' });
  await until('there is a menu', () => menus === 1);
  engine.test.menu?.click('Copy Link');
  await until('the link is copied', async () => (await engine.clipboard.readText()) === 'https://example.com/');

  page.setZoomFactor(2);
  await untilPage('devicePixelRatio === 2');
  // At zoom 2 the first link covers 40 to 440 across and 40 to 100 down, so 400, 95 is on it. The
  // click for the menu, at 420, 112, falls in the gap before the second link at 120, so only the
  // menu can open an address.
  await engine.test.clickAt(window, 400, 95, { button: 'right' });
  await until('there is a menu in the zoomed page', () => menus === 2);
  calls.length = 0;
  // The menu's first item, where the page itself has nothing to click.
  await until('the menu is clicked', () => calls.length || engine.test.clickAt(window, 420, 112));
  assert.deepEqual(calls, ['open https://example.com/']);
  await close();

  // The 102 percent set by the shortcut carries over to a new window, and the factor of 2 set
  // directly on the page has not replaced it.
  const again = await openWindow();
  await again.until(`quorDesktop.zoom.get().then(({ percent }) => percent === 102)`);
  await again.close();
});

test('On macOS a window that closes while the agent works only hides', async () => {
  const mac = newMainWindow('darwin');
  const { window, ui, close } = await openWindow(mac);
  state.operating = true;
  window.close();
  // Checked without a wait: the close is cancelled and the window hidden within the call. Its page
  // keeps running and can still answer.
  assert.deepEqual([window.isDestroyed(), window.isVisible()], [false, false]);
  assert.equal(await ui('document.title'), 'UI');
  // Needed before closing, or the window would hide again and `closed` would never come.
  state.operating = false;
  await close();
  assert.equal(mac.current, null);
});
