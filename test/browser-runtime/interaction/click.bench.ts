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
  runtime._sleep = async (ms) => {
    waits += await time(() => sleep(ms));
  };
  const entry = runtime.workbenches.get('s')!;
  const clickOwn = async () => {
    await agent.run('observe', 's');
    const { index } = [...entry.selectorMap.items.values()].find(({ text }) => text === 'Buy')!;
    waits = 0;
    return (await time(() => agent.run('click', 's', { index, waitForDownload: false }))) - waits;
  };
  // The other tool has a keyboard for each page. Here a press borrows the window's only one.
  for (const [who, holder] of [
    ['the page', entry.webContents],
    ['another', agent.state.window!.webContents],
  ] as const) {
    holder.focus();
    const own: number[] = [];
    const theirs: number[] = [];
    for (let round = 0; round < ROUNDS; round += 1) {
      own.push(await clickOwn());
      theirs.push(await time(() => page.getByRole('button').click()));
    }
    const [ours, others] = [median(own), median(theirs)];
    report(
      `a click by index beyond its fixed waits, while ${who} has the keyboard: ${ours.toFixed(1)} ms, ` +
        `playwright-core's click ${others.toFixed(1)} ms, ratio ${(ours / others).toFixed(2)} (at most 1)`,
    );
  }
  const request = { expression: 'window.count', returnByValue: true };
  const { result } = await entry.client.send('Runtime.evaluate', request);
  const counts = [result.value, await page.evaluate('window.count')];
  if (counts.some((count) => count !== 2 * ROUNDS)) throw new Error(`${2 * ROUNDS} clicks gave ${counts}`);
  await browser.close();
  await agent.stop();
  await site.close();
}
