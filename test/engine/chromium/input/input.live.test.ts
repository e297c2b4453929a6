/*
 * Sends clicks and keys into a window that holds its own page and one view, and checks who gets
 * the focus, who hears the keys, what a context menu tells and what scripts give back. The view's
 * page has a frame of another site, which posts the keys it hears to the top page, where they are
 * collected with the word "inner" before them. The engine, the window and the page are shared by
 * the tests, so each empties the keys that it caused. Before each test a click gives the focus
 * back to the window's own page. The last test loads another address into the shared view and does
 * not go back.
 */
import assert from 'node:assert/strict';
import { after, before, beforeEach, test } from 'node:test';
import type { BrowserWindow, ContextMenuFacts, WebContents } from '../../../../src/engine/contract.js';
import { addView, load, next, startEngine, type TestEngine } from '../../../harness/engine.js';
import { type Site, startSite } from '../../../harness/site.js';
import { until } from '../../../harness/until.js';

/**
 * Runs in top pages and in frames. A top page collects its keys, while a frame has to post them,
 * since it may not touch a page of another site.
 */
const KEYS = `<style>body { margin: 0 } iframe { border: 0 }</style>
  <script>keys = []; addEventListener('keydown', (event) => (top === self ? keys.push(event.key) : top.postMessage(event.key, '*')))</script>`;

let engine: TestEngine;
let window: BrowserWindow;
let site: Site;
let page: WebContents;

before(async () => {
  const pages: Record<string, string> = {
    '/window': `${KEYS}<input>`,
    '/field': `<style>body { margin: 0 }</style><input style="width:100px;height:100px">
      <script>onkeydown = ({ key, target }) => top.postMessage(key + ' in ' + target.tagName, '*')</script>`,
    '/inner': `${KEYS}<input value="word" style="width:100px;height:30px"><br>
      <a href="/link"><img src="/image.png" style="width:50px;height:30px"></a>`,
  };
  site = await startSite(pages);
  // Added once the site runs, because the address of the frame on the other host is only known
  // then.
  pages['/view'] = `${KEYS}<script>onmessage = ({ data }) => keys.push('inner ' + data)</script>
    <link rel="icon" href="/one.png"><link rel="apple-touch-icon" href="/touch.png"><input style="height:30px">
    <iframe src="${site.url('/inner', 'b.localhost')}" style="position:absolute;left:0;top:50px;height:100px"></iframe>`;
  pages['/first'] = `${KEYS}<script>onmessage = ({ data }) => keys.push('inner ' + data)</script>
    <iframe src="${site.url('/field', 'b.localhost')}"></iframe>`;
  engine = await startEngine();
  window = new engine.BrowserWindow({ show: true, width: 800, height: 600 });
  await load(window.webContents, site.url('/window'));
  page = addView(engine, window, [100, 100, 400, 300]).page;
  // Asked for before the load, which could otherwise tell of the icon before anybody listens. Only
  // the plain icon is expected, not the touch icon.
  const icons = next(page, 'page-favicon-updated');
  await load(page, site.url('/view'));
  assert.deepEqual(await icons, [[site.url('/one.png')]]);
});

after(async () => {
  await engine.stop();
  await site.close();
});

beforeEach(async () => {
  // Listens before the click, but waits only if the focus is not there yet: a page that already
  // has it would not tell again.
  const focused = next(window.webContents, 'focus');
  await engine.test.clickAt(window, 10, 10);
  if (!window.webContents.isFocused()) await focused;
});

/**
 * The view begins at 100, 100 and the frame 50 pixels below its top. This is 10, 10 in the page,
 * and the next one is 10, 60 in the page or 10, 10 in the frame.
 */
const IN_VIEW: [number, number] = [110, 110];
const IN_FRAME: [number, number] = [110, 160];

test('a click moves the focus, also into a frame of another site, and each change is told once', async () => {
  const seen: string[] = [];
  const listeners = (['focus', 'blur'] as const).flatMap((name) =>
    [page, window.webContents].map((of) => {
      const listener = () => seen.push(`${of === page ? 'view' : 'window'} ${name}`);
      of.on(name, listener);
      return () => of.removeListener(name, listener);
    }),
  );
  for (const place of [IN_FRAME, IN_VIEW]) {
    const into = next(page, 'focus');
    await engine.test.clickAt(window, ...place);
    await into;
    const back = next(window.webContents, 'focus');
    window.webContents.focus();
    await back;
  }
  // There and back gives these four, in this order. The frame and the page around it must look
  // alike from outside, and an event told twice would make the list longer.
  const once = ['window blur', 'view focus', 'view blur', 'window focus'];
  assert.deepEqual(seen, [...once, ...once]);
  for (const remove of listeners) remove();
  page.focus();
  await engine.test.press(window, 'p');
  assert.equal(await page.executeJavaScript('keys.splice(0).join()'), 'p');
});

test('the first click into a page gives the focus to the frame of another site that it meets', async () => {
  // Each turn needs a fresh page, since only the first click into one is of interest. It lands at
  // 20, 20, on the field inside the frame.
  for (let turn = 0; turn < 5; turn++) {
    const { page: fresh } = addView(engine, window, [500, 100, 300, 300]);
    await load(fresh, site.url('/first'));
    await engine.test.clickAt(window, 520, 120);
    await until('the frame to be clicked', () =>
      fresh.executeJavaScript('document.activeElement.tagName === "IFRAME"'),
    );
    await engine.test.press(window, 'x');
    await until('the key', () => fresh.executeJavaScript('keys.length'));
    assert.deepEqual(await fresh.executeJavaScript('keys'), ['inner x in INPUT']);
    fresh.close();
  }
});

test('keys that the shell can want come to it first, from every frame', async () => {
  const inputs: string[] = [];
  const listener = (event: { preventDefault(): void }, input: { key: string; control: boolean }) => {
    inputs.push(`${input.control ? 'Control+' : ''}${input.key}`);
    // The page must never see this key. Of the three pressed it hears two, while the shell hears
    // all of them.
    if (input.key === 'w') event.preventDefault();
  };
  page.on('before-input-event', listener);
  for (const [place, prefix] of [
    [IN_VIEW, ''],
    [IN_FRAME, 'inner '],
  ] as const) {
    await engine.test.clickAt(window, ...place);
    for (const name of ['Control+w', 'Control+i', 'F12']) await engine.test.press(window, name);
    // Waits inside the page, because keys from the frame take the way through postMessage and can
    // come after the press has been answered.
    const heard = `new Promise((resolve) => {
      const look = () => (keys.length < 2 ? setTimeout(look, 5) : resolve(keys.splice(0).join()));
      look();
    })`;
    assert.equal(await page.executeJavaScript(heard), `${prefix}i,${prefix}F12`);
    assert.deepEqual(inputs.splice(0), ['Control+w', 'Control+i', 'F12']);
  }
  page.removeListener('before-input-event', listener);
});

test('a context menu tells what lies under the pointer, in frames of other sites and at any zoom', async () => {
  const menuAt = async (x: number, y: number): Promise<ContextMenuFacts> => {
    const asked = next(page, 'context-menu');
    await engine.test.clickAt(window, x, y, { button: 'right' });
    return (await asked)[0] as ContextMenuFacts;
  };
  // A double click selects the word under it, which the menu then has to name. The place it tells
  // is that in the page, 10, 60, and not that in the frame.
  await engine.test.clickAt(window, ...IN_FRAME, { clickCount: 2 });
  const field = await menuAt(...IN_FRAME);
  assert.deepEqual([field.x, field.y, field.isEditable, field.selectionText], [10, 60, true, 'word']);
  const image = await menuAt(110, 195);
  const url = site.url('/', 'b.localhost');
  assert.deepEqual([image.mediaType, image.srcURL, image.linkURL], ['image', `${url}image.png`, `${url}link`]);
  page.setZoomFactor(2);
  // 20 pixels into the view are 10 of the page's own at twice the size, and its 400 pixels of
  // width become 200.
  const zoomed = await menuAt(120, 120);
  assert.deepEqual([zoomed.x, zoomed.y, zoomed.isEditable], [10, 10, true]);
  assert.equal(await page.executeJavaScript('innerWidth'), 200);
  page.setZoomFactor(1);
});

test('scripts run in the page and fail with what it threw; the user agent is what was set', async () => {
  page.setUserAgent('Agent/1.0');
  assert.equal(page.getUserAgent(), 'Agent/1.0');
  const loaded = page.loadURL(site.url('/agent'));
  // Waits for the load under way.
  assert.equal(await page.executeJavaScript('location.pathname + " " + navigator.userAgent'), '/agent Agent/1.0');
  await loaded;
  // A promise is awaited, and what it holds arrives as a plain value.
  assert.deepEqual(await page.executeJavaScript('Promise.resolve({ list: [1, null] })'), { list: [1, null] });
  await assert.rejects(page.executeJavaScript('throw new TypeError("so it is")'), {
    name: 'TypeError',
    message: 'so it is',
  });
});
