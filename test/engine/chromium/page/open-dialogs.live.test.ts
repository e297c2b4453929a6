/*
 * Opens JavaScript dialogs in real pages and checks, through the debugger, how much text they
 * carry and what becomes of them when their document goes away. The site nests pages of three
 * hosts: a message to the middle one is passed on to the innermost, which then shows an alert, so
 * that a dialog can come from a frame within a frame. Scripts that open a dialog stand still until
 * it ends, so listeners are in place before such a script runs.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Page } from '../../../../src/engine/chromium/page/page.js';
import type { BrowserWindow, WebContents } from '../../../../src/engine/contract.js';
import { addView, load, startEngine, type TestEngine } from '../../../harness/engine.js';
import { type Site, startSite } from '../../../harness/site.js';
import { until } from '../../../harness/until.js';

let engine: TestEngine;
let window: BrowserWindow;
let site: Site;

before(async () => {
  const pages: Record<string, string> = { '/inner': `<script>onmessage = () => alert('inner')</script>` };
  site = await startSite(pages);
  // The frames' addresses are known only once the site runs, so the pages around them are added
  // afterwards. Each level has a host of its own, with /inner on c.localhost and /outer on
  // b.localhost.
  pages['/outer'] = `<iframe src="${site.url('/inner', 'c.localhost')}"></iframe>
    <script>onmessage = () => frames[0].postMessage('', '*')</script>`;
  pages['/top'] = `<iframe src="${site.url('/outer', 'b.localhost')}"></iframe>`;
  engine = await startEngine();
  window = new engine.BrowserWindow({ show: false, width: 800, height: 600 });
  await load(window.webContents, site.url('/window'));
});

after(async () => {
  await engine.stop();
  await site.close();
});

test('a dialog tells no more than a person can read', async () => {
  const { page } = addView(engine, window, [0, 0, 400, 300]);
  await load(page, site.url('/talkative'));
  page.debugger.attach('1.3');
  const heard: string[][] = [];
  // Answers each dialog as it opens, since the script below waits at every one of them. The answer
  // text matters to prompts alone.
  page.debugger.on('message', (_event, method, params) => {
    if (method !== 'Page.javascriptDialogOpening') return;
    const { message, defaultPrompt = '' } = params as { message: string; defaultPrompt?: string };
    heard.push([message, defaultPrompt]);
    page.debugger.sendCommand('Page.handleJavaScriptDialog', { accept: true, promptText: 'answer' });
  });
  await page.debugger.sendCommand('Page.enable');
  // The value of the block is its last expression, the array, whose items open five dialogs one
  // after the other. The second is asked by a frame and gets its message from an object's
  // toString, so the limit has to hold there too.
  const answers = await page.executeJavaScript(`{
    const long = '\\x01'.repeat(1e6);
    const frame = document.body.appendChild(document.createElement('iframe'));
    [prompt(long, long), frame.contentWindow.prompt({ toString: () => long }, long), confirm('short'), alert(), alert(undefined)];
  }`);
  // A prompt returns the given text and a confirm true. An alert returns undefined, which arrives
  // here as null within the array.
  assert.deepEqual(answers, ['answer', 'answer', true, null, null]);
  // Only lengths are compared: texts of 1,000,000 characters have to arrive with 10,000, while
  // short ones stay whole. An alert without an argument has no text, but one given undefined shows
  // that word, 9 characters.
  assert.deepEqual(
    heard.map((texts) => texts.map(({ length }) => length)),
    [
      [10_000, 10_000],
      [10_000, 10_000],
      ['short'.length, 0],
      [0, 0],
      ['undefined'.length, 0],
    ],
  );
  page.close();
});

test('a dialog whose document has gone is neither answered nor in the way', async () => {
  const send = (page: WebContents, expression: string) => page.debugger.sendCommand('Runtime.evaluate', { expression });
  const own = `alert('own')`;
  const inner = `frames[0].postMessage('', '*')`;
  // Each case has a script that opens a dialog and a way to make its document go. The inner script
  // only posts a message to the outer frame, which hands it on to the one that alerts.
  const cases: [name: string, ask: string, leave: (page: WebContents) => Promise<unknown>][] = [
    ['a load of another site', own, (page) => page.loadURL(site.url('/next', 'd.localhost'))],
    ['a load of the same site', own, (page) => page.loadURL(site.url('/next'))],
    ['a load behind the dialog of a frame', inner, (page) => page.loadURL(site.url('/next'))],
    // Chromium as a whole crashes at an answer to what was inside.
    [
      'the removal of a frame around the one that asks',
      inner,
      async (page) => {
        // Until its documents have been told, it is still there, and can be answered.
        const removed = new Promise((resolve) => {
          page.debugger.on('message', (_event, method) => method === 'Page.frameDetached' && resolve(true));
        });
        await send(page, `document.body.replaceChildren()`);
        await removed;
      },
    ],
  ];
  for (const [name, ask, leave] of cases) {
    // Each case runs twice, as a client may still try to answer the lost dialog or may just
    // detach. A new load has to work after either.
    for (const end of ['answer', 'detach']) {
      const { page } = addView(engine, window, [0, 0, 400, 300]);
      await load(page, site.url('/top'));
      page.debugger.attach('1.3');
      const opened = new Promise((resolve) => {
        // Set before the events are switched on and the dialog is asked for, so that its opening
        // cannot be missed.
        page.debugger.on('message', (_event, method) => method === 'Page.javascriptDialogOpening' && resolve(true));
      });
      await page.debugger.sendCommand('Page.enable');
      // Not awaited, as the script may stand still for as long as the dialog is open, and its
      // document is then taken away.
      send(page, ask).catch(() => {});
      await opened;
      await leave(page);
      // Of a frame's end the engine hears from the frame's own process, which can take longer than the page's answer.
      await until('the dialog to be gone', () => !(page as Page).dialog.isOpen);
      if (end === 'detach') page.debugger.detach();
      else {
        const answer = page.debugger.sendCommand('Page.handleJavaScriptDialog', { accept: true });
        await assert.rejects(answer, /No dialog is showing/, name);
      }
      // A dialog that still blocked the page would keep this load or the script after it from
      // finishing.
      await load(page, site.url('/after'));
      assert.equal(await page.executeJavaScript('location.pathname'), '/after', name);
      page.close();
    }
  }
});
