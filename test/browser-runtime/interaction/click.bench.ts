/*
 * Times the agent's click by index against playwright-core's click on the same served page and
 * reports the medians with their ratio. The three kinds of click take turns within a round, so a
 * slow spell of the machine falls on all of them. The agent's pauses are measured around the
 * runtime's sleep and taken off its time. The whole series runs once with the keyboard in the page
 * and once with it in the window. At the end the counters in both pages must match the clicks
 * made, so a quick answer without a click fails the run.
 */
import { chromium } from 'playwright-core';
import { findChromium } from '../../../src/engine/chromium/start/browser-process.js';
import { median } from '../../bench/median.js';
import { time } from '../../bench/time.js';
import { startSite } from '../../harness/site.js';
import { PANE } from '../../workbench/host/running-browser.js';
import { startAgent } from '../agent.js';

const ROUNDS = 25;
const PAGE = `<style>body { font-size: 30px }</style>${'<p>Some words</p>'.repeat(100)}
  <button onclick="window.count = (window.count ?? 0) + 1">Buy</button>${'<p>Some words</p>'.repeat(100)}`;

/** From the request to the page's own answer, against another tool that drives the same Chromium. */
export async function run(report: (line: string) => void): Promise<void> {
  const site = await startSite({ '/shop': PAGE });
  const agent = await startAgent();
  const { runtime } = agent;
  Object.assign(runtime, { operatingVisuals: false, postClickSettle: false });
  const browser = await chromium.launch({ executablePath: findChromium(process.env) });
  const page = await browser.newPage({ viewport: PANE });
  await page.goto(site.url('/shop'));
  await agent.run('newTab', 's', { url: site.url('/shop') });
  await agent.run('settle', 's');
  await agent.browser.handlers['quor:browser:present']({ id: 's', rect: PANE, ownerId: 'ui' });

  let waits = 0;
  const { _sleep: sleep } = runtime;
  // A pause counts with the time it really took, not with the ms asked for, because timers may run
  // late and the excess would look like work.
  runtime._sleep = async (ms) => {
    waits += await time(() => sleep(ms));
  };
  const entry = runtime.workbenches.get('s')!;
  const { clickStabilityMaxMs } = runtime;
  const clickOwn = async (waitsUntilStill: boolean) => {
    runtime.clickStabilityMaxMs = waitsUntilStill ? clickStabilityMaxMs : 0;
    await agent.run('observe', 's');
    const { index } = [...entry.selectorMap.items.values()].find(({ text }) => text === 'Buy')!;
    // Set to zero only after the look, so that pauses made while observing are not taken off the
    // click.
    waits = 0;
    // The left side is awaited first, so waits is read when the click has added its last pause.
    return (await time(() => agent.run('click', 's', { index, waitForDownload: false }))) - waits;
  };
  // The other tool has a keyboard for each page. Here a press borrows the window's only one.
  for (const [who, holder] of [
    ['the page', entry.webContents],
    ['another', agent.state.window!.webContents],
  ] as const) {
    holder.focus();
    const own: number[] = [];
    const ownAtOnce: number[] = [];
    const theirs: number[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      own.push(await clickOwn(true));
      theirs.push(await time(() => page.getByRole('button').click()));
      ownAtOnce.push(await clickOwn(false));
    }
    const others = median(theirs);
    const compare = (times: number[]) => `${median(times).toFixed(1)} ms, ratio ${(median(times) / others).toFixed(2)}`;
    // The other tool has to wait for two frames as well, so the first figure compares like with like.
    report(
      `a click by index, while ${who} has the keyboard: beyond the pauses of its pointer ${compare(own)}, beyond the two ` +
        `frames in which the element must stand still too ${compare(ownAtOnce)} (at most 1); playwright-core's click ` +
        `${others.toFixed(1)} ms`,
    );
  }
  const request = { expression: 'window.count', returnByValue: true };
  const { result } = await entry.client.send('Runtime.evaluate', request);
  const counts = [result.value, await page.evaluate('window.count')];
  // Two keyboard holders with 25 rounds each: the agent clicks twice a round, which gives 100, and
  // the other tool once, which gives 50. The lists are compared as the texts "100,50".
  if (`${counts}` !== `${[4 * ROUNDS, 2 * ROUNDS]}`) throw new Error(`${ROUNDS} rounds gave ${counts} clicks`);
  await browser.close();
  await agent.stop();
  await site.close();
}
