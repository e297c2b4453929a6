/*
 * Takes pages of a real engine through loads, failures, history steps, crashes and closing, and
 * compares the events raised, their order and the state they leave. A local site plays the
 * servers, among them ones that redirect, send no document or never answer. Events around an
 * action are recorded as short lines of text, which two helpers also build for the usual
 * successful and failed load. Several tests go on with the window's own page as the one before
 * left it; those that crash or close a page use one of their own.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import type { BrowserWindow, LoadOptions, WebContents, WebContentsEvents } from '../../../../src/engine/contract.js';
import { addView, load, next, startEngine, type TestEngine } from '../../../harness/engine.js';
import { type Site, startSite } from '../../../harness/site.js';
import { until } from '../../../harness/until.js';

/**
 * Only these events are recorded, so one that is missing here goes unnoticed in every comparison.
 * The satisfies clause rejects a name that the contract does not have.
 */
const NAMES = [
  'did-start-navigation',
  'did-redirect-navigation',
  'did-navigate',
  'did-navigate-in-page',
  'did-fail-provisional-load',
  'did-fail-load',
  'dom-ready',
  'did-finish-load',
  'did-stop-loading',
  'render-process-gone',
  'destroyed',
] as const satisfies (keyof WebContentsEvents)[];

let engine: TestEngine;
let window: BrowserWindow;
let site: Site;

before(async () => {
  site = await startSite({
    '/redirect': (_request, response) => response.writeHead(302, { Location: '/target' }).end(),
    '/busy': (_request, response) => response.writeHead(503, { 'Content-Type': 'text/html' }).end('<p>busy'),
    '/empty': (_request, response) => response.writeHead(503).end(),
    '/login': ({ headers }, response) => {
      // The challenge comes with a body even at status 401, so a load without credentials still
      // leads to a document.
      const more = { 'WWW-Authenticate': 'Basic realm="site"', 'Content-Type': 'text/html' };
      response.writeHead(headers.authorization ? 200 : 401, more).end('<p>login');
    },
    '/nothing': (_request, response) => response.writeHead(204).end(),
    '/endless': (_request, response) => {
      // The response is never ended: the title arrives, but the document stays unfinished, as a
      // load broken off halfway needs.
      response.writeHead(200, { 'Content-Type': 'text/html' }).write('<title>part</title><img src="/never">');
    },
    '/never': () => {},
    // It still loads as the script's wish arrives.
    '/back': '<script>history.back()</script><img src="/slow">',
    '/slow': (_request, response) => void setTimeout(() => response.end(), 300),
    // Only the first request stays without an answer.
    '/late': (_request, response) => {
      // The request being handled is already in the list: the first one counts 1 and stays open,
      // the second counts 2 and is answered.
      if (site.requests.filter((request) => request === 'GET /late').length > 1) response.end('late');
    },
    '/echo': ({ method, headers }, response, body) => {
      // A header that is absent leaves nothing between its spaces when the facts are joined.
      const facts = [method, headers['content-type'], headers.referer, headers['x-more'], body];
      response.writeHead(200, { 'Content-Type': 'text/plain' }).end(facts.join(' '));
    },
    '/file': (_request, response) => response.writeHead(200, { 'Content-Disposition': 'attachment' }).end('data'),
  });
  engine = await startEngine();
  window = new engine.BrowserWindow({ show: false, width: 800, height: 600 });
  await load(window.webContents, site.url('/start'));
});

after(async () => {
  await engine.stop();
  await site.close();
});

/** Runs an action until the page has stopped loading and tells the events it raised, with what matters of them. */
async function eventsOf(page: WebContents, act: () => unknown, last: keyof WebContentsEvents = 'did-stop-loading') {
  const seen: string[] = [];
  // Adds one recorder for each name and keeps the functions that take them off again.
  const listeners = NAMES.map((name) => {
    const listener = (_event: unknown, ...args: unknown[]) => {
      // The two navigation events are cut to their first three arguments, which are all that the
      // expected lines contain.
      const facts = name === 'did-start-navigation' || name === 'did-redirect-navigation' ? args.slice(0, 3) : args;
      const text = facts.slice(0, 4).map((fact) => (typeof fact === 'object' ? JSON.stringify(fact) : String(fact)));
      // Removes the site's own origin, so that expected lines can name paths: an address on the
      // site followed by 200 and OK reads as did-navigate /plain 200 OK. Addresses with another
      // host or port stay whole.
      seen.push([name, ...text].join(' ').replaceAll(`http://a.localhost:${site.port}`, '').trimEnd());
      // An event comes after the state that it tells of.
      if (name === 'did-navigate') assert.equal(page.getURL(), args[0]);
    };
    // The name is one of many here, which the typed signature for single events does not take,
    // hence the cast.
    (page.on as (name: string, listener: unknown) => void)(name, listener);
    return () => (page.removeListener as (name: string, listener: unknown) => void)(name, listener);
  });
  // Set up before the action, since its last event may come at once, and after the recorders, so
  // that this event is noted too.
  const done = next(page, last);
  await act();
  await done;
  // Listeners left behind would pile up on the window's page, which several tests share.
  for (const remove of listeners) remove();
  return seen;
}

const loaded = (path: string, code = 200, text = 'OK') => [
  `did-start-navigation ${path} false true`,
  `did-navigate ${path} ${code} ${text}`,
  'dom-ready',
  'did-finish-load',
  'did-stop-loading',
];
/**
 * A failed load still reaches dom-ready and stops, but there is no did-finish-load.
 */
const failed = (path: string, number: number, name: string) => [
  `did-start-navigation ${path} false true`,
  `did-fail-provisional-load ${number} ${name} ${path} true`,
  `did-fail-load ${number} ${name} ${path} true`,
  'dom-ready',
  'did-stop-loading',
];

test('each kind of load raises its events in order', async (t) => {
  const page = window.webContents;
  // Nothing is expected to listen at this port. As it is not the site's port, the recorded lines
  // keep the whole address.
  const refused = 'http://a.localhost:65534/';
  // The number is what the promise of loadURL has to fail with; without one the load has to
  // succeed. The last three cases lead to no document, so no failure event is raised and the page
  // just stops, yet the promise fails with -2.
  const cases: [path: string, events: string[], errno?: number][] = [
    ['/plain', loaded('/plain')],
    [
      '/redirect',
      loaded('/target')
        .with(0, 'did-start-navigation /redirect false true')
        .toSpliced(1, 0, 'did-redirect-navigation /target false true'),
    ],
    ['/busy', loaded('/busy', 503, 'Service Unavailable')],
    ['/login', loaded('/login', 401, 'Unauthorized')],
    ['/empty', failed('/empty', -379, 'ERR_HTTP_RESPONSE_CODE_FAILURE'), -379],
    [refused, failed(refused, -102, 'ERR_CONNECTION_REFUSED'), -102],
    ['/nothing', ['did-start-navigation /nothing false true', 'did-stop-loading'], -2],
    ['/file', ['did-start-navigation /file false true', 'did-stop-loading'], -2],
    ['mailto:a@b', ['did-start-navigation mailto:a@b false true', 'did-stop-loading'], -2],
  ];
  for (const [path, events, errno] of cases) {
    await t.test(path, async () => {
      let result: { errno?: number } = {};
      const url = path.startsWith('/') ? site.url(path) : path;
      // The failure is kept instead of thrown, because for some cases it is the expected result.
      const seen = await eventsOf(page, () => {
        page.loadURL(url).catch((error) => {
          result = error;
        });
        // The page has to count as loading as soon as loadURL returns, before the engine can have
        // heard anything back.
        assert.equal(page.isLoading(), true);
      });
      assert.deepEqual(seen, events);
      assert.equal(result.errno, errno);
    });
  }
});

test('a load that is broken off or overtaken', async () => {
  const page = window.webContents;
  const rejects = (loading: Promise<void>, errno: number) => assert.rejects(loading, { errno });
  // The site never answers this request, so only the load that follows can end it, with -3.
  const overtaken = rejects(page.loadURL(site.url('/never')), -3);
  await load(page, site.url('/plain'));
  await overtaken;
  // Waiting for the title makes sure that the new document is already in place when the load is
  // stopped. That is why did-navigate comes first and the failure has no provisional event before
  // it.
  const partly = async () => {
    const titled = next(page, 'page-title-updated');
    const broken = rejects(page.loadURL(site.url('/endless')), -3);
    await titled;
    page.stop();
    await broken;
  };
  assert.deepEqual(await eventsOf(page, partly), [
    'did-start-navigation /endless false true',
    'did-navigate /endless 200 OK',
    'did-fail-load -3 ERR_ABORTED /endless true',
    'did-stop-loading',
  ]);
});

test('a page that never ends its title or the address of its icon', async () => {
  const page = window.webContents;
  await load(page, site.url('/plain'));
  const told = Promise.all([next(page, 'page-title-updated'), next(page, 'page-favicon-updated')]);
  // A title of 5000 characters has to arrive cut to 4096. Of the two icons, the address with
  // 3,000,000 characters has to be left out, so that only the short one is told.
  await page.executeJavaScript(`{
    document.title = 'x'.repeat(5000);
    for (const length of [3e6, 3]) {
      document.head.append(Object.assign(document.createElement('link'), { rel: 'icon', href: 'data:,' + 'x'.repeat(length) }));
    }
  }`);
  assert.deepEqual(await told, [['x'.repeat(4096)], [['data:,xxx']]]);
});

test('a load brings its body, referrer and headers, once', async () => {
  const page = window.webContents;
  // The body is given in two parts, which have to arrive as one: a=1&b=2.
  const postData = ['a=1&', 'b=2'].map((text) => ({ type: 'rawData' as const, bytes: Buffer.from(text) }));
  // The extra headers come as lines of one text, and the content type among them has to reach the
  // server.
  const options = { postData, httpReferrer: site.url('/from'), extraHeaders: 'X-More: yes\nContent-Type: text/odd' };
  // Leaves the referrer open, so that after a reload or a step back only the method, the headers
  // and the body are compared.
  const asked = /^POST text\/odd \S* yes a=1&b=2$/;
  await load(page, site.url('/echo'), options);
  assert.equal(
    await page.executeJavaScript('document.body.innerText'),
    `POST text/odd ${site.url('/from')} yes a=1&b=2`,
  );
  // A body of 80,000,000 bytes has to be refused before anything is sent, which the count of
  // requests below confirms: it is still 1.
  const tooLarge = { postData: [{ type: 'rawData' as const, bytes: Buffer.alloc(80e6) }] };
  await assert.rejects(page.loadURL(site.url('/echo'), tooLarge), { code: 'ERR_FILE_TOO_BIG' });
  assert.equal(site.requests.filter((request) => request.endsWith('/echo')).length, 1);
  // Whoever comes again gets the same.
  await eventsOf(page, () => page.reload());
  assert.match((await page.executeJavaScript('document.body.innerText')) as string, asked);
  // Moves on to another page first, so that the step back has to load the posted one with its body
  // again.
  await load(page, site.url('/next'));
  await eventsOf(page, () => page.navigationHistory.goBack());
  assert.match((await page.executeJavaScript('document.body.innerText')) as string, asked);
});

test('back, forward and fragments', async () => {
  const page = window.webContents;
  await load(page, site.url('/first'));
  await load(page, site.url('/second'));
  // A step through the history has to raise the same events as a fresh load, here with /first as
  // its address.
  assert.deepEqual(await eventsOf(page, () => page.navigationHistory.goBack()), loaded('/first'));
  assert.equal(page.navigationHistory.canGoForward(), true);
  assert.deepEqual(await eventsOf(page, () => page.navigationHistory.goForward()), loaded('/second'));
  assert.equal(page.navigationHistory.canGoForward(), false);
  await load(page, site.url('/third'));
  // The second step is asked for before the first has led anywhere. From /third the two have to
  // add up and reach /first, not stop at /second.
  const twice = () => {
    page.navigationHistory.goBack();
    page.navigationHistory.goBack();
  };
  await eventsOf(page, twice);
  assert.equal(page.getURL(), site.url('/first'));
  await eventsOf(page, () => page.navigationHistory.goForward());
  // The page is at /second again, so this address differs only in its fragment. The document
  // stays, and neither dom-ready nor did-finish-load may come.
  const seen = await eventsOf(page, () => page.loadURL(site.url('/second#part')));
  assert.deepEqual(seen, [
    'did-start-navigation /second#part true true',
    'did-navigate-in-page /second#part true 1 1',
    'did-stop-loading',
  ]);
});

test('a crashed page is told once, refuses commands and comes back with a reload', async () => {
  // A page of its own, so that the crash does not hit the window's page, which other tests go on
  // using.
  const view = new engine.WebContentsView({ webPreferences: { partition: 'crash' } });
  const page = view.webContents!;
  await load(page, site.url('/crash'));
  page.debugger.attach('1.3');
  // The command that causes the crash fails itself, as its target is gone before it can answer.
  // Recording ends at the crash event, since no did-stop-loading is expected.
  const seen = await eventsOf(
    page,
    () => assert.rejects(page.debugger.sendCommand('Page.crash'), /Target crashed/),
    'render-process-gone',
  );
  assert.deepEqual(seen, ['render-process-gone {"reason":"crashed","exitCode":5}']);
  assert.equal(page.isCrashed(), true);
  // A command to a crashed page has to fail instead of waiting for an answer that cannot come.
  await assert.rejects(page.debugger.sendCommand('Runtime.evaluate', { expression: '1' }), /Target crashed/);
  assert.deepEqual(await eventsOf(page, () => page.reload()), loaded('/crash'));
  assert.equal(page.isCrashed(), false);
  page.close();
});

test('a crashed page stays one when the load that was to bring it back leads to no document', async () => {
  const { page } = addView(engine, window, [0, 0, 300, 200]);
  await load(page, site.url('/crash'));
  page.debugger.attach('1.3');
  const gone = next(page, 'render-process-gone');
  // Both are awaited together, as the event and the failed command may come in either order.
  await Promise.all([gone, assert.rejects(page.debugger.sendCommand('Page.crash'), /Target crashed/)]);
  // The first address answers without a document, the second not at all. Either way the load has
  // to fail with ERR_FAILED, and the page has to count as crashed still.
  for (const path of ['/nothing', '/never']) {
    // Both waits are set up before the stop that may settle them.
    const stopped = next(page, 'did-stop-loading');
    const ended = assert.rejects(page.loadURL(site.url(path)), { code: 'ERR_FAILED' });
    await until('the request is there', () => site.requests.includes(`GET ${path}`));
    page.stop();
    await Promise.all([ended, stopped]);
    assert.equal(page.isCrashed(), true);
    // Chromium as a whole would end.
    await assert.rejects(page.executeJavaScript(`document.body.append(document.createElement('iframe'))`), /crashed/);
    await assert.rejects(page.debugger.sendCommand('Input.insertText', { text: 'a' }), /crashed/);
  }
  // Only a load that brings a document ends the crashed state, after which scripts run again.
  await load(page, site.url('/after'));
  assert.deepEqual([page.isCrashed(), await page.executeJavaScript('location.pathname')], [false, '/after']);
  page.close();
});

test('a crashed page goes to a local file and with a body as any other does', async () => {
  const file = join(engine.userData, 'local.html');
  writeFileSync(file, 'local');
  const postData = [{ type: 'rawData' as const, bytes: Buffer.from('a=1') }];
  // Each entry has an address, its options and the text that the page has to show; the second
  // shows that the body still arrives after a crash.
  const loads: [url: string, options: LoadOptions, text: RegExp][] = [
    [String(pathToFileURL(file)), {}, /^local$/],
    [site.url('/echo'), { postData }, /^POST .* a=1$/],
  ];
  for (const [url, options, text] of loads) {
    // A new page for each load, since a successful one ends the crashed state that the next needs.
    const { page } = addView(engine, window, [0, 0, 300, 200]);
    await load(page, site.url('/crash'));
    page.debugger.attach('1.3');
    const gone = next(page, 'render-process-gone');
    await Promise.all([gone, assert.rejects(page.debugger.sendCommand('Page.crash'), /Target crashed/)]);
    await load(page, url, options);
    assert.match((await page.executeJavaScript('document.body.innerText')) as string, text);
    page.close();
  }
});

test('a reload before there is any document repeats the first load', async () => {
  const page = new engine.WebContentsView({ webPreferences: { partition: 'first' } }).webContents!;
  // Nothing has been asked for yet, so there is nothing to repeat and the page must not begin to
  // load.
  page.reload();
  assert.equal(page.isLoading(), false);
  // The first request for this address stays open. The reload has to send a second one, which is
  // answered, while the promise of the first load fails as aborted.
  const overtaken = assert.rejects(page.loadURL(site.url('/late')), { code: 'ERR_ABORTED' });
  await until('the request is there', () => site.requests.includes('GET /late'));
  const loadedAgain = next(page, 'did-finish-load');
  page.reload();
  await overtaken;
  await loadedAgain;
  assert.equal(page.getURL(), site.url('/late'));
  page.close();
});

test('a new page that goes back at once stays where it is', async () => {
  // Only those that begin beside others begin with an empty document.
  for (const path of ['/first', '/back']) {
    // The pages are not closed, so the one for /back begins beside that for /first in the same
    // partition. Its script steps back during the load, which must not lead it to the empty
    // document that it began with.
    const { page } = addView(engine, window, [0, 0, 300, 200], { webPreferences: { partition: 'back' } });
    await load(page, site.url(path));
    assert.equal(await page.executeJavaScript('location.pathname'), path);
    assert.equal(page.getURL(), site.url(path));
  }
});

test('a load that follows a reload at once takes its place', async () => {
  const { page } = addView(engine, window, [0, 0, 300, 200]);
  await load(page, site.url('/first'));
  // Not waited for, so that the next load comes while the reload is still on its way. Its promise
  // has to be fulfilled and not fail along with the reload.
  page.reload();
  await page.loadURL(site.url('/after'));
  assert.equal(page.getURL(), site.url('/after'));
  page.close();
});

test('a page that closes itself is destroyed', async () => {
  // The view is kept as well, because it has to let go of its page once that is destroyed.
  const view = new engine.WebContentsView({ webPreferences: { partition: 'close' } });
  const page = view.webContents!;
  await load(page, site.url('/close'));
  // The script closes the page that should answer it, so its promise is not waited for and its
  // failure is ignored. Recording ends at destroyed instead.
  const seen = await eventsOf(page, () => void page.executeJavaScript('window.close()').catch(() => {}), 'destroyed');
  assert.deepEqual(seen, ['destroyed']);
  assert.equal(view.webContents, undefined);
  await assert.rejects(page.loadURL(site.url('/again')), /destroyed/);
  // A failure that nobody has asked for would end the shell.
  void page.loadURL(site.url('/again'));
  // On a destroyed page a reload must not throw either.
  page.reload();
});
