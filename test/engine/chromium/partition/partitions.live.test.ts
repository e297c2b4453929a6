/*
 * Starts the engine several times on one profile folder and checks what a partition keeps, what it
 * shares and what clearing removes. Each test goes through live, which starts an engine, hands out
 * a function that opens a page in a named partition, and stops the engine afterwards. The folder
 * and the site last for the whole run, so names and stored data carry over from one life to the
 * next and each test uses partition names of its own. The log of the site tells which requests got
 * out.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { WebContents } from '../../../../src/engine/contract.js';
import { addView, load, startEngine, type TestEngine } from '../../../harness/engine.js';
import { removeProfile } from '../../../harness/profile.js';
import { startSite } from '../../../harness/site.js';

const userData = mkdtempSync(join(tmpdir(), 'quor-partitions-'));
const site = await startSite({
  '/worker.js': (_request, response) => {
    response.writeHead(200, { 'Content-Type': 'text/javascript' });
    // The worker asks for /closed as soon as its script runs, without waiting for an event.
    response.end(`fetch('/closed')`);
  },
  '/kept': (_request, response) => response.writeHead(200, { 'Cache-Control': 'max-age=1000' }).end('kept'),
});

after(async () => {
  await site.close();
  await removeProfile(userData);
});

/** One life of the engine, on the same profile. */
async function live(use: (engine: TestEngine, open: (partition: string) => Promise<WebContents>) => Promise<void>) {
  const engine = await startEngine({ userData });
  const window = new engine.BrowserWindow({ show: false });
  // The next life starts on the same folder, so this one has to be stopped also when a check has
  // failed.
  try {
    await use(engine, async (partition) => {
      const { page } = addView(engine, window, [0, 0, 100, 100], { webPreferences: { partition } });
      await load(page, site.url('/'));
      return page;
    });
  } finally {
    await engine.stop();
  }
}

/**
 * With nothing stored this gives ' undefined': an empty cookie string, the space and the missing
 * item. After the writes below it gives, for example, 'name=persist:one persist:one'.
 */
const stored = (page: WebContents) => page.executeJavaScript('document.cookie + " " + localStorage.item');

test('partitions share nothing, keep what they hold over a restart, and are cleared one by one', async () => {
  let folder = '';
  await live(async (engine, open) => {
    const names = ['persist:one', 'persist:two', 'memory'];
    for (const name of names) {
      const page = await open(name);
      // The partitions before this one have been written to by now, so a shared store would show
      // here.
      assert.equal(await stored(page), ' undefined');
      assert.equal(page.session, engine.session.fromPartition(name));
      // The max-age makes the cookie outlast the engine; a session cookie would not be expected
      // back after the restart.
      await page.executeJavaScript(`document.cookie = 'name=${name}; max-age=1000'; localStorage.item = '${name}'; 1`);
    }
    folder = engine.session.fromPartition('persist:one').storagePath!;
    assert.ok(existsSync(folder));
    assert.equal(engine.session.fromPartition('memory').storagePath, null);
  });
  await live(async (engine, open) => {
    assert.equal(await stored(await open('memory')), ' undefined');
    assert.equal(await stored(await open('persist:one')), 'name=persist:one persist:one');
    assert.equal(engine.session.fromPartition('persist:one').storagePath, folder);
    // No page of it is open.
    const two = await open('persist:two');
    // The cache storage and the private file system of the origin are filled too, because clearing
    // has to reach more than cookies and local storage.
    await two.executeJavaScript(`caches.open('kept').then(() => 1)`);
    const file = `navigator.storage.getDirectory().then((folder) => folder.getFileHandle('kept', { create: true }))`;
    assert.equal(await two.executeJavaScript(`${file}.then(({ kind }) => kind)`), 'file');
    two.close();
    await engine.session.fromPartition('persist:two').clearStorageData();
    const cleared = await open('persist:two');
    assert.equal(await stored(cleared), ' undefined');
    assert.equal(await cleared.executeJavaScript('caches.keys().then(String)'), '');
    // Without the create option a missing file rejects with NotFoundError, so that name proves
    // that the file is gone.
    const found = `navigator.storage.getDirectory().then((folder) => folder.getFileHandle('kept')).catch(({ name }) => name)`;
    assert.equal(await cleared.executeJavaScript(found), 'NotFoundError');
    // Clearing one persistent partition must leave its neighbour as it was.
    assert.equal(await stored(await open('persist:one')), 'name=persist:one persist:one');
  });
  // Whoever removes the folder that bears the name has given the partition up.
  rmSync(join(userData, 'Partitions', 'one'), { recursive: true });
  await live(async (_engine, open) => {
    assert.equal(await stored(await open('persist:one')), ' undefined');
  });
});

test('no service worker of an earlier run passes the request hook', async () => {
  // The first run leaves a registered worker in the profile. The second has to find no
  // registration, though it opens the same persistent partition.
  for (let run = 0; run < 2; run++) {
    await live(async (engine, open) => {
      const asked = new Promise<void>((resolve) => {
        // The hook is set before the page opens, so that no request can come before it.
        engine.session.fromPartition('persist:worker').webRequest.onBeforeRequest(({ url }, callback) => {
          const cancel = url.endsWith('/closed');
          callback({ cancel });
          if (cancel) resolve();
        });
      });
      const page = await open('persist:worker');
      const workers = 'navigator.serviceWorker.getRegistrations()';
      assert.equal(await page.executeJavaScript(`${workers}.then(({ length }) => length)`), 0);
      await page.executeJavaScript(`navigator.serviceWorker.register('/worker.js').then(() => 1)`);
      // Ending the life earlier could stop the engine before the worker has run, and the check of
      // the log would then prove nothing.
      await asked;
    });
  }
  assert.ok(!site.requests.includes('GET /closed'));
});

test('a partition without a cache asks the site each time', async () => {
  await live(async (engine, open) => {
    // The option is given before the first page of the partition opens.
    engine.session.fromPartition('fresh', { cache: false });
    // Both partitions fetch twice. The answer may be kept for 1000 seconds, so with a cache the
    // second fetch doesn't reach the site and one request is counted instead of two.
    const answers: [partition: string, requests: number][] = [
      ['cached', 1],
      ['fresh', 2],
    ];
    for (const [partition, requests] of answers) {
      const page = await open(partition);
      // The query names the partition, which makes the addresses differ and lets the log be
      // counted for each one.
      const ask = `fetch('/kept?${partition}').then((response) => response.text()).then(() => 1)`;
      for (let count = 0; count < 2; count++) await page.executeJavaScript(ask);
      assert.equal(site.requests.filter((request) => request.endsWith(partition)).length, requests);
    }
  });
});

test('cookies can be read and set without a page', async () => {
  await live(async (engine, open) => {
    const { cookies } = engine.session.fromPartition('persist:cookies');
    // Without a domain the cookie belongs to the host alone, and without an expiration date it
    // lasts for the session; the facts below show both as true.
    await cookies.set({ url: site.url('/'), name: 'host', value: '1' });
    // Whole seconds, because the date that is read back is compared for equality.
    const expirationDate = Math.floor(Date.now() / 1000) + 1000;
    const domain = { name: 'all', value: '2', domain: 'a.localhost', expirationDate, sameSite: 'lax' as const };
    await cookies.set({ url: site.url('/'), ...domain });
    // The __Secure- prefix demands the secure attribute, which is missing here.
    await assert.rejects(cookies.set({ url: site.url('/'), name: '__Secure-a', value: '3' }));
    const facts = (await cookies.get({})).map((cookie) => [
      cookie.name,
      cookie.hostOnly,
      cookie.session,
      cookie.sameSite,
    ]);
    assert.deepEqual(facts.sort(), [
      ['all', false, false, 'lax'],
      ['host', true, true, 'unspecified'],
    ]);
    assert.equal((await cookies.get({ name: 'all' }))[0]!.expirationDate, expirationDate);
    assert.deepEqual(await cookies.get({ domain: 'b.localhost' }), []);
    // One that the site has only inside another site stays there.
    const partitionKey = { topLevelSite: 'http://b.localhost', hasCrossSiteAncestor: true };
    const inside = { name: 'inside', value: '3', secure: true, sameSite: 'no_restriction' as const, partitionKey };
    await cookies.set({ url: site.url('/'), ...inside });
    assert.deepEqual((await cookies.get({ name: 'inside' }))[0]!.partitionKey, partitionKey);
    // The cookie with a partition key is absent, since this page is at the top level and not
    // inside b.localhost.
    assert.equal(await (await open('persist:cookies')).executeJavaScript('document.cookie'), 'host=1; all=2');
    assert.deepEqual(await engine.session.fromPartition('persist:other').cookies.get({}), []);
  });
});
