/*
 * Loads pages that try to get a request for /secret out by way of frames, workers, popups and
 * whatever outlives a document, and checks that the hook of the partition is asked before the site
 * sees it. The hooks cancel /secret, so its arrival at the site is the failure. The routes report
 * through two shared callbacks, arrived and held, which a test has to set before it loads a page
 * that leads to them. Because of these the cases run one after another. One engine and one site
 * serve the whole run, except where a test puts a second engine in place for a while.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { after, before, test } from 'node:test';
import { RequestGate } from '../../../../src/engine/chromium/host/request-gate.js';
import type { WebContents } from '../../../../src/engine/contract.js';
import { load, next, startEngine, type TestEngine } from '../../../harness/engine.js';
import { type Site, startSite } from '../../../harness/site.js';

/**
 * The page reads the port from its own location, as the site has none yet when the routes are
 * written. The script has to follow the iframe directly: with white space between them,
 * previousSibling would be a text node.
 */
const frame = (host: string, path: string) => `<iframe></iframe><script>
  document.currentScript.previousSibling.src = 'http://${host}.localhost:' + location.port + '${path}';
</script>`;

let engine: TestEngine;
let site: Site;
/**
 * Called by the site when /secret has reached it.
 */
let arrived: () => void;
/**
 * Called by the site when /hold is asked for. What it is given sends the answer, a redirect to
 * /secret, so the test decides when that second request begins.
 */
let held: (release: () => void) => void;

// The chain from /frames leads through b, c and d to b again, so /secret is the document of the
// fourth frame down. Most other routes differ in who sends the request: a worker, a popup, or a
// page that is just being left.
before(async () => {
  site = await startSite({
    '/frames': frame('b', '/frames-1'),
    '/frames-1': frame('c', '/frames-2'),
    '/frames-2': frame('d', '/frames-3'),
    '/frames-3': frame('b', '/secret'),
    '/shared-worker': `<script>new SharedWorker('/worker.js')</script>`,
    '/service-worker': frame('b', '/service-worker-1'),
    '/service-worker-1': `<script>navigator.serviceWorker.register('/worker.js')</script>`,
    '/service-script': `<script>navigator.serviceWorker.register('/secret')</script>`,
    '/framed-script': frame('b', '/service-script'),
    // Each of them has to wait until it is in its frame.
    '/popup-frame': `<script>open(); open().document.write('<iframe src="/fetching"></iframe>')</script>`,
    '/popup-foreign': `<script>open(); open().document.write(
      '<iframe src="http://b.localhost:' + location.port + '/fetching"></iframe>')</script>`,
    // Chromium now and then never begins a worker of a window that is this new.
    '/popup-worker': `<script>const popup = open(), begin = () => new popup.Worker('/worker.js');
      begin(); setInterval(begin, 1000);</script>`,
    '/popup-shared': `<script>new (open().SharedWorker)('/secret')</script>`,
    '/popup-apart': `<script>open('/fetching', '', 'noopener')</script>`,
    '/fetching': `<script>fetch('/secret')</script>`,
    '/secret': (_request, response) => {
      response.end('secret');
      arrived();
    },
    '/count': ({ headers }, response) => response.end(headers['content-length']),
    '/late-worker': `<script>navigator.serviceWorker.register('/late-worker.js')</script>`,
    '/late-worker.js': (_request, response) => {
      response.writeHead(200, { 'Content-Type': 'text/javascript' });
      // The install event waits for the fetch, which keeps the worker busy while /hold is
      // unanswered.
      response.end(`oninstall = (event) => event.waitUntil(fetch('/hold'))`);
    },
    '/late-fetch': `<script>fetch('/hold', { keepalive: true })</script>`,
    '/late-frame': '<iframe src="/late-fetch"></iframe>',
    '/late-word': `<script>onpagehide = () => fetch('/secret', { keepalive: true })</script>`,
    '/late-download': `<a href="/secret" download></a>
      <script>onpagehide = () => document.querySelector('a').click()</script>`,
    '/hold': (_request, response) => held(() => response.writeHead(302, { Location: '/secret' }).end()),
    // By then Chromium has forgotten whose frame it was.
    '/slow-word': `<script>onpagehide = () => {
      for (const end = Date.now() + 700; Date.now() < end; );
      navigator.sendBeacon('/secret');
    }</script>`,
    '/slow-frame': frame('b', '/slow-word'),
    '/worker.js': (_request, response) => {
      const headers = { 'Content-Type': 'text/javascript', 'Referrer-Policy': 'no-referrer' };
      response.writeHead(200, headers).end(`fetch('/secret')`);
    },
  });
  engine = await startEngine();
});

after(async () => {
  await engine.stop();
  await site.close();
});

/**
 * The view is added to no window; the page loads without one.
 */
function openPage(partition: string): WebContents {
  return new engine.WebContentsView({ webPreferences: { partition } }).webContents!;
}

/**
 * The arguments in this file are separated by null characters, so callers look for a part of the
 * text. The path exists on Linux.
 */
function commandLine(processId: number): string {
  return readFileSync(`/proc/${processId}/cmdline`, 'utf8');
}

/**
 * Loads one page for each path and waits until the hook has seen /secret. The hook is set once and
 * calls whatever asked holds at that moment, so a path must be finished before the next begins. If
 * the site is reached first, arrived rejects the same promise and names the path.
 */
async function checkAsked(): Promise<void> {
  let asked: () => void;
  engine.session.fromPartition('asked').webRequest.onBeforeRequest(({ url }, callback) => {
    const cancel = url.endsWith('/secret');
    callback({ cancel });
    if (cancel) asked();
  });
  const popups = ['/popup-frame', '/popup-foreign', '/popup-worker', '/popup-apart'];
  const workers = ['/shared-worker', '/service-worker', '/service-script', '/framed-script'];
  for (const path of ['/frames', ...workers, ...popups]) {
    const page = openPage('asked');
    page.setWindowOpenHandler(() => ({ action: 'allow', createWindow: ({ webContents }) => webContents! }));
    const wasAsked = new Promise<void>((resolve, reject) => {
      asked = resolve;
      arrived = () => reject(new Error(`${path} sent its request unasked`));
    });
    // Both are awaited together, because the request can come before the load ends and a rejection
    // must not be left without a handler until then.
    await Promise.all([load(page, site.url(path)), wasAsked]);
    page.close();
  }
}

test('a partition is asked about the requests of frames at every depth, of workers and of popups from the first on', () => {
  return checkAsked();
});

test('it is also asked where the host page can hold no requests', async ({ mock }) => {
  // The method is replaced on the prototype before the second engine starts, so its gates fail to
  // open from the beginning, and the same cases have to pass without them.
  mock.method(RequestGate.prototype, 'open', () => Promise.reject(new Error('There are no listeners')));
  // The functions openPage and checkAsked read the shared variable, so the second engine takes its
  // place there and the usual one has to be put back, also after a failure, for the tests that
  // follow.
  const usual = engine;
  engine = await startEngine();
  try {
    await checkAsked();
  } finally {
    await engine.stop();
    engine = usual;
  }
});

test('a partition is asked about what outlives its page or document', async () => {
  // Without another page of its site the process of a frame would end with it.
  const other = openPage('late');
  await load(other, site.url('/other', 'b.localhost'));
  const close = async (page: WebContents) => {
    // The listener is there before the call, or the event could be missed.
    const closed = next(page, 'destroyed');
    page.close();
    await closed;
  };
  const removeFrame = (page: WebContents) => page.executeJavaScript(`document.querySelector('iframe').remove()`);
  // A document ends here by closing its page, by a load of the same site or of another one, or by
  // the removal of its frame. The address alone doesn't decide what Chromium does with a pending
  // request, so /late-fetch is left in three ways.
  const cases: [path: string, leave: (page: WebContents) => Promise<unknown>][] = [
    ['/late-word', close],
    ['/late-download', (page) => load(page, site.url('/next'))],
    ['/late-worker', close],
    ['/late-fetch', close],
    ['/late-fetch', (page) => load(page, site.url('/next'))],
    ['/late-fetch', (page) => load(page, site.url('/next', 'b.localhost'))],
    ['/late-frame', removeFrame],
    ['/slow-frame', removeFrame],
    ['/slow-frame', close],
  ];
  for (const [path, leave] of cases) {
    // Each round has its own promise and its own hook that resolves it.
    const wasAsked = new Promise<void>((resolve, reject) => {
      arrived = () => reject(new Error(`${path} sent its request unasked`));
      engine.session.fromPartition('late').webRequest.onBeforeRequest(({ url }, callback) => {
        const cancel = url.endsWith('/secret');
        callback({ cancel });
        if (cancel) resolve();
      });
    });
    // This is set before the load, since /hold can be asked for while the page is still loading.
    const holding = new Promise<() => void>((resolve) => {
      held = resolve;
    });
    const page = openPage('late');
    await load(page, site.url(path));
    // The worker, fetch and late-frame paths go through /hold and must have reached it before the
    // page is left. The others send /secret themselves on leaving, so there is nothing to release.
    const release = /worker|fetch|late-frame/.test(path) ? await holding : () => {};
    await leave(page);
    // The redirect is sent when the document has gone, so the request for /secret begins without
    // it.
    release();
    await wasAsked;
    if (!page.isDestroyed()) page.close();
  }
  // What a page leaves to be sent later would pass by the hook.
  assert.equal(await other.executeJavaScript('typeof fetchLater'), 'undefined');
  other.close();
});

test('nothing that outlives its document goes unasked once the process that holds it has crashed', async () => {
  // As in the test before, a page of b.localhost keeps the process of the removed frame alive.
  const other = openPage('crashed');
  const page = openPage('crashed');
  await load(other, site.url('/other', 'b.localhost'));
  let isAsked = false;
  engine.session.fromPartition('crashed').webRequest.onBeforeRequest(({ url }, callback) => {
    isAsked ||= url.endsWith('/secret');
    callback({ cancel: url.endsWith('/secret') });
  });
  let isUnasked = false;
  arrived = () => {
    isUnasked = true;
  };
  // The process is found by a flag on its command line, and SIGKILL leaves it no time to hand
  // anything over.
  const holder = engine.test.processIds().find((id) => commandLine(id).includes('--extension-process'))!;
  process.kill(holder, 'SIGKILL');
  // One round may bring neither outcome, so it is repeated until the hook has been asked or the
  // site has been reached.
  while (!isAsked && !isUnasked) {
    await load(page, site.url('/slow-frame'));
    await page.executeJavaScript(`document.querySelector('iframe').remove()`);
  }
  assert.ok(!isUnasked);
  for (const each of [page, other]) each.close();
});

test('what a popup has asked for ends with it when it is refused or closed before the answer', async () => {
  const sent: string[] = [];
  for (const way of ['refused', 'closed']) {
    arrived = () => sent.push(way);
    const page = openPage('popups');
    const ended = new Promise<void>((resolve) => {
      page.setWindowOpenHandler(() => {
        // closeSoon is declared further down. That works because the handler first runs during the
        // load, when the declaration has been passed.
        if (way === 'closed') return { action: 'allow', createWindow: ({ webContents }) => closeSoon(webContents!) };
        resolve();
        return { action: 'deny' };
      });
      const closeSoon = (popup: WebContents) => {
        popup.once('destroyed', () => resolve());
        popup.once('did-stop-loading', () => popup.close());
        return popup;
      };
    });
    // The answer for /secret is held back until the page is destroyed, so the request of the
    // shared worker is still open when its popup ends.
    engine.session.fromPartition('popups').webRequest.onBeforeRequest(({ url }, callback) => {
      // Later than any popup here ends.
      if (url.endsWith('/secret')) page.once('destroyed', () => callback({ cancel: true }));
      else callback({ cancel: false });
    });
    await load(page, site.url('/popup-shared'));
    await ended;
    // The opener moves on after its popup has ended. A request that got out by then or later would
    // leave its way in the list.
    await load(page, site.url('/next'));
    page.close();
  }
  assert.deepEqual(sent, []);
});

test('a page can upload more than fits into a message after another one has closed', async () => {
  const [page, other] = [openPage('uploads'), openPage('uploads')];
  await Promise.all([load(page, site.url('/')), load(other, site.url('/'))]);
  other.close();
  page.setWindowOpenHandler(() => ({ action: 'allow', createWindow: ({ webContents }) => webContents! }));
  // The second round calls fetch on a newly opened popup, so the upload comes from that window and
  // not from the page. The site answers with the Content-Length it was sent, here 150000000.
  for (const sender of ['window', 'open()']) {
    const upload = `${sender}.fetch('/count', { method: 'POST', body: new Uint8Array(150e6) }).then((answer) => answer.text())`;
    assert.equal(await page.executeJavaScript(upload), '150000000', sender);
  }
  page.close();
});

test('the debugger tells when a target has gone', async () => {
  const [page, other] = [openPage('targets'), openPage('targets')];
  await load(other, site.url('/other'));
  await load(page, site.url('/frames'));
  page.debugger.attach('1.3');
  const known = new Set<string>();
  const gone = new Promise<void>((resolve) => {
    page.debugger.on('message', (_event, method, params) => {
      const { targetId, targetInfo } = params as { targetId: string; targetInfo: { targetId: string } };
      if (method === 'Target.targetCreated') known.add(targetInfo.targetId);
      if (method === 'Target.targetDestroyed') known.delete(targetId);
      // This comes after the deletion. Of the six targets the other page goes first, then removing
      // the outermost frame takes the three inside it along: 6 - 1 - 4 = 1, the page itself.
      if (method === 'Target.targetDestroyed' && known.size === 1) resolve();
    });
  });
  // The targets that exist already are reported before the command is answered, so they can be
  // counted directly after it.
  await page.debugger.sendCommand('Target.setDiscoverTargets', { discover: true });
  assert.equal(known.size, 6, 'both pages and four frames');
  other.close();
  await page.debugger.sendCommand('Runtime.evaluate', { expression: 'document.querySelector("iframe").remove()' });
  await gone;
  page.close();
});

test('a page loads an address however it is spelled', async () => {
  const page = openPage('spelling');
  // The scheme and host come back in lower case, and the missing path becomes a slash.
  await page.loadURL(`HTTP://A.localhost:${site.port}`);
  assert.equal(page.getURL(), site.url('/'));
  page.close();
});
