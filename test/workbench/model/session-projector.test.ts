/*
 * Checks how session state is passed on to its three consumers: the runtime, the UI strip and the
 * throttling. A real controller supplies the sessions, while stubs stand in for the consumers and
 * write into one shared list, so the tests can compare both content and order. A last, separate
 * test covers the rule for when a page's surface may be hidden.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  BrowserSessionController,
  BrowserSessionProjector,
  canHideBrowserSurface,
  type NativeView,
  type SessionProjectorOptions,
  type SessionTabGroup,
} from '../../../src/workbench/model/index.js';

/**
 * Options given by a test are spread last and so replace the defaults. The second tab has no
 * stored favicon, which lets the tests see the empty fallback.
 */
function projectorOf(options: Partial<SessionProjectorOptions> = {}) {
  const sessions = new BrowserSessionController();
  sessions.restoreSession('s', {
    tabs: [
      { id: 's', url: 'https://stored/', title: 'Stored', favicon: 'stored.ico' },
      { id: 's#t1', url: 'https://lazy/', title: 'Lazy' },
    ],
  });
  const calls: unknown[][] = [];
  const projector = new BrowserSessionProjector({
    sessions,
    getView: () => null,
    getFavicon: () => '',
    getRuntime: () => ({
      registerWorkbench: () => undefined,
      unregisterWorkbench: async () => true,
      syncSessionTabs: (id: string, group: SessionTabGroup | null) => calls.push(['runtime', id, group]),
    }),
    emit: (type, payload) => calls.push([type, payload]),
    syncThrottling: (id) => calls.push(['throttling', id]),
    log: (line) => calls.push(['log', line]),
    ...options,
  });
  return { sessions, projector, calls };
}

/**
 * The stub carries only the getters that these tests rely on, hence the cast. A destroyed page
 * still answers with its address and title here, so a projector that skipped the isDestroyed check
 * would show them.
 */
function viewOf(url: string, title: string, destroyed = false): NativeView {
  const webContents = { getURL: () => url, getTitle: () => title, isDestroyed: () => destroyed };
  return { webContents, setVisible: () => undefined } as unknown as NativeView;
}

test('the strip shows what a live page says, else the stored metadata', () => {
  const { projector } = projectorOf({
    // The first tab has a live page and takes everything from it. The second has a view whose page
    // is destroyed, so "Dead" must not appear and the stored "Lazy" is used.
    getView: (id) => (id === 's' ? viewOf('https://live/', 'Live') : viewOf('https://dead/', 'Dead', true)),
    getFavicon: (id) => (id === 's' ? 'live.ico' : ''),
    getFaviconPending: (_session, id) => id === 's#t1',
    getLoadFailed: (_session, id) => id === 's',
  });
  // The comparison is strict about keys, so a flag that does not hold must be absent rather than
  // false or undefined.
  assert.deepEqual(projector.tabsState('s'), {
    active: 0,
    tabs: [
      { tabId: 's', title: 'Live', url: 'https://live/', favicon: 'live.ico', loadFailed: true },
      { tabId: 's#t1', title: 'Lazy', url: 'https://lazy/', favicon: '', faviconPending: true },
    ],
  });
  assert.deepEqual(projector.tabsState('none'), { active: 0, tabs: [] });
});

test('a projection reaches the runtime, the UI and the throttling in this order', () => {
  const { sessions, projector, calls } = projectorOf({ getFaviconPending: () => true, getLoadFailed: () => true });
  const group = projector.sync('s', { source: 'user', interventionPending: true });
  assert.deepEqual(group, sessions.runtimeSnapshot('s'));
  const flags = { faviconPending: true, loadFailed: true };
  const strip = [
    { tabId: 's', title: 'Stored', url: 'https://stored/', favicon: 'stored.ico', ...flags },
    { tabId: 's#t1', title: 'Lazy', url: 'https://lazy/', favicon: '', ...flags },
  ];
  assert.deepEqual(calls, [
    ['runtime', 's', group],
    ['tabs.state', { id: 's', active: 0, tabs: strip, source: 'user', interventionPending: true }],
    ['throttling', 's'],
  ]);

  // Once the session is gone, the runtime gets null and the throttling is still brought up to
  // date, but sync sends the UI no strip.
  calls.length = 0;
  sessions.deleteSession('s');
  assert.equal(projector.sync('s'), null);
  assert.deepEqual(calls, [
    ['runtime', 's', null],
    ['throttling', 's'],
  ]);
});

test('one failing consumer does not keep the others from a change', () => {
  const fail = (): never => {
    throw new Error('gone');
  };
  // Here getRuntime itself throws, not a method of the runtime, and that must be contained as
  // well. Each failure becomes one log line, and sync still returns the group with both tabs.
  const { projector, calls } = projectorOf({ getRuntime: fail, emit: fail, syncThrottling: fail });
  assert.equal(projector.sync('s')?.tabs.length, 2);
  assert.deepEqual(calls, [
    ['log', 'runtime topology projection failed for s: gone'],
    ['log', 'renderer topology projection failed for s: gone'],
    ['log', 'throttling projection failed for s: gone'],
  ]);
  // Only sync contains failures. A direct emit passes the error on to its caller.
  assert.throws(() => projector.emit('s'), /gone/);
});

test('a change of layout does not hide a page that the agent works in', () => {
  // Without an operating agent hiding is allowed whatever the reason. With one, only the overlay
  // and lifecycle reasons are let through, so a missing or unfamiliar reason counts as a no.
  for (const [request, allowed] of [
    [undefined, true],
    [{ operating: false, reason: 'layout' }, true],
    [{ operating: true }, false],
    [{ operating: true, reason: 'layout' }, false],
    [{ operating: true, reason: 'unknown' }, false],
    [{ operating: true, reason: 'overlay' }, true],
    [{ operating: true, reason: 'lifecycle' }, true],
  ] as const) {
    assert.equal(canHideBrowserSurface(request), allowed, JSON.stringify(request));
  }
});
