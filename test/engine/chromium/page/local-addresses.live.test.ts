/*
 * Opens a page from a local folder in a real engine and checks how it deals with other local
 * files. Links, new windows and script navigations to a file outside its folder have to reach the
 * shell as questions, which are noted in a shared list and all refused, while pictures and frames
 * have to show without any question. The last test checks that the context menu, the console and
 * messages name files by their file addresses. The tests share one page, so each question is taken
 * off the list once it has been compared.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import type { BrowserWindow, ContextMenuFacts, WebContents } from '../../../../src/engine/contract.js';
import { colorsAt, load, next, startEngine, type TestEngine } from '../../../harness/engine.js';
import { until } from '../../../harness/until.js';

const RED = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"><path fill="red" d="M0 0h40v30H0z"/></svg>';

let folder: string;
let engine: TestEngine;
let window: BrowserWindow;
let page: WebContents;
const seen: string[] = [];
const told: unknown[] = [];
/**
 * A function, because the folder exists only once the setup has run. The space in the name makes
 * address and path differ: the address has out%20side.txt.
 */
const outside = () => pathToFileURL(join(folder, 'out side.txt')).href;

before(async () => {
  folder = mkdtempSync(join(tmpdir(), 'quor-local-'));
  // The page gets a folder of its own, so that the picture and the text file lie outside it.
  mkdirSync(join(folder, 'ui'));
  writeFileSync(
    join(folder, 'preload.js'),
    "engineBridge.expose('tell', (...args) => engineBridge.send('tell', ...args))",
  );
  writeFileSync(join(folder, 'red.svg'), RED);
  writeFileSync(join(folder, 'out side.txt'), 'outside');
  // Fixed places let the tests click and read colours by coordinates. The links cover heights 0 to
  // 30 and 30 to 60, the picture 60 to 90. The first frame starts at 400, 0 and the one added
  // later at 400, 200.
  const style =
    'a, img { position: fixed; left: 0; width: 100px; height: 30px } iframe { position: fixed; left: 400px; top: 0; border: 0 } div iframe { top: 200px }';
  const red = pathToFileURL(join(folder, 'red.svg')).href;
  writeFileSync(
    join(folder, 'ui', 'index.html'),
    `<style>${style}</style><a style="top:0" href="${outside()}">link</a><a style="top:30px" target="_blank" href="${outside()}">new</a>
    <img style="top:60px" src="${red}" onerror="failed = true"><iframe src="${red}"></iframe><div></div>`,
  );
  engine = await startEngine();
  // The arguments are spread, so a message with three of them adds three items to the list.
  engine.ipcMain.on('tell', (_event, ...args) => told.push(...args));
  window = new engine.BrowserWindow({ show: true, webPreferences: { preload: join(folder, 'preload.js') } });
  page = window.webContents;
  page.setWindowOpenHandler(({ url }) => {
    seen.push(`new window ${url}`);
    return { action: 'deny' };
  });
  // Refusing the navigation keeps the document in place, so every case starts from the same page.
  page.on('will-navigate', (event, url) => {
    seen.push(`go to ${url}`);
    event.preventDefault();
  });
  await load(page, pathToFileURL(join(folder, 'ui', 'index.html')).href);
});

after(async () => {
  await engine.stop();
  rmSync(folder, { recursive: true });
});

test("a local page's ways to other files are asked about, once each", async () => {
  const url = outside();
  // Clicks at heights 10 and 40 hit the first and the second link. Cases given as text run as
  // scripts in the page.
  const cases: [way: string | (() => Promise<void>), expected: string][] = [
    [() => engine.test.clickAt(window, 20, 10), `go to ${url}`],
    [() => engine.test.clickAt(window, 20, 40), `new window ${url}`],
    [`open('${url}'); 0`, `new window ${url}`],
    [`location.href = '${url}'`, `go to ${url}`],
    [`location.replace('${url}#part')`, `go to ${url}#part`],
  ];
  for (const [way, expected] of cases) {
    await (typeof way === 'string' ? page.executeJavaScript(way) : way());
    await until(expected, () => seen.length);
    // Takes everything noted so far, so a question that has been asked twice by now fails the
    // comparison as well.
    assert.deepEqual(seen.splice(0), [expected]);
  }
});

test('it shows files in pictures and frames, also in later ones', async () => {
  const red = pathToFileURL(join(folder, 'red.svg')).href;
  await page.executeJavaScript(`document.querySelector('div').innerHTML =
    '<img src="${red}" onerror="failed = true"><iframe src="${red}"></iframe>'`);
  const widths = '[...document.images].map((image) => image.naturalWidth).join()';
  // The picture is 40 pixels wide, which naturalWidth tells only once it has loaded; until then it
  // is 0.
  await until('both pictures are there', async () => (await page.executeJavaScript(widths)) === '40,40');
  // The name is declared nowhere and only the onerror handlers set it, so it stays undefined as
  // long as no picture has failed, neither the first nor the later one.
  assert.equal(await page.executeJavaScript('typeof failed'), 'undefined');
  // Both points lie 10 pixels right of and 20 below the corner of a frame, inside its red picture
  // of 40 by 30.
  const inFrames = async () =>
    colorsAt(page, await engine.test.picture(window), [
      [410, 20],
      [410, 220],
    ]);
  await until('both frames show it', async () => (await inFrames()).join() === 'ff0000,ff0000', inFrames);
  // Pictures and frames must not have been put to the shell as navigations.
  assert.deepEqual(seen, []);
});

test('nobody outside hears of the place where files are served', async () => {
  const menu = next(page, 'context-menu') as Promise<[ContextMenuFacts]>;
  // Height 70 is on the first picture. The menu is waited for from before the click, so that its
  // event cannot be missed.
  await engine.test.clickAt(window, 20, 70, { button: 'right' });
  const red = pathToFileURL(join(folder, 'red.svg')).href;
  assert.equal((await menu)[0].srcURL, red);

  const heard = new Promise<{ message: string; sourceId: string }>((resolve) => {
    page.once('console-message', (event) => resolve(event));
  });
  await page.executeJavaScript('console.error(new Error("x").stack, location.href)');
  const { message, sourceId } = await heard;
  // The message is the stack followed by location.href. The pattern is tied to the end and so
  // checks the latter; the next check covers the stack and the source as well.
  assert.match(message, /file:\/\/\/.*ui\/index\.html$/);
  assert.doesNotMatch(message + sourceId, /localhost/);
  await page.executeJavaScript('tell(document.images[0].src, { at: [location.href] }, "see " + location.href)');
  await until('it is told', () => told.length);
  // Compares an address that is a whole argument and one that lies in an array within an object.
  assert.deepEqual(told.slice(0, 2), [red, { at: [page.getURL()] }]);
});
