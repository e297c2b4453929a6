/*
 * Takes pages away from their tabs in four ways, by crash, by closing themselves, by hibernation
 * and by closing the window, and checks what the tab strip keeps and how a page returns. The tests
 * share one browser and site, but each gets a new session that is on screen before the test
 * starts. They read the outcome from the host's views and from the events sent to the UI. A view
 * epoch that has gone up by one shows that a tab got a new view.
 */
import assert from 'node:assert/strict';
import { after, before, beforeEach, test } from 'node:test';
import type { PresentationSnapshot, TabsStateEntry } from '../../../src/workbench/model/index.js';
import { type Site, startSite } from '../../harness/site.js';
import { crash, PANE, type RunningBrowser, startBrowser, until } from './running-browser.js';

let browser: RunningBrowser;
let site: Site;
let id = '';
before(async () => {
  site = await startSite();
  browser = await startBrowser();
});
after(async () => {
  await browser.stop();
  await site.close();
});

/** A session of its own in front, with one tab. */
let sessions = 0;
// The counter gives each test an id that no earlier test has used, so view epochs and crash counts
// start afresh.
beforeEach(async () => {
  sessions += 1;
  id = `session-${sessions}`;
  await browser.ask('quor:browser:create', { id, url: site.url('/one') });
  browser.ask('quor:browser:present', { id, rect: PANE, ownerId: 'ui' });
  await until('the page is shown', () => browser.shown().includes(id));
});

const pageOf = (tabId: string) => browser.host.browserViews.get(tabId)?.webContents;
/**
 * This takes the newest event of whichever session sent it, which works while only the test's own
 * session is being presented.
 */
const state = () => browser.lastEvent('presentation.state') as unknown as PresentationSnapshot;
// The sessions of the tests before still have news of their own.
const strip = () =>
  browser.events.findLast(({ type, payload }) => type === 'tabs.state' && payload.id === id)!.payload
    .tabs as TabsStateEntry[];

test('A crashed page comes back at its address, but not for ever', async () => {
  const { host, log, shown } = browser;
  browser.ask('quor:browser:navigate', { id, url: site.url('/two') });
  await until('the second page is shown', () => state().committedUrl === site.url('/two') && shown().length);
  // The first view has epoch 1, so three crashes with a rebuild after each lead to epochs 2, 3 and
  // 4. The fourth crash below is the one that gets no new page.
  for (const epoch of [2, 3, 4]) {
    await crash(pageOf(id));
    assert.equal(host.viewEpochById.get(id), epoch);
    // The runtime has to hold the new page as well, or it would go on working with the crashed
    // one.
    assert.equal(host.browserRuntime!.workbenches.get(id)?.webContents, pageOf(id));
    await until('the page is shown again', () => shown().includes(id));
    assert.equal(pageOf(id)!.getURL(), site.url('/two'));
  }
  // A second tab gives the window something to show once the first one is given up.
  const { tabId } = await browser.ask('quor:browser:newTab', { id, url: site.url('/sibling') });
  browser.ask('quor:browser:switchTab', { id, tabId: id });
  await crash(pageOf(id));
  assert.equal(pageOf(id), undefined);
  assert.ok(log.some((line) => line.endsWith('suppressing rebuild (4 crashes in 60000ms — crash loop)')));
  // The tab stays in the strip without a page, and its entry falls back to a blank address and
  // title.
  assert.deepEqual([strip()[0]!.url, strip()[0]!.title], ['about:blank', '']);
  await until('the sibling is shown', () => shown().join() === tabId);

  // The user may try again, with a clean slate.
  browser.ask('quor:browser:switchTab', { id, tabId: id });
  // This is the fifth crash in all, yet a rebuild follows, because the user's switch to the tab
  // has started the count again.
  await crash(pageOf(id));
  assert.equal(pageOf(id)!.isCrashed(), false);
});

test('A page that closes itself takes its tab along; the last tab starts afresh', async () => {
  const { host } = browser;
  const { tabId } = await browser.ask('quor:browser:newTab', { id, url: site.url('/popup') });
  pageOf(tabId!)!.close();
  await until('its tab is gone', () => strip().length === 1);
  // A session keeps at least one tab, so this one keeps its id and gets a blank page in a second
  // view.
  pageOf(id)!.close();
  await until('the last tab has a new page', () => host.viewEpochById.get(id) === 2);
  assert.deepEqual(
    strip().map((entry) => [entry.tabId, entry.url]),
    [[id, 'about:blank']],
  );
});

test('A tab that was put to sleep comes back where the user left it', async () => {
  const { host, shown } = browser;
  // The entry must have its title before the tab goes to sleep, since the sleeping tab is expected
  // to show the same one.
  await until('the page has a title', () => strip()[0]!.title === '/one');
  assert.deepEqual(browser.ask('quor:browser:hibernate', { id }), { count: 1, ok: true });
  assert.deepEqual([strip()[0]!.url, strip()[0]!.title, state().phase], [site.url('/one'), '/one', 'suspended']);
  assert.equal(host.browserRuntime!.workbenches.has(id), false);
  // Presenting the session is enough to wake it: a new view with epoch 2 loads the remembered
  // address.
  assert.equal(browser.ask('quor:browser:present', { id, rect: PANE }).ok, true);
  await until('the page is shown', () => shown().includes(id));
  assert.deepEqual([pageOf(id)!.getURL(), state().viewEpoch], [site.url('/one'), 2]);
});

test('A closed window takes every page along, and the next one gets them back', async () => {
  const { host, shown, state: shell } = browser;
  await browser.ask('quor:browser:newTab', { id, url: site.url('/other') });
  shell.window!.close();
  // This waits for the views of all sessions, those of earlier tests included, and for the views
  // still pending.
  await until('no page is left', () => !host.browserViews.size && !host.browserViewLifecycle.pendingViews().length);
  // The tabs outlive their pages, which is what lets the next window bring them back.
  assert.equal(strip().length, 2);
  await browser.openWindow();
  browser.ask('quor:browser:present', { id, rect: PANE });
  await until('the active tab is shown', () => shown().join() === `${id}#t1`);
});
