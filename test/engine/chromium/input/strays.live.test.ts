import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mock, test } from 'node:test';
import { Host } from '../../../../src/engine/chromium/host/host.js';
import type { WebContents } from '../../../../src/engine/contract.js';
import { missing, startDisplay } from '../../../harness/display.js';
import { addView, load, startEngine } from '../../../harness/engine.js';
import { originOf } from '../../../harness/person.js';
import { startSite } from '../../../harness/site.js';
import { until } from '../../../harness/until.js';

const LOADS = 25;

test('each click of the person reaches its page while another one loads again and again', async () => {
  const site = await startSite({
    '/own': `<button style="width: 200px; height: 100px">0</button>
      <script>document.querySelector('button').onclick = ({ target }) => { target.textContent = Number(target.textContent) + 1 }</script>`,
    '/other': 'Another page',
  });
  const engine = await startEngine();
  const window = new engine.BrowserWindow({ show: true, width: 800, height: 600 });
  const own = window.webContents;
  await load(own, site.url('/own'));
  const { page } = addView(engine, window, [100, 200, 400, 300]);
  let loads = 0;
  const loading = (async () => {
    for (; loads < LOADS; loads += 1) await load(page, site.url(`/other?${loads}`));
  })();
  const count = () => own.executeJavaScript('Number(document.querySelector("button").textContent)');
  try {
    for (let click = 1; loads < LOADS; click++) {
      await engine.test.point(window, 'mousePressed', 50, 50, true);
      await engine.test.point(window, 'mouseReleased', 50, 50, true);
      await until(`click ${click}`, async () => (await count()) === click, count);
    }
  } finally {
    await loading;
    await engine.stop();
    await site.close();
  }
});

const skip = missing('Xvfb', 'openbox', 'xdotool');
test('keys follow the press before them, also while the shell is too busy to pass it on', { skip }, async () => {
  const display = await startDisplay({ windowManager: true });
  const site = await startSite({ '/': '<style>body { margin: 0 }</style><input id="field" style="height: 100px">' });
  const engine = await startEngine({ display: display.name });
  const window = new engine.BrowserWindow({ show: true, width: 800, height: 600 });
  const own = window.webContents;
  const { page } = addView(engine, window, [300, 0, 300, 300]);
  for (const each of [own, page]) await load(each, site.url('/'));
  const [left, top] = await originOf(window);
  const value = (of: WebContents) => of.executeJavaScript('field.value');
  try {
    await engine.test.clickAt(window, 50, 50);
    // Its client's pointer keeps the person's away, so that the shell has to pass the press on.
    page.debugger.attach('1.3');
    await page.debugger.sendCommand('Input.dispatchMouseEvent', { type: 'mouseMoved', x: 50, y: 200 });
    const place = [left + 350, top + 50].map((pixels) => String(Math.round(pixels)));
    const keys = ['a', 'B', 'c', 'Left', 'BackSpace'];
    // The shell, which runs in this process, stands still meanwhile.
    execFileSync('xdotool', ['mousemove', ...place, 'click', '1', 'sleep', '1', 'key', '--delay', '50', ...keys]);
    await until(
      'the keys are in the page',
      async () => (await value(page)) === 'ac',
      () => value(page),
    );
    assert.equal(await value(own), '');
  } finally {
    await engine.stop();
    await site.close();
    await display.stop();
  }
});

test('letters follow the click before them, also when Chromium takes its time with that', { skip }, async () => {
  const fields = ['first', 'second'].map(
    (id) => `<textarea id="${id}" style="display: block; height: 100px"></textarea>`,
  );
  const display = await startDisplay({ windowManager: true });
  const site = await startSite({ '/': `<style>body { margin: 0 }</style>${fields.join('')}` });
  const { mock: opened } = mock.method(Host, 'open');
  const engine = await startEngine({ display: display.name });
  const window = new engine.BrowserWindow({ show: true, width: 800, height: 600 });
  const own = window.webContents;
  const { page } = addView(engine, window, [300, 0, 300, 300]);
  for (const each of [own, page]) await load(each, site.url('/'));
  const { session } = await opened.calls[0]!.result!;
  const [left, top] = await originOf(window);
  const texts = async () =>
    (await Promise.all([own, page].map((each) => each.executeJavaScript('[first.value, second.value]')))).flat().join();
  const type = (x: number, y: number, letters: string) => {
    const place = [left + x, top + y].map((pixels) => String(Math.round(pixels)));
    const keys = ['key', '--delay', '10', ...letters];
    execFileSync('xdotool', [
      'mousemove',
      ...place,
      'sleep',
      '0.05',
      'mousedown',
      '1',
      'mouseup',
      '1',
      'sleep',
      '0.01',
      ...keys,
    ]);
  };
  try {
    await engine.test.picture(window);
    type(350, 50, 'ab');
    await until('the first letters', async () => (await texts()) === ',,ab,', texts);
    // Chromium asks the window's page what lies below other views.
    for (const [y, letters, all] of [
      [50, 'cd', 'cd,,ab,'],
      [150, 'efg', 'cd,efg,ab,'],
    ] as const) {
      const expression = '{ const end = Date.now() + 500; while (Date.now() < end); }';
      const busy = session.send('Runtime.evaluate', { expression });
      type(50, y, letters);
      await busy;
      await until(`${letters} in the field that was clicked`, async () => (await texts()) === all, texts);
    }
  } finally {
    await engine.stop();
    await site.close();
    await display.stop();
  }
});
