/*
 * Pushes tab lists into the runtime with syncSessionTabs and checks the events, snapshots and
 * listings that follow. In the first test each push is compared with the list the one before it
 * left, so the order of the steps matters. The second test sets a shell that names its own active
 * tab, and opens and resolves tabs, against a pushed list that says otherwise. Both tests build
 * their runtime with startTabs and share nothing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTabs } from '../fake-tabs.js';

const element = { index: 5 } as never;

test('the mirror tells of tabs that come, go and change their place, and makes switched tabs be observed again', () => {
  const { runtime, events, open } = startTabs();
  const [first, second] = [open('s'), open('s#t1')];
  // Both maps begin with one entry, so the sizes 1 and 0 further down show that the switch emptied
  // only the map of the tab switched to.
  for (const { selectorMap } of [first, second]) selectorMap.update([element]);
  /** What a push publishes, in order. */
  const push = (tabs: string[] | null, active = 0) => {
    // Emptied in place, because the runtime's events are gathered in this very array.
    events.length = 0;
    runtime.syncSessionTabs('s', tabs && { tabs, active });
    return events.map(({ type, payload }) => [type, payload.tabId ?? payload.reason].join(' '));
  };
  const listGeneration = () => runtime._tabListGeneration.get('s');

  assert.deepEqual(push(['s']), ['browser.context.updated tabs.synced', 'tab.created s']);
  // Only the difference is told: s is known already and gets no second tab.created. Index 1 now
  // points at s#t1, which was not active before, hence the activation and the call to observe.
  assert.deepEqual(push(['s', 's#t1'], 1), [
    'browser.context.updated tabs.synced',
    'tab.created s#t1',
    'tab.activated s#t1',
    'selector.invalidated s#t1',
    'observe.required s#t1',
    'browser.context.updated observe.required',
  ]);
  assert.deepEqual([first.selectorMap.size, second.selectorMap.size], [1, 0]);
  const { needsObserve, observeReason, activeTabId, version } = runtime._contextSnapshot('s');
  // Version 3 matches the three context updates so far, one from the first push and two from the
  // second.
  assert.deepEqual([needsObserve, observeReason, activeTabId, version], [true, 'switch-target', 's#t1', 3]);

  // Another tab's page has changed; that is not this tab's concern until the switch.
  assert.equal(
    runtime._clearObserveRequirement('s', null, 'dom.observed', { selectorGeneration: 7 }).needsObserve,
    false,
  );
  // The first tab is in the background, so its lost map is only noted as one pending tab, and the
  // session itself still needs no observing.
  runtime._clearSelectorMap(first, 'reload');
  const observed = runtime._contextSnapshot('s');
  assert.deepEqual([observed.needsObserve, observed.pendingObserveTabs.length], [false, 1]);
  assert.deepEqual([observed.lastObservedTabId, observed.lastSelectorGeneration], ['s#t1', 7]);

  assert.equal(listGeneration(), 2);
  // Index 0 of the turned list is again s#t1, so no tab is activated, yet the list's generation
  // still rises from 2 to 3.
  assert.deepEqual(push(['s#t1', 's'], 0), ['browser.context.updated tabs.synced']);
  assert.equal(listGeneration(), 3);
  // Index 9 lies outside a list of one, and the tab that is left becomes the active one.
  assert.deepEqual(push(['s'], 9).slice(0, 3), [
    'browser.context.updated tabs.synced',
    'tab.closed s#t1',
    'tab.activated s',
  ]);
  assert.deepEqual(push(null), ['browser.context.updated tabs.synced', 'tab.closed s']);
  assert.deepEqual(
    [listGeneration(), runtime.sessionContexts.size, runtime.listTabs('s').tabs.length],
    [undefined, 0, 0],
  );
});

test("the shell's word on its tabs counts before the mirror's", async () => {
  const calls: unknown[][] = [];
  const { runtime, open } = startTabs({
    resolveActiveTab: () => 's#t2',
    tabController: {
      openTab: (...call) => {
        calls.push(call);
        return null;
      },
      switchTab: () => true,
      resolveTab: (_session, reference) => (reference === 't2' ? 's#t2' : null),
    },
  });
  open('s#t2');
  // With an empty address the page has nothing to tell, so the pushed tabMeta fills in. The tab s
  // has no opened page at all and is filled in likewise, while s#t2 shows its page's own data.
  Object.assign(open('s#t3').webContents, { url: '' });
  runtime.syncSessionTabs('s', {
    tabs: ['s', 's#t2', 's#t3'],
    active: 0,
    tabMeta: { s: { url: 'http://kept/', title: 'Kept' }, 's#t3': { url: 'http://coming-back/', title: 'Back' } },
  });
  const { active, tabs } = runtime.listTabs('s');
  // The push named index 0, but the shell's s#t2 stands at index 1.
  assert.equal(active, 1);
  assert.deepEqual(
    tabs.map(({ tabId, stableId, url, title, current }) => [tabId, stableId, url, title, current]),
    [
      ['0', 't0', 'http://kept/', 'Kept', false],
      ['1', 't2', 'http://site/', 'Title', true],
      ['2', 't3', 'http://coming-back/', 'Back', false],
    ],
  );
  assert.equal(runtime.liveState('s').activeTabId, 's#t2');
  assert.equal((await runtime.switchTab('s', { tabId: 't2' })).tabId, 's#t2');
  // There is a tab at index 1, but the controller's resolveTab knows only t2, and its null is
  // final.
  await assert.rejects(runtime.switchTab('s', { index: 1 }), { code: 'TAB_NOT_FOUND', message: 'tab not found: 1' });
  await assert.rejects(runtime.closeTab('s', { tabId: 't2' }), /multi-tab not supported/);

  await assert.rejects(runtime.newTab('s'), { code: 'TAB_OPEN_REJECTED' });
  runtime.setUrlPolicy('s', { prohibited_domains: ['bad.test'] });
  await assert.rejects(runtime.newTab('s', { url: 'http://bad.test/' }), { code: 'URL_POLICY_BLOCKED' });
  // Only the call without an address got as far as the controller, with about:blank filled in. The
  // blocked address was refused before it.
  assert.deepEqual(calls, [['s', 'about:blank']]);
});
