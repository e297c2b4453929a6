/*
 * Checks how a request for a new window turns into a tab: `create` answers deny, or allow with a
 * `createWindow` callback that adopts the page later. `setup` joins the controller to a real
 * session controller and to fake host callbacks, which share one map of views and write to `steps`
 * and `log`. A typical case calls `ask`, unwraps the answer with `admitted`, calls `createWindow`,
 * and then compares steps, log lines and tab ids. Since adoption comes after the answer, some
 * tests change the state between the two calls.
 */
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import {
  BrowserPopupController,
  BrowserSessionController,
  type PageLoadOptions,
  type PagePopupResponse,
  type PopupDetails,
} from '../../../src/workbench/model/index.js';
import { FakePage, FakeView } from './fake-view.js';

const newPage = () => new FakePage((page) => page.destroy());
const viewOf = (page: FakePage) => new FakeView(page);

/** Session "s" with one live tab, whose page asks for new windows. `faults` replaces what the host does. */
function setup(
  faults: {
    /**
     * Receives the views so that a case can drop the opener at the very moment when room is made
     * for the popup.
     */
    evictToAdmit?: (views: Map<string, FakeView>) => unknown;
    activates?: boolean;
    register?: () => void;
    operating?: boolean;
  } = {},
) {
  const sessions = new BrowserSessionController();
  sessions.ensureSession('s');
  const opener = newPage();
  // The session's first tab has the same id as the session, so the key 's' names a tab here. Tabs
  // added later are 's#t1', 's#t2' and so on.
  const views = new Map([['s', viewOf(opener)]]);
  const steps: unknown[][] = [];
  const log: string[] = [];
  const popups = new BrowserPopupController<FakeView>({
    sessions,
    resourceGovernor: {
      touch: (tabId, reason) => steps.push(['touch', tabId, reason]),
      evictToAdmit: () => faults.evictToAdmit?.(views),
    },
    getView: (tabId) => views.get(tabId),
    getViewCount: () => views.size,
    createView: (page, preferences) => {
      // Recorded only when the controller passes no page, so a 'build' step shows that the host
      // had to make one.
      if (!page) steps.push(['build', preferences]);
      return viewOf(page ?? newPage());
    },
    createTabView: (tabId, _sessionId, url, { view, ...options }) => {
      steps.push(['wire', tabId, url, options]);
      views.set(tabId, view);
    },
    ensureRuntime: () => ({ registerWorkbench: () => faults.register?.() }),
    setActiveTab: (sessionId, tabId) => faults.activates !== false && sessions.activateTab(sessionId, tabId).ok,
    cleanupFailedTabCreation: (sessionId, tabId, view, instanceId) => {
      assert.equal(instanceId, sessions.sessionInstanceId(sessionId));
      sessions.removeTab(sessionId, tabId);
      views.delete(tabId);
      view?.webContents?.close();
    },
    syncTopology: (sessionId, extra) => steps.push(['sync', sessionId, extra]),
    isSessionOperating: () => faults.operating === true,
    log: (line) => log.push(line),
    maxTabsPerSession: 20,
    maxTotalViews: 3,
  });
  // `request` is spread last, so a case can replace the opener, session or source tab of an
  // otherwise valid request.
  const ask = (details: PopupDetails = {}, request = {}) =>
    popups.create({ details, openerWebContents: opener, sessionId: 's', sourceTabId: 's', ...request });
  return { sessions, opener, views, steps, log, popups, ask };
}

function admitted(response: PagePopupResponse<FakePage>) {
  assert.ok(response.action === 'allow');
  return response;
}

// Puts the real `Date.now` back after the flood test, even if that test fails halfway.
afterEach(() => mock.reset());

test('a popup becomes a tab of its opener around the page that the engine has made', () => {
  const { ask, sessions, steps, views } = setup({ operating: true });
  const answer = admitted(ask({ url: 'https://b/', disposition: 'foreground-tab' }));
  assert.deepEqual(answer.overrideBrowserWindowOptions, {
    show: false,
    webPreferences: {
      partition: 'persist:quor-browser-s',
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      backgroundThrottling: false,
    },
  });
  const guest = newPage();
  assert.equal(answer.createWindow({ webContents: guest }), guest);
  assert.deepEqual(steps, [
    ['touch', 's', 'popup-opened'],
    ['wire', 's#t1', 'https://b/', { admitted: true, allowBlankReady: false, loadInitial: false }],
  ]);
  // The guest's load list stays empty: a page handed over by the engine is not told to load its
  // address again.
  assert.deepEqual([sessions.activeTabId('s'), views.get('s#t1')?.webContents, guest.loads], ['s#t1', guest, []]);
});

test('a popup for the background leaves the active tab, and a blank one may be shown blank', () => {
  const { ask, sessions, steps } = setup();
  admitted(ask({ disposition: 'background-tab' })).createWindow({ webContents: newPage() });
  assert.deepEqual(sessions.tabIds('s'), ['s', 's#t1']);
  assert.equal(sessions.activeTabId('s'), 's');
  // `slice(1)` skips the 'touch' step. No address was asked for, so 'about:blank' is filled in and
  // `allowBlankReady` turns true.
  assert.deepEqual(steps.slice(1), [
    ['wire', 's#t1', 'about:blank', { admitted: true, allowBlankReady: true, loadInitial: false }],
    ['sync', 's', { source: 'page' }],
  ]);
});

test('a popup without a page of its own is loaded once, with its referrer and posted body', () => {
  const data = [{ type: 'rawData' as const, bytes: new Uint8Array([1]) }];
  const referrer = { url: 'https://a/', policy: 'origin' };
  // Only what the request carries ends up in the load options. The boundary is appended to the
  // content type unless the type already names one in any letter case: 'Boundary=y' stays and 'x'
  // is dropped.
  const cases: [details: PopupDetails, options: PageLoadOptions][] = [
    [{ referrer }, { httpReferrer: referrer }],
    [{ postBody: { data } }, { postData: data }],
    [
      { postBody: { data, contentType: 'multipart/form-data', boundary: 'x' } },
      { postData: data, extraHeaders: 'Content-Type: multipart/form-data; boundary=x' },
    ],
    [
      { postBody: { data, contentType: 'multipart/form-data; Boundary=y', boundary: 'x' } },
      { postData: data, extraHeaders: 'Content-Type: multipart/form-data; Boundary=y' },
    ],
  ];
  for (const [details, options] of cases) {
    const { ask, steps } = setup();
    const answer = admitted(ask({ url: 'https://b/', ...details }));
    assert.deepEqual(answer.createWindow({})?.loads, [['https://b/', options]]);
    // Without preferences from the engine the page must still not leave the session's partition.
    assert.deepEqual(steps[1], ['build', answer.overrideBrowserWindowOptions.webPreferences]);
  }
});

test('a page that opens windows in a loop is refused for as long as it goes on', () => {
  let now = 0;
  mock.method(Date, 'now', () => now);
  const { ask, popups, log, sessions } = setup();
  const askEvery = (ms: number, count: number) =>
    Array.from({ length: count }, () => {
      now += ms;
      return ask().action;
    });
  const foreign = { openerWebContents: newPage() };
  // These come from a page that is not the tab's own. They must not use up the opener's allowance,
  // or the 24 requests that follow at the same time would be refused.
  for (let index = 0; index < 30; index += 1) assert.equal(ask({}, foreign).action, 'deny');
  assert.deepEqual(new Set(askEvery(1, 24)), new Set(['allow']));
  // The 25th request within 2000 ms is refused, and refused ones keep counting. At one request per
  // 50 ms the window settles at 2000 / 50 = 40, so the flood never drops below the limit by
  // itself.
  assert.deepEqual(new Set(askEvery(50, 100)), new Set(['deny']));
  // A hundred refusals give just two lines, so the logging is throttled as well.
  assert.deepEqual(log, [
    'window.open flood from session s: 25 in 2000ms - throttling',
    'window.open flood from session s: 40 in 2000ms - throttling',
  ]);
  now += 2000;
  assert.equal(ask().action, 'allow');

  // Requests refused at the tab cap count too.
  popups.clearSession('s');
  while (sessions.tabIds('s').length < 20) sessions.appendTab('s');
  assert.deepEqual(new Set(askEvery(1, 24)), new Set(['deny']));
  // Leaves 19 of 20 tabs, so the cap no longer explains a refusal. The next request is denied as
  // the 25th in the window, which shows that the 24 before it were counted.
  sessions.removeTab('s', 's#t19');
  assert.equal(ask().action, 'deny');
  popups.clearSession('s');
  assert.equal(ask().action, 'allow');
});

test('only the live page of a registered tab gets a popup', () => {
  const { ask, opener } = setup();
  for (const request of [
    { sessionId: '' },
    { sourceTabId: '' },
    { sessionId: 'x' },
    { sourceTabId: 's#t9' },
    { openerWebContents: newPage() },
  ]) {
    assert.deepEqual(ask({}, request), { action: 'deny' });
  }
  opener.close();
  assert.deepEqual(ask(), { action: 'deny' });
});

test('an adoption whose opener has gone throws and reserves nothing', () => {
  // Each ending spoils the opener after it was admitted: its page closes, another page takes over
  // its tab id, or the session goes.
  const endings: ((state: ReturnType<typeof setup>) => unknown)[] = [
    ({ opener }) => opener.close(),
    ({ views }) => views.set('s', viewOf(newPage())),
    ({ sessions }) => sessions.deleteSession('s'),
  ];
  for (const end of endings) {
    const state = setup();
    const answer = admitted(state.ask());
    end(state);
    assert.throws(() => answer.createWindow({}), { message: 'Popup opener is no longer available' });
    // A deleted session has no tabs and the other two endings keep the opener's one, so a second
    // id would be a leaked reservation.
    assert.ok(state.sessions.tabIds('s').length <= 1);
  }
});

test('an adoption that fails later answers null and leaves nothing behind', () => {
  // `faults` strike inside `createWindow`, while `prepare` runs just before it. For the view
  // limit, 's', 'x1' and 'x2' already fill the three places.
  const cases: [
    faults: Parameters<typeof setup>[0],
    reason: string,
    prepare?: (state: ReturnType<typeof setup>, guest: FakePage) => unknown,
  ][] = [
    [{ evictToAdmit: (views) => views.delete('s') }, 'opener was released during admission'],
    [{}, 'browser view limit reached (3)', ({ views }) => [1, 2].map((id) => views.set(`x${id}`, viewOf(newPage())))],
    [{}, 'Popup guest WebContents is unavailable', (_, guest) => guest.close()],
    [
      {
        register: () => {
          throw new Error('no runtime');
        },
      },
      'no runtime',
    ],
    [{ activates: false }, 'Unable to activate popup tab'],
  ];
  for (const [faults, reason, prepare] of cases) {
    const state = setup(faults);
    const guest = newPage();
    const answer = admitted(state.ask());
    prepare?.(state, guest);
    assert.equal(answer.createWindow({ webContents: guest }), null);
    assert.deepEqual(state.log, [`popup denied: ${reason}`]);
    assert.deepEqual(state.sessions.tabIds('s'), ['s']);
    assert.equal(state.views.has('s#t1'), false);
  }
});
