/*
 * Sends requests of many kinds from one page and checks that the request hook of its partition
 * sees them, that cancelled ones stay away from the site, and that large uploads, redirects and
 * local files still work. One engine, window, page and site are shared by the tests, which run in
 * order. The hook notes the type and path of what it is asked about and cancels an address that
 * contains the word blocked. Its notes are emptied before each test, while the log of the site
 * grows over the whole run. Service workers that a test registers stay as well, which is why
 * several tests load their page from a host of their own.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import type { BrowserWindow, WebContents } from '../../../../src/engine/contract.js';
import { addView, load, next, startEngine, type TestEngine } from '../../../harness/engine.js';
import { type Site, startSite } from '../../../harness/site.js';

let engine: TestEngine;
let window: BrowserWindow;
let site: Site;
let page: WebContents;
/**
 * An entry looks like 'mainFrame /blocked-hop'. Host and query are left out, so requests to
 * different hosts with the same path count as the same.
 */
const asked: string[] = [];

/**
 * Makes a route that serves the text as JavaScript, the type that worker scripts need.
 */
const script = (text: string) => (_request: IncomingMessage, response: ServerResponse) =>
  response.writeHead(200, { 'Content-Type': 'text/javascript' }).end(text);

before(async () => {
  const pages: Parameters<typeof startSite>[0] = {
    '/hop': (_request, response) => response.writeHead(302, { Location: '/blocked-hop' }).end(),
    '/deep': `<script>
      const done = (name) => () => parent.parent.postMessage(name, '*');
      fetch('/blocked-deep').catch(done('deep'));
      new Worker('/worker.js').onmessage = done('worker');
      new SharedWorker('/shared.js').port.onmessage = done('shared');
    </script>`,
    '/nosy': ({ url }, response) => {
      // The query holds the encoded address of a file, which the answer then tries to run as a
      // script.
      const file = decodeURIComponent(url!.replace(/^.*\?/, ''));
      // If the file ran, typeof SECRET is 'number', otherwise 'undefined'. The text has single
      // quotes alone, because its second use stands inside a double-quoted srcdoc.
      const look = (who: string) =>
        `<script src='${file}'></script><script>top.postMessage('${who} ' + typeof SECRET, '*')</script>`;
      response
        .writeHead(200, { 'Content-Type': 'text/html' })
        .end(`${look('site')}<iframe srcdoc="${look('text of the site')}"></iframe>`);
    },
    '/away': ({ url, headers: { origin = '' } }, response) =>
      response
        .writeHead(url!.endsWith('?seen') ? 303 : 307, {
          Location: site.url(`/echo${new URL(url!, site.url('/')).search}`, 'b.localhost'),
          'Access-Control-Allow-Origin': origin,
        })
        .end(),
    '/seen': (_request, response) => response.writeHead(303, { Location: '/away?twice' }).end(),
    // Its frame sends what is too much for the protocol.
    '/large-frame': `<script>
      const options = { method: 'POST', body: new Uint8Array(15e7).fill(1) };
      fetch('/away?frame', options).then((response) => response.text(), String).then((text) => top.postMessage(text, '*'));
    </script>`,
    '/kept-frame': `<script>
      onmessage = ({ data }) =>
        fetch(data, { method: 'POST', body: 'sent' }).then((response) => response.text(), String).then((text) => top.postMessage(text, '*'));
      top.postMessage('ready', '*');
    </script>`,
    '/size': (_request, response, body) => response.end(String(body.length)),
    '/nothing': (_request, response) => response.writeHead(204).end(),
    '/echo': ({ method, headers: { origin = '' } }, response, body) =>
      response
        .writeHead(200, { 'Content-Type': 'text/javascript', 'Access-Control-Allow-Origin': origin })
        .end(`${method} ${origin} ${body.length > 100 ? body.length : body}`),
    '/away-worker.js': script(`fetch('/away').then((response) => response.text(), String).then(postMessage)`),
    '/worker.js': script(`fetch('/blocked-worker').catch(() => postMessage(0))`),
    '/shared.js': script(
      `onconnect = ({ ports: [port] }) => fetch('/blocked-shared').catch(() => port.postMessage(0))`,
    ),
    '/sockets.js': script(`onconnect = ({ ports: [port] }) => {
      for (const name of ['/open-socket', '/blocked-shared-socket']) {
        new WebSocket('ws://' + location.host + name).onclose = () => port.postMessage(name);
      }
    }`),
    '/service.js': script(`
      addEventListener('activate', (event) => event.waitUntil(clients.claim()));
      addEventListener('fetch', (event) => event.respondWith(fetch('/blocked-service').catch(() => new Response('caught'))));
    `),
    '/passing/worker.js': script(`
      fetch('/blocked-first').catch(() => {});
      addEventListener('activate', (event) => event.waitUntil(clients.claim()));
      addEventListener('fetch', (event) => event.respondWith(event.request.url.endsWith('/own')
        ? fetch('/echo', { method: 'POST', body: new Uint8Array(15e7) }).catch(() => new Response('refused'))
        : fetch(event.request)));
    `),
  };
  site = await startSite(pages);
  // These two routes contain addresses with the port of the site, which is known once it has
  // started. They are added to the object that was passed in, so the site has to look its routes
  // up when a request comes.
  pages['/frames'] = `<script>heard = []; onmessage = ({ data }) => heard.push(data)</script>
    <iframe src="${site.url('/inner', 'b.localhost')}"></iframe>`;
  pages['/inner'] = `<iframe src="${site.url('/deep', 'c.localhost')}"></iframe>`;
  engine = await startEngine();
  window = new engine.BrowserWindow({ show: false, width: 800, height: 600 });
  page = addView(engine, window, [0, 0, 400, 300], { webPreferences: { partition: 'hooked' } }).page;
  // The hook is set before the page loads anything. It looks for the word in the whole address, so
  // a blocked path is stopped whatever its host or type.
  page.session.webRequest.onBeforeRequest(({ url, resourceType }, callback) => {
    asked.push(`${resourceType} ${new URL(url).pathname}`);
    callback({ cancel: url.includes('blocked') });
  });
});

after(async () => {
  await engine.stop();
  await site.close();
});

beforeEach(() => {
  asked.length = 0;
});

/**
 * The comparison covers these two properties, so the message of the error may differ.
 */
const blocked = { errno: -20, code: 'ERR_BLOCKED_BY_CLIENT' };

test('the request hook stops documents, also at a later hop', async () => {
  await assert.rejects(page.loadURL(site.url('/blocked')), blocked);
  // A stopped document still becomes the address of the page, which is what lets reload and goBack
  // below ask for it again.
  assert.equal(page.getURL(), site.url('/blocked'));
  await assert.rejects(page.loadURL(site.url('/hop')), blocked);
  // The load of /hop ended at /blocked-hop, so a reload asks for the later address and doesn't
  // repeat the redirect. Going back leads to the entry of the first load.
  for (const [go, path] of [
    [() => page.reload(), '/blocked-hop'],
    [() => page.navigationHistory.goBack(), '/blocked'],
  ] as const) {
    const failed = next(page, 'did-fail-load');
    go();
    assert.deepEqual(await failed, [blocked.errno, blocked.code, site.url(path), true]);
  }
  // Five in order: the first load, the two hops of the second, the reload and the step back.
  assert.deepEqual(
    asked.filter((request) => request.startsWith('mainFrame')),
    ['/blocked', '/hop', '/blocked-hop', '/blocked-hop', '/blocked'].map((path) => `mainFrame ${path}`),
  );
});

test('the request hook reaches frames inside frames of other sites, workers and web sockets', async () => {
  await load(page, site.url('/frames'));
  // The three names are posted from a frame two levels down, each after a request of its own was
  // refused. The page gathers them as they come, and their order is open, so they are sorted.
  const heard = await page.executeJavaScript(`new Promise((resolve) => {
    const look = () => (heard.length === 3 ? resolve(heard.sort().join(' ')) : setTimeout(look, 5));
    look();
  })`);
  assert.equal(heard, 'deep shared worker');
  // A registered worker doesn't control the page at once. Without this wait the fetch below could
  // go past it.
  await page.executeJavaScript(`navigator.serviceWorker.register('/service.js').then(() =>
    new Promise((resolve) => (navigator.serviceWorker.controller ? resolve() : (navigator.serviceWorker.oncontrollerchange = () => resolve()))))`);
  // The worker answers /any with a fetch of /blocked-service. The hook stops that one, so the
  // worker's own text comes back.
  assert.equal(await page.executeJavaScript(`fetch('/any').then((response) => response.text())`), 'caught');
  await page.executeJavaScript(`new Promise((resolve) => {
    new WebSocket('ws://' + location.host + '/blocked-socket').onclose = () => resolve();
  })`);
  for (const request of ['deep', 'worker', 'shared', 'service']) assert.ok(asked.includes(`xhr /blocked-${request}`));
  assert.ok(asked.includes('webSocket /blocked-socket'));
});

test('the request hook is asked about what opens connections of its own', async () => {
  // The service worker of the test before belongs to the default host; this host has none.
  await load(page, site.url('/connecting', 'connecting.localhost'));
  const closed = await page.executeJavaScript(`new Promise((resolve) => {
    const closed = [];
    new SharedWorker('/sockets.js').port.onmessage = ({ data }) => closed.push(data) === 2 && resolve(closed.sort());
  })`);
  // Both sockets report a close, so this doesn't tell the cancelled one from the one let through.
  // The log of the site does, at the end of the test.
  assert.deepEqual(closed, ['/blocked-shared-socket', '/open-socket']);
  // None of these begins. That nothing of theirs arrives shows below.
  await page.executeJavaScript(`for (let turn = 0; turn < 10; turn += 1) {
    new SharedWorker(URL.createObjectURL(new Blob(["fetch('" + origin + "/blocked-unnamed')"])));
  }`);
  await page.executeJavaScript(
    `new WebTransport('https://' + location.host + '/blocked-transport').ready.catch(() => {})`,
  );
  // A socket is noted under a type of its own, a WebTransport session as other. The rejected
  // promise of the session is swallowed in the page, so the note is what proves that the hook was
  // asked.
  for (const request of ['webSocket /blocked-shared-socket', 'webSocket /open-socket', 'other /blocked-transport']) {
    assert.ok(asked.includes(request), request);
  }
  assert.ok(site.requests.includes('GET /open-socket'));
});

test('a large upload passes the service worker that only passes it on, also when that starts anew', async () => {
  await load(page, site.url('/passing/'));
  // The worker claims the page when it is activated. Waiting for that makes sure that the fetches
  // below go through it.
  await page.executeJavaScript(`navigator.serviceWorker.register('/passing/worker.js').then(() =>
    new Promise((resolve) => (navigator.serviceWorker.oncontrollerchange = () => resolve())))`);
  // The debugger serves to stop the worker and is detached before the upload, so the next fetch
  // has to start the worker again.
  page.debugger.attach();
  await page.debugger.sendCommand('ServiceWorker.enable');
  await page.debugger.sendCommand('ServiceWorker.stopAllWorkers');
  page.debugger.detach();
  // Paused over the protocol, it would end Chromium.
  const large = "{ method: 'POST', body: new Uint8Array(15e7).fill(1) }";
  const read = (url: string, options = '{}') =>
    page.executeJavaScript(`fetch('${url}', ${options}).then((response) => response.text(), String)`);
  // The echo gives the method, the origin and the body, or the length of a body over 100 bytes. So
  // the request has passed the worker with its origin and its 150000000 bytes.
  assert.equal(await read('/echo', large), `POST ${site.url('')} 150000000`);
  // This upload is made by the worker itself instead of being passed on. It is refused, and the
  // worker turns that into a text.
  assert.equal(await read('/own'), 'refused');
  // The script asks for this address each time it starts: once when it is registered and once
  // after it was stopped.
  assert.equal(asked.filter((request) => request === 'xhr /blocked-first').length, 2);
});

// This has to stay behind the tests that cancel requests, since it reads what the site has logged
// since the start.
test('nothing that was cancelled has reached the site', () => {
  assert.deepEqual(
    site.requests.filter((request) => request.includes('blocked')),
    [],
  );
});

test('a page is refused what Chromium would request past the hook or crash over', async () => {
  await load(page, site.url('/asking'));
  const asking = [
    `navigator.credentials.get({ identity: { providers: [{ configURL: location.origin + '/past', clientId: '1' }] } })`,
    `navigator.credentials.get({ digital: { requests: [{ protocol: 'openid4vp', data: {} }] } })`,
    `new PaymentRequest([{ supportedMethods: location.origin + '/past' }], { total: { label: 'a', amount: { currency: 'EUR', value: '1' } } }).canMakePayment()`,
    `navigator.serviceWorker.register('/service.js')
      .then(() => navigator.serviceWorker.ready)
      .then((worker) => worker.backgroundFetch.fetch('a', '/past'))`,
  ];
  for (const script of asking) {
    // Inside an async function a missing interface or a call that throws becomes a rejection too,
    // so it counts as refused in the same way.
    const outcome = await page.executeJavaScript(
      `(async () => ${script})().then(() => 'granted', () => 'refused')`,
      true,
    );
    assert.equal(outcome, 'refused', script);
  }
  // A request for an identity provider would also look for the web-identity file of the site, so
  // that name is searched for along with the path.
  const past = site.requests.filter((request) => /past|web-identity/.test(request));
  assert.deepEqual(past, []);
});

test('a request that is redirected to another site keeps its origin, unless a third one redirects it', async () => {
  const host = 'other.localhost';
  await load(page, site.url('/here', host));
  // A failed fetch is turned into the text of its error, so failures can be compared like answers.
  const read = (options: string, url = '/away') =>
    `fetch('${url}', ${options}).then((response) => response.text(), String)`;
  const sent = "{ method: 'POST', body: 'sent' }";
  const large = "{ method: 'POST', body: new Uint8Array(15e7).fill(1) }";
  // The page is on other.localhost and this address on third.localhost, which redirects to
  // b.localhost. A redirect between two foreign origins makes the origin null, as the expected
  // text shows.
  const third = site.url('/away?third', 'third.localhost');
  // A script element with crossOrigin runs if the answer allows the origin of the page, so 'ran'
  // shows that the origin was still right after the redirect.
  const runScript = (src: string) => `new Promise((resolve) => {
    const script = document.createElement('script');
    Object.assign(script, { crossOrigin: 'anonymous', src: '${src}', onload: () => resolve('ran'), onerror: () => resolve('failed') });
    document.head.append(script);
  })`;
  const json = "{ method: 'POST', body: '{}', headers: { 'Content-Type': 'application/json' } }";
  // Each key is a script and each value the text it has to give. The redirect of /away is a 307,
  // which keeps method and body, so 'sent' arrives as a POST. With the query seen it is a 303,
  // which turns the POST into a GET without a body and leaves the expected text ending in a space.
  const cases = {
    [read('{}')]: `GET ${site.url('', host)} `,
    [read(sent)]: `POST ${site.url('', host)} sent`,
    // With the type of what was sent, the other site would have to agree first.
    [read(json, '/away?seen')]: `GET ${site.url('', host)} `,
    [read(json, '/seen')]: `GET ${site.url('', host)} `,
    [read(sent, third)]: 'POST null sent',
    [runScript('/away?script')]: 'ran',
    // Paused over the protocol, these would end Chromium.
    [read(large, 'http://files.localhost/file')]: 'TypeError: Failed to fetch',
    [read(large, site.url('/echo?script', 'b.localhost'))]: `POST ${site.url('', host)} 150000000`,
    [`new Promise((resolve) => {
      onmessage = ({ data }) => resolve(data);
      const frame = document.createElement('iframe');
      frame.src = '${site.url('/large-frame', 'c.localhost')}';
      document.body.append(frame);
    })`]: `POST ${site.url('', 'c.localhost')} 150000000`,
    [`new Promise((resolve) => {
      new Worker('/away-worker.js').onmessage = ({ data }) => resolve(data);
    })`]: `GET ${site.url('', host)} `,
  };
  for (const [script, expected] of Object.entries(cases)) assert.equal(await page.executeJavaScript(script), expected);
  // Two of the ten cases don't count: the script element isn't an xhr, and the files.localhost
  // address has another path. Eight remain, one request each, so no request was asked about or
  // sent twice.
  assert.equal(asked.filter((request) => request === 'xhr /echo').length, 8);
});

test("a page can't send what a frame of another site sends on in that site's name", async () => {
  await load(page, site.url('/around', 'other.localhost'));
  // The address /nothing answers 204, so the kept frame goes on showing the document of
  // c.localhost while its src names the site of the page. A second frame really is of that site.
  // The kept frame then posts to the page's site, which redirects to b.localhost.
  const heard = await page.executeJavaScript(`(async () => {
    const next = () => new Promise((resolve) => addEventListener('message', ({ data }) => resolve(data), { once: true }));
    const [kept, own] = [document.createElement('iframe'), document.createElement('iframe')];
    const loaded = new Promise((resolve) => (own.onload = resolve));
    kept.src = '${site.url('/kept-frame', 'c.localhost')}';
    const ready = next();
    document.body.append(kept);
    await ready;
    // It stays as it is.
    kept.src = '/nothing';
    own.src = '/own';
    document.body.append(own);
    await loaded;
    kept.contentWindow.postMessage(new URL('/away?kept', location).href, '*');
    return next();
  })()`);
  // The sender is c.localhost, and the redirect comes from a third site, so the origin must be
  // null. The name of other.localhost here would mean that the frame was taken for what its src
  // says.
  assert.equal(heard, 'POST null sent');
});

test('a form can send a file that is larger than a message to the shell can be', async () => {
  await load(page, site.url('/form', 'forms.localhost'));
  // The wait begins before the form is sent, so it can't miss the load of the answer.
  const sent = next(page, 'did-finish-load');
  // Paused over the protocol, it would end Chromium.
  await page.executeJavaScript(`{
    const form = document.createElement('form');
    Object.assign(form, { method: 'POST', action: '/size', enctype: 'multipart/form-data' });
    const input = Object.assign(document.createElement('input'), { type: 'file', name: 'file' });
    const files = new DataTransfer();
    files.items.add(new File([new Uint8Array(15e7)], 'large'));
    input.files = files.files;
    form.append(input);
    document.body.append(form);
    form.submit();
  }`);
  await sent;
  // The multipart form adds its boundaries and headers to the file, so the size is above 150000000
  // and not equal to it.
  assert.ok(Number(await page.executeJavaScript('document.body.textContent')) > 15e7);
});

test('a new page can send much while another one opens windows', async () => {
  const other = addView(engine, window, [0, 0, 100, 100]).page;
  other.setWindowOpenHandler(() => ({ action: 'deny' }));
  await load(other, site.url('/here'));
  let isSending = true;
  // This loop isn't awaited here. It gives way at each await, so windows keep being asked for
  // while the upload below runs.
  const opening = (async () => {
    while (isSending) await other.executeJavaScript('open(); 1', true);
  })();
  await load(page, site.url('/here', 'other.localhost'));
  // Paused over the protocol, it would end Chromium.
  const upload =
    "fetch('/size', { method: 'POST', body: new Uint8Array(15e7).fill(1) }).then((answer) => answer.text())";
  assert.equal(await page.executeJavaScript(upload), '150000000');
  isSending = false;
  // The last call has to come back before its page is closed, or it would fail with it.
  await opening;
  other.close();
});

test('a link that Chromium cancels is followed once', async () => {
  const url = site.url('/link');
  await load(page, url);
  const started: string[] = [];
  // This stays attached over the whole test, so a second navigation is noted as well as the first.
  const note = (_event: unknown, to: string) => void started.push(to);
  page.on('did-start-navigation', note);
  const begun = next(page, 'did-start-navigation');
  await page.executeJavaScript(`{
    const link = document.createElement('a');
    link.href = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/index.html';
    document.body.append(link);
    link.click();
  }`);
  await begun;
  // Fifty round trips to the page leave time for a second navigation to show up before the list is
  // compared.
  for (let turn = 0; turn < 50; turn += 1) await page.executeJavaScript('0');
  page.removeListener('did-start-navigation', note);
  // The address names an extension that can't be reached, and Chromium puts its invalid address in
  // its place. One entry means that the engine didn't follow the link again.
  assert.deepEqual(started, ['chrome-extension://invalid/']);
  assert.equal(page.getURL(), url);
});

test('a local file opens under its own address and reads no other file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-files-'));
  const url = pathToFileURL(join(folder, 'page.html')).href;
  writeFileSync(join(folder, 'other.txt'), 'secret');
  writeFileSync(join(folder, 'style.css'), 'body { color: rgb(1, 2, 3) }');
  writeFileSync(join(folder, 'image.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="5" height="5"/>');
  writeFileSync(join(folder, 'page.html'), '<title>local</title><link rel="stylesheet" href="style.css"><body>here');
  try {
    await load(page, url);
    assert.deepEqual([page.getURL(), page.getTitle()], [url, 'local']);
    assert.ok(asked.some((request) => request.startsWith('mainFrame') && request.endsWith('/page.html')));
    assert.equal(await page.executeJavaScript('getComputedStyle(document.body).color'), 'rgb(1, 2, 3)');
    // The page may use its neighbours as a style sheet or an image, as the checks around this one
    // show, but it may not read their content.
    const read = `fetch('other.txt').then((response) => response.text(), () => 'refused')`;
    assert.equal(await page.executeJavaScript(read), 'refused');
    const showImage = (address: string) =>
      page.executeJavaScript(`new Promise((resolve) => {
      const image = new Image();
      image.onload = () => resolve('shown');
      image.onerror = () => resolve('refused');
      image.src = '${address}';
    })`);
    assert.equal(await showImage('image.svg'), 'shown');
    await assert.rejects(page.loadURL(`${url}x`), { errno: -6, code: 'ERR_FILE_NOT_FOUND' });
    // A web page can't show what is there.
    await load(page, site.url('/web'));
    // The same file, spelled as a web address with its path on files.localhost.
    const image = `http://files.localhost${join(folder, 'image.svg')}`;
    assert.equal(await showImage(image), 'refused');
    // Nor can it go there, not even by its history; what the shell has opened can be reached again.
    const moved = async (go: () => unknown) => {
      const stopped = next(page, 'did-stop-loading');
      await go();
      await stopped;
      return [page.getURL().replace(/^.*\//, ''), await page.executeJavaScript(`document.title !== 'files.localhost'`)];
    };
    const { navigationHistory: history } = page;
    // The void keeps the assigned address from being the result of the script.
    assert.deepEqual(await moved(() => page.executeJavaScript(`void (location = '${image}')`)), ['image.svg', false]);
    assert.deepEqual(await moved(() => history.goBack()), ['web', true]);
    assert.deepEqual(await moved(() => history.goForward()), ['image.svg', false]);
    assert.deepEqual(await moved(() => history.goBack()), ['web', true]);
    await load(page, url);
    await load(page, site.url('/web'));
    // The entry of the local page was made by a load from the shell, so going back from the web
    // page may reach it, and a reload may repeat it.
    assert.deepEqual(await moved(() => history.goBack()), ['page.html', true]);
    assert.deepEqual(await moved(() => page.reload()), ['page.html', true]);
  } finally {
    rmSync(folder, { recursive: true });
  }
});

test('a local file too large for one message fails alone, and a player gets it in parts', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-large-'));
  const address = (name: string) => pathToFileURL(join(folder, name)).href;
  // At 48000 bytes a second, the 94371840 bytes less the header last about 1966 seconds, so the
  // position 1900 used below lies near the end of the file.
  const size = 90 * 1024 * 1024;
  // Half an hour of silence: one channel of 8 bits.
  const header = Buffer.alloc(44);
  header.write('RIFF');
  // The first length leaves out the 8 bytes before it, and the one at offset 40 leaves out the
  // whole header of 44.
  header.writeUInt32LE(size - 8, 4);
  header.write('WAVEfmt ', 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(1, 22);
  header.writeUInt32LE(48_000, 24);
  header.writeUInt32LE(48_000, 28);
  header.writeUInt16LE(1, 32);
  header.writeUInt16LE(8, 34);
  header.write('data', 36);
  header.writeUInt32LE(size - 44, 40);
  writeFileSync(join(folder, 'long.wav'), header);
  // This makes the file longer instead of shorter. The rest reads as zeros, so no 90 MB have to be
  // written.
  truncateSync(join(folder, 'long.wav'), size);
  writeFileSync(join(folder, 'large.txt'), '');
  truncateSync(join(folder, 'large.txt'), size);
  writeFileSync(join(folder, 'player.html'), '<audio src="long.wav" preload="auto"></audio>');
  try {
    await assert.rejects(page.loadURL(address('large.txt')), { code: 'ERR_FAILED' });
    // The same page loads the player after the failure, which shows that the engine has outlived
    // the file that was too large.
    await load(page, address('player.html'));
    // The sound may have its metadata before this script runs, and the event would then be past,
    // so the state is looked at first. Second 1900 begins at byte 44 + 1900 × 48000 = 91200044,
    // which a player that got just the start of the file couldn't reach.
    const end = await page.executeJavaScript(`new Promise((resolve, reject) => {
      const audio = document.querySelector('audio');
      audio.onerror = () => reject(new Error(audio.error.message));
      audio.onseeked = () => resolve(audio.currentTime);
      const seek = () => { audio.currentTime = 1900; };
      if (audio.readyState) seek();
      else audio.onloadedmetadata = seek;
    })`);
    assert.equal(end, 1900);
  } finally {
    rmSync(folder, { recursive: true });
  }
});

test("what the shell's page shows in a frame gets neither its rights nor the user's files", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-framed-'));
  // Encoded, because it travels as the query of /nosy, which decodes it again.
  const secret = encodeURIComponent(`http://files.localhost${join(folder, '.env')}`);
  // The page of the shell shows three frames: a local file, a page of the site and a sandboxed
  // text of its own. The file .env is valid JavaScript, so loading it as a script defines SECRET
  // wherever that is allowed.
  const files = {
    '.env': 'SECRET=1',
    'preload.cjs': '',
    'local.html': `<script src=".env"></script><script>
      let reached = 'nothing';
      try { reached = parent.own; } catch {}
      parent.postMessage('file ' + typeof SECRET + ' ' + reached, '*');
    </script>`,
    'page.html': `<script>own = 'rights'; heard = []; onmessage = ({ data }) => heard.push(data)</script>
      <iframe src="local.html"></iframe><iframe src="${site.url(`/nosy?${secret}`)}"></iframe>
      <iframe sandbox="allow-scripts" srcdoc="<script>
        // Chromium doesn't let such a frame wait until its files are answered.
        const ask = () => document.documentElement.append(Object.assign(document.createElement('script'), {
          src: '.env',
          onload: () => parent.postMessage('own text ' + typeof SECRET, '*'),
          onerror: () => setTimeout(ask, 5),
        }));
        ask();
      </script>"></iframe>`,
  };
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);
  const webPreferences = { preload: join(folder, 'preload.cjs') };
  const shells = new engine.BrowserWindow({ show: false, width: 400, height: 300, webPreferences });
  try {
    await load(shells.webContents, pathToFileURL(join(folder, 'page.html')).href);
    // Four messages are due from three frames, since the page of the site holds a frame with its
    // own text that reports too.
    const heard = await shells.webContents.executeJavaScript(`new Promise((resolve) => {
      const look = () => (heard.length === 4 ? resolve(heard.sort()) : setTimeout(look, 5));
      look();
    })`);
    // The local file and the shell's own text could load .env, so they say number. The site and
    // the text inside it couldn't. The word nothing tells that the local file did not get at the
    // variable of its parent.
    assert.deepEqual(heard, ['file number nothing', 'own text number', 'site undefined', 'text of the site undefined']);
  } finally {
    shells.destroy();
    rmSync(folder, { recursive: true });
  }
});
