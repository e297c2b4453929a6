/*
 * Blocks the scripts of real pages, with an endless loop or a synchronous request that gets no
 * answer, and checks that reloads, history steps, loads and closing still get through, and that
 * other pages go on working. A local site serves the pages and one window holds the views that the
 * tests add. The run helper returns while its script is still hanging, so whatever a test does
 * next meets a blocked page.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { BrowserWindow, WebContents } from '../../../../src/engine/contract.js';
import { addView, load, next, openPopup, startEngine, type TestEngine } from '../../../harness/engine.js';
import { type Site, startSite } from '../../../harness/site.js';

const HANG = 'while (true);';
/** Not even the protocol ends this. */
const WAIT = `{ const request = new XMLHttpRequest(); request.open('GET', '/never', false); request.send(); }`;

let engine: TestEngine;
let window: BrowserWindow;
let site: Site;
/**
 * The handler of /leaving calls this. The popup test sets it anew in each round, before its page
 * can ask for that address.
 */
let isLeaving: () => void;

before(async () => {
  const pages: Parameters<typeof startSite>[0] = {
    '/never': () => {},
    '/leaving': (_request, response) => {
      response.end();
      isLeaving();
    },
  };
  site = await startSite(pages);
  // The frame's address contains that of the running site, so this page can be added only after
  // the start.
  pages['/outer'] = `<iframe src="${site.url('/inner')}"></iframe>`;
  engine = await startEngine();
  window = new engine.BrowserWindow({ show: false, width: 800, height: 600 });
});

after(async () => {
  await engine.stop();
  await site.close();
});

async function open(path = '/'): Promise<WebContents> {
  const { page } = addView(engine, window, [0, 0, 400, 300]);
  await load(page, site.url(path));
  return page;
}

/** Returns once the script runs. */
async function run(page: WebContents, script: string): Promise<void> {
  // The wait begins before the script is sent, so that the message cannot be missed. It is logged
  // ahead of the script's own work and therefore still gets out when that work never ends.
  const started = next(page, 'console-message');
  // Not awaited, as the script may never finish. The catch keeps a failure, when the page is freed
  // or closed, from going unhandled.
  page.executeJavaScript(`console.log('runs'); ${script}`).catch(() => {});
  await started;
}

test('a hung page holds up no other one of its site, and each way out frees it', async () => {
  const pages = await Promise.all([open(), open(), open()]);
  // Each page has been at / and then at /second by the time it hangs, so a reload has to end at
  // /second and a step back at /.
  const ways: [script: string, leave: (page: WebContents) => void, path: string][] = [
    [HANG, (page) => page.reload(), '/second'],
    [`setInterval(() => { ${HANG} }, 1)`, (page) => page.navigationHistory.goBack(), '/'],
    [WAIT, (page) => void page.loadURL(site.url('/third')), '/third'],
  ];
  for (const page of pages) await load(page, site.url('/second'));
  for (const [index, [script]] of ways.entries()) await run(pages[index]!, script);
  // A fourth page of the same site has to load and answer while the three others still hang.
  assert.equal(await (await open()).executeJavaScript('1'), 1);
  let crashes = 0;
  await Promise.all(
    ways.map(async ([, leave, path], index) => {
      const page = pages[index]!;
      page.on('render-process-gone', () => {
        crashes += 1;
      });
      const stopped = next(page, 'did-stop-loading');
      leave(page);
      await stopped;
      assert.equal(await page.executeJavaScript('location.pathname'), path);
    }),
  );
  // Leaving has to end the script, not the process that runs it.
  assert.equal(crashes, 0);
});

test('closing a popup that hangs, or does as it goes, frees the page that opened it', async () => {
  const opener = await open();
  // In the first round the popup hangs before it is closed, in the second only in its pagehide
  // handler, which the closing itself sets off.
  for (const isLate of [false, true]) {
    const popup = await openPopup(opener, '/popup');
    const leaving = new Promise<void>((resolve) => {
      isLeaving = resolve;
    });
    // The request is started ahead of the loop and may outlive the page, so its arrival at the
    // site tells that the handler is running.
    await run(popup, isLate ? `onpagehide = () => { fetch('/leaving', { keepalive: true }); ${HANG} }` : HANG);
    if (isLate) {
      popup.close();
      await leaving;
    }
    // The opener is asked before the popup is closed, for the second time in the late round, so
    // the answer has to come through although the popup hangs at that moment.
    const answer = opener.executeJavaScript('1');
    popup.close();
    assert.equal(await answer, 1);
  }
});

test('a hung page can be left although another one sends it elsewhere meanwhile', async () => {
  const opener = await open();
  const popup = await openPopup(opener, site.url('/popup', 'b.localhost'));
  await run(popup, WAIT);
  // The load is under way before the opener sends the popup to an address that never answers. It
  // has to finish all the same, though the popup's script is blocked as well.
  const loaded = load(popup, site.url('/after', 'b.localhost'));
  await opener.executeJavaScript(`popup.location = '${site.url('/never', 'b.localhost')}'; 1`);
  await loaded;
});

test('closing a hung page frees the frames of other pages that live in its process', async () => {
  const hung = await open();
  await run(hung, HANG);
  hung.close();
  const { page } = addView(engine, window, [0, 0, 400, 300]);
  // This page comes from b.localhost, but its frame from the same host as the hung page, so the
  // load can end only if that frame gets to run.
  await load(page, site.url('/outer', 'b.localhost'));
});

test('a page that goes on hanging as it is closed holds up no later one of its site', async () => {
  // Both pages share a partition that no other test here uses, so the later one meets only the
  // hung one.
  const add = () => addView(engine, window, [0, 0, 400, 300], { webPreferences: { partition: 'alone' } }).page;
  const hung = add();
  await load(hung, site.url('/'));
  // The timer is set before the loop starts. Ending the loop once is therefore not enough, since
  // the next tick hangs the page again.
  await run(hung, `setInterval(() => { ${HANG} }, 1); ${HANG}`);
  hung.close();
  await load(add(), site.url('/second'));
});

test('a page that crashes while a load frees it from its script can be loaded anew at once', async () => {
  const page = await open();
  await run(page, HANG);
  const loaded = new Promise<void>((resolve, reject) => {
    // The new load starts inside the handler of the crash event, the earliest moment at which the
    // shell can know of the crash.
    page.once('render-process-gone', () => load(page, site.url('/after')).then(resolve, reject));
  });
  // Neither this load nor the crash command is awaited: the crash is meant to come while the load
  // is still getting the page out of its loop. Both may fail, which does not matter here.
  page.loadURL(site.url('/before')).catch(() => {});
  page.debugger.attach('1.3');
  page.debugger.sendCommand('Page.crash').catch(() => {});
  await loaded;
  assert.equal(page.getURL(), site.url('/after'));
});
