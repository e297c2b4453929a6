/*
 * Tests the tab operations that users and agents trigger: activating, adding, removing, reordering
 * and restoring tabs. Each one has to keep the strip, the active tab, the live views, the runtime
 * registrations and the messages to the UI in step, so most tests compare several of these after a
 * call. Failures are injected when a view is built or registered, to check that a half-finished
 * change is taken back. The helpers below drive the host and condense its state into short
 * strings.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BrowserTabManager, type TabManagerOptions } from '../../../src/workbench/model/index.js';
import { FakePage, FakeView } from './fake-view.js';
import { ThinHost, type ThinHostOptions } from './thin-host.js';

/** A session "s" with this many tabs, "s", "s#t1" and so on, the last one active and all of them live. */
async function hostWith(tabCount: number, options?: ThinHostOptions): Promise<ThinHost> {
  const host = new ThinHost(options);
  // Creation may wait for work that the host finishes only on settle, so it goes through during.
  await during(host, host.tabs.createBrowserView('s', 'https://s/'));
  for (let tab = 1; tab < tabCount; tab += 1) await host.tabs.addTab('s', `https://${tab}/`);
  // Messages from the setup are dropped, so whatever a test finds in sent was caused by its own
  // calls.
  host.sent.length = 0;
  return host;
}

/** The result of a call whose promises the host settles late. */
async function during<Result>(host: ThinHost, call: Promise<Result>): Promise<Result> {
  // The call may reject while settle is still running, before anything awaits it, and would then
  // count as an unhandled rejection. This handler prevents that, and the returned promise still
  // rejects for the caller.
  call.catch(() => {
    // Reported by the caller's await below.
  });
  await host.settle();
  return call;
}

const tabsOf = (host: ThinHost): string => host.sessions.tabIds('s').join(' ');
const activeOf = (host: ThinHost): string | null => host.sessions.activeTabId('s');
/**
 * The ids come in the order in which their views entered the map, not in strip order, and the
 * expected strings depend on that.
 */
const liveOf = (host: ThinHost): string => [...host.browserViews.keys()].join(' ');
const lastStrip = (host: ThinHost) => host.sent.findLast(({ type }) => type === 'tabs.state')!.payload;

test('a manager without its controllers is refused', () => {
  const options = { ...new ThinHost().tabs.options, viewLifecycle: undefined } as unknown as TabManagerOptions;
  assert.throws(() => new BrowserTabManager(options), /^TypeError: viewLifecycle is required$/);
});

test('a user who leaves the tab of an operating agent is reported, and the UI told what came of it', async () => {
  const host = await hostWith(3);
  host.operating.add('s');
  // The agent's own switch while it operates makes s#t1 its anchor. The user's move to s#t2 is
  // then reported against that anchor.
  host.tabs.setActiveTab('s', 's#t1', 'agent');
  host.tabs.setActiveTab('s', 's#t2', 'user');
  assert.deepEqual(host.interventions, [{ id: 's', kind: 'tab', anchorTabId: 's#t1', userTabId: 's#t2' }]);
  assert.deepEqual([lastStrip(host).source, lastStrip(host).interventionPending], ['user', true]);

  // The user is on s#t2 already, so this is no second intervention, and the strip must say that
  // nothing is pending.
  host.tabs.setActiveTab('s', 's#t2', 'user');
  assert.equal(host.interventions.length, 1);
  assert.equal(lastStrip(host).interventionPending, false);

  // Reordering counts as an intervention as well, even though the active tab stays. Index 9 is
  // clamped, which puts the tab at index 2.
  host.tabs.reorderTab('s', 's', 9);
  assert.deepEqual(host.interventions[1], { id: 's', kind: 'tab', anchorTabId: 's#t1', userTabId: 's#t2' });
  const sent = host.sent.length;
  // The tab is at index 2 by now, so the call succeeds but changes nothing. Neither this nor the
  // refused NaN sends the UI a message.
  assert.equal(host.tabs.reorderTab('s', 's', 2), true);
  assert.equal(host.tabs.reorderTab('s', 's', Number.NaN), false);
  assert.equal(host.sent.length, sent);

  host.operating.clear();
  // The agent is no longer operating, so its switch leaves the anchor at s#t1.
  host.tabs.setActiveTab('s', 's', 'agent');
  assert.equal(host.anchorBySession.get('s'), 's#t1');
});

test('an activation counts as activity of both tabs, and the UI gets the new page state', async () => {
  const host = await hostWith(2, { now: () => 0 });
  host.tabs.options.getNavState = () => ({ ok: true, url: 'https://s/' });
  host.tabs.setActiveTab('s', 's');
  const reasons = ['s', 's#t1'].map((tabId) => host.governor.resourceState(tabId).lastTouchReason);
  assert.deepEqual(reasons, ['tab-activated', 'tab-deactivated']);
  assert.deepEqual(host.sent.at(-1), { type: 'nav.state', payload: { id: 's', ok: true, url: 'https://s/' } });
});

test('a new tab or session first makes room for its view', async () => {
  let now = 0;
  const host = await hostWith(2, { liveViewBudget: 2, now: () => now });
  // The budget of 2 is used up, and the clock moves on so that the existing views are a minute
  // old. The new tab then costs 's' its view, and after another minute the other session costs
  // s#t1 its view, while s#t2, the active tab of 's', stays live.
  now += 60_000;
  await host.tabs.addTab('s', 'https://2/');
  assert.equal(liveOf(host), 's#t1 s#t2');
  now += 60_000;
  await host.tabs.createBrowserView('other', 'https://other/');
  assert.equal(liveOf(host), 's#t2 other');
});

test('a tab whose view can not be built does not become active', async () => {
  const broken = new Set<string>();
  for (const step of ['build', 'register'] as const) {
    const host = await hostWith(2, { fails: (at, tabId) => at === step && broken.has(tabId) });
    // Both tabs lose their views, so activating 's' has to build one. When that fails, the focus
    // stays on s#t1 and both tabs remain in the strip.
    host.tabs.hibernateBrowserSession('s');
    broken.add('s');
    assert.equal(host.tabs.setActiveTab('s', 's'), false);
    assert.equal(activeOf(host), 's#t1');
    assert.deepEqual([liveOf(host), tabsOf(host)], ['', 's s#t1']);
    assert.match(host.log.at(-1)!, /^materialize failed for s: No (view|page) for s$/);
    // The same call succeeds once the step works again, so a failed attempt must leave nothing
    // behind that blocks the next one.
    broken.clear();
    assert.equal(host.tabs.setActiveTab('s', 's'), true);
    assert.equal(liveOf(host), 's');
  }
});

test('only the session in front has a view in the window', async () => {
  const host = await hostWith(2);
  await during(host, host.tabs.createBrowserView('other', 'https://other/'));
  host.show('other');
  // The session is in the background, so its newly active tab must not enter the window until the
  // session is shown.
  host.tabs.setActiveTab('s', 's');
  assert.deepEqual(host.children, [host.browserViews.get('other')]);
  host.show('s');
  assert.deepEqual(host.children, [host.browserViews.get('s')]);
});

test('a view whose page has died makes way for the new one', async () => {
  const host = await hostWith(1);
  const page = new FakePage(() => undefined);
  const dead = new FakeView(page);
  // This plants a view by hand and then destroys its page, which leaves a map entry that looks
  // live. Materializing has to look at the page and not just at whether an entry exists.
  host.lifecycle.prepare(dead);
  host.browserViews.set('s', dead);
  page.destroy();
  assert.equal(host.tabs.ensureTabMaterialized('s', 's'), true);
  assert.notEqual(host.browserViews.get('s'), dead);
  assert.ok(!host.children.includes(dead));
});

test('a new tab that fails leaves nothing behind and tells why', async () => {
  for (const step of ['build', 'register'] as const) {
    const host = await hostWith(1, { fails: (at, tabId) => at === step && tabId === 's#t1' });
    await assert.rejects(during(host, host.tabs.addTab('s', 'https://a/')), /for s#t1$/);
    assert.deepEqual([tabsOf(host), liveOf(host), [...host.registered.keys()].join()], ['s', 's', 's']);
    // The UI has to hear of the withdrawal too, or it would keep showing a tab that does not
    // exist.
    assert.equal((lastStrip(host).tabs as unknown[]).length, 1);
    // The failed attempt has used up number 1, so the next tab is s#t2 and can not be mistaken for
    // the one that was withdrawn.
    assert.equal(await host.tabs.addTab('s', 'https://b/'), 's#t2');
  }
  const host = await hostWith(1);
  // A refusal by the session model is the third way to fail, and it must be undone as thoroughly
  // as a broken view.
  host.sessions.activateTab = () => ({ ok: false }) as never;
  await assert.rejects(during(host, host.tabs.addTab('s', '')), /^Error: Unable to activate browser tab s#t1$/);
  assert.deepEqual([tabsOf(host), liveOf(host)], ['s', 's']);
});

test('caps refuse a tab before anything changes', async () => {
  const host = await hostWith(2, { maxTabsPerSession: 2, maxTotalViews: 3 });
  // The cap of two tabs per session stops a page from opening another, but not the user. The
  // user's third tab then reaches the total of three views, which holds for users and for new
  // sessions alike.
  assert.equal(await host.tabs.addTab('s', 'https://a/', 'page'), null);
  assert.equal(await host.tabs.addTab('s', 'https://a/', 'user'), 's#t2');
  assert.equal(await host.tabs.addTab('s', 'https://b/', 'user'), null);
  assert.equal(await during(host, host.tabs.createBrowserView('other')), null);
  assert.equal(tabsOf(host), 's s#t1 s#t2');
  assert.equal(host.sessions.hasSession('other'), false);
  assert.deepEqual(host.log.slice(-2), [
    'addTab: refused new tab for s — total live view cap 3 reached (size=3)',
    'createBrowserView: refused other — total live view cap 3 reached',
  ]);
});

test('removing tabs moves the focus to a neighbour that is live', async () => {
  const host = await hostWith(4);
  const removed = async (tabId: string) => [await during(host, host.tabs.removeTab('s', tabId)), activeOf(host)];
  // The last tab has no right neighbour, so the focus goes left to s#t2. Further down, s#t1 is
  // removed from the middle and the focus goes right instead, again to s#t2.
  assert.deepEqual(await removed('s#t3'), [true, 's#t2']);
  host.tabs.setActiveTab('s', 's#t1');
  assert.deepEqual(await removed('s#t1'), [true, 's#t2']);
  assert.deepEqual(await removed('s'), [true, 's#t2']);
  assert.deepEqual(await removed('none'), [false, 's#t2']);
  // The last tab of a session can not be removed this way, so the strip never becomes empty.
  assert.deepEqual(await removed('s#t2'), [false, 's#t2']);
  // Of the four views built, only the one that is still in use may keep its page.
  assert.equal(host.views.filter((view) => view.webContents).length, 1);
  assert.deepEqual([...host.registered.keys()], ['s#t2']);
});

test('a tab is kept while its neighbour can not be built, unless its page is gone', async () => {
  let broken = false;
  const host = await hostWith(2, { fails: () => broken });
  host.tabs.hibernateBrowserSession('s');
  // Only s#t1 is live from here on, so removing it requires a new view for 's'. While that can not
  // be built the removal is refused, since it would leave the user without a page.
  host.tabs.setActiveTab('s', 's#t1');
  broken = true;
  assert.equal(await host.tabs.removeTab('s', 's#t1'), false);
  assert.equal(tabsOf(host), 's s#t1');
  // Now the page is gone by itself and there is nothing left to keep. The tab goes, and 's'
  // becomes active although it has no view.
  host.pageEvent('s#t1', 'destroyed', undefined);
  await host.settle();
  assert.deepEqual([tabsOf(host), activeOf(host), liveOf(host)], ['s', 's', '']);
  assert.equal((lastStrip(host).tabs as unknown[]).length, 1);
});

test('a removed tab is torn down although activating the next one throws', async () => {
  const host = await hostWith(2);
  // The error strikes after the removal has been decided, so the teardown must still run and the
  // call must still return true. The error only reaches the log.
  host.presentation.refreshActiveTab = () => {
    throw new Error('no window');
  };
  assert.equal(await during(host, host.tabs.removeTab('s', 's#t1')), true);
  assert.equal(liveOf(host), 's');
  assert.ok(host.log.includes('removeTab failed: no window'));
});

test('a restored strip has each address once, and only its active tab is live', async () => {
  const restored = async (urls: (string | null)[], active: unknown, options?: ThinHostOptions) => {
    const host = new ThinHost(options);
    // Null and the empty string pass through unwrapped, so the strip also contains entries that
    // are no tabs at all.
    const tabs = urls.map((url) => url && { url });
    const done = await during(host, host.tabs.restoreTabs('s', { tabs: tabs as never, active: active as never }));
    return [done, tabsOf(host), activeOf(host), liveOf(host)];
  };
  assert.deepEqual(await restored(['a:', 'b:', 'a:'], 1), [true, 's s#t1', 's#t1', 's#t1']);
  // Two unusable entries drop out and the rest are numbered without gaps. Index 7 lies past the
  // end and selects the last tab.
  assert.deepEqual(await restored(['a:', null, '', 'b:', 'c:'], 7), [true, 's s#t1 s#t2', 's#t2', 's#t2']);
  // The cap cuts off the third tab, which was the active one, so index 2 falls back to the last
  // tab kept.
  assert.deepEqual(await restored(['a:', 'b:', 'c:'], 2, { maxTabsPerSession: 2 }), [true, 's s#t1', 's#t1', 's#t1']);
  assert.deepEqual(await restored(['a:', 'b:'], 'x'), [true, 's s#t1', 's', 's']);
  // With no usable address, or with a view that can not be built, the restore returns false and
  // leaves no session behind.
  assert.deepEqual(await restored([''], 0), [false, '', null, '']);
  assert.deepEqual(await restored(['a:'], 0, { fails: () => true }), [false, '', null, '']);

  const host = await hostWith(2);
  // A session that already exists wins over the stored strip, yet the answer is true because there
  // is a session to use.
  assert.equal(await host.tabs.restoreTabs('s', { tabs: [{ url: 'https://other/' }] }), true);
  assert.deepEqual([tabsOf(host), activeOf(host)], ['s s#t1', 's#t1']);
});

test('a clean-up that comes late leaves the newer session and view alone', async () => {
  const host = await hostWith(1);
  // The view and the instance id belong to the first life of 's'. The second life uses the same
  // session and tab ids, so these two are the only way for a late clean-up to notice that it is
  // out of date.
  const [stale] = host.views;
  const instance = host.sessions.sessionInstanceId('s');
  await during(host, host.tabs.destroyBrowserView('s'));
  await during(host, host.tabs.createBrowserView('s', 'https://new/'));
  assert.equal(host.tabs.cleanupFailedTabCreation('s', 's', stale, instance), false);
  assert.equal(host.tabs.cleanupFailedTabMaterialization('s', 's', stale), false);
  assert.deepEqual([tabsOf(host), liveOf(host)], ['s', 's']);
  assert.ok(host.browserViews.get('s')?.webContents);
});
