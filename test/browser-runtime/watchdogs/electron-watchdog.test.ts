import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { WorkbenchEntry } from '../../../src/browser-runtime/index.js';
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
  await entry.client.attach();
  tabs.events.length = 0;
});

const raise = (name: keyof WebContentsEvents, ...args: unknown[]) =>
  page.emit(name, ...([createEvent(), ...args] as never));
const start = (url: string, inPlace = false) => raise('did-start-navigation', url, inPlace, true, 1, 1);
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
  raise('did-navigate', 'http://next/', 503, ' Service Unavailable ');
  assert.equal(failure()?.errorDescription, 'HTTP ERROR 503: Service Unavailable');
  assert.deepEqual(published(), ['navigation.failed electron-http']);
});

test('a page leaves an address that its session may not show, but not the error page of a failed load', () => {
  tabs.runtime.setUrlPolicy('s', { allowed_domains: ['good.test'] });
  const away = () =>
    page.debugger.sent.filter(({ method }) => method === 'Page.navigate').map(({ sessionId }) => sessionId);
  page.debugger.say('Page.frameNavigated', { frame: { id: 'f', loaderId: 'l', url: 'chrome-error://chromewebdata/' } });
  page.debugger.say('Page.frameNavigated', { frame: { id: 'f', loaderId: 'l', url: 'http://good.test/' } });
  assert.deepEqual(away(), []);
  page.debugger.say('Page.frameNavigated', { frame: { id: 'f', loaderId: 'l', url: 'http://bad.test/' } });
  page.debugger.say('Page.frameNavigated', { frame: { id: 'g', loaderId: 'm', url: 'http://bad.test/' } }, 'child');
  raise('did-navigate', 'http://bad.test/', 200, 'OK');
  assert.deepEqual(away(), [undefined, 'child', undefined]);
  const { revision, frameId } = entry.documentState;
  assert.deepEqual([revision, frameId], [3, 'f']);
});

test('what can no longer change the page does not keep it from being settled', () => {
  const say = page.debugger.say.bind(page.debugger);
  say('Page.frameNavigated', { frame: { id: 'main', loaderId: 'new', url: 'http://good.test/' } });
  const request = (requestId: string, type: string, frameId: string, loaderId: string) =>
    say('Network.requestWillBeSent', { requestId, type, frameId, loaderId, request: { url: 'http://x/' } });
  request('1', 'Fetch', 'main', 'new');
  request('2', 'Fetch', 'main', 'old');
  request('3', 'WebSocket', 'main', 'new');
  request('4', 'Document', 'frame', 'other');
  assert.equal(entry.watchdog.pendingSettleCount(), 2);
  say('Network.responseReceived', { requestId: '4' });
  say('Target.attachedToTarget', { sessionId: 'child', targetInfo: { type: 'iframe', targetId: 'frame' } });
  say('Network.loadingFailed', { requestId: '1' });
  assert.equal(entry.watchdog.pendingSettleCount(), 0);
});

test('a stopped watchdog hears nothing, and one that starts again hears everything once', () => {
  entry.watchdog.stop();
  start('http://next/');
  assert.deepEqual(published(), []);
  entry.watchdog.start();
  entry.watchdog.start();
  start('about:blank');
  assert.deepEqual(published(), ['navigation.started electron', 'aboutblank.detected electron']);
});
