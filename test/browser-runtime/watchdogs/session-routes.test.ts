/*
 * Puts two tabs on one fake session and checks that permission questions and downloads reach the
 * tab whose page they came from. The session has one set of hooks for both tabs, so each answer
 * depends on finding the right entry by its page. The steps build on each other: policies are
 * widened, then the tabs are stopped one after the other, and at last one is started again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createEvent } from '../../../src/engine/chromium/protocol/emitter.js';
import type { WebContents } from '../../../src/engine/contract.js';
import { FakePage, FakeSession, startTabs } from '../fake-tabs.js';

test('tabs of one session each answer for their own page, and the hooks go with the last of them', () => {
  const tabs = startTabs();
  const session = new FakeSession();
  const open = (id: string, ...granted: string[]) => {
    const entry = tabs.open(id, session);
    entry.permissionPolicy = { granted: new Set(granted) };
    const downloads: unknown[] = [];
    // Replaced on the entry after the tab was opened, so the hook has to look the method up when a
    // download comes.
    entry.watchdog._handleNativeDownload = (item) => void downloads.push(item);
    return { entry, downloads, page: entry.webContents };
  };
  const one = open('s', 'clipboard-read', 'midi');
  const two = open('s#t1', 'geolocation', 'midi');
  const stranger = new FakePage() as unknown as WebContents;

  /** A question and a check, which have to agree. */
  const ask = (page: WebContents | null, permission: string) => {
    const answers: boolean[] = [];
    session.permissionRequest!(page!, permission, (granted) => void answers.push(granted), undefined!);
    // Comparing with a list of one also demands that the callback has been called exactly once,
    // and before the request returned.
    assert.deepEqual(answers, [session.permissionCheck!(page, permission, 'http://site/', {})]);
    return answers[0];
  };
  const cases: [page: WebContents | null, permission: string, isGranted: boolean][] = [
    [one.page, 'clipboard-read', true],
    [one.page, 'Clipboard-Read', true],
    [one.page, 'geolocation', false],
    [two.page, 'geolocation', true],
    [stranger, 'midi', false],
    // The engine names no page for frames of other sites: what only one tab grants must not hold in all.
    [null, 'geolocation', false],
    [null, 'midi', true],
  ];
  for (const [page, permission, isGranted] of cases) assert.equal(ask(page, permission), isGranted, permission);
  const told = tabs.events.filter(({ type }) => type.startsWith('permission'));
  // Seven cases have to give 2 × 6 = 12 events, so one of them goes untold.
  assert.equal(told.length, 2 * (cases.length - 1));
  assert.deepEqual(
    told.slice(0, 2).map(({ type, payload }) => [type, payload]),
    [
      ['permission.requested', { id: 's', permission: 'clipboard-read', allowed: true, details: {} }],
      ['permission.resolved', { id: 's', permission: 'clipboard-read', allowed: true }],
    ],
  );
  // Added to the set in use, without registering anything again: the policy is read at each
  // question.
  two.entry.permissionPolicy.granted.add('*');
  assert.equal(ask(two.page, 'anything'), true);

  const download = (page: WebContents | undefined, item: string) =>
    session.emit('will-download', createEvent(), item as never, page);
  download(two.page, 'of two');
  download(stranger, 'of nobody');
  download(undefined, 'of no page');
  // A download without a page falls to the tab opened first, but one from an unknown page goes to
  // neither.
  assert.deepEqual([one.downloads, two.downloads], [['of no page'], ['of two']]);

  one.entry.watchdog.stop();
  // The stopped tab had granted midi itself; its page now counts as a stranger.
  assert.deepEqual([ask(two.page, 'geolocation'), ask(one.page, 'midi')], [true, false]);
  two.entry.watchdog.stop();
  assert.deepEqual(
    [session.permissionRequest, session.permissionCheck, session.listenerCount('will-download')],
    [null, null, 0],
  );
  two.entry.watchdog.start();
  assert.deepEqual([ask(two.page, 'geolocation'), session.listenerCount('will-download')], [true, 1]);
});
