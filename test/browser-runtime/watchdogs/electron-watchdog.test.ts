/*
 * Plays the events of a page to the watchdog of a tab and checks what it remembers, publishes and
 * sends back. Two ways lead in: raise emits the engine's own events on the fake page, and
 * page.debugger.say delivers protocol messages. Results are read from the state on the entry and
 * its watchdog, from the events in tabs.events, and from the commands in page.debugger.sent. The
 * popup handler is called directly and its return value compared.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { WorkbenchEntry } from '../../../src/browser-runtime/index.js';
import { ElectronWatchdog } from '../../../src/browser-runtime/watchdogs/electron-watchdog.js';
import { createEvent } from '../../../src/engine/chromium/protocol/emitter.js';
import type { WebContentsEvents } from '../../../src/engine/contract.js';
import { type FakePage, startTabs } from '../fake-tabs.js';

let tabs: ReturnType<typeof startTabs>;
let entry: WorkbenchEntry;
let page: FakePage;

beforeEach(async () => {
  tabs = startTabs();
  entry = tabs.open('s');
  page = tabs.pages.get('s')!;
  // Attached before the list is cleared, so nothing from the set-up is counted as an event of the
  // test.
  await entry.client.attach();
  tabs.events.length = 0;
});

const raise = (name: keyof WebContentsEvents, ...args: unknown[]) =>
  page.emit(name, ...([createEvent(), ...args] as never));
/**
 * The argument after the address tells a move within the page, such as a new fragment; the true
 * after it means the main frame.
 */
const start = (url: string, inPlace = false) => raise('did-start-navigation', url, inPlace, true, 1, 1);
const reported = (type: string) => tabs.events.filter((event) => event.type === type).map(({ payload }) => payload);
const published = () => tabs.events.map(({ type, payload }) => [type, payload.source].join(' '));

test('a failed load stays known until the next page is on its way', () => {
  const failure = () => entry.mainFrameNavigationFailure;
  raise('did-fail-load', -105, 'ERR_NAME_NOT_RESOLVED', 'http://gone/', true);
  const { networkErrorCode, errorDescription, validatedUrl } = failure()!;
  assert.deepEqual([networkErrorCode, errorDescription, validatedUrl], [-105, 'ERR_NAME_NOT_RESOLVED', 'http://gone/']);
  start('chrome-error://chromewebdata/');
  raise('did-navigate', 'http://gone/', 0, '');
  start('http://gone/#details', true);
  raise('did-fail-load', -3, '', 'http://gone/', true);
  raise('did-fail-load', -1, 'x', 'http://frame/', false);
  assert.equal(failure()?.networkErrorCode, -105);
  start('http://next/');
  assert.equal(failure(), null);

  tabs.events.length = 0;
  // The page did arrive, but a status of 503 counts as a failure too. Its text is trimmed for the
  // description.
  raise('did-navigate', 'http://next/', 503, ' Service Unavailable ');
  assert.equal(failure()?.errorDescription, 'HTTP ERROR 503: Service Unavailable');
  assert.deepEqual(published(), ['navigation.failed electron-http']);
});

test('a page leaves an address that its session may not show, but not the error page of a failed load', () => {
  tabs.runtime.setUrlPolicy('s', { allowed_domains: ['good.test'] });
  // The session of each order to navigate; undefined stands for the page itself.
  const away = () =>
    page.debugger.sent.filter(({ method }) => method === 'Page.navigate').map(({ sessionId }) => sessionId);
  // The error page is not on the allowed list either, yet it may stay.
  page.debugger.say('Page.frameNavigated', { frame: { id: 'f', loaderId: 'l', url: 'chrome-error://chromewebdata/' } });
  page.debugger.say('Page.frameNavigated', { frame: { id: 'f', loaderId: 'l', url: 'http://good.test/' } });
  assert.deepEqual(away(), []);
  page.debugger.say('Page.frameNavigated', { frame: { id: 'f', loaderId: 'l', url: 'http://bad.test/' } });
  // This frame has a session of its own, and the order must go there; without the session it would
  // move the whole page.
  page.debugger.say('Page.frameNavigated', { frame: { id: 'g', loaderId: 'm', url: 'http://bad.test/' } }, 'child');
  // The engine's own event is checked as well, so a third order follows for the same address.
  raise('did-navigate', 'http://bad.test/', 200, 'OK');
  assert.deepEqual(away(), [undefined, 'child', undefined]);
  const { revision, frameId } = entry.documentState;
  // The three arrivals on the page's own session match the revision, error page included. The
  // frame in the child session changes neither value.
  assert.deepEqual([revision, frameId], [3, 'f']);
});

test('what can no longer change the page does not keep it from being settled', () => {
  const say = page.debugger.say.bind(page.debugger);
  // From here on 'new' is the loader of the page that is shown.
  say('Page.frameNavigated', { frame: { id: 'main', loaderId: 'new', url: 'http://good.test/' } });
  const request = (
    requestId: string,
    type: string,
    frameId: string,
    loaderId: string,
    url = 'http://x/',
    session = '',
  ) => say('Network.requestWillBeSent', { requestId, type, frameId, loaderId, request: { url } }, session);
  const count = () => entry.watchdog.pendingSettleCount();
  request('data', 'Fetch', 'main', 'new');
  // This one belongs to the page before, a socket may stay open for ever, the beacon goes to a
  // telemetry address, and the worker's request has no loader. None of them keeps the page from
  // being settled.
  request('left over', 'Fetch', 'main', 'old');
  request('socket', 'WebSocket', 'main', 'new');
  request('beacon', 'Fetch', 'main', 'new', 'http://x/telemetry/1');
  request('worker', 'Script', 'main', '');
  request('frame', 'Document', 'frame', 'other');
  request('poll', 'XHR', 'frame', 'other', 'http://x/', 'child');
  request('next page', 'Document', 'main', 'next');
  assert.equal(count(), 3);
  const listed = entry.watchdog.pendingNetworkRequests().map(({ requestId }) => requestId);
  // The list is wider than the count: the socket is named, though the page does not wait for it.
  assert.deepEqual(listed, ['data', 'socket', 'frame', 'poll', 'next page']);
  say('Network.loadingFinished', { requestId: 'next page' });
  say('Network.responseReceived', { requestId: 'frame', response: { url: 'http://x/' } });
  say('Target.attachedToTarget', { sessionId: 'child', targetInfo: { type: 'iframe', targetId: 'frame' } });
  assert.equal(count(), 2);
  // With its session gone, no message can end 'poll' any more. It has to be dropped here, or the
  // page would never settle.
  say('Target.detachedFromTarget', { sessionId: 'child' });
  assert.equal(count(), 1);
  request('poll of a frame', 'XHR', 'inner', 'inner');
  assert.equal(count(), 2);
  // The main frame arrives again under the same loader. 'data' belongs to it and still counts,
  // while the request of the frame 'inner' no longer does.
  say('Page.frameNavigated', { frame: { id: 'main', loaderId: 'new', url: 'http://good.test/' } });
  assert.equal(count(), 1);
  say('Network.loadingFailed', { requestId: 'data' });
  assert.equal(count(), 0);
  // This document gets an answer but no message that it finished; once loading has stopped, it is
  // not pending all the same.
  request('popup', 'Document', 'main', 'new');
  say('Network.responseReceived', { requestId: 'popup', response: { url: 'http://x/' } });
  raise('did-stop-loading');
  assert.deepEqual([...entry.watchdog.pendingRequests.keys()], ['left over', 'socket', 'beacon']);
  // A page can put a whole file into an address; thousands of them must not fill the memory.
  request('file', 'Image', 'main', 'new', `data:,${'x'.repeat(1e6)}`);
  assert.ok(entry.watchdog.pendingRequests.get('file')!.url.length < 1e5);
  start(`data:,${'x'.repeat(1e6)}`);
  assert.ok((reported('navigation.started').at(-1)!.url as string).length < 1e5);

  tabs.events.length = 0;
  // The end of 'socket' is still published, with null in place of the request it no longer knows.
  // '7', with 1992 newer ones behind it, is still known.
  for (let at = 0; at < 2000; at += 1) request(String(at), 'Fetch', 'main', 'new');
  say('Network.loadingFinished', { requestId: 'socket' });
  say('Network.loadingFinished', { requestId: '7' });
  const [pushedOut, known] = reported('network.request.finished').map(
    ({ request }) => request as { url: string } | null,
  );
  assert.deepEqual([pushedOut, known?.url], [null, 'http://x/']);
});

test('an observation lists the requests that a page may wait for', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 1_000_000 });
  const { watchdog } = entry;
  // 9 signs and 491 more make 500, the longest address that is listed; with one more it is left
  // out.
  const long = `http://x/${'y'.repeat(491)}`;
  // How old each is, in milliseconds, and whether it is listed.
  const cases: [age: number, type: string, url: string, isListed: boolean][] = [
    [10_001, 'Fetch', 'http://x/old', false],
    [10_000, 'Fetch', 'http://x/slow', true],
    [4000, 'Fetch', 'http://x/a.PNG', false],
    [4000, 'Fetch', 'http://x/a.png?b', false],
    [4000, 'Fetch', 'http://x/a.png#b', true],
    [3001, 'Font', 'http://x/font', false],
    [3000, 'Image', 'http://x/picture', true],
    [0, 'Fetch', 'http://x/downloads/1', false],
    [0, 'Fetch', 'http://x/eventbatch', true],
    [0, 'Fetch', 'data:,1', false],
    [0, 'Fetch', long, true],
    [0, 'Fetch', `${long}y`, false],
  ];
  // Each request is sent at its own moment, so the clock jumps back and forth. One of 10,000 ms is
  // listed and one of 10,001 is not; for pictures and fonts the border is 3000. A picture is known
  // by its type or by the ending of its address, even before a query, but not before a fragment.
  for (const [age, type, url] of cases) {
    t.mock.timers.setTime(1_000_000 - age);
    page.debugger.say('Network.requestWillBeSent', { requestId: url, type, request: { url, method: 'POST' } });
  }
  t.mock.timers.setTime(1_000_000);
  const listed = watchdog.pendingNetworkRequests();
  assert.deepEqual(
    listed.map(({ url }) => url),
    cases.filter(([, , , isListed]) => isListed).map(([, , url]) => url),
  );
  // The first sent is too old, so the second leads the list. A frame that the message does not
  // name becomes an empty string.
  const first = { url: 'http://x/slow', method: 'POST', requestId: 'http://x/slow', frameId: '' };
  const facts = {
    loadingDurationMs: 10_000,
    loading_duration_ms: 10_000,
    resourceType: 'Fetch',
    resource_type: 'Fetch',
  };
  assert.deepEqual(listed[0], { ...first, ...facts });
  // With the 5 listed above that makes 125, more than the largest limit.
  for (let at = 0; at < 120; at += 1) {
    page.debugger.say('Network.requestWillBeSent', {
      requestId: String(at),
      request: { url: 'http://x/', method: '' },
    });
  }
  // Without a usable number 20 are given, and more than 100 are not. A fraction is cut, so 2.5
  // gives 2. null counts as 0 and not as missing.
  const counts = [undefined, 'abc', 150, 2.5, -1, 0, null].map(
    (limit) => watchdog.pendingNetworkRequests(limit).length,
  );
  assert.deepEqual(counts, [20, 20, 100, 2, 0, 0, 0]);
});

test('a dialog is answered by its kind, unless the agent answers, and the last ten are kept', () => {
  const open = (type: string, message = '') => page.debugger.say('Page.javascriptDialogOpening', { type, message });
  const answers = () =>
    page.debugger.sent.filter(({ method }) => method === 'Page.handleJavaScriptDialog').map(({ params }) => params);
  for (const type of ['alert', 'confirm', 'beforeunload', 'prompt']) open(type);
  assert.deepEqual(answers(), [{ accept: true }, { accept: true }, { accept: true }, { accept: false }]);
  entry.dialogPolicy = 'manual';
  // Under this policy no answer is sent, so the count stays at the four from before.
  for (let at = 0; at < 10; at += 1) open('confirm', String(at));
  assert.equal(answers().length, 4);
  assert.deepEqual(entry.recentDialogs.map(({ message }) => message).join(''), '0123456789');
  // The first closing belongs to the dialog opened last, '9'. The second finds none and is
  // published without one.
  for (let time = 0; time < 2; time += 1) page.debugger.say('Page.javascriptDialogClosed', { result: true });
  const closed = reported('dialog.closed').map(({ dialog }) => (dialog as { message: string } | null)?.message);
  assert.deepEqual(closed, ['9', undefined]);
});

test('a window is opened, shown here or refused as the tab is told, and its posted form stays private', async () => {
  const details = { url: 'http://popup/', postBody: { data: 'secret' } };
  const createWindow = () => null;
  const allowed = { action: 'allow', createWindow, outlivesOpener: true };
  /** What the shell answers, and what follows: the engine's answer, what is reported, and why. */
  const cases: [answer: unknown, result: unknown, action: string, reason?: string][] = [
    [createWindow, { action: 'allow', createWindow }, 'open-new-tab'],
    [allowed, allowed, 'open-new-tab'],
    [{ action: 'deny' }, { action: 'deny' }, 'deny'],
    [{ action: 'allow' }, { action: 'deny' }, 'deny', 'popup-callback-invalid'],
    [Promise.resolve(allowed), { action: 'deny' }, 'deny', 'popup-callback-invalid'],
    [new Error('no'), { action: 'deny' }, 'deny', 'popup-callback-failed'],
  ];
  // An allow counts only with a function that makes the window. A promise is refused even if it
  // would bring one, as the handler has to answer at once.
  let answer: unknown;
  const asked: unknown[] = [];
  const shell = startTabs({
    createPagePopup: (request) => {
      asked.push(request);
      if (answer instanceof Error) throw answer;
      return answer as never;
    },
  });
  const opener = shell.open('s#t1');
  const ask = () => shell.pages.get('s#t1')!.openHandler!(details as never);
  for (const [given, result, action, reason] of cases) {
    answer = given;
    assert.deepEqual(ask(), result);
    const { payload } = shell.events.at(-1)!;
    assert.deepEqual([payload.action, payload.reason], [action, reason]);
  }
  // The shell gets the details whole, posted form included. The session is the part of the tab's
  // id before the #.
  const request = { details, openerWebContents: opener.webContents, sessionId: 's', sourceTabId: 's#t1' };
  assert.deepEqual(asked[0], request);
  assert.doesNotMatch(JSON.stringify(shell.events), /secret/);

  const visited: unknown[] = [];
  // The navigation fails on purpose, to see that the rejection is caught and published.
  shell.runtime.navigate = async (...where) => {
    visited.push(where);
    throw new Error('The page is gone');
  };
  // The window is refused, and the opener itself goes to the address.
  opener.popupPolicy = 'same-workbench';
  assert.deepEqual(ask(), { action: 'deny' });
  // One turn of the microtask queue lets the rejection be handled before its event is looked for.
  await Promise.resolve();
  assert.deepEqual(visited, [['s#t1', 'http://popup/']]);
  assert.equal(shell.events.at(-1)!.payload.errorDescription, 'The page is gone');
  opener.popupPolicy = 'allow';
  // The shell would still throw here, which leads to a refusal, so this allow does not come from
  // it.
  assert.deepEqual(ask(), { action: 'allow' });
  asked.length = 0;
  shell.runtime.setUrlPolicy('s', { prohibited_domains: ['popup'] });
  // The rule on addresses goes before the one on popups: whichever is set, the window is refused
  // and the shell is not asked.
  for (const policy of ['allow', 'new-tab', 'same-workbench'] as const) {
    opener.popupPolicy = policy;
    assert.deepEqual(ask(), { action: 'deny' });
    assert.equal(shell.events.at(-1)!.payload.action, 'blocked-by-url-policy');
  }
  assert.deepEqual(asked, []);
});

test('a stopped watchdog hears nothing, and one that starts again hears everything once', () => {
  entry.watchdog.stop();
  start('http://next/');
  assert.deepEqual(published(), []);
  entry.watchdog.start();
  // A second start must not add the listeners again, or the events below would come twice.
  entry.watchdog.start();
  start('about:blank');
  assert.deepEqual(published(), ['navigation.started electron', 'aboutblank.detected electron']);
});

test('a tab that gets another record leaves its page to the new one', () => {
  const asked = () => page.openHandler!({ url: 'http://popup/' } as never);
  entry.popupPolicy = 'allow';
  const old = page.openHandler!;
  // The copy takes the popup policy along, but not the old watchdog.
  const replacement = { ...entry, watchdog: undefined } as unknown as WorkbenchEntry;
  const watchdog = new ElectronWatchdog({ entry: replacement, eventBus: tabs.runtime.eventBus, runtime: tabs.runtime });
  watchdog.start();
  tabs.runtime.workbenches.set('s', replacement);
  // The old handler's record is no longer the one in workbenches, so it refuses and publishes
  // nothing.
  assert.deepEqual([old({ url: 'http://popup/' } as never), tabs.events.length], [{ action: 'deny' }, 0]);
  // The old watchdog stops after the new one has started, and must leave the new handler in place.
  entry.watchdog.stop();
  assert.deepEqual([asked(), tabs.events.length], [{ action: 'allow' }, 1]);
  // Now the owner of the handler stops. One remains on the page, but it refuses and publishes
  // nothing.
  watchdog.stop();
  assert.deepEqual([asked(), tabs.events.length], [{ action: 'deny' }, 1]);
});
