/*
 * Exercises the in-memory model of sessions and their tabs, with no views or windows involved.
 * Calls that change state return a result object whose ok, changed and reason values the tests
 * compare, and reads such as snapshot and tabIds then confirm the state behind it. Ordinary
 * refusals come back as results, while malformed ids or tab lists and an exhausted tab counter
 * throw. Every test builds its own controller, so nothing carries over between them, but the calls
 * inside one test build on each other in order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BrowserSessionController } from '../../../src/workbench/model/index.js';

/**
 * Each id doubles as host name and title, so the expected metadata can be read off the id. The
 * active tab may be given as an index or as a tab id, and a refused restore fails here rather than
 * later in the test.
 */
function sessionOf(tabIds: string[], active: string | number = 0): BrowserSessionController {
  const sessions = new BrowserSessionController();
  const tabs = tabIds.map((id) => ({ id, url: `https://${id}/`, title: id, favicon: '' }));
  assert.equal(sessions.restoreSession('s', { tabs, active }).ok, true);
  return sessions;
}

test('a new session has one tab with its own id, and a live one is left alone', () => {
  const sessions = new BrowserSessionController();
  assert.deepEqual(sessions.ensureSession('s', { url: 'https://a/' }), {
    operation: 'ensure-session',
    sessionId: 's',
    ok: true,
    changed: true,
    created: true,
    tabId: 's',
    activeTabId: 's',
    snapshot: {
      sessionId: 's',
      active: 0,
      activeTabId: 's',
      tabs: [{ id: 's', url: 'https://a/', title: '', favicon: '' }],
    },
  });
  const instance = sessions.sessionInstanceId('s');
  // Neither the other tab id nor the other address is taken over. The call still succeeds and
  // answers with the tab that is there, so callers may ensure a session repeatedly.
  const again = sessions.ensureSession('s', { tabId: 'other', url: 'https://b/' });
  assert.deepEqual([again.ok, again.changed, again.tabId], [true, false, 's']);
  assert.equal(sessions.restoreSession('s', { tabs: [{ id: 'x' }] }).changed, false);
  assert.equal(sessions.sessionInstanceId('s'), instance);
  assert.equal(sessions.tabMeta('s', 's')?.url, 'https://a/');
});

test('a tab number is not given out twice while the session lives', () => {
  // The restored id s#t4 counts as used, so the first generated number is 5 although the session
  // holds only two tabs.
  const sessions = sessionOf(['s', 's#t4'], 1);
  const append = (tabId?: string) => sessions.appendTab('s', tabId ? { tabId } : {}).tabId;
  const first = sessions.appendTab('s');
  assert.ok(first.ok);
  assert.deepEqual([first.tabId, first.previousActiveTabId, first.activeTabId], ['s#t5', 's#t4', 's#t5']);
  // Removal does not free the number: the next tab is s#t6, not s#t5 again. An explicit s#t9 moves
  // the counter on, which makes the one after it s#t10.
  sessions.removeTab('s', 's#t5');
  assert.equal(append(), 's#t6');
  assert.equal(append('s#t9'), 's#t9');
  assert.equal(append(), 's#t10');
  // An id with a leading zero is accepted but does not count as a number. The next tab is
  // therefore s#t11 and not s#t21.
  assert.equal(append('s#t020'), 's#t020');
  assert.equal(append(), 's#t11');
  const refused = sessions.appendTab('s', { tabId: 's#t9' });
  assert.ok(!refused.ok && refused.reason === 'duplicate-tab' && refused.tabId === 's#t9');

  // Above this number integers are no longer exact, so a further id might collide. The append
  // throws instead, and the equal snapshots show that it does so before touching the strip.
  append(`s#t${Number.MAX_SAFE_INTEGER}`);
  const before = sessions.snapshot('s');
  assert.throws(() => append(), { name: 'RangeError', message: 'No stable tab id remains for session s' });
  assert.deepEqual(sessions.snapshot('s'), before);

  const instance = sessions.sessionInstanceId('s');
  // Numbering belongs to one life of a session. After deletion the same name gets a new instance
  // id and counts from 1 again, so a tab id alone can not tell the two lives apart.
  sessions.deleteSession('s');
  sessions.ensureSession('s');
  assert.notEqual(sessions.sessionInstanceId('s'), instance);
  assert.equal(append(), 's#t1');
});

test('removing the active tab activates its right neighbour, else the new last tab', () => {
  const sessions = sessionOf(['s', 's#t1', 's#t2'], 's#t1');
  // The removed tab stands left of the active one, so the active index falls from 1 to 0 while the
  // active tab stays the same.
  assert.equal(sessions.removeTab('s', 's').activeTabId, 's#t1');
  assert.equal(sessions.removeTab('s', 's#t1').activeTabId, 's#t2');
  assert.equal(sessions.tabMeta('s', 's#t1'), null);
  const last = sessions.removeTab('s', 's#t2');
  assert.ok(!last.ok && last.reason === 'last-tab');
  assert.equal(last.activeTabId, 's#t2');

  // With nothing to the right of index 2, the focus falls back to what is now the last tab.
  assert.equal(sessionOf(['s', 's#t1', 's#t2'], 2).removeTab('s', 's#t2').activeTabId, 's#t1');
});

test('a reorder clamps its destination and keeps the active tab', () => {
  const sessions = sessionOf(['s', 's#t1', 's#t2']);
  // The rows share one session, so each order starts from the row before. In the last row the tab
  // moves from index 2 to 1, because 1.9 loses its fraction instead of being rounded up to 2.
  for (const [to, toIndex, order] of [
    [-20, 0, 's#t1 s s#t2'],
    [200, 2, 's s#t2 s#t1'],
    [1.9, 1, 's s#t1 s#t2'],
  ] as const) {
    const moved = sessions.reorderTab('s', 's#t1', to);
    assert.ok(moved.ok && moved.toIndex === toIndex);
    assert.equal(sessions.tabIds('s').join(' '), order);
    assert.equal(moved.activeTabId, 's');
  }
  // Moving a tab to where it already stands succeeds without a change. NaN can not be clamped to a
  // position, so it is refused.
  assert.equal(sessions.reorderTab('s', 's#t1', 1).changed, false);
  const refused = sessions.reorderTab('s', 's#t1', Number.NaN);
  assert.ok(!refused.ok && refused.reason === 'invalid-index' && refused.fromIndex === 1);
});

test('a patch takes its own defined fields only', () => {
  const sessions = sessionOf(['s']);
  // Only the address takes effect: an undefined title keeps the old one, a null favicon leaves an
  // empty string, and id is no metadata field. Applying the same patch again therefore reports no
  // change.
  const patch = { url: 'https://new/', title: undefined, favicon: null, id: 'x' };
  assert.equal(sessions.patchTabMeta('s', 's', patch).changed, true);
  assert.deepEqual(sessions.tabMeta('s', 's'), { url: 'https://new/', title: 's', favicon: '' });
  assert.equal(sessions.patchTabMeta('s', 's', patch).changed, false);
  // The address sits on the prototype here, so it is not an own field and must be ignored.
  assert.equal(sessions.patchTabMeta('s', 's', Object.create({ url: 'https://inherited/' })).changed, false);
});

test('what can not be restored leaves no session behind', () => {
  // All the failing calls share this controller, so the final count of 0 covers each of them.
  const sessions = new BrowserSessionController();
  const twice = [{ id: 'a' }, { id: 'a' }];
  assert.throws(() => sessions.restoreSession('s', { tabs: twice }), /^TypeError: restore tabs must have unique ids$/);
  assert.throws(() => sessions.restoreSession('s', { tabs: [null as never] }), /restore tabs must be objects/);
  assert.throws(() => sessions.restoreSession('s', { tabs: [{ id: '' }] }), TypeError);
  const empty = sessions.restoreSession('s', { tabs: [] });
  assert.ok(!empty.ok && empty.reason === 'empty-tabs');
  assert.throws(() => sessions.ensureSession(''), TypeError);
  assert.equal(sessions.sessionCount(), 0);
});

test('refusals name their reason and the tab that was asked for', () => {
  const sessions = sessionOf(['s']);
  // The dash stands for a result without a tabId key, which differs from a key holding null. An
  // undefined tab id is reported as null, and deleting a session names no tab at all.
  const refusals = [
    sessions.activateTab('none', 's'),
    sessions.activateTab('s', 'x'),
    sessions.activateTab('s', undefined as never),
    sessions.patchTabMeta('s', 'x', {}),
    sessions.appendTab('none'),
    sessions.deleteSession('none'),
  ].map((refusal) => [refusal.ok, 'reason' in refusal && refusal.reason, 'tabId' in refusal ? refusal.tabId : '-']);
  assert.deepEqual(refusals, [
    [false, 'missing-session', 's'],
    [false, 'unknown-tab', 'x'],
    [false, 'unknown-tab', null],
    [false, 'unknown-tab', 'x'],
    [false, 'missing-session', null],
    [false, 'missing-session', '-'],
  ]);
});

test('a deleted session reports what it held', () => {
  const sessions = sessionOf(['s', 's#t1'], 1);
  const before = sessions.snapshot('s');
  const deleted = sessions.deleteSession('s');
  assert.ok(deleted.ok);
  assert.deepEqual(deleted.deletedTabIds, ['s', 's#t1']);
  assert.deepEqual(deleted.previousSnapshot, before);
  assert.deepEqual([deleted.previousActiveTabId, deleted.activeTabId, deleted.snapshot], ['s#t1', null, null]);
});

test('the agent names tabs by position, id, number, label or the end of an id', () => {
  // The ids are out of numeric order on purpose, so that position and number give different
  // answers: "1" is the second tab, s, while "t1" is s#t1, which stands third. "tab 2" counts as a
  // position and also finds s#t1, whereas "T002" is a number and finds s#t2.
  const sessions = sessionOf(['s#t2', 's', 's#t1']);
  for (const [reference, tabId] of [
    ['0', 's#t2'],
    ['1', 's'],
    ['t0 [home]', 's'],
    ['t1 [result]', 's#t1'],
    ['T002', 's#t2'],
    ['tab 2 [result]', 's#t1'],
    ['[1] home', 's'],
    ['2x', null],
    [' s#t2 ', 's#t2'],
    ['#t1', 's#t1'],
    ['  ', null],
    ['t99', null],
    ['7', null],
  ] as const) {
    assert.equal(sessions.resolveTabRef('s', reference), tabId, reference);
  }
  assert.equal(sessions.resolveTabRef('none', '0'), null);
});

test('nothing that is handed out shares anything with the state', () => {
  const sessions = sessionOf(['s', 's#t1']);
  // Serialising three different reads catches a shared object at any depth, whichever getter
  // handed it out.
  const read = () => JSON.stringify([sessions.snapshot('s'), sessions.runtimeSnapshot('s'), sessions.tabMeta('s')]);
  const before = read();
  // The tab is active already, so this changes nothing itself but still returns a snapshot to
  // tamper with.
  const transition = sessions.activateTab('s', 's');
  transition.snapshot!.tabs[0]!.url = 'changed';
  transition.snapshot!.tabs.pop();
  sessions.tabIds('s').pop();
  sessions.tabMeta('s').s!.title = 'changed';
  sessions.tabMeta('s', 's')!.title = 'changed';
  const group = sessions.runtimeSnapshot('s')!;
  group.tabs.reverse();
  group.tabMeta.s!.url = 'changed';
  assert.equal(read(), before);
});
