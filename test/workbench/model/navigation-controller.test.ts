/*
 * Checks the leases that agent navigations hold on a tab: when one is granted, what ends it, and
 * how a failing command gives it back. The setup joins a real session controller with plain maps
 * of views and epochs, so that a test can change any of them behind the navigation controller's
 * back. A run grants a transaction, and isCurrent then tells whether it still holds. Without
 * waitForResult the run returns the transaction itself, and with it a promise of the transaction
 * and the result.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  BrowserNavigationController,
  BrowserSessionController,
  type NavigationCommand,
} from '../../../src/workbench/model/index.js';

/**
 * The webContents object stays the same when the page is destroyed, so identity and destruction
 * can be tested apart.
 */
function liveView() {
  let destroyed = false;
  return {
    webContents: { isDestroyed: () => destroyed },
    destroy() {
      destroyed = true;
    },
  };
}

/** Session "s" with the tabs s (active) and s#t1, session "other" with one tab. */
function setup() {
  const sessions = new BrowserSessionController();
  sessions.ensureSession('s');
  sessions.appendTab('s', { activate: false });
  sessions.ensureSession('other');
  const views = new Map(['s', 's#t1', 'other'].map((tabId) => [tabId, liveView()]));
  // Only the tab "s" has an epoch of its own; the others report 0.
  const epochs = new Map([['s', 4]]);
  const navigation = new BrowserNavigationController({
    getView: (tabId) => views.get(tabId),
    getViewEpoch: (tabId) => epochs.get(tabId) ?? 0,
    sessions,
  });
  const command = { sessionId: 's', tabId: 's', url: 'https://a/', execute: () => {} };
  return { sessions, views, epochs, navigation, command, run: () => navigation.run(command) };
}
type Setup = ReturnType<typeof setup>;

/**
 * The errors are compared by these two fields alone.
 */
const superseded = { code: 'NAVIGATION_SUPERSEDED', message: 'Navigation was superseded by a newer command' };

test('a newer command supersedes the older one, which cannot release it', () => {
  const { navigation, run } = setup();
  const first = run();
  assert.deepEqual([first.ok, first.intentId, first.requestedUrl, first.viewEpoch], [true, 1, 'https://a/', 4]);
  assert.equal(navigation.assertCurrent(first), first);
  const second = run();
  assert.throws(() => navigation.assertCurrent(first), superseded);
  // The older transaction lost the lease to the second, so releasing it must fail and leave the
  // second in place.
  assert.equal(navigation.release(first), false);
  // Passing null, for no transaction at all, counts as current.
  assert.ok(navigation.isCurrent(second) && navigation.isCurrent(null));
  assert.equal(navigation.release(second), true);
  assert.equal(navigation.isCurrent(second), false);
});

test('whatever takes the tab away from the agent ends the transaction', () => {
  // Each ending gets a new setup and changes just one thing. In the last one the session returns
  // with the same ids, and the old transaction is over all the same.
  const endings: [name: string, end: (state: Setup) => unknown][] = [
    ['cancelled tab', ({ navigation }) => assert.ok(navigation.cancelTab('s') && !navigation.cancelTab('s'))],
    ['cancelled session', ({ navigation }) => assert.equal(navigation.cancelSession('s'), 1)],
    ['another active tab', ({ sessions }) => sessions.activateTab('s', 's#t1')],
    ['another view', ({ views }) => views.set('s', liveView())],
    ['another view epoch', ({ epochs }) => epochs.set('s', 5)],
    ['destroyed page', ({ views }) => views.get('s')?.destroy()],
    ['removed tab', ({ sessions }) => sessions.removeTab('s', 's')],
    ['session created again', ({ sessions }) => sessions.deleteSession('s') && sessions.ensureSession('s')],
  ];
  for (const [name, end] of endings) {
    const state = setup();
    // A transaction in another session runs alongside to show that no ending reaches beyond its
    // own session.
    const other = state.navigation.run({ ...state.command, sessionId: 'other', tabId: 'other' });
    const transaction = state.run();
    end(state);
    assert.equal(state.navigation.isCurrent(transaction), false, name);
    assert.equal(state.navigation.isCurrent(other), true, name);
  }

  const { sessions, navigation, run } = setup();
  const transaction = run();
  // Leaving the tab and returning before anyone asks does no harm, because the active tab is the
  // same again when isCurrent is called.
  sessions.activateTab('s', 's#t1');
  sessions.activateTab('s', 's');
  assert.equal(navigation.isCurrent(transaction), true);
});

test('a refusal names its first reason and leaves lease and numbering alone', () => {
  const { navigation, command, run, views } = setup();
  // With source, address and tab all wrong, the first rows mend one fault at a time and so reveal
  // the order of the checks: executor, source, address, tab.
  const wrong = { source: 'ui', url: '', tabId: 'x' };
  const refusals: [Partial<NavigationCommand>, code: string, message: string][] = [
    [{ ...wrong, execute: undefined }, 'missing-executor', 'Navigation executor is missing'],
    [wrong, 'invalid-navigation-source', 'Only Agent commands use the navigation coordinator'],
    [{ ...wrong, source: 'agent' }, 'empty-url', 'Navigation URL is empty'],
    [{ tabId: 'x', expectedTabId: 'y' }, 'unknown-tab', 'Navigation tab is no longer part of session: x'],
    [{ expectedTabId: 's#t1' }, 'tab-changed', 'The active tab changed before navigation was accepted'],
    [{ tabId: 's#t1' }, 'tab-changed', 'The user changed tabs before Agent navigation started'],
    [{ webContents: liveView().webContents }, 'view-unavailable', 'Navigation view is unavailable: s'],
  ];
  // This lease is held during all the refusals, to show that a refused command does not supersede
  // it.
  const held = run();
  for (const [fields, code, message] of refusals) {
    assert.throws(() => navigation.run({ ...command, ...fields } as NavigationCommand & { waitForResult: false }), {
      code,
      message,
    });
  }
  assert.equal(navigation.isCurrent(held), true);
  const webContents = views.get('s')?.webContents ?? null;
  // The held command was number 1 and this one gets 2, so the refusals used up no numbers. An
  // empty expectedTabId sets no expectation.
  assert.equal(navigation.run({ ...command, expectedTabId: '', webContents }).intentId, 2);
  views.get('s')?.destroy();
  assert.throws(run, { code: 'view-unavailable' });
});

test('a failure of the command reaches the caller and drops only its own lease', async () => {
  const { navigation, command, run } = setup();
  const failure = new Error('net::ERR_FAILED');
  const fail = () => {
    throw failure;
  };
  assert.throws(() => navigation.run({ ...command, execute: fail }), failure);
  // There is nothing left to cancel, which proves that the failed command has given up its lease.
  assert.equal(navigation.cancelTab('s'), false);

  await assert.rejects(navigation.run({ ...command, execute: async () => fail(), waitForResult: true }), failure);
  assert.equal(navigation.cancelTab('s'), false);

  let failLate = () => {};
  const late = new Promise((_, reject) => {
    failLate = () => reject(failure);
  });
  const older = navigation.run({ ...command, execute: () => late, waitForResult: true });
  // The newer command takes over the lease while the older one is still waiting, so the late
  // failure must reach its caller without touching the new lease.
  const newer = run();
  failLate();
  await assert.rejects(older, failure);
  assert.equal(navigation.isCurrent(newer), true);

  // Nobody waits for this one: its failure must not surface as an unhandled rejection.
  const absorbed = navigation.run({ ...command, execute: async () => fail() });
  // This lets the pending promise callbacks run first, so the rejection has been dealt with before
  // the check.
  await new Promise(setImmediate);
  assert.equal(navigation.isCurrent(absorbed), false);
});

test('the lease is held while the command runs, and with its result until it is released', async () => {
  const { navigation, command } = setup();
  let cancelledInside = false;
  // The command can cancel its own tab, which shows that the lease is already in place when
  // execute is called.
  navigation.run({ ...command, execute: () => (cancelledInside = navigation.cancelTab('s')) });
  assert.equal(cancelledInside, true);

  const done = await navigation.run({ ...command, execute: async () => 'loaded', waitForResult: true });
  assert.equal(done.result, 'loaded');
  // Success does not end the lease; the caller has to release it.
  assert.ok(Object.isFrozen(done.transaction) && navigation.isCurrent(done.transaction));
  assert.equal(navigation.release(done.transaction), true);
});
