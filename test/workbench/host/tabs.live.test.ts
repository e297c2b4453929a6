import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type Site, startSite } from '../../harness/site.js';
import { PANE, type RunningBrowser, startBrowser, until } from './running-browser.js';

let browser: RunningBrowser;
let site: Site;
before(async () => {
  site = await startSite();
  browser = await startBrowser();
});
after(async () => {
  await browser.stop();
  await site.close();
});

const id = 'first';

test('A session is created, shown in its place, and its tabs open, switch, move and close', async () => {
  const { ask, host, lastEvent, shown } = browser;
  assert.deepEqual(await ask('quor:browser:newTab', { id, url: site.url('/one') }), { ok: true, tabId: id });
  assert.deepEqual(shown(), []);
  assert.equal((await ask('quor:browser:present', { id, rect: PANE, ownerId: 'ui' })).ok, true);
  await until('the first page is shown', () => shown().includes(id));
  assert.deepEqual(host.browserViews.get(id)!.getBounds(), PANE);
  assert.equal(lastEvent('presentation.state')!.nativeVisible, true);

  const { tabId } = await ask('quor:browser:newTab', { id, url: site.url('/two') });
  assert.equal(tabId, `${id}#t1`);
  await until('only the second page is shown', () => shown().join() === tabId);
  const { title, url, loading } = lastEvent('nav.state')!;
  assert.deepEqual({ title, url, loading }, { title: '/two', url: site.url('/two'), loading: false });

  assert.deepEqual(ask('quor:browser:switchTab', { id, tabId: id }), { ok: true });
  assert.deepEqual(shown(), [id]);
  assert.deepEqual(ask('quor:browser:reorderTab', { id, tabId, toIndex: 0 }), { ok: true });
  assert.deepEqual(
    (lastEvent('tabs.state')!.tabs as { tabId: string }[]).map((tab) => tab.tabId),
    [tabId, id],
  );
  assert.deepEqual(await ask('quor:browser:closeTab', { id, tabId: id }), { ok: true });
  assert.deepEqual(shown(), [tabId]);
  assert.deepEqual(await ask('quor:browser:closeTab', { id, tabId }), { ok: false });
  assert.equal(ask('quor:browser:detachSurface', { id, reason: 'overlay', ownerId: 'other' }).stale, true);
  assert.equal(ask('quor:browser:detachSurface', { id, reason: 'overlay', ownerId: 'ui' }).ok, true);
  assert.deepEqual(shown(), []);
});
