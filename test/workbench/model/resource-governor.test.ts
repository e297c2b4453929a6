/*
 * Checks which live views are given up, and when: on admission of a new view, after idle time, and
 * under memory pressure. `governorOf` builds a governor over a fake set of views with a fixed
 * clock, a fixed memory reading and a timer that is fired by hand. Evicting removes a view from
 * that set and records its id with the reason, so a test sets up views, calls `evictToAdmit` or
 * `tick`, and compares the record. `tick` works only after `start`, which registers the timer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  BrowserResourceGovernor,
  defaultLiveViewBudget,
  defaultMemoryBudgetMB,
  type ResourceGovernorOptions,
} from '../../../src/workbench/model/index.js';

const GIB = 2 ** 30;

interface Setting {
  env?: Record<string, string>;
  /**
   * `at` is the time of the last touch, and without it the view is never touched. `kept` makes
   * `canEvict` say no, whereas `refuses` lets the eviction be tried and then fail.
   */
  views?: Record<string, { at?: number; inactive?: boolean; kept?: boolean; refuses?: boolean }>;
  now?: number;
  options?: Partial<ResourceGovernorOptions>;
}

function governorOf({ env = {}, views = {}, now = 100_000, options = {} }: Setting) {
  const live = new Set(Object.keys(views));
  const evicted: string[] = [];
  const log: string[] = [];
  const timers: (() => void)[] = [];
  let cleared = 0;
  const governor = new BrowserResourceGovernor({
    getLiveViewIds: () => live.keys(),
    getRetentionClass: (id) => (views[id]?.inactive ? 'inactive' : 'background-active'),
    canEvict: (id) => !views[id]?.kept,
    evict: (id, reason) => {
      if (views[id]?.refuses) return false;
      evicted.push(`${id} ${reason}`);
      // `delete` returns true for a live view, which tells the governor that the eviction worked.
      return live.delete(id);
    },
    getTotalRssMB: () => 0,
    getTotalMemoryBytes: () => 16 * GIB,
    log: (line) => log.push(line),
    now: () => now,
    // `push` returns the new length, so the first timer handle is 1.
    setInterval: (tick) => timers.push(tick),
    clearInterval: () => {
      cleared += 1;
    },
    env,
    platform: 'linux',
    ...options,
  });
  for (const [id, { at }] of Object.entries(views)) if (at !== undefined) governor.touch(id, 'created', at);
  // `cleared` is a function because a plain number would be copied here, before any `stop` has
  // run.
  return { governor, evicted, log, timers, tick: () => timers[0]!(), cleared: () => cleared };
}

test('defaults follow the machine', () => {
  // The memory budget is a quarter of the machine's memory up to 3072 MB: 10 GiB gives 2560, and
  // 16 GiB would give 4096 but is capped.
  const budgets = [4, 8, 10, 16, 32, 64, 128].map((gib) => [
    defaultLiveViewBudget(gib * GIB),
    defaultMemoryBudgetMB(gib * GIB),
  ]);
  assert.deepEqual(budgets, [
    [4, 1024],
    [4, 2048],
    [4, 2560],
    [6, 3072],
    [8, 3072],
    [10, 3072],
    [10, 3072],
  ]);
  // An unusable reading gives the same budgets as a 16 GiB machine.
  for (const unknown of [0, -1, Number.NaN, Number.POSITIVE_INFINITY]) {
    assert.deepEqual([defaultLiveViewBudget(unknown), defaultMemoryBudgetMB(unknown)], [6, 3072]);
  }
});

test('settings come from the environment, with floors', () => {
  const ttl = 'QUOR_VIEW_IDLE_TTL_MS';
  const inactive = 'QUOR_INACTIVE_VIEW_IDLE_TTL_MS';
  const background = 'QUOR_BACKGROUND_ACTIVE_VIEW_IDLE_TTL_MS';
  // Expected values are the view budget, then the inactive, background-active and idle times. The
  // general time caps the inactive one, so 90000 becomes 45000 in the second case. A time that is
  // too low is raised to 30000, while 'x' falls back to the default.
  for (const [env, expected] of [
    [{}, [6, 60_000, 300_000, 300_000]],
    [{ [ttl]: '45000', [inactive]: '90000' }, [6, 45_000, 45_000, 45_000]],
    [{ [ttl]: '20000' }, [6, 30_000, 30_000, 30_000]],
    [{ [ttl]: 'x', [inactive]: '90000', [background]: '-1' }, [6, 90_000, 30_000, 30_000]],
    [{ QUOR_LIVE_VIEW_BUDGET: '1' }, [2, 60_000, 300_000, 300_000]],
    [{ QUOR_LIVE_VIEW_BUDGET: '0' }, [6, 60_000, 300_000, 300_000]],
  ] as const) {
    const { governor: it } = governorOf({ env });
    assert.deepEqual([it.liveViewBudget, it.inactiveTtlMs, it.backgroundActiveTtlMs, it.idleTtlMs], expected);
  }
  const pressure = (platform: string, value?: string) =>
    governorOf({ env: value === undefined ? {} : { QUOR_MEM_GOVERNOR: value }, options: { platform } }).governor
      .pressureEnabled;
  assert.deepEqual(
    [pressure('linux'), pressure('linux', '0'), pressure('darwin'), pressure('darwin', '1'), pressure('darwin', '')],
    [true, false, false, true, true],
  );
});

test('admission gives up inactive views first, then the oldest, and never a protected one', () => {
  // With a budget of 2, admission has to get down to one live view to make room, so three
  // untouched views lose two. A view that refuses is passed over for the next, and if all are kept
  // the count stays above that.
  const env = { QUOR_LIVE_VIEW_BUDGET: '2' };
  for (const [views, evicted] of [
    [{ a: { at: 90_000 } }, []],
    [{ a: { at: 90_000 }, b: { at: 80_000 } }, ['b admit']],
    [{ a: { at: 70_000 }, b: { at: 90_000, inactive: true } }, ['b admit']],
    [{ a: { at: 1, kept: true }, b: { at: 2 } }, ['b admit']],
    [{ a: { at: 1, refuses: true }, b: { at: 2 }, c: { at: 3 } }, ['b admit', 'c admit']],
    [{ a: {}, b: {}, c: {} }, ['a admit', 'b admit']],
    [{ a: { kept: true }, b: { kept: true } }, []],
  ] as const) {
    const it = governorOf({ env, views });
    assert.equal(it.governor.evictToAdmit(), evicted.length);
    assert.deepEqual(it.evicted, evicted);
  }
});

test('a touch keeps its view for a while', () => {
  const { governor } = governorOf({ views: { a: { inactive: true } } });
  governor.touch('a', 'tab-deactivated', 70_000);
  // Eligible at 70,000 + 60,000 = 130,000, which is 30,000 ms after the fixed clock's 100,000.
  assert.deepEqual(governor.resourceState('a'), {
    lastTouchAt: 70_000,
    lastTouchReason: 'tab-deactivated',
    retentionClass: 'inactive',
    ttlMs: 60_000,
    eligibleAt: 130_000,
    remainingMs: 30_000,
  });
  assert.equal(governor.isWithinKeepalive('a'), false);
  // A number in place of the reason is taken as the time. The touch is then 14,999 ms old, recent
  // enough for the keepalive.
  governor.touch('a', 85_001);
  assert.equal(governor.resourceState('a').lastTouchReason, 'legacy');
  assert.equal(governor.isWithinKeepalive('a'), true);
  governor.touch('a');
  assert.equal(governor.resourceState('a').lastTouchReason, 'unspecified');
  governor.forget('a');
  assert.equal(governor.isWithinKeepalive('a'), false);
  assert.equal(governor.resourceState('a').lastTouchReason, 'unknown');
});

test('a tick gives up views whose idle time has run out', () => {
  const it = governorOf({
    now: 200_000,
    views: {
      inactive: { at: 100_000, inactive: true },
      background: { at: 100_000 },
      kept: { at: 0, inactive: true, kept: true },
    },
  });
  it.governor.start();
  it.governor.start();
  assert.equal(it.timers.length, 1);
  it.tick();
  // Both candidates have been idle for 100,000 ms. That exceeds the 60,000 of an inactive view but
  // not the 300,000 of a background one, and 'kept' may not be evicted at all.
  assert.deepEqual(it.evicted, ['inactive idle']);
  it.governor.stop();
  it.governor.stop();
  assert.equal(it.cleared(), 1);
});

test('memory pressure gives up the oldest views until the estimate is below the budget', () => {
  const views = { a: { at: 70_000 }, b: { at: 80_000 }, c: { at: 90_000 } };
  const env = { QUOR_MEM_BUDGET_MB: '1000', QUOR_MEM_GOVERNOR: '1' };
  // The reading stays at 1200 MB whatever is evicted, so the governor cannot learn from it that
  // two evictions were enough.
  const it = governorOf({ env, views, options: { platform: 'darwin', getTotalRssMB: () => 1200 } });
  it.governor.start();
  assert.equal(
    it.log[0],
    'view governor ON: liveBudget=6 idleTTL=300000ms inactiveTTL=60000ms backgroundActiveTTL=300000ms memBudget=1000MB pressure=on',
  );
  it.tick();
  assert.deepEqual(it.evicted, ['a pressure', 'b pressure']);
  assert.equal(it.log.at(-1), 'pressure governor: RSS=1200MB > budget 1000MB — evicted 2 view(s)');

  // On this platform pressure is off unless the environment turns it on, so even 10,000 MB evicts
  // nothing.
  const off = governorOf({ views, options: { platform: 'darwin', getTotalRssMB: () => 10_000 } });
  off.governor.start();
  off.tick();
  assert.deepEqual(off.evicted, []);
});

test('a failing tick is logged and the next one runs', () => {
  let fails = true;
  const getTotalRssMB = () => {
    if (fails) throw new Error('no metrics');
    return 10_000;
  };
  const it = governorOf({ views: { a: { at: 99_000 } }, options: { getTotalRssMB } });
  it.governor.start();
  it.tick();
  assert.equal(it.log.at(-1), 'view governor tick failed: no metrics');
  fails = false;
  it.tick();
  // The last touch was only 1,000 ms ago, so idle time cannot be the cause; the reading of 10,000
  // MB is far above the default budget of 3072.
  assert.deepEqual(it.evicted, ['a pressure']);
});

test('the timer does not keep the process alive', () => {
  // An explicit undefined overrides the fakes, because `options` is spread last, and the governor
  // uses real timers.
  const { governor } = governorOf({ options: { setInterval: undefined, clearInterval: undefined } });
  // Node lists only the timers that keep the event loop alive, so an unreferenced interval must
  // leave this count unchanged. Comparing with the count before allows for timers of the test
  // runner.
  const before = process.getActiveResourcesInfo().filter((name) => name === 'Timeout').length;
  governor.start();
  assert.equal(process.getActiveResourcesInfo().filter((name) => name === 'Timeout').length, before);
  governor.stop();
});
