/*
 * Follows whole sessions through creation, destruction, hibernation and crash recovery, using a
 * thin host that records messages, views and registrations. The host's slower work completes only
 * when a test calls settle or runs the queued tasks by hand. Tests can therefore start several
 * operations, look at the state in between and then let the late ones finish. Much of what is
 * checked is that late work neither revives a dead session nor disturbs a newer one of the same
 * name.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ThinHost } from './thin-host.js';

/** What a promise has come to, without waiting for it. */
function watch<Result>(promise: Promise<Result>): { result?: Result } {
  const outcome: { result?: Result } = {};
  // The result stays undefined until the promise resolves, so undefined reads as pending, while
  // null and false are real outcomes.
  promise.then((result) => {
    outcome.result = result;
  });
  return outcome;
}

/**
 * An immediate runs after the promise callbacks that are ready, so one turn lets chains finish
 * that wait for nothing else. The host's queued tasks stay where they are, which is the difference
 * from settle.
 */
const turn = (): Promise<void> => new Promise((resolve) => setImmediate(resolve));

test('a blank session is there once its page has loaded, any other at once', async () => {
  const host = new ThinHost();
  // Called without an id, the session is named main, as the last assertion shows. Until settle it
  // is neither reported as created nor registered.
  const blank = watch(host.tabs.createBrowserView());
  const addressed = watch(host.tabs.createBrowserView('s', 'https://a/'));
  await turn();
  assert.deepEqual([blank.result, addressed.result], [undefined, 's']);
  assert.deepEqual([...host.registered.keys()], ['s']);
  await host.settle();
  assert.equal(blank.result, 'main');
});

test('a creation that is overtaken leaves the newer session to itself', async () => {
  const host = new ThinHost();
  const overtaken = watch(host.tabs.createBrowserView('s'));
  await turn();
  // The first creation is still waiting for its blank page when its session is destroyed and the
  // name is taken again. It has to end with null, because 's' now belongs to the second creation.
  host.tabs.destroyBrowserView('s');
  const newer = watch(host.tabs.createBrowserView('s', 'https://a/'));
  await turn();
  assert.equal(newer.result, 's');
  // The count is taken before the overtaken creation finishes, so an equal count afterwards proves
  // that its end sent nothing to the UI.
  const sent = host.sent.length;
  await host.settle();
  assert.equal(overtaken.result, null);
  assert.deepEqual([host.sent.length, [...host.registered.keys()].join()], [sent, 's']);
});

test('creating a session again changes neither its page nor its address', async () => {
  const host = new ThinHost();
  await host.tabs.createBrowserView('s', 'https://a/');
  assert.equal(await host.tabs.createBrowserView('s', 'https://b/'), 's');
  const blank = watch(host.tabs.createBrowserView('s'));
  await turn();
  assert.equal(blank.result, 's', 'nothing waits for a page that is not blank');
  assert.equal(host.views.length, 1);
  // With the view given up, the page has to be rebuilt. No address is passed, so it must come from
  // what the session has stored.
  host.tabs.hibernateBrowserSession('s');
  assert.equal(await host.tabs.createBrowserView('s'), 's');
  assert.equal(host.presentation.tabSnapshot('s', 's')?.committedUrl, 'https://a/');

  // Now the tab that shares its id with the session is closed, leaving only s#t1. Creating the
  // session again must bring back that tab instead of making a view for 's'.
  await host.tabs.addTab('s', 'https://c/');
  const closing = host.tabs.removeTab('s', 's');
  await host.settle();
  await closing;
  host.tabs.hibernateBrowserSession('s');
  assert.equal(await host.tabs.createBrowserView('s', 'https://b/'), 's');
  assert.deepEqual([...host.browserViews.keys()], ['s#t1']);
});

test('a session that can not be built or registered is not left half made', async () => {
  // Failing at 'register' is the harder case, since a view has been built by then and must be
  // taken back along with the session.
  for (const step of ['build', 'register']) {
    const host = new ThinHost({ fails: (at) => at === step });
    assert.equal(await host.tabs.createBrowserView('s', 'https://a/'), null);
    await host.settle();
    assert.equal(host.sessions.hasSession('s'), false);
    assert.equal(host.browserViews.size, 0);
    assert.equal(host.lifecycle.pendingViews().length, 0);
  }
});

test('a deletion clears stored data after the runtime has let go, and the id stays dead', async () => {
  const host = new ThinHost();
  await host.tabs.createBrowserView('s', 'https://a/');
  await host.tabs.addTab('s', 'https://b/');
  await host.settle();
  // The second argument asks for the stored data to be cleared too. The creation and the
  // restoration start while that is under way, and both are turned down instead of waiting for
  // their turn.
  const deletion = watch(host.tabs.destroyBrowserView('s', true));
  const creation = watch(host.tabs.createBrowserView('s', 'https://c/'));
  const restoration = watch(host.tabs.restoreTabs('s', { tabs: [{ url: 'https://d/' }] }));
  // Sessions, views and registrations are gone as soon as the call returns, before any queued task
  // has run.
  assert.deepEqual([host.sessions.hasSession('s'), host.browserViews.size, host.registered.size], [false, 0, 0]);

  // The two tabs give two unregistrations, run here one at a time. The third task is queued only
  // after both are done, and the stored data is cleared only once it has run.
  host.tasks.shift()!();
  await turn();
  assert.equal(host.tasks.length, 1, 'one unregistration is still under way');
  host.tasks.shift()!();
  await turn();
  assert.deepEqual([host.reaped, deletion.result], [[], undefined]);
  host.tasks.shift()!();
  await turn();
  assert.deepEqual([host.reaped, deletion.result, creation.result, restoration.result], [['s'], true, null, false]);
});

test('a destroyed session is told of once and may come back with its data', async () => {
  const host = new ThinHost();
  await host.tabs.createBrowserView('s', 'https://a/');
  await host.tabs.addTab('s', 'https://b/');
  host.show('s');
  host.tabs.hibernateBrowserSession('s');
  host.tabs.setActiveTab('s', 's');
  host.sent.length = 0;
  const destroyed = watch(host.tabs.destroyBrowserView('s'));
  const unknown = watch(host.tabs.destroyBrowserView('none'));
  await host.settle();
  assert.deepEqual([destroyed.result, unknown.result], [true, false]);
  // An unknown session gets a tombstone too, although its destruction returns false, so a UI that
  // still shows it can drop it. The two tabs of 's' share a single one.
  const tombstone = (id: string) => ({ type: 'tabs.state', payload: { id, active: 0, tabs: [], destroyed: true } });
  assert.deepEqual(
    host.sent.filter(({ type }) => type === 'tabs.state'),
    [tombstone('s'), tombstone('none')],
  );
  // Nothing was reaped because clearing the data was not asked for, and that is also why the name
  // may be used again.
  assert.deepEqual([host.reaped, host.foreground, host.mirror.size, host.children.length], [[], null, 0, 0]);
  assert.equal(await host.tabs.createBrowserView('s', 'https://a/'), 's');
});

test('nothing of a destroyed session is kept for the next one of its name', async () => {
  const host = new ThinHost();
  const { options } = host.tabs;
  const cleared: string[] = [];
  options.destroyOverviewCatcher = (id) => cleared.push(`catcher ${id}`);
  options.popupController = { clearSession: (id) => cleared.push(`popups ${id}`) };
  await host.tabs.createBrowserView('s', 'https://a/');
  host.show('s');
  const rect = { x: 0, y: 0, width: 1, height: 1 };
  // These entries are put in by hand, since state kept outside the session model would otherwise
  // be found by the next session called 's'.
  host.anchorBySession.set('s', 's');
  host.overviewTileIds.add('s');
  host.overviewTileRects.set('s', rect);
  // The promise is left alone on purpose: the maps must be empty when the call returns, or a
  // session created right afterwards could pick up old entries.
  host.tabs.destroyBrowserView('s');
  const { anchorBySession, lastHostRect, overviewTileIds, overviewTileRects } = host;
  const left = [anchorBySession, lastHostRect, overviewTileIds, overviewTileRects].map(({ size }) => size);
  assert.deepEqual([left, host.foreground, cleared], [[0, 0, 0, 0], null, ['popups s', 'catcher s']]);
});

test('hibernation gives up the views of a session that the agent does not work in', async () => {
  const host = new ThinHost();
  await host.tabs.restoreTabs('s', { tabs: [{ url: 'https://a/' }, { url: 'https://b/' }, { url: 'https://c/' }] });
  // Restoring makes only the active tab live and this makes a second one, so hibernation later
  // reports 2 although the strip has three tabs.
  host.tabs.setActiveTab('s', 's#t1');
  host.operating.add('s');
  assert.deepEqual(host.tabs.hibernateBrowserSession('s'), { blocked: 'operating', count: 0, ok: false });
  host.operating.clear();
  assert.deepEqual(host.tabs.hibernateBrowserSession('s'), { count: 2, ok: true });
  assert.deepEqual(host.tabs.hibernateBrowserSession(''), { count: 0, ok: false });
  assert.equal(host.sessions.tabIds('s').length, 3);
  assert.equal(host.browserViews.size, 0);
});

test('a tab that keeps crashing becomes a blank placeholder', async () => {
  const host = new ThinHost();
  await host.tabs.restoreTabs('s', { tabs: [{ url: 'https://a/' }, { url: 'https://b/' }, { url: 'https://c/' }] });
  host.tabs.setActiveTab('s', 's#t1');
  // Four crashes in a row are enough for the tab to be given up instead of being rebuilt again.
  const crash = (tabId: string): void => {
    for (let time = 0; time < 4; time += 1) host.pageEvent(tabId, 'render-process-gone', undefined);
  };
  const active = (): string | null => host.sessions.activeTabId('s');

  // A background tab that is given up does not move the focus. It stays in the strip with blank
  // metadata, so its address will not be loaded again.
  crash('s');
  assert.equal(active(), 's#t1');
  assert.deepEqual(host.sessions.tabMeta('s', 's'), { url: 'about:blank', title: '', favicon: '' });
  host.tabs.setActiveTab('s', 's#t2');
  crash('s#t2');
  assert.equal(active(), 's#t1', 'the focus goes to a live sibling');
  // No sibling has a view left by now, so the focus has nowhere to go and the tab stays active as
  // a suspended placeholder.
  crash('s#t1');
  assert.deepEqual([active(), host.browserViews.size], ['s#t1', 0]);
  assert.equal(host.presentation.snapshot('s').phase, 'suspended');
});

test('an active tab that could not be rebuilt gives the focus to a live sibling, else is built once more', async () => {
  // Holds how many of the coming host steps fail. Set to 1, the first check brings it to 0 and
  // fails, the next brings it to -1 and passes; starting from 0, nothing fails.
  let failures = 0;
  const host = new ThinHost({
    fails: () => {
      failures -= 1;
      return failures >= 0;
    },
  });
  await host.tabs.createBrowserView('s', 'https://a/');
  await host.tabs.addTab('s', 'https://b/');
  failures = 1;
  host.pageEvent('s#t1', 'render-process-gone', undefined);
  assert.equal(host.sessions.activeTabId('s'), 's');
  assert.equal(host.presentation.tabSnapshot('s', 's#t1')?.phase, 'suspended', 'the one left behind has no page');

  // The sibling lost its view above, so there is no survivor this time. The rebuild fails once,
  // and the further attempt finds the counter used up and succeeds.
  failures = 1;
  host.pageEvent('s', 'render-process-gone', undefined);
  assert.equal(host.sessions.activeTabId('s'), 's');
  assert.ok(host.browserViews.get('s')?.webContents);
  assert.ok(host.log.includes('_recoverActiveTab(s): no survivor, rebuilding s at https://a/'));

  // These events take the page as far as its first frame. With nine failures queued the rebuilds
  // then fail, and the phase must not stay at what the old page had reached.
  host.pageEvent('s', 'did-start-navigation', { url: 'https://a/' });
  host.pageEvent('s', 'did-navigate', { url: 'https://a/' });
  host.pageEvent('s', 'first-frame', undefined);
  failures = 9;
  host.pageEvent('s', 'render-process-gone', undefined);
  assert.equal(host.presentation.snapshot('s').phase, 'suspended', 'a tab without a page is not shown as ready');

  const built = host.views.length;
  // Neither call may build a view: the first names a tab that is no longer active, the second
  // meets a recovery marked as running. The number of views ever built shows it.
  host.tabs._recoverActiveTab('s', 's#t1');
  host.recoveringSessions.add('s');
  host.tabs._recoverActiveTab('s', 's');
  assert.equal(host.views.length, built, 'the focus has moved on, or a recovery is running');
});
