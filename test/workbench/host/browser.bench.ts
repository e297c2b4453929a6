/*
 * Measures how long tabs take to open and to switch, what they hold in memory and how long live
 * tiles stall, mostly against bare views in the same window. `run` starts one site and one browser
 * for all four measurements and hands each result to `report` as a line of text. Their order
 * matters: `measureOpening` leaves its session to `measureSwitching`, which destroys it so that
 * `measureMemory` can wait for an empty start.
 */
import type { WebContents } from '../../../src/engine/contract.js';
import { median } from '../../bench/median.js';
import { addView } from '../../harness/engine.js';
import { type Site, startSite } from '../../harness/site.js';
import { longestStall } from '../../shell/stall.js';
import { type RunningBrowser, startBrowser, until } from './running-browser.js';

const ROUNDS = 4;
const TURNS = 8;
const TABS = 10;
const FRAME_MS = 1000 / 60;
const id = 'bench';
const PANE = { x: 0, y: 0, width: 800, height: 600 };
const PAGE = '<!doctype html><title>Page</title><body style="font:16px sans-serif">A page with a few words.</body>';
/**
 * The first callback runs before its frame is drawn. Only the second one, a frame later, tells
 * that the first frame has been through.
 */
const DRAWN = 'new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(() => done(1))))';
/** On the clock that all processes share. */
const FIRST_PAINT = `new Promise((done) => new PerformanceObserver((list) => {
  done(performance.timeOrigin + list.getEntries()[0].startTime);
}).observe({ type: 'paint', buffered: true }))`;

/**
 * `performance.now()` alone counts from the start of its own process. With `timeOrigin` added, the
 * figure can be compared with the one that `FIRST_PAINT` brings back from a page.
 */
const now = () => performance.timeOrigin + performance.now();
/** Never in step with the frames, or all figures of one kind could be a whole frame more than those of the other. */
const pause = () => new Promise((resolve) => setTimeout(resolve, 60 + Math.random() * FRAME_MS));

/** What tabs cost above bare native views of the same engine, in the same window. */
export async function run(report: (line: string) => void): Promise<void> {
  // None must go to make room.
  process.env.QUOR_LIVE_VIEW_BUDGET = '40';
  const site = await startSite({ '/': PAGE });
  const browser = await startBrowser();
  // Medians keep one slow round from deciding the result. The limit is printed beside the ratio
  // and nothing is thrown when it is passed: 26 ms against 20 ms gives 1.30.
  const compare = (name: string, ours: number[], theirs: number[], limit: number) =>
    report(
      `${name}: ${median(ours).toFixed(0)} ms, a bare frame ${median(theirs).toFixed(0)} ms, ` +
        `ratio ${(median(ours) / median(theirs)).toFixed(2)} (at most ${limit})`,
    );
  try {
    const opening = await measureOpening(browser, site);
    compare('opening a tab to its reveal', opening.ours, opening.theirs, 1.3);
    const switching = await measureSwitching(browser, site);
    compare('switching to a live tab', switching.ours, switching.theirs, 1.3);
    const [tabs, frames] = await measureMemory(browser, site);
    report(
      `${TABS} hidden tabs: ${tabs.toFixed(0)} MB, ${TABS} hidden bare frames ${frames.toFixed(0)} MB, ` +
        `ratio ${(tabs / frames).toFixed(2)} (at most 1.1)`,
    );
    const stall = await measureTiles(browser, site);
    report(`${TABS} live tiles, moved and captured: longest pause ${stall.toFixed(1)} ms (at most 10)`);
  } finally {
    await browser.stop();
    await site.close();
  }
}

async function measureOpening({ ask, engine, lastEvent, state }: RunningBrowser, site: Site) {
  const ours: number[] = [];
  const theirs: number[] = [];
  await ask('quor:browser:create', { id, url: site.url('/') });
  ask('quor:browser:present', { id, rect: PANE });
  for (let turn = 0; turn < ROUNDS * TURNS; turn += 1) {
    // The clock starts before the request, so creating the view, loading the page and revealing it
    // all count.
    const asked = now();
    const { tabId } = await ask('quor:browser:newTab', { id, url: site.url('/') });
    await until('the tab is shown', () => {
      const { activeTabId, nativeVisible } = lastEvent('presentation.state')!;
      return activeTabId === tabId && nativeVisible;
    });
    ours.push(now() - asked);
    // Each turn must start with the same single tab; otherwise the later ones would be measured
    // among ever more pages.
    await ask('quor:browser:closeTab', { id, tabId });
    await pause();

    // A bare view follows each tab at once, so that a machine growing slower or faster weighs on
    // both sides alike.
    const started = now();
    const { page } = addView(engine, state.window!, [0, 0, PANE.width, PANE.height], bareView());
    page.loadURL(site.url('/'));
    // The observer is buffered and therefore also reports a paint that came before the script ran.
    // The result is a point in time, from which `started` is taken.
    theirs.push(((await page.executeJavaScript(FIRST_PAINT)) as number) - started);
    page.close();
    await pause();
  }
  return { ours, theirs };
}

async function measureSwitching({ ask, engine, host, state }: RunningBrowser, site: Site) {
  const ours: number[] = [];
  const theirs: number[] = [];
  const { tabId } = await ask('quor:browser:newTab', { id, url: site.url('/') });
  // The first tab of a session bears the session's own id, so `id` stands for a tab here.
  const tabs = [id, tabId!];
  const views = tabs.map(() => addView(engine, state.window!, [0, 0, PANE.width, PANE.height], bareView()));
  await Promise.all(views.map(({ page }) => page.loadURL(site.url('/'))));
  // The script runs in the page that is to appear, and its two frames end the measurement. `pause`
  // comes after the figure is taken and isn't part of it.
  const measure = async (times: number[], page: WebContents, show: () => void) => {
    const asked = now();
    show();
    await page.executeJavaScript(DRAWN);
    times.push(now() - asked);
    await pause();
  };
  for (let round = 0; round < ROUNDS; round += 1) {
    // Both kinds lie in the same window and place, so the bare views must be hidden while the tabs
    // are measured, and the tabs afterwards.
    for (const { view } of views) view.setVisible(false);
    ask('quor:browser:present', { id, rect: PANE });
    for (let turn = 0; turn < TURNS; turn += 1) {
      // The turns alternate between the two tabs, so that each one asks for the tab that isn't in
      // front.
      const next = tabs[turn % 2]!;
      await measure(ours, host.livePage(next)!, () => ask('quor:browser:switchTab', { id, tabId: next }));
    }
    ask('quor:browser:hideAll', { reason: 'overlay' });
    for (let turn = 0; turn < TURNS; turn += 1) {
      // With both views hidden at first, turn 0 shows the second and turn 1 the first. The other
      // one is hidden before, so the two are never seen together.
      const [next, other] = turn % 2 ? [views[0]!, views[1]!] : [views[1]!, views[0]!];
      await measure(theirs, next.page, () => {
        other.view.setVisible(false);
        next.view.setVisible(true);
      });
    }
  }
  for (const { page } of views) page.close();
  await ask('quor:browser:destroy', { id });
  return { ours, theirs };
}

/** What all processes hold more than before, in megabytes. */
async function measureMemory({ ask, engine, host, state }: RunningBrowser, site: Site): Promise<[number, number]> {
  const settled = () => new Promise((resolve) => setTimeout(resolve, 3000));
  // The metrics are in kilobytes for each process, and the division makes megabytes of their sum.
  const total = () => engine.app.getAppMetrics().reduce((sum, { memory }) => sum + memory.workingSetSize, 0) / 1024;
  // Pages still closing would be counted in `empty` and then vanish, which would make the bare
  // views look cheaper.
  await until('every page is gone', () => !host.browserViewLifecycle.pendingViews().length);
  await settled();

  const empty = total();
  const views = Array.from({ length: TABS }, () =>
    addView(engine, state.window!, [0, 0, PANE.width, PANE.height], bareView()),
  );
  await Promise.all(views.map(({ page }) => page.loadURL(site.url('/'))));
  for (const { view } of views) view.setVisible(false);
  await settled();
  const frames = total() - empty;
  for (const { page } of views) page.close();
  await settled();

  // A new start is measured because closed views may leave memory behind in the processes, which
  // must not be charged to the tabs.
  const emptyAgain = total();
  // This session is never presented, so its tabs stay hidden like the bare views.
  for (let tab = 0; tab < TABS; tab += 1) await ask('quor:browser:newTab', { id: `${id}-memory`, url: site.url('/') });
  await until('the pages are there', () =>
    [...host.browserViews.keys()].every((tab) => host.livePage(tab)?.getTitle()),
  );
  await settled();
  return [total() - emptyAgain, frames];
}

/** A board that scrolls with every page live on it, each of which then turns into a still. */
async function measureTiles({ ask, host }: RunningBrowser, site: Site): Promise<number> {
  const ids = Array.from({ length: TABS }, (_, index) => `${id}-tile-${index}`);
  await Promise.all(ids.map((tile) => ask('quor:browser:newTab', { id: tile, url: site.url('/') })));
  await until('the pages are there', () => ids.every((tile) => host.livePage(tile)?.getTitle()));
  // The tiles stand in rows of five. Index 7 lies at x = 2 × 160 = 320 and y = 120, less the
  // distance scrolled.
  const push = (scrolled: number) => {
    const rect = (index: number) => ({ x: (index % 5) * 160, y: Math.floor(index / 5) * 120 - scrolled, width: 150 });
    ask('quor:browser:overviewTiles', {
      tiles: ids.map((tile, index) => ({ id: tile, rect: { ...rect(index), height: 110 } })),
    });
  };
  // The tiles are placed before the watch begins, so putting them up for the first time isn't part
  // of the longest pause.
  push(0);
  await pause();
  return longestStall(async () => {
    // Sixty steps of one pixel, about 16 ms apart, make roughly a second of scrolling.
    for (let scrolled = 0; scrolled < 60; scrolled += 1) {
      push(scrolled);
      await new Promise((resolve) => setTimeout(resolve, 16));
    }
    for (const tile of ids) await ask('quor:browser:captureOverviewThumbnail', { id: tile });
  });
}

function bareView() {
  return { webPreferences: { partition: `persist:quor-browser-${id}` } };
}
