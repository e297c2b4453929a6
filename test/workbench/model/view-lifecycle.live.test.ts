/*
 * Runs BrowserViewLifecycle against an engine started by the harness, and reads the results from
 * the pages themselves and from the window's child list. One engine and one site serve all tests,
 * while setup and openPage give each test, or each round of a loop, its own window, lifecycle and
 * pages. Waits for 'destroyed' and 'closed' are created before the call that can cause the event,
 * since a listener added too late would never resolve.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { BrowserWindow, WebContents } from '../../../src/engine/contract.js';
import { BrowserViewLifecycle } from '../../../src/workbench/model/index.js';
import { load, next, startEngine, type TestEngine } from '../../harness/engine.js';
import { type Site, startSite } from '../../harness/site.js';

/**
 * Cancelling beforeunload makes a close that honours the handler wait for an answer, which a
 * disposal must not do.
 */
const ASKS_BEFORE_LEAVING = '<script>onbeforeunload = (event) => event.preventDefault()</script>';

let engine: TestEngine;
let site: Site;

before(async () => {
  engine = await startEngine();
  site = await startSite({ '/asks': ASKS_BEFORE_LEAVING });
});
after(async () => {
  await engine.stop();
  await site.close();
});

function setup() {
  const window = new engine.BrowserWindow({ width: 600, height: 400 });
  const log: string[] = [];
  const lifecycle = new BrowserViewLifecycle({
    getContentView: () => window.contentView,
    log: (line) => log.push(line),
  });
  return { window, lifecycle, log };
}

async function openPage(path: string) {
  const view = new engine.WebContentsView({ webPreferences: { partition: 'lifecycle' } });
  view.setBounds({ x: 0, y: 0, width: 300, height: 200 });
  const page = view.webContents!;
  // An object rather than a number, so callers that destructure the result still see increments
  // made after openPage has returned.
  const state = { timesDestroyed: 0 };
  page.on('destroyed', () => {
    state.timesDestroyed += 1;
  });
  await load(page, site.url(path));
  return { view, page, state };
}

/** Resolves once the page itself sees that it is visible or hidden. */
function becomes(page: WebContents, visibility: 'visible' | 'hidden'): Promise<unknown> {
  // The direct look covers a page already in the wanted state, for which no visibilitychange would
  // follow; the listener covers a later change.
  return page.executeJavaScript(`new Promise((resolve) => {
    const look = () => document.visibilityState === '${visibility}' && resolve();
    document.addEventListener('visibilitychange', look);
    look();
  })`);
}

const closed = (window: BrowserWindow) => new Promise<void>((resolve) => window.once('closed', () => resolve()));

test('a page sees that it is shown, prepared and detached', async () => {
  const { window, lifecycle } = setup();
  const { view, page } = await openPage('/page');
  assert.ok(lifecycle.show(view));
  await becomes(page, 'visible');
  assert.ok(lifecycle.prepare(view));
  await becomes(page, 'hidden');
  // A prepared view is hidden but still a child, whereas the detach below empties the list.
  assert.deepEqual(window.contentView.children, [view]);
  assert.ok(lifecycle.show(view));
  await becomes(page, 'visible');
  assert.ok(lifecycle.detach(view));
  await becomes(page, 'hidden');
  assert.deepEqual(window.contentView.children, []);
  lifecycle.dispose(view);
  window.destroy();
});

test('a disposal closes a page that would ask first, also when its view could not be removed', async () => {
  for (const fault of ['works', 'throws', 'leaves the child'] as const) {
    const { window, lifecycle } = setup();
    const { view, page, state } = await openPage('/asks');
    // The second argument runs the script as a user gesture. Chromium ignores beforeunload on a
    // page without user interaction, so the handler would otherwise have no effect.
    await page.executeJavaScript('0', true);
    lifecycle.show(view);

    engine.test.settings.removeChildView = fault;
    const destroyed = next(page, 'destroyed');
    lifecycle.dispose(view);
    await destroyed;
    // The fault stays set until the reset below, so in the two failing rounds the page is gone
    // while its view is still pending.
    assert.deepEqual(lifecycle.pendingViews(), fault === 'works' ? [] : [view], fault);
    assert.equal(lifecycle.show(view), false);

    engine.test.settings.removeChildView = 'works';
    assert.equal(lifecycle.dispose(view), true);
    assert.deepEqual([lifecycle.pendingViews(), window.contentView.children], [[], []]);
    assert.equal(state.timesDestroyed, 1);
    window.destroy();
  }
});

test('a page that ended by itself leaves a view that can only be disposed of', async () => {
  const { window, lifecycle } = setup();
  const { view, page } = await openPage('/page');
  lifecycle.show(view);
  const destroyed = next(page, 'destroyed');
  page.close();
  await destroyed;
  assert.equal(lifecycle.show(view), false);
  assert.equal(lifecycle.dispose(view), true);
  assert.deepEqual(window.contentView.children, []);
  window.destroy();
});

test('the end of a window takes the pages of its views along', async () => {
  const { window, lifecycle, log } = setup();
  const opened = [await openPage('/page'), await openPage('/asks')];
  for (const { view } of opened) lifecycle.show(view);
  // Read while the window is alive, because the closed handler runs once the window is gone. Both
  // handlers release the same host, and the empty log at the end shows that the repeat reports no
  // failure.
  const { contentView } = window;
  window.on('close', () => lifecycle.releaseHost(contentView));
  window.on('closed', () => lifecycle.releaseHost(contentView));
  const ended = Promise.all([closed(window), ...opened.map(({ page }) => next(page, 'destroyed'))]);
  window.close();
  await ended;
  for (const { view, state } of opened) {
    assert.equal(lifecycle.isAttached(view), false);
    assert.equal(lifecycle.dispose(view), true);
    assert.equal(state.timesDestroyed, 1);
  }
  assert.deepEqual([lifecycle.pendingViews(), log], [[], []]);
});
