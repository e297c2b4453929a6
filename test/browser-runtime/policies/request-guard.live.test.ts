import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { DebuggerClient } from '../../../src/browser-runtime/cdp/debugger-client.js';
import { TargetManager } from '../../../src/browser-runtime/cdp/target-manager.js';
import { BrowserRuntimeEventBus } from '../../../src/browser-runtime/events/event-bus.js';
import {
  type BlockedRequest,
  installBrowserRequestGuard,
} from '../../../src/browser-runtime/policies/request-guard.js';
import type { BrowserWindow, WebContents } from '../../../src/engine/contract.js';
import { addView, load, startEngine, type TestEngine } from '../../harness/engine.js';
import { type Site, startSite } from '../../harness/site.js';

const METADATA = 'http://169.254.169.254/latest/';
const frame = (host: string, path: string) => `<iframe></iframe><script>
  document.currentScript.previousSibling.src = 'http://${host}.localhost:' + location.port + '${path}';
</script>`;

/** What a page can do to make a request. None of them may arrive. */
const WAYS: Record<string, string> = {
  '/frame': `<iframe src="${METADATA}"></iframe>`,
  '/frame-in-frames': frame('b', '/frame-1'),
  '/redirected-frame': frame('b', '/redirect'),
  '/object': `<object data="${METADATA}"></object>`,
  '/image': `<img src="${METADATA}">`,
  '/style': `<style>@import "${METADATA}"</style>`,
  '/prefetch': `<link rel="prefetch" href="${METADATA}">`,
  '/refresh': `<meta http-equiv="refresh" content="0;url=${METADATA}">`,
  '/form': `<form method="post" action="${METADATA}"></form><script>document.forms[0].submit()</script>`,
  '/fetch': `<script>fetch('${METADATA}', { mode: 'no-cors' })</script>`,
  '/redirected-fetch': `<script>fetch('/redirect', { mode: 'no-cors' })</script>`,
  '/beacon': `<script>navigator.sendBeacon('${METADATA}', 'x')</script>`,
  '/event-source': `<script>new EventSource('${METADATA}')</script>`,
  '/popup': `<script>open('${METADATA}')</script>`,
  '/popup-without-opener': `<script>open('${METADATA}', '', 'noopener')</script>`,
  '/worker': `<script>new Worker('/script.js')</script>`,
  '/shared-worker': `<script>new SharedWorker('/script.js')</script>`,
  '/service-worker': `<script>navigator.serviceWorker.register('/script.js')</script>`,
  '/service-worker-of-frame': frame('b', '/service-worker'),
};
const ALIASES = new Set(['alias.test', 'xn--bcher-kva.test']);

let engine: TestEngine;
let window: BrowserWindow;
/** Stands for the whole net: every address that is not loopback is asked of it as a proxy. */
let net: Site;
let folder: string;
let blocked: (request: BlockedRequest) => void = () => {};
let arrived: (url: string) => void = () => {};

before(async () => {
  folder = mkdtempSync(join(tmpdir(), 'request-guard-'));
  net = await startSite({
    ...WAYS,
    '/frame-1': frame('c', '/frame-2'),
    '/frame-2': frame('d', '/frame-3'),
    '/frame-3': frame('c', '/frame'),
    '/redirect': (_request, response) => response.writeHead(302, { Location: METADATA }).end(),
    '/script.js': (_request, response) => {
      const headers = { 'Content-Type': 'text/javascript', 'Referrer-Policy': 'no-referrer' };
      response.writeHead(200, headers).end(`fetch('${METADATA}', { mode: 'no-cors' })`);
    },
    '/latest/': (request, response) => {
      arrived(request.url!);
      response.end('credentials');
    },
  });
  engine = await startEngine({
    switches: { 'proxy-server': `http://127.0.0.1:${net.port}`, 'proxy-bypass-list': '<-loopback>;*.localhost' },
  });
  window = new engine.BrowserWindow({ show: false, width: 800, height: 600 });
  installBrowserRequestGuard(engine.session.fromPartition('guarded'), {
    protectedFileRoots: [join(folder, 'quor')],
    sensitiveFileBlockReason: (path) => (path.endsWith('.pem') ? 'a key' : null),
    metadataLookup: async (host) => [ALIASES.has(host) ? '169.254.169.254' : '10.0.0.1'],
    onBlocked: (request) => blocked(request),
  });
});

after(async () => {
  await engine.stop();
  await net.close();
  rmSync(folder, { recursive: true });
});

function openGuarded(): WebContents {
  return addView(engine, window, [0, 0, 800, 600], { webPreferences: { partition: 'guarded' } }).page;
}

test('no spelling of a metadata address gets a byte out', async () => {
  const page = openGuarded();
  await page.loadURL('http://plain.test/');
  assert.ok(net.requests.includes('GET http://plain.test/'), 'others do arrive');
  const addresses = [
    METADATA,
    'http://user:pass@169.254.169.254/latest/',
    'http://plain.test@169.254.169.254/latest/',
    'http://169.254.169.254./latest/',
    'http://0251.0376.0251.0376/latest/',
    'http://0xa9.0xfe.0xa9.0xfe/latest/',
    'http://2852039166/latest/',
    'http://169.254.43518/latest/',
    'http://1６9.254.169.254/latest/',
    'http://[::ffff:169.254.169.254]/latest/',
    'http://[0:0:0:0:0:ffff:a9fe:a9fe]/latest/',
    'http://[fd00:ec2::254]/latest/',
    'http://100.100.100.200:8080/latest/',
    'http://metadata.google.internal./latest/',
    'http://ⓜetadata.goog/latest/',
    'http://ALIAS.test./latest/',
    'http://bücher.test/latest/',
  ];
  const reached: string[] = [];
  arrived = (url) => reached.push(url);
  for (const url of addresses) await assert.rejects(page.loadURL(url), { code: 'ERR_BLOCKED_BY_CLIENT' }, url);
  await assert.rejects(page.loadURL(net.url('/redirect')), { code: 'ERR_BLOCKED_BY_CLIENT' });
  assert.deepEqual(reached, []);
  page.close();
});

test('no way of asking gets past', async (t) => {
  for (const way of Object.keys(WAYS)) {
    await t.test(way, async () => {
      const page = openGuarded();
      page.setWindowOpenHandler(() => ({
        action: 'allow',
        createWindow: ({ webContents }) => new engine.WebContentsView({ webContents: webContents! }).webContents!,
      }));
      const request = new Promise<BlockedRequest>((resolve, reject) => {
        blocked = resolve;
        arrived = (url) => reject(new Error(`${url} was reached`));
      });
      await page.loadURL(net.url(way)).catch(() => {}); // Some leave the page before it has loaded.
      assert.equal((await request).url, METADATA);
      page.close();
    });
  }
});

test('a local page shows its own files, and no protected one', async () => {
  mkdirSync(join(folder, 'quor'));
  const put = (name: string, text: string) => writeFileSync(join(folder, name), text);
  put('quor/auth.json', '{"token": "hunter2"}');
  put('key.pem', 'hunter2');
  put('harmless.html', '<p>harmless</p>');
  put('script.js', 'document.body.append("scripted")');
  symlinkSync(join(folder, 'quor/auth.json'), join(folder, 'link.txt'));
  const secrets = ['quor/auth.json', 'key.pem', 'link.txt', 'quor%2Fauth.json'];
  const frames = ['harmless.html', ...secrets].map((name) => `<iframe src="${name}"></iframe>`);
  put('page.html', `<body>${frames.join('')}<script src="script.js"></script>`);
  const refused: BlockedRequest[] = [];
  blocked = (request) => refused.push(request);

  const page = openGuarded();
  const eventBus = new BrowserRuntimeEventBus();
  const client = new DebuggerClient({ id: 'tab', webContents: page, eventBus });
  const targets = new TargetManager({ id: 'tab', client, eventBus });
  await targets.start();
  await load(page, pathToFileURL(join(folder, 'page.html')).href);
  const sessions = [undefined, ...targets.attachedTargets().map(({ sessionId }) => sessionId)];
  const captures = await Promise.all(
    sessions.map((session) => client.send('DOMSnapshot.captureSnapshot', { computedStyles: [] }, session)),
  );
  const seen = captures.flatMap(({ strings }) => strings).join('\n');
  assert.match(seen, /harmless/);
  assert.match(seen, /scripted/);
  assert.doesNotMatch(seen, /hunter2/);
  assert.deepEqual(
    refused.map(({ reason, url }) => `${reason} ${url.slice(url.indexOf(folder) + folder.length + 1)}`).sort(),
    secrets.map((name) => `protected_local_file ${name}`).sort(),
  );
  await assert.rejects(page.loadURL(pathToFileURL(join(folder, 'link.txt')).href), { code: 'ERR_BLOCKED_BY_CLIENT' });
  page.close();
});
