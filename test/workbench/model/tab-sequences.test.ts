// Random sequences of tab operations, page events and late promises. A failure names its seed;
// MODEL_SEED=<seed> node scripts/test.mjs tab-sequences runs that one again.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Random, randomOf } from '../../harness/random.js';
import { sessionOf, ThinHost } from './thin-host.js';

const RUNS = 300;
const STEPS = 120;
/**
 * Three sessions of up to 5 tabs could ask for 15 views, so a cap of 9 is within reach and
 * refusals for lack of room do come up.
 */
const MAX_TOTAL_VIEWS = 9;
const URLS = ['about:blank', 'https://a/', 'https://b/', 'https://c/', ''];
/**
 * A rejected operation may fail with one of these messages; any other rejection fails the run.
 */
const EXPECTED_FAILURE = /^(No (view|page) for|Unable to activate|Browser view limit)/;
const SOURCES = ['system', 'user', 'agent', 'page'] as const;

/**
 * Drives one host through a seeded run: each step picks an operation, the invariants are checked
 * around a short pause, and the end is checked after everything has settled.
 */
class Sequence {
  readonly steps: string[] = [];
  readonly host: ThinHost;
  /**
   * Each promise is wrapped in allSettled as soon as it is returned, so a rejection counts as
   * handled long before run() judges it.
   */
  private readonly results: Promise<PromiseSettledResult<unknown>>[] = [];
  private clock = 1_000_000;
  /**
   * Read by the host at the moment of each build or registration, so a change here also affects
   * work that began in an earlier step.
   */
  private failureRate = 0;
  /**
   * Part of each session id. After a deletion the ids go from a0, b0, c0 to a1, b1, c1, so a
   * deleted id is not driven again.
   */
  private generation = 0;
  /** Every tab id that a session's instance has ever given out. */
  private readonly issued = new Map<number, Set<string>>();

  constructor(private readonly random: Random) {
    this.host = new ThinHost({
      maxTabsPerSession: 5,
      maxTotalViews: MAX_TOTAL_VIEWS,
      liveViewBudget: 6,
      now: () => this.clock,
      fails: () => this.random() < this.failureRate,
      closesAtOnce: () => this.random() < 0.5,
    });
    const { sessions } = this.host;
    // Bound before the property is replaced: the wrapper would otherwise call itself, and a bare
    // call would lose its receiver.
    const append = sessions.appendTab.bind(sessions);
    sessions.appendTab = (id, options) => {
      const instance = sessions.sessionInstanceId(id) ?? 0;
      const before = sessions.tabIds(id);
      const appended = append(id, options);
      // On the first append seen for an instance, the tabs it already held count as given out too.
      const issued = this.issued.get(instance) ?? new Set(before);
      this.issued.set(instance, issued);
      // A refused append gives out no id, so it leaves the record as it was.
      if (appended.ok) {
        assert.ok(!issued.has(appended.tabId), `${appended.tabId} was given out twice`);
        issued.add(appended.tabId);
      }
      return appended;
    };
  }

  async run(): Promise<void> {
    for (let step = 0; step < STEPS; step += 1) {
      // About three steps in ten run with half of their builds and registrations failing. The rate
      // also holds through the pause after the step.
      this.failureRate = this.random() < 0.3 ? 0.5 : 0;
      this.clock += Math.floor(this.random() * 15_000);
      this.step();
      this.checkAlways();
      // Lets promise callbacks run, but not the host's queued tasks: those wait for the "settle
      // one" operation or for settle().
      if (this.random() < 0.3) await new Promise(setImmediate);
      this.checkAlways();
    }
    // Reset before settling, so that work set off by the last tasks meets no injected failure.
    this.failureRate = 0;
    await this.host.settle();
    this.checkAlways();
    this.checkSettled();
    // Has to follow settle(), since an operation can be waiting for a queued task and its promise
    // would stay open until that task ran.
    for (const result of await Promise.all(this.results)) {
      if (result.status === 'rejected') assert.match(result.reason.message, EXPECTED_FAILURE);
    }
    for (const id of this.host.sessions.sessionIds()) this.host.tabs.destroyBrowserView(id);
    await this.host.settle();
    this.checkSettled();
    assert.deepEqual([this.host.browserViews.size, this.host.children.length, this.host.mirror.size], [0, 0, 0]);
  }

  private step(): void {
    const { host } = this;
    const { tabs } = host;
    const id = `${this.pick(['a', 'b', 'c'])}${this.generation}`;
    // Existing tabs are listed twice and a made-up id once: with two tabs the made-up one comes up
    // in one pick out of five, with no tabs it is the sole choice.
    const tab = this.pick([...host.sessions.tabIds(id), ...host.sessions.tabIds(id), `${id}#t99`]);
    const url = this.pick(URLS);
    const source = this.pick(SOURCES);
    // The weights add up to 72, so "settle one" with 12 is drawn one time in six. Random arguments
    // inside a closure are drawn when that operation runs.
    const operations: [weight: number, name: string, run: () => unknown][] = [
      [3, 'create', () => tabs.createBrowserView(id, url)],
      [8, 'add', () => tabs.addTab(id, url, source)],
      [6, 'remove', () => tabs.removeTab(id, tab)],
      [8, 'activate', () => tabs.setActiveTab(id, tab, source)],
      [2, 'reorder', () => tabs.reorderTab(id, tab, Math.floor(this.random() * 6) - 1)],
      [3, 'restore', () => tabs.restoreTabs(id, { tabs: URLS.map((saved) => ({ url: saved })), active: 1 })],
      [2, 'hibernate', () => tabs.hibernateBrowserSession(id)],
      [2, 'destroy', () => tabs.destroyBrowserView(id)],
      [1, 'delete', () => this.deleteForGood(id)],
      [3, 'show', () => host.sessions.hasSession(id) && host.show(id)],
      [2, 'operate', () => (host.operating.delete(id) ? null : host.operating.add(id))],
      [3, 'popup', () => this.popup(id, tab)],
      [5, 'crash', () => host.pageEvent(tab, 'render-process-gone', undefined)],
      [4, 'close itself', () => host.pageEvent(tab, 'destroyed', undefined)],
      [6, 'load', () => this.load(tab, url)],
      [2, 'make room', () => host.governor.evictToAdmit()],
      [12, 'settle one', () => host.tasks.splice(Math.floor(this.random() * host.tasks.length), 1)[0]?.()],
    ];
    // Walks down the weights until the draw is used up. A draw of 0.1 gives 7.2: "create" takes 3
    // and leaves 4.2, "add" takes 8 and goes below zero, so "add" is chosen.
    let choice = this.random() * operations.reduce((total, [weight]) => total + weight, 0);
    const [, name, run] = operations.find(([weight]) => {
      choice -= weight;
      return choice < 0;
    })!;
    // Noted before the operation runs, so that one which throws is still the last entry of the
    // failure report.
    this.steps.push(`${name} ${id} ${tab} ${url} ${source}${this.failureRate ? ' failing' : ''}`);
    // An error thrown here directly is not compared with the expected messages; it ends the run as
    // a failure.
    const result = run();
    if (result instanceof Promise) this.results.push(Promise.allSettled([result]).then(([outcome]) => outcome));
  }

  private deleteForGood(id: string): unknown {
    // The other two sessions of the old generation stay alive but get no more operations. The
    // checks still cover them, and run() destroys them at the end.
    this.generation += 1;
    return this.host.tabs.destroyBrowserView(id, true);
  }

  private popup(sessionId: string, sourceTabId: string): void {
    const openerWebContents = this.host.browserViews.get(sourceTabId)?.webContents;
    if (!openerWebContents) return;
    const details = { url: 'https://popup/', disposition: this.pick(['background-tab', 'foreground-tab']) };
    const answer = this.host.popups.create({ details, openerWebContents, sessionId, sourceTabId });
    if (answer.action === 'allow') answer.createWindow({});
  }

  /**
   * Commit and first frame are drawn independently, so about one load in five (0.3 × 0.7) reports
   * a frame without a commit.
   */
  private load(tab: string, url: string): void {
    this.host.pageEvent(tab, 'did-start-navigation', { url });
    if (this.random() < 0.7) this.host.pageEvent(tab, 'did-navigate', { url });
    if (this.random() < 0.7) this.host.pageEvent(tab, 'first-frame', undefined);
  }

  /** Holds between any two steps, whatever is still under way. */
  private checkAlways(): void {
    const { host } = this;
    const pending = host.lifecycle.pendingViews();
    for (const id of host.sessions.sessionIds()) {
      const tabs = host.sessions.tabIds(id);
      assert.equal(new Set(tabs).size, tabs.length);
      // A listed session without tabs fails here as well, since its count would be 0.
      assert.equal(tabs.filter((tab) => tab === host.sessions.activeTabId(id)).length, 1, `one active tab in ${id}`);
    }
    for (const [index, view] of host.views.entries()) {
      const owners = [...host.browserViews].filter(([, registered]) => registered === view).map(([tab]) => tab);
      // A view is either registered under a tab or pending in the lifecycle; being in both counts
      // as two places and fails.
      const places = owners.length + (pending.includes(view) ? 1 : 0);
      // With a page the view needs exactly one place. Without one it may have none or one: "places
      // && 1" leaves 0 as it is and turns 2 into 1, which then differs.
      assert.equal(
        places,
        view.webContents ? 1 : places && 1,
        `view ${index} belongs to ${owners} and ${places} in all`,
      );
      for (const tab of owners) assert.ok(host.sessions.tabIds(sessionOf(tab)).includes(tab), `${tab} has a view only`);
      if (!places) assert.ok(!host.children.includes(view), `view ${index} is left in the window`);
    }
    // Not with those pending: a popup's page is there before its tab is refused.
    assert.ok(host.browserViews.size <= MAX_TOTAL_VIEWS);

    const shown = host.children.filter((view) => view.visible);
    // With no session in front this is null, so a single visible view is already an error.
    const front = host.foreground && host.browserViews.get(host.sessions.activeTabId(host.foreground) ?? '');
    assert.deepEqual(shown.filter((view) => view !== front).length, 0, 'only the tab in front is seen');
    const permitted = host.foreground && host.presentation.snapshot(host.foreground).nativeVisible;
    assert.ok(!permitted || shown.length === 1, 'a tab that counts as shown is seen');
  }

  /** Holds once nothing is under way: every copy and every note agrees with the topology. */
  private checkSettled(): void {
    const { host } = this;
    const tabs = host.sessions.sessionIds().flatMap((id) => host.sessions.tabIds(id));
    for (const id of host.sessions.sessionIds()) {
      if (!host.mirror.has(id)) {
        // It was put to sleep while it was being created, and is told of when it is first activated.
        assert.ok(!host.sessions.tabIds(id).some((tab) => host.browserViews.has(tab)));
        continue;
      }
      assert.deepEqual(host.mirror.get(id)?.tabs, host.sessions.tabIds(id), 'the runtime knows the tabs');
      // The latest state sent for this session is the one the UI still shows; earlier ones may be
      // out of date.
      const strip = host.sent.findLast(({ type, payload }) => type === 'tabs.state' && payload.id === id)!.payload;
      const told = (strip.tabs as { tabId: string }[]).map((entry) => entry.tabId);
      // The strip names its active tab by index, so the index is turned back into an id before
      // comparing.
      assert.deepEqual([told, told[strip.active as number]], [host.sessions.tabIds(id), host.sessions.activeTabId(id)]);
    }
    assert.deepEqual(new Map([...host.registered].sort()), new Map([...host.browserViews].sort()));
    assert.equal(host.lifecycle.pendingViews().length, 0);
    for (const tab of host.browserViews.keys()) {
      const epoch = host.presentation.tabSnapshot(sessionOf(tab), tab)?.epoch;
      assert.equal(epoch, host.viewEpochById.get(tab), `events of ${tab} are heard`);
    }
    const { faviconByView, lastUrlByView, viewCrashTimes, viewEpochById, documentRevisionByView } = host;
    const notes = { faviconByView, lastUrlByView, viewCrashTimes, viewEpochById, documentRevisionByView };
    for (const [name, map] of Object.entries(notes)) {
      // A tab without a view may keep its notes, but a tab that is gone from its session may not.
      for (const tab of map.keys()) assert.ok(tabs.includes(tab), `${name} still holds ${tab}`);
    }
    assert.equal(host.recoveringSessions.size, 0);
  }

  private pick<Item>(items: readonly Item[]): Item {
    // Needs a list with at least one item; an empty one would give undefined despite the declared
    // type.
    return items[Math.floor(this.random() * items.length)]!;
  }
}

test('random sequences of tab operations keep every tab and view accounted for', async (context) => {
  const given = process.env.MODEL_SEED;
  const first = given ? Number(given) : Math.floor(Math.random() * 2 ** 31);
  context.diagnostic(`MODEL_SEED=${first}`);
  // A given seed is run once; otherwise 300 seeds in a row are tried, beginning with the one
  // reported above.
  for (let seed = first; seed < first + (given ? 1 : RUNS); seed += 1) {
    const sequence = new Sequence(randomOf(seed));
    try {
      await sequence.run();
    } catch (error) {
      const { message, stack } = error as Error;
      throw new Error(`MODEL_SEED=${seed}: ${message}\n${stack}\nafter\n  ${sequence.steps.join('\n  ')}`);
    }
  }
});
