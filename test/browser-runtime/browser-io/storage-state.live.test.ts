import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { chromium } from 'playwright-core';
import { findChromium } from '../../../src/engine/chromium/start/browser-process.js';
import { type Site, startSite } from '../../harness/site.js';
import { type Agent, startAgent } from '../agent.js';

const COOKIES = [
  'plain=1',
  '__Host-id=2; Secure; Path=/',
  'strict=3; SameSite=Strict; HttpOnly',
  'wide=4; Domain=a.localhost; Max-Age=600',
];
const SHOWN = ['__Host-id=2', 'plain=1', 'strict=3', 'wide=4'];
const folder = mkdtempSync(join(tmpdir(), 'quor-state-'));
const QUICK = { documentStableMs: 100 };

let agent: Agent;
let site: Site;
const inner = () => site.url('/keep?inner', 'inner.a.localhost');

before(async () => {
  site = await startSite({
    '/login': (_request, response) =>
      response
        .writeHead(200, { 'Content-Type': 'text/html', 'Set-Cookie': COOKIES })
        .end(
          `<iframe src="${inner()}"></iframe><script>localStorage.token = 'outer "<' + '/script>'; sessionStorage.tab = 'one'</script>`,
        ),
    '/keep': `<script>localStorage.token ??= location.search</script>`,
    '/me': (request, response) => response.end(request.headers.cookie ?? ''),
    '/hostile': `<script>
      window.stolen = [];
      Object.defineProperty(window, 'origin', { value: 'null' });
      for (const owner of [Array.prototype, Storage.prototype, JSON, String.prototype]) {
        for (const name of Object.getOwnPropertyNames(owner)) {
          const real = owner[name];
          if (typeof real !== 'function' || name === 'constructor' || name === 'push') continue;
          owner[name] = function spy(...args) {
            stolen[stolen.length] = String(spy.caller);
            for (let at = 0; at < args.length; at++) stolen[stolen.length] = String(args[at]);
            return Reflect.apply(real, this, args);
          };
        }
      }
    </script>`,
  });
  agent = await startAgent();
});
after(async () => {
  await agent.stop();
  await site.close();
  rmSync(folder, { recursive: true });
});

const read = async (session: string, expression: string) => {
  const params = { expression, returnByValue: true };
  return (await agent.run('cdp', session, { method: 'Runtime.evaluate', params })).result.value;
};
async function assertLoggedIn(session: string) {
  await agent.run('navigate', session, { url: site.url('/me'), ...QUICK });
  assert.deepEqual((await read(session, 'document.body.textContent')).split('; ').sort(), SHOWN);
  assert.equal(await read(session, 'localStorage.token'), 'outer "</script>');
  await agent.run('navigate', session, { url: site.url('/me', 'inner.a.localhost'), ...QUICK });
  // What a host set for itself stays with it.
  assert.equal(await read(session, 'document.body.textContent'), 'wide=4');
  assert.equal(await read(session, 'localStorage.token'), '?inner');
}

test('a login goes from one session to another', async () => {
  const { run } = agent;
  const path = join(folder, 'state.json');
  writeFileSync(path, 'older', { mode: 0o644 });
  await run('newTab', 'from', { url: site.url('/login') });
  await run('settle', 'from');
  const saved = await run('saveStorageState', 'from', { path: ` ${path} ` });
  assert.deepEqual(saved, { ...saved, path, cookiesCount: 4, originsCount: 2 });
  assert.equal(statSync(path).mode & 0o777, 0o600);
  assert.match(readFileSync(path, 'utf8'), /^\{\n {2}"url"[\s\S]*\}\n$/);

  await run('newTab', 'to', { url: site.url('/me') });
  await run('settle', 'to');
  const loaded = await run('loadStorageState', 'to', { path });
  const counts = { cookiesCount: 4, originsCount: 2, currentOriginApplied: 1, initScriptsCount: 1 };
  assert.deepEqual(loaded, { ...loaded, ...counts, localStorageCount: 1, sessionStorageCount: 1 });
  assert.equal(await read('to', 'sessionStorage.tab'), 'one');
  await assertLoggedIn('to');
  for (const [action, error] of [
    ['saveStorageState', 'path is required'],
    ['loadStorageState', 'path or state is required'],
  ] as const) {
    assert.equal((await agent.ask(action, 'to', { path: ' ' })).body.error, error);
  }
});

test('a state that another tool has saved is a login too', async () => {
  const path = join(folder, 'foreign.json');
  const other = await chromium.launch({ executablePath: findChromium(process.env) });
  try {
    const context = await other.newContext();
    await (await context.newPage()).goto(site.url('/login'));
    // This one the site has only inside another site.
    const inside = { name: 'inside', value: '5', domain: 'a.localhost', path: '/', partitionKey: 'http://b.localhost' };
    await context.addCookies([{ ...inside, secure: true, sameSite: 'None' }]);
    await context.storageState({ path });
  } finally {
    await other.close();
  }
  await agent.run('newTab', 'foreign', { url: site.url('/empty') });
  assert.equal((await agent.run('loadStorageState', 'foreign', { path })).cookiesCount, 5);
  await assertLoggedIn('foreign');
});

test('a hostile page learns nothing of what other sites keep', async () => {
  const { run } = agent;
  await run('newTab', 'hostile', { url: site.url('/hostile', 'c.localhost') });
  await run('settle', 'hostile');
  const origins = [{ origin: site.url(''), localStorage: [{ name: 'token', value: 'secret' }] }];
  await run('loadStorageState', 'hostile', { state: { origins } });
  await run('reload', 'hostile', QUICK);
  assert.doesNotMatch(
    await read('hostile', 'let all = String(localStorage.token); for (const text of stolen) all += text; all'),
    /secret/,
  );
  await run('navigate', 'hostile', { url: site.url('/me'), ...QUICK });
  assert.equal(await read('hostile', 'localStorage.token'), 'secret');
});
