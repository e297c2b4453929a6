/*
 * Sends values between page scripts and the shell over the bridge that a preload script sets up,
 * and checks that content, order and error texts survive. Calls on api become messages to handlers
 * registered once, which note what arrived and answer; events sent to the page gather in the
 * preload until a script takes them. The tests share one page and the list told, so those that
 * fill the list empty it again. The later ones also cover new loads, a crash and the paths of
 * chosen files.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { BrowserWindow, IpcEvent, WebContents } from '../../../../src/engine/contract.js';
import { addView, load, next, startEngine, type TestEngine } from '../../../harness/engine.js';
import { type Site, startSite } from '../../../harness/site.js';
import { until } from '../../../harness/until.js';

/**
 * Reading heard also empties it, so each call tells just the events since the last one. The list
 * lives in the preload script and starts anew with each document.
 */
const PRELOAD = `
  const heard = [];
  engineBridge.on('event', (event, ...args) => heard.push(args));
  engineBridge.expose('api', {
    ask: (...args) => engineBridge.invoke('ask', ...args),
    fail: () => engineBridge.invoke('fail'),
    large: () => engineBridge.invoke('large'),
    tell: (...args) => engineBridge.send('tell', ...args),
    heard: () => heard.splice(0),
    pathOf: (file) => engineBridge.getPathForFile(file),
  });`;

let engine: TestEngine;
let window: BrowserWindow;
let site: Site;
let page: WebContents;
let folder: string;
/** What reached the shell, in order. */
const told: unknown[][] = [];
/**
 * The event of the latest ask, kept so that a test can compare its sender and frame with the page.
 */
let last: IpcEvent;

before(async () => {
  folder = mkdtempSync(join(tmpdir(), 'quor-messages-'));
  writeFileSync(join(folder, 'preload.js'), PRELOAD);
  // The inline script of /page notes which names exist while the document is still being parsed,
  // and /frame reports the same from inside a frame to its parent. The page /files has one input
  // in the document and one in a shadow tree, and asks for the path within the event handler
  // itself, not later.
  site = await startSite({
    '/page': `<script>atStart = typeof api + ' ' + typeof engineBridge</script>
      <iframe src="/frame"></iframe>`,
    '/files': `<input type="file"><p></p><script>
      seen = [];
      const chosen = ({ type, target }) => seen.push(type + ' ' + api.pathOf(target.files[0]));
      const inner = document.createElement('input');
      inner.type = 'file';
      document.querySelector('p').attachShadow({ mode: 'open' }).append(inner);
      for (const input of [document.querySelector('input'), inner]) input.oninput = input.onchange = chosen;
    </script>`,
    '/frame': '<script>parent.inFrame = typeof api</script>',
  });
  engine = await startEngine();
  engine.ipcMain.handle('ask', (event, ...args) => {
    last = event;
    told.push(['ask', ...args]);
    return args;
  });
  // The text already begins like a wrapper's message and ends in a line break, so adding a prefix,
  // removing one or trimming would all show.
  engine.ipcMain.handle('fail', () => {
    throw new Error("Error invoking remote method 'fail': as it stands\n");
  });
  // This makes 83,886,080 bytes, which the test of large answers expects to be refused.
  engine.ipcMain.handle('large', () => new Uint8Array(80 * 2 ** 20));
  engine.ipcMain.on('tell', (_event, ...args) => told.push(['tell', ...args]));
  window = new engine.BrowserWindow({ show: false, width: 800, height: 600 });
  const webPreferences = { partition: 'messages', preload: join(folder, 'preload.js') };
  page = addView(engine, window, [0, 0, 400, 300], { webPreferences }).page;
  await load(page, site.url('/page'));
});

after(async () => {
  await engine.stop();
  await site.close();
  rmSync(folder, { recursive: true });
});

test('values arrive as they were, and failures with exactly their text', async () => {
  const bytes = new Uint8Array([1, 2, 255]);
  // These are values that JSON would change: undefined in a list and NaN would become null, and
  // the byte array a plain object.
  assert.equal(
    await page.executeJavaScript(`api.ask(undefined, new Uint8Array([1, 2, 255]), NaN, { inner: [undefined] })
      .then(([nothing, bytes, none, { inner }]) =>
        [nothing === undefined, bytes instanceof Uint8Array, bytes[2], Number.isNaN(none), inner.length].join())`),
    'true,true,255,true,1',
  );
  // The strict comparison takes NaN as equal to itself but tells undefined from null, so it shows
  // that the values reached the shell unchanged too.
  assert.deepEqual(told.splice(0), [['ask', undefined, bytes, Number.NaN, { inner: [undefined] }]]);
  assert.equal(last.sender, page);
  assert.equal(last.senderFrame, page.mainFrame);
  assert.equal(
    await page.executeJavaScript('api.fail().catch((error) => error.message)'),
    "Error invoking remote method 'fail': as it stands\n",
  );
  // A function cannot be copied to the page, and send has to say so to its caller at once.
  assert.throws(() => page.send('event', () => {}), /copied/);
});

test('an answer that is too large fails alone', async () => {
  const message = await page.executeJavaScript('api.large().catch((error) => error.message)');
  assert.match(String(message), /too large/);
  // A small call right after the refused answer shows that the bridge still works.
  assert.equal(await page.executeJavaScript('api.ask(1).then(String)'), '1');
  // Drops the note of the call just made, so that the next test starts with an empty list.
  told.length = 0;
});

test('messages keep their order, both ways', async () => {
  // Each round sends a message and then a question without waiting in between. The last item is a
  // question, so once all answers are back, the messages sent before it have arrived too if the
  // order was kept.
  await page.executeJavaScript('Promise.all([0, 1, 2].flatMap((n) => [api.tell(n), api.ask(n)]))');
  assert.deepEqual(
    told.splice(0),
    [0, 1, 2].flatMap((n) => [
      ['tell', n],
      ['ask', n],
    ]),
  );
  // The trailing undefined has to count as an argument: the first event must read 2:0, not 1:0.
  for (let n = 0; n < 5; n++) page.send('event', n, undefined);
  assert.equal(
    await page.executeJavaScript('api.heard().map((args) => args.length + ":" + args[0]).join()'),
    '2:0,2:1,2:2,2:3,2:4',
  );
});

test('the bridge is there before page scripts on every load, in the main frame alone', async () => {
  // The expected text means that page scripts found api but not engineBridge, and that the frame
  // found no api. Had the frame's script not run, inFrame would be an unknown name and the call
  // would fail.
  const look = () => page.executeJavaScript('[atStart, inFrame].join()');
  assert.equal(await look(), 'object undefined,undefined');
  // The second load goes to another host, where the bridge has to be set up again.
  await load(page, site.url('/page', 'b.localhost'));
  assert.equal(await look(), 'object undefined,undefined');
  page.debugger.attach('1.3');
  const gone = next(page, 'render-process-gone');
  page.debugger.sendCommand('Page.crash').catch(() => {});
  await gone;
  page.debugger.detach();
  // There is no document to take this event, so it has to be lost without an error. The last check
  // would show it if it were delivered after the reload.
  page.send('event', 'dropped');
  const stopped = next(page, 'did-stop-loading');
  page.reload();
  await stopped;
  assert.equal(await look(), 'object undefined,undefined');
  page.send('event', 'heard');
  assert.equal(await page.executeJavaScript('api.heard().join()'), 'heard');
});

test('the path of a chosen file is known as soon as the page hears of it, also in a shadow tree', async () => {
  const file = join(folder, 'some file.txt');
  writeFileSync(file, 'text');
  await load(page, site.url('/files'));
  page.debugger.attach('1.3');
  // The protocol sets files on an object it knows by id, so each input is looked up by an
  // expression first.
  for (const input of ['document.querySelector("input")', 'document.querySelector("p").shadowRoot.firstChild']) {
    const { result } = (await page.debugger.sendCommand('Runtime.evaluate', { expression: input })) as {
      result: { objectId: string };
    };
    await page.debugger.sendCommand('DOM.setFileInputFiles', { objectId: result.objectId, files: [file] });
    await until('both events came', () => page.executeJavaScript('seen.length === 2'));
    // The input event has to come before the change event, and both must already know the full
    // path.
    const expected = ['input', 'change'].map((type) => `${type} ${file}`);
    assert.deepEqual(await page.executeJavaScript('seen.splice(0)'), expected);
  }
  // Neither a file made by a script nor null may make the call throw.
  assert.equal(await page.executeJavaScript(`api.pathOf(new File([], 'made')) + api.pathOf(null)`), '');
});
