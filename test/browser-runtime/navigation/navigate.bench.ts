/*
 * Measures how long navigate takes until the content of a page can be read, side by side with goto
 * of playwright-core in a separate browser. Both load the same addresses in turn, and each
 * measured time includes a check that the content is there, so a tool can't win by returning too
 * early. The medians and their ratio go to the report.
 */
import { chromium } from 'playwright-core';
import { findChromium } from '../../../src/engine/chromium/start/browser-process.js';
import { median } from '../../bench/median.js';
import { time } from '../../bench/time.js';
import { startSite } from '../../harness/site.js';
import { startAgent } from '../agent.js';

const ROUNDS = 15;
const LATE_MS = 800;
/** Brings its content only after a while, as pages do that are built by scripts. */
const LATE = `<ul></ul><script>
  fetch('/list').then((answer) => answer.text()).then((text) => { document.querySelector('ul').innerHTML = text });
</script>`;

/** From the request to a page that can be used, against another tool that drives the same Chromium. */
export async function run(report: (line: string) => void): Promise<void> {
  // The list is held back for LATE_MS, so on /late the load event comes well before the content
  // does.
  const site = await startSite({
    '/late': LATE,
    '/list': (_request, response) => void setTimeout(() => response.end('<li>One</li>'), LATE_MS),
  });
  const agent = await startAgent();
  const browser = await chromium.launch({ executablePath: findChromium(process.env) });
  const page = await browser.newPage();
  // The tab is opened and settled before the clock starts, so its creation is not counted.
  await agent.run('newTab', 's', { url: site.url('/') });
  await agent.run('settle', 's');

  for (const [what, path] of [
    ['a plain page', '/plain'],
    [`a page whose content comes after ${LATE_MS} ms`, '/late'],
  ] as const) {
    const own: number[] = [];
    const theirs: number[] = [];
    // The expression is text because both browsers evaluate it in the page. For /plain it begins
    // with true and holds at once; for /late it needs the one list item.
    const isThere = `${path === '/plain'} || document.querySelectorAll('li').length === 1`;
    for (let round = 0; round < ROUNDS; round += 1) {
      // The round in the query gives each round an address of its own, which both tools then load.
      const url = site.url(`${path}?${round}`);
      own.push(
        await time(async () => {
          await agent.run('navigate', 's', { url });
          const params = { expression: isThere, returnByValue: true };
          const { result } = await agent.run('cdp', 's', { method: 'Runtime.evaluate', params });
          if (!result.value) throw new Error('navigate ended before the content was there');
        }),
      );
      theirs.push(
        await time(async () => {
          // Here networkidle means 500 ms without requests, so on /late goto needs at least about
          // 800 + 500 ms.
          await page.goto(url, { waitUntil: 'networkidle' });
          if (!(await page.evaluate(isThere))) throw new Error('goto ended before the content was there');
        }),
      );
    }
    const [ours, others] = [median(own), median(theirs)];
    // The bounds are printed beside the ratio for the reader. Only missing content throws.
    report(
      `navigate to ${what}: ${ours.toFixed(0)} ms, playwright-core's goto until the network is idle ` +
        `${others.toFixed(0)} ms, ratio ${(ours / others).toFixed(2)} (${path === '/plain' ? 'at most 1.1' : 'below 1'})`,
    );
  }
  await browser.close();
  await agent.stop();
  await site.close();
}
