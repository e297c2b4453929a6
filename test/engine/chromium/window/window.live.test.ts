import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import type { BrowserWindow, Rectangle } from '../../../../src/engine/contract.js';
import { missing, startDisplay, type VirtualDisplay } from '../../../harness/display.js';
import { addView, load, next, startEngine, type TestEngine } from '../../../harness/engine.js';

const PAGE = 'data:text/html,<title>Window</title><body style="background:teal">';

for (const windowManager of [false, true]) {
  const skip = windowManager ? missing('Xvfb', 'openbox', 'xdotool') : missing('Xvfb', 'xdotool');
  describe(windowManager ? 'under a window manager' : 'on a bare screen', { skip }, () => {
    let display: VirtualDisplay;
    let engine: TestEngine;
    let window: BrowserWindow;

    const tool = (...args: string[]) => execFileSync('xdotool', args, { encoding: 'utf8', stdio: 'pipe' });
    /** The real window, as the screen's own tools see it; null when it can't be seen. */
    const real = (): Rectangle | null => {
      try {
        const id = tool('search', '--onlyvisible', '--classname', 'crx_').trim();
        const [, x, y, width, height] = /X=(-?\d+)\nY=(-?\d+)\nWIDTH=(\d+)\nHEIGHT=(\d+)/.exec(
          tool('getwindowgeometry', '--shell', id),
        )!;
        const place = { x: Number(x), y: Number(y), width: Number(width), height: Number(height) };
        return place.x + place.width > 0 ? place : null;
      } catch {
        // The tool fails when it finds none.
        return null;
      }
    };
    const until = async (what: string, isSo: () => unknown) => {
      for (const limit = Date.now() + 5000; !(await isSo()); await new Promise((resolve) => setTimeout(resolve, 20))) {
        if (Date.now() > limit) assert.fail(`${what}: ${JSON.stringify({ real: real(), said: window.getBounds() })}`);
      }
    };
    const isAt = (x: number, y: number, width: number, height: number) => () => {
      const now = real();
      // The title bar comes on top of the content's size.
      return (
        now?.x === x && now.y === y && now.width - width < 40 && now.height - height < 60 && now.height >= height - 1
      );
    };

    before(async () => {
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
      await until('shown', isAt(100, 80, 800, 600));
      window.setBounds({ x: 200, y: 150, width: 700, height: 500 });
      await until('moved', isAt(200, 150, 700, 500));
      window.hide();
      await until('hidden', () => !real());
      window.show();
      await until('shown again', isAt(200, 150, 700, 500));
      window.maximize();
      assert.equal(window.isMaximized(), true);
      await until('maximised', isAt(0, 0, 1400, 860));
      window.unmaximize();
      await until('restored', isAt(200, 150, 700, 500));
      window.setFullScreen(true);
      await until('full screen', isAt(0, 0, 1400, 900));
      await until('filled', async () => await window.webContents.executeJavaScript('innerHeight > 898'));
      window.setFullScreen(false);
      await until('restored', isAt(200, 150, 700, 500));
      window.minimize();
      await until('minimised', () => !real());
      // The agent goes on with its pages meanwhile.
      const { page } = addView(engine, window, [0, 0, 300, 200]);
      await load(page, PAGE);
      assert.deepEqual((await page.capturePage()).getSize(), { width: 300, height: 200 });
      assert.equal(await page.executeJavaScript('document.visibilityState'), 'visible');
      page.close();
      window.restore();
      await until('restored', isAt(200, 150, 700, 500));
      assert.deepEqual(window.getBounds(), { x: 200, y: 150, width: 700, height: 500 });
    });

    test('what the user does to it', { skip: !windowManager && 'nobody can' }, async () => {
      const seen: string[] = [];
      const names = ['resized', 'moved', 'maximize', 'unmaximize', 'minimize', 'restore', 'close', 'closed'] as const;
      for (const name of names) window.on(name, () => seen.push(name));
      const id = tool('search', '--onlyvisible', '--classname', 'crx_').trim();
      for (const step of [1, 2, 3, 4]) {
        tool('windowmove', id, String(200 + 20 * step), '100');
        await new Promise((resolve) => setTimeout(resolve, 30));
      }
      await until('moved', () => seen.includes('moved'));
      assert.equal(window.getBounds().x, 280);
      tool('windowsize', id, '908', '732');
      await until('resized', () => seen.includes('resized'));
      assert.deepEqual(window.getContentSize(), [900, 700]);
      const titleBar = ['mousemove', '500', '115'];
      tool(...titleBar, 'click', '--repeat', '2', '--delay', '50', '1');
      await until('maximised', () => window.isMaximized());
      assert.deepEqual(window.getNormalBounds(), { x: 280, y: 100, width: 900, height: 700 });
      window.unmaximize();
      await until('restored', isAt(280, 100, 900, 700));
      tool('windowminimize', id);
      await until('minimised', () => window.isMinimized());
      tool('windowmap', id);
      await until('restored', () => !window.isMinimized() && window.isVisible());
      // The user's close button asks the shell, which can say no.
      window.once('close', (event) => event.preventDefault());
      const closeButton = ['mousemove', String(280 + 908 - 18), '117', 'click', '1'];
      tool(...closeButton);
      await until('asked', () => seen.includes('close'));
      assert.equal(window.isDestroyed(), false);
      tool(...closeButton);
      await until('closed', () => window.isDestroyed());
      assert.deepEqual(seen, [
        'moved',
        'resized',
        'maximize',
        'unmaximize',
        'minimize',
        'restore',
        'close',
        'close',
        'closed',
      ]);
    });
  });
}

const skip = missing('Xvfb', 'openbox', 'xdotool');
test('Chromium adds no bar, menu or window of its own, also in a profile that it knows', { skip }, async (t) => {
  const display = await startDisplay({ windowManager: true });
  const userData = mkdtempSync(join(tmpdir(), 'quor-engine-'));
  let engine: TestEngine | null = null;
  t.after(async () => {
    await engine?.stop();
    await display.stop();
    rmSync(userData, { recursive: true, force: true, maxRetries: 5 });
  });
  for (const start of ['first', 'second']) {
    engine = await startEngine({ display: display.name, userData });
    const window = new engine.BrowserWindow({ show: false, x: 100, y: 80, width: 800, height: 600 });
    const page = window.webContents;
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
    const asked = next(page, 'context-menu');
    // A click goes astray until the window has come to its place.
    const clicks = setInterval(() => execFileSync('xdotool', ['mousemove', '500', '400', 'click', '3']), 300);
    await asked;
    clearInterval(clicks);
    assert.equal(await page.executeJavaScript('outerHeight - innerHeight < 40'), true, `${start} start`);
    execFileSync('xdotool', ['key', '--delay', '100', 'a', 'F5', 'ctrl+n', 'b']);
    const seen = `new Promise((resolve) => {
      const look = () => (document.title.length < 10 ? setTimeout(look, 20) : resolve(document.title));
      setTimeout(() => resolve(document.title), 3000);
      look();
    })`;
    assert.equal(await page.executeJavaScript(seen), 'keys:aF5nb', 'the page gets every key');
    assert.equal(closes, 0, 'no key reloads the window, which looks like a close');
    await engine.stop();
    engine = null;
  }
});
