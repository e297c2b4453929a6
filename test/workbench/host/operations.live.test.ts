// A thousand random operations over real pages. A failure names its seed;
// BROWSER_SEED=<seed> node scripts/test.mjs host/operations runs that one again.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { sessionOf } from '../../../src/workbench/host/workbench.js';
import { randomOf } from '../../harness/random.js';
import { type Site, startSite } from '../../harness/site.js';
import { crash, PANE, type RunningBrowser, startBrowser, until } from './running-browser.js';

const STEPS = 1000;
const SESSIONS = ['a', 'b', 'c'];
/**
 * Under so tight a limit these two refusals are ordinary answers. A rejection with any other
 * message fails the test.
 */
const EXPECTED_FAILURE = /Browser view limit reached|Unable to activate browser tab/;

let browser: RunningBrowser;
let site: Site;
before(async () => {
  // Few pages at a time, so that room has to be made all the time.
  Object.assign(process.env, { ELECTRON_BROWSER_MAX_VIEWS: '7', QUOR_LIVE_VIEW_BUDGET: '5' });
  // `/slow` never answers, which leaves loads hanging, and `/gone` drops the connection, which
  // makes them fail.
  site = await startSite({ '/slow': () => {}, '/gone': (request) => request.socket.destroy() });
  browser = await startBrowser();
});
after(async () => {
  await browser.stop();
  await site.close();
});

test('Registry, native views, model, runtime and UI agree after random operations', async () => {
  // A seed that is missing, zero or not a number gives way to a random one.
  const seed = Number(process.env.BROWSER_SEED) || Math.floor(Math.random() * 2 ** 31);
  // The list is made here and filled by `operate`, so the steps are still at hand after it has
  // thrown.
  const steps: string[] = [];
  try {
    await operate(seed, steps);
  } catch (error) {
    const { message, stack } = error as Error;
    throw new Error(`BROWSER_SEED=${seed}: ${message}\n${stack}\nafter\n  ${steps.slice(-60).join('\n  ')}`);
  }
});

async function operate(seed: number, steps: string[]): Promise<void> {
  const { ask, host } = browser;
  // Every choice draws from this one sequence. One more draw, or a new entry in the table below,
  // changes what an old seed does. The timing of the pages isn't covered by the seed.
  const random = randomOf(seed);
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!;
  const answers: Promise<unknown>[] = [];
  for (let step = 0; step < STEPS; step += 1) {
    const id = pick(SESSIONS);
    // The session's own id is added so that there is something to pick when no tab is open. It may
    // thus name a tab that doesn't exist, which the operations have to bear.
    const tabId = pick([...host.browserSessionController.tabIds(id), id]);
    const url = pick(['about:blank', '', ...['/one', '/two', '/slow', '/gone'].map((path) => site.url(path))]);
    // The table is built anew in each step, so that its functions take the session, tab and
    // address just picked.
    const operations: [weight: number, name: string, run: () => unknown][] = [
      [8, 'open', () => ask('quor:browser:newTab', { id, url })],
      [10, 'switch', () => ask('quor:browser:switchTab', { id, tabId })],
      [7, 'close', () => ask('quor:browser:closeTab', { id, tabId })],
      [2, 'reorder', () => ask('quor:browser:reorderTab', { id, tabId, toIndex: Math.floor(random() * 5) })],
      [2, 'create', () => ask('quor:browser:create', { id, url })],
      [2, 'restore', () => ask('quor:browser:restoreTabs', { id, state: { tabs: [{ url }, { url: 'data:,x' }] } })],
      [1, 'hibernate', () => ask('quor:browser:hibernate', { id })],
      [1, 'destroy', () => ask('quor:browser:destroy', { id })],
      [6, 'present', () => present(id)],
      [2, 'detach', () => ask('quor:browser:detachSurface', { id, reason: 'overlay', ownerId: 'ui' })],
      [1, 'hide all', () => ask('quor:browser:hideAll', { reason: 'overlay' })],
      [3, 'overview', () => openOverview(SESSIONS.filter(() => random() < 0.5))],
      [6, 'navigate', () => ask('quor:browser:navigate', { id, url })],
      [3, 'move', () => ask('quor:browser:nav', { id, op: pick(['back', 'forward', 'reload', 'stop']) })],
      [3, 'evict', () => host.browserResourceGovernor.evictToAdmit()],
      // While its load gets no answer a page can't be crashed, so nobody waits for that.
      [2, 'crash', () => void crash(host.browserViews.get(tabId)?.webContents)],
      [2, 'close itself', () => host.browserViews.get(tabId)?.webContents?.close()],
      [6, 'wait', () => new Promise((resolve) => setTimeout(resolve, random() * 60))],
    ];
    // The weights add up to 67. A draw of 20 falls to 12 after 'open', to 2 after 'switch' and
    // below zero at 'close', which is the one taken. As the draw stays below the total, some entry
    // is always found.
    let choice = random() * operations.reduce((total, [weight]) => total + weight, 0);
    const [, name, run] = operations.find(([weight]) => {
      choice -= weight;
      return choice < 0;
    })!;
    steps.push(`${name} ${id} ${tabId} ${url}`);
    const answer = run();
    if (answer instanceof Promise) {
      // The handler is attached at once, so an expected refusal is settled here. An unexpected one
      // fails the match and comes out at `Promise.all` below.
      answers.push(answer.catch((error) => assert.match(error.message, EXPECTED_FAILURE)));
      // About half of the answers are not awaited, so the next operations run into those still
      // under way.
      if (random() < 0.5) await answer.catch(() => {});
    }
    checkAlways();
  }
  // The order matters: first every answer, then the closing of the pages, and only then the
  // comparison that holds at rest.
  await Promise.all(answers);
  await until('every closed page is gone', () => !host.browserViewLifecycle.pendingViews().length);
  checkSettled();

  for (const id of SESSIONS) await ask('quor:browser:destroy', { id });
  await until('every page is gone', () => !host.browserViewLifecycle.pendingViews().length);
  // With every session destroyed, nothing may be left in the window or in the runtime.
  assert.equal(browser.state.window!.contentView.children.length, 0);
  assert.equal(host.browserRuntime!.workbenches.size, 0);
}

/** The UI shows either one session or the board of all. */
function present(id: string): void {
  // An empty list clears the board, so its tiles don't stay up beside the session.
  browser.ask('quor:browser:overviewTiles', { tiles: [] });
  browser.ask('quor:browser:present', { id, rect: PANE, ownerId: 'ui' });
}

function openOverview(ids: string[]): void {
  // The session in front is hidden first, or its page would remain over the board. `ids` may be
  // empty, which leaves a board without live tiles.
  browser.ask('quor:browser:hideAll', { reason: 'overlay' });
  const tiles = ids.map((id, index) => ({ id, rect: { x: index * 200, y: 500, width: 180, height: 120 } }));
  browser.ask('quor:browser:overviewTiles', { tiles });
}

/** Between any two operations. */
function checkAlways(): void {
  const { host, shown, state } = browser;
  const { foregroundSessionKey: front } = host;
  // A closed view may stay in the window until it is really gone, so those pending count as owned.
  const known = new Set([
    ...host.browserViews.values(),
    ...host.browserViewLifecycle.pendingViews(),
    ...host.overviewCatchers.values(),
  ]);
  for (const view of state.window!.contentView.children) assert.ok(known.has(view), 'a view without an owner');
  // This holds in one direction only: a tab may lack a view after its page has made room for
  // others, but no view may lack its tab.
  for (const tabId of host.browserViews.keys()) {
    assert.ok(
      host.browserSessionController.tabIds(sessionOf(tabId)).includes(tabId),
      `${tabId} is a view without a tab`,
    );
  }
  // The session in front may be hidden by an overlay, and then its page counts as unwanted below.
  const isPermitted = front !== null && host.browserPresentation.snapshot(front).nativeVisible;
  if (isPermitted) assert.ok(shown().includes(host.activeViewId(front)));
  // A session shows its active tab only, whether in front or as a tile, so each wanted session
  // stands for one view.
  const wanted = [...host.overviewTileIds, ...(isPermitted ? [front] : [])].map((id) => host.activeViewId(id));
  for (const tabId of shown()) assert.ok(wanted.includes(tabId), `${tabId} is seen and nobody wants it`);
  assert.deepEqual([...host.overviewCatchers.keys()].sort(), [...host.overviewTileIds].sort());
}

/** Once nothing is under way. */
function checkSettled(): void {
  const { events, host } = browser;
  const { browserRuntime: runtime, browserSessionController: sessions } = host;
  const tabs = sessions.sessionIds().flatMap((id) => sessions.tabIds(id));
  for (const id of SESSIONS) {
    // Events of all sessions are mixed, so the newest strip of this one is searched from the end.
    const strip = events.findLast(({ type, payload }) => type === 'tabs.state' && payload.id === id)?.payload;
    // A session that was never used has no strip. It counts as an empty list, and its active tab
    // as `undefined`, to match what the controller says.
    const told = (strip?.tabs as { tabId: string }[] | undefined)?.map((tab) => tab.tabId) ?? [];
    assert.deepEqual(
      [told, told[strip?.active as number]],
      [sessions.tabIds(id), sessions.activeTabId(id) ?? undefined],
    );
    assert.deepEqual(runtime!.sessionTabs.get(id)?.tabs ?? [], sessions.tabIds(id));
  }
  // The runtime keeps an entry for each tab with a view, not for each tab.
  assert.deepEqual([...runtime!.workbenches.keys()].sort(), [...host.browserViews.keys()].sort());
  for (const [tabId, { webContents }] of runtime!.workbenches) {
    // The ids may agree while the page behind one has been replaced, so the page objects
    // themselves are compared.
    assert.equal(webContents, host.browserViews.get(tabId)?.webContents, `the runtime drives another page of ${tabId}`);
  }
  const { faviconByView, lastUrlByView, viewCrashTimes, viewEpochById, documentRevisionByView } = host;
  const notes = { faviconByView, lastUrlByView, viewCrashTimes, viewEpochById, documentRevisionByView };
  for (const [name, map] of Object.entries(notes)) {
    // Notes may outlive the page of a tab, but not the tab; otherwise these maps would grow with
    // every tab ever opened.
    for (const tabId of map.keys()) assert.ok(tabs.includes(tabId), `${name} still holds ${tabId}`);
  }
}
