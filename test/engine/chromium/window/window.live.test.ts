/*
 * Compares what the engine says of its window with what X tools see on a virtual display, and acts
 * on the window as a user would. The main group runs twice, without and with a window manager, and
 * its tests share one display, engine and window. They depend on their order: each takes the
 * window as the one before left it, and the last one closes it. X answers late, so nearly every
 * step is followed by a wait. Two more tests at the end start displays of their own.
 */
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import type { BrowserWindow, Rectangle } from '../../../../src/engine/contract.js';
import { missing, startDisplay, type VirtualDisplay } from '../../../harness/display.js';
import { addView, load, next, startEngine, type TestEngine } from '../../../harness/engine.js';
import { removeProfile } from '../../../harness/profile.js';
import { startSite } from '../../../harness/site.js';
import { until } from '../../../harness/until.js';

const PAGE = 'data:text/html,<title>Window</title><body style="background:teal">';

for (const windowManager of [false, true]) {
  const skip = windowManager ? missing('Xvfb', 'openbox', 'xdotool') : missing('Xvfb', 'xdotool');
  describe(windowManager ? 'under a window manager' : 'on a bare screen', { skip }, () => {
    let display: VirtualDisplay;
    let engine: TestEngine;
    let window: BrowserWindow;

    const tool = (...args: string[]) => execFileSync('xdotool', args, { encoding: 'utf8', stdio: 'pipe' });
    const find = () => tool('search', '--onlyvisible', '--classname', 'crx_').trim().split('\n');
    /** The search fails when any window goes meanwhile. */
    const found = async () => {
      // As long as the search throws, the list stays empty and its length 0 keeps the wait going.
      let ids: string[] = [];
      const look = () => {
        try {
          ids = find();
        } catch {}
        return ids.length;
      };
      await until('a window is found', look);
      return ids;
    };
    /** The real window, as the screen's own tools see it; null when it can't be seen. */
    const real = (): Rectangle | null => {
      try {
        const [id] = find();
        // Negative places are allowed for, as a window can stand beyond the left or upper edge.
        // Output of another form makes the destructuring throw, which ends in null like a failed
        // search.
        const [, x, y, width, height] = /X=(-?\d+)\nY=(-?\d+)\nWIDTH=(\d+)\nHEIGHT=(\d+)/.exec(
          tool('getwindowgeometry', '--shell', id!),
        )!;
        const place = { x: Number(x), y: Number(y), width: Number(width), height: Number(height) };
        // A window that ends at or before the left edge counts as not seen: with x -800 and width
        // 800 the sum is 0.
        return place.x + place.width > 0 ? place : null;
      } catch {
        // The tool fails when it finds none.
        return null;
      }
    };
    const settled = (what: string, isSo: () => unknown) =>
      until(what, isSo, () => ({ real: real(), said: window.getBounds() }));
    // Place is compared exactly, size with room for a frame. A content of 700 by 500 in a frame
    // that adds 8 and 32 measures 708 by 532 and passes, as 8 is under 40 and 32 under 60. It
    // returns a function, so that settled can ask again and again.
    const isAt = (x: number, y: number, width: number, height: number) => () => {
      const now = real();
      // The title bar comes on top of the content's size.
      return (
        now?.x === x && now.y === y && now.width - width < 40 && now.height - height < 60 && now.height >= height - 1
      );
    };

    before(async () => {
      // The engine needs the display's name to start on it, and the display has to outlast it at
      // the end.
      display = await startDisplay({ windowManager });
      engine = await startEngine({ display: display.name });
      window = new engine.BrowserWindow({ show: false, x: 100, y: 80, width: 800, height: 600 });
      await load(window.webContents, PAGE);
    });
    after(async () => {
      await engine.stop();
      await display.stop();
    });

    test('shown, placed, hidden, filling the screen and back', async () => {
      assert.deepEqual(engine.screen.getPrimaryDisplay().bounds, { x: 0, y: 0, width: 1400, height: 900 });
      if (!windowManager) assert.equal(real(), null);
      window.show();
      await settled('shown', isAt(100, 80, 800, 600));
      window.setBounds({ x: 200, y: 150, width: 700, height: 500 });
      await settled('moved', isAt(200, 150, 700, 500));
      window.hide();
      await settled('hidden', () => !real());
      window.show();
      await settled('shown again', isAt(200, 150, 700, 500));
      window.maximize();
      // The engine must say so at once, before the screen has followed.
      assert.equal(window.isMaximized(), true);
      // With 860 given, any height from 859 to 919 passes, so it fits both the full 900 and a
      // screen that loses a little to a frame.
      await settled('maximised', isAt(0, 0, 1400, 860));
      window.unmaximize();
      await settled('restored', isAt(200, 150, 700, 500));
      window.setFullScreen(true);
      await settled('full screen', isAt(0, 0, 1400, 900));
      // The page itself must have grown too, not just the window around it.
      await settled('filled', async () => await window.webContents.executeJavaScript('innerHeight > 898'));
      window.setFullScreen(false);
      await settled('restored', isAt(200, 150, 700, 500));
      window.minimize();
      await settled('minimised', () => !real());
      // The agent goes on with its pages meanwhile.
      const { page } = addView(engine, window, [0, 0, 300, 200]);
      await load(page, PAGE);
      const { width, height } = await page.capturePage();
      assert.deepEqual([width, height], [300, 200]);
      assert.equal(await page.executeJavaScript('document.visibilityState'), 'visible');
      page.close();
      window.restore();
      await settled('restored', isAt(200, 150, 700, 500));
      // After all these changes the engine still reports the bounds set at the beginning, to the
      // pixel.
      assert.deepEqual(window.getBounds(), { x: 200, y: 150, width: 700, height: 500 });
    });

    test('Ctrl and the wheel zoom neither the window nor what is in it', async () => {
      const site = await startSite();
      const { page } = addView(engine, window, [0, 0, 300, 200]);
      await load(page, site.url('/'));
      const ui = window.webContents;
      // Gives the content's width and height, then the inner widths of the window's page and of
      // the view: 700,500,700,300 with the bounds that the test before left.
      const facts = async () => [
        ...window.getContentSize(),
        await ui.executeJavaScript('innerWidth'),
        await page.executeJavaScript('innerWidth'),
      ];
      // The closing 1 makes the script's result a number instead of the handler function.
      await ui.executeJavaScript('changes = 0; onresize = () => { changes += 1 }; 1');
      // The page under the pointer learns of the key only when it has the keyboard.
      ui.focus();
      await settled('focused', () => ui.executeJavaScript('document.hasFocus()'));
      // The pointer is over the view. Button 4 is the wheel turned up, and both turns happen while
      // Ctrl is held.
      tool('mousemove', '300', '300', 'keydown', 'ctrl', 'click', '4', 'sleep', '0.1', 'click', '4', 'keyup', 'ctrl');
      // The zoom does happen here and is then undone. Without waiting for the resize, the next
      // check could pass before the zoom had even begun.
      await settled('zoomed', () => ui.executeJavaScript('changes > 0'));
      await until('all is as it was', async () => String(await facts()) === '700,500,700,300', facts);
      // Chromium keeps a zoom for each site's host, also for its next start.
      const wheel = ['keydown', 'ctrl', 'click', '5', 'sleep', '0.1', 'click', '5', 'keyup', 'ctrl'];
      await ui.executeJavaScript('changes = 0; 1');
      tool(...wheel);
      await settled('zoomed back', () => ui.executeJavaScript('changes > 0'));
      await until('all is as it was', async () => String(await facts()) === '700,500,700,300', facts);
      // A new view on the same host must begin without a zoom, and so must the old one after a
      // visit to another host.
      const later = addView(engine, window, [0, 0, 300, 200]).page;
      await load(later, site.url('/later'));
      assert.equal(await later.executeJavaScript('innerWidth'), 300);
      await load(page, site.url('/', 'b.localhost'));
      await load(page, site.url('/'));
      assert.equal(await page.executeJavaScript('innerWidth'), 300);
      // Each turn is noted as true if it reached this listener free and was prevented by the time
      // the timer ran, so by a listener that came later.
      await ui.executeJavaScript(`changes = 0; wheels = [];
        addEventListener('wheel', (event) => {
          const isFree = !event.defaultPrevented;
          setTimeout(() => wheels.push(isFree && event.defaultPrevented));
        }); 1`);
      // The pointer is now right of the view, which ends near 500, and so over the window's own
      // page. Both turns are prevented there and, unlike over the view, no resize happens at all.
      tool('mousemove', '600', '500', 'sleep', '0.1', ...wheel);
      const wheels = async () => String(await ui.executeJavaScript('wheels'));
      await until('the wheel has turned', async () => (await wheels()) === 'true,true', wheels);
      assert.equal(await ui.executeJavaScript('changes'), 0);
      page.close();
      await site.close();
    });

    test('the person goes to another program and back', { skip: !windowManager && 'nobody can' }, async () => {
      const seen: string[] = [];
      for (const name of ['focus', 'blur'] as const) window.on(name, () => seen.push(name));
      // The id is taken before the second engine starts, so that its window can be told apart from
      // this one later.
      const [own] = (await found()) as [string];
      const { page } = addView(engine, window, [0, 0, 300, 200]);
      await load(page, PAGE);
      const other = await startEngine({ display: display.name });
      // What has the keyboard makes no difference.
      for (const used of [window.webContents, page]) {
        tool('windowactivate', '--sync', own);
        await settled('focused', () => window.isFocused());
        used.focus();
        // Whatever activating and focusing caused is dropped, so each round must show exactly one
        // blur and one focus.
        seen.length = 0;
        const others = await found();
        tool('windowactivate', '--sync', others.find((id) => id !== own)!);
        await settled('left', () => !window.isFocused());
        tool('windowactivate', '--sync', own);
        await settled('used again', () => window.isFocused());
        assert.deepEqual(seen, ['blur', 'focus']);
      }
      await other.stop();
      // Nor does it lose the keyboard to another.
      page.on('blur', () => seen.push('page left'));
      // The view's page has had the keyboard since the last round. It must keep it while the
      // window is minimised, captured and restored.
      window.minimize();
      await settled('minimised', () => !real());
      await window.webContents.capturePage();
      window.restore();
      await settled('used again', () => page.executeJavaScript('document.hasFocus()'));
      await settled('told', () => window.isFocused());
      // The first pair is left from the last round and the second comes from minimising and
      // restoring. "page left" must not be among them.
      assert.deepEqual(seen, ['blur', 'focus', 'blur', 'focus']);
      page.close();
    });

    test('what the user does to it', { skip: !windowManager && 'nobody can' }, async () => {
      const seen: string[] = [];
      const names = ['resized', 'moved', 'maximize', 'unmaximize', 'minimize', 'restore', 'close', 'closed'] as const;
      for (const name of names) window.on(name, () => seen.push(name));
      const [id] = (await found()) as [string];
      // Four moves, 0.03 seconds apart, act as one drag that ends at x 280.
      tool(...[220, 240, 260, 280].flatMap((x) => ['windowmove', id, String(x), '100', 'sleep', '0.03']));
      await settled('moved', () => seen.includes('moved') && window.getBounds().x === 280);
      // A slow machine can take the pauses between the steps for the end.
      assert.deepEqual(new Set(seen.splice(0)), new Set(['moved']));
      // The frame takes 8 of the width and 32 of the height, which leaves 900 by 700 for the
      // content.
      tool('windowsize', id, '908', '732');
      await settled('resized', () => seen.includes('resized'));
      assert.deepEqual(window.getContentSize(), [900, 700]);
      // The window's top is at 100, so 115 is within its title bar, and two quick clicks there
      // maximise it.
      const titleBar = ['mousemove', '500', '115'];
      tool(...titleBar, 'click', '--repeat', '2', '--delay', '50', '1');
      await settled('maximised', () => window.isMaximized());
      // While maximised, the window still knows the bounds that it will go back to.
      assert.deepEqual(window.getNormalBounds(), { x: 280, y: 100, width: 900, height: 700 });
      window.unmaximize();
      await settled('restored', isAt(280, 100, 900, 700));
      tool('windowminimize', id);
      await settled('minimised', () => window.isMinimized());
      tool('windowmap', id);
      await settled('restored', () => !window.isMinimized() && window.isVisible());
      // The user's close button asks the shell, which can say no.
      window.once('close', (event) => event.preventDefault());
      // The window's right edge is at 280 + 908, so this clicks 18 left of it, at x 1170, and 17
      // below the top.
      const closeButton = ['mousemove', String(280 + 908 - 18), '117', 'click', '1'];
      tool(...closeButton);
      await settled('asked', () => seen.includes('close'));
      assert.equal(window.isDestroyed(), false);
      tool(...closeButton);
      await settled('closed', () => window.isDestroyed());
      // The moves were taken out above. The first close was refused by the handler, which runs
      // only once, so two are listed before "closed".
      assert.deepEqual(seen, ['resized', 'maximize', 'unmaximize', 'minimize', 'restore', 'close', 'close', 'closed']);
    });
  });
}

const skip = missing('Xvfb', 'openbox', 'xdotool');
test('Chromium adds no bar, menu or window of its own, also in a profile that it knows', { skip }, async (t) => {
  const display = await startDisplay({ windowManager: true });
  const userData = mkdtempSync(join(tmpdir(), 'quor-engine-'));
  // Holds the engine only while it runs, so that the cleanup stops one left over from a failed
  // round but not one already stopped.
  let engine: TestEngine | null = null;
  t.after(async () => {
    await engine?.stop();
    await display.stop();
    await removeProfile(userData);
  });
  // The second start gets the same folder and so meets the profile that the first one left.
  for (const start of ['first', 'second']) {
    engine = await startEngine({ display: display.name, userData });
    const window = new engine.BrowserWindow({ show: false, x: 100, y: 80, width: 800, height: 600 });
    const page = window.webContents;
    // The title collects the name of each key but Control. F5 is also kept from going further up
    // the page, which must not lead to a reload either.
    await load(
      page,
      `data:text/html,<script>document.title = 'keys:'; document.onkeydown = (event) => {
        if (event.key !== 'Control') document.title += event.key;
        if (event.key === 'F5') event.stopPropagation();
      }</script>`,
    );
    let closes = 0;
    window.on('close', () => {
      closes += 1;
    });
    window.show();
    // Waiting begins before the first click. The menu event also shows that the window is in place
    // and gets input before any key is sent.
    const asked = next(page, 'context-menu');
    // A click goes astray until the window has come to its place.
    const clicks = setInterval(() => execFileSync('xdotool', ['mousemove', '500', '400', 'click', '3']), 300);
    await asked;
    clearInterval(clicks);
    // Bars of the browser's own would add to the space between outer and inner height.
    assert.equal(await page.executeJavaScript('outerHeight - innerHeight < 40'), true, `${start} start`);
    // Chromium would open a window on Ctrl+N, but here the page must get the n. The b at the end
    // shows that it still has the keyboard after that.
    execFileSync('xdotool', ['key', '--delay', '100', 'a', 'F5', 'ctrl+n', 'b']);
    const title = () => page.executeJavaScript('document.title');
    await until('the page gets every key', async () => (await title()) === 'keys:aF5nb', title);
    assert.equal(closes, 0, 'no key reloads the window, which looks like a close');
    await engine.stop();
    engine = null;
  }
});

const spySkip = missing('Xvfb', 'openbox', 'xdotool', 'xprop');
test('whoever lets a download go on instead of closing the window is back in it', { skip: spySkip }, async (t) => {
  const display = await startDisplay({ windowManager: true });
  const site = await startSite({
    '/file': (_request, response) => {
      // The response is never ended, so the download stays under way for the whole test.
      response.writeHead(200, { 'Content-Type': 'text/csv', 'Content-Disposition': 'attachment' }).write('half');
    },
  });
  const engine = await startEngine({ display: display.name });
  t.after(async () => {
    await engine.stop();
    await site.close();
    await display.stop();
  });
  const window = new engine.BrowserWindow({ show: false, width: 800, height: 600 });
  await load(window.webContents, PAGE);
  const { page } = addView(engine, window, [0, 0, 400, 300]);
  await load(page, site.url('/'));
  // Resolves at the first progress, so that the window is closed while the download is surely
  // running.
  const begun = new Promise((resolve) => {
    page.session.once('will-download', (_event, item) => {
      item.setSavePath(join(engine.userData, 'file'));
      item.once('updated', resolve);
    });
  });
  // The navigation turns into a download, so its outcome is ignored and the download's own event
  // is awaited instead.
  page.executeJavaScript("location = '/file'").catch(() => {});
  await begun;
  window.show();
  // Prints the window manager's list of windows once at the start and again at each change.
  const spy = spawn('xprop', ['-root', '-spy', '_NET_CLIENT_LIST'], { stdio: ['ignore', 'pipe', 'inherit'] });
  t.after(() => spy.kill());
  const counts: number[] = [];
  spy.stdout.setEncoding('utf8').on('data', (text: string) => {
    // The ids are separated by commas, so a line that ends in "0x1, 0x2" counts as 2.
    for (const line of text.trim().split('\n')) counts.push(line.split(',').length);
  });
  // The search waits for a visible window, and the focus is given first because the key goes to
  // whichever window has it.
  execFileSync('sh', ['-c', 'xdotool search --sync --onlyvisible --classname crx_ windowfocus --sync key alt+F4']);
  await until('the question is answered, and another window opens', () => {
    // Pressed at each look, as the question may not be there yet at the first one.
    execFileSync('xdotool', ['key', 'Return']);
    // Any earlier count of 2 will do, since the other window may have come and gone between two
    // looks.
    return counts.includes(2);
  });
  await until(
    'it has gone again',
    () => counts.at(-1) === 1,
    () => counts,
  );
  // The one window that remains must be the one that was asked to close.
  assert.equal(window.isDestroyed(), false);
});
