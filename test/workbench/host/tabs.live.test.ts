/*
 * Plays through the life of tabs in a real window: where they are shown, which one follows
 * another, who may take them off the screen and which page receives the keys. Both tests share one
 * browser and site but use sessions of their own. Requests go in as the UI would send them, and
 * results are read from the views, the last events and the pages themselves. The steps within a
 * test build on one another, so their order matters.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type Site, startSite } from '../../harness/site.js';
import { PANE, type RunningBrowser, startBrowser, until } from './running-browser.js';

let browser: RunningBrowser;
let site: Site;
before(async () => {
  // The handler of '/never' sends no answer, which keeps a page that goes there loading for as
  // long as the test needs.
  site = await startSite({ '/field': '<input autofocus>', '/never': () => {} });
  browser = await startBrowser();
});
after(async () => {
  await browser.stop();
  await site.close();
});

const id = 'first';

test('A session is created, shown in its place, and its tabs open, switch, move and close', async () => {
  const { ask, host, lastEvent, shown } = browser;
  // No session exists yet, so this request creates it, and its first tab takes the session's own
  // id.
  assert.deepEqual(await ask('quor:browser:newTab', { id, url: site.url('/one') }), { ok: true, tabId: id });
  // The page has a view by now, but it stays out of sight until the session is presented.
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

  // The switch takes effect within the call, so the shown tab is checked without waiting.
  assert.deepEqual(ask('quor:browser:switchTab', { id, tabId: id }), { ok: true });
  assert.deepEqual(shown(), [id]);
  // Moving the second tab to index 0 turns the order first, first#t1 into first#t1, first. The
  // active tab stays the same.
  assert.deepEqual(ask('quor:browser:reorderTab', { id, tabId, toIndex: 0 }), { ok: true });
  assert.deepEqual(
    (lastEvent('tabs.state')!.tabs as { tabId: string }[]).map((tab) => tab.tabId),
    [tabId, id],
  );
  assert.deepEqual(await ask('quor:browser:closeTab', { id, tabId: id }), { ok: true });
  assert.deepEqual(shown(), [tabId]);
  // The only tab left cannot be closed.
  assert.deepEqual(await ask('quor:browser:closeTab', { id, tabId }), { ok: false });
  // The surface was presented by 'ui', so a detach request from another owner counts as stale and
  // only the one from 'ui' hides the page.
  assert.equal(ask('quor:browser:detachSurface', { id, reason: 'overlay', ownerId: 'other' }).stale, true);
  assert.equal(ask('quor:browser:detachSurface', { id, reason: 'overlay', ownerId: 'ui' }).ok, true);
  assert.deepEqual(shown(), []);
});

test('The keys go to the page that the user picks, and not to one that is loading', async () => {
  const { ask, engine, host, lastEvent, shown, state } = browser;
  const session = 'keys';
  await ask('quor:browser:newTab', { id: session, url: site.url('/field') });
  ask('quor:browser:present', { id: session, rect: PANE });
  await until('the page is shown', () => shown().join() === session);
  const { tabId } = await ask('quor:browser:newTab', { id: session, url: site.url('/other') });
  await until('the other page is shown', () => shown().join() === tabId);
  ask('quor:browser:navigate', { id: session, url: site.url('/never') });
  await until('it is loading', () => lastEvent('nav.state')!.loading);
  // Focus given to a page that is still loading ends up with the UI page instead.
  host.livePage(tabId!)!.focus();
  await until('the UI has the keys', () => state.window!.webContents.isFocused());

  ask('quor:browser:switchTab', { id: session, tabId: session });
  const page = host.livePage(session)!;
  // The page is asked repeatedly, because focus reaches it some time after the switch.
  await until('the page has them', () => page.executeJavaScript('document.hasFocus()'));
  // The key is sent to the window and not to the page, so it lands in the autofocused field only
  // if the page really has the focus.
  await engine.test.press(state.window!, 'q');
  assert.equal(await page.executeJavaScript('document.querySelector("input").value'), 'q');
});
