/*
 * Measures how long an observation takes, how that time grows with the page, and how long it
 * blocks the event loop. A child process asks for the observations, while the bare protocol calls
 * and a second browser give the times to compare with. Two ordinary pages are measured over many
 * rounds with all three sides, then two large ones by the agent alone. The agent runs in this
 * process, which is why its pauses can be measured here.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { chromium } from 'playwright-core';
import { findChromium } from '../../../src/engine/chromium/start/browser-process.js';
import { median } from '../../bench/median.js';
import { time } from '../../bench/time.js';
import { startSite } from '../../harness/site.js';
import { type Agent, startAgent } from '../agent.js';
import type { Look, Seen } from './onlooker.js';

const ROUNDS = 9;
/** Rounds before them: all sides are quicker once their code is warm, as it is in a shell that runs for days. */
const WARM_UP = 9;

/** Of the pages that show how an observation grows. */
const SIZES = [10_000, 100_000];

const repeat = (count: number, make: (at: number) => string) =>
  Array.from({ length: count }, (_, at) => make(at)).join('');
/**
 * A chapter has six nodes: heading, paragraph and link, each with one text. SIZES are therefore
 * divided by 6; a fraction is cut off, so 10,000 gives 1666 chapters with 9996 nodes.
 */
const chapters = (count: number, sentences: number) =>
  repeat(
    count,
    (at) =>
      `<h2 id="s${at}">Chapter ${at}</h2><p>${'Some words that nobody reads. '.repeat(sentences)}<a href="#s${at}">more</a></p>`,
  );
const PAGES: Record<string, string> = {
  'an application': `<nav>${repeat(60, (at) => `<a href="/${at}">Place ${at}</a>`)}</nav><table>${repeat(
    150,
    (at) =>
      `<tr><td><input type="checkbox"><td>Order ${at}<td>${at * 7}<td><button>Open</button><button>Delete</button></tr>`,
  )}</table>`,
  'a long document': chapters(1500, 8),
};

/** What the agent waits for a look at a page, against what such a look can't do without. */
export async function run(report: (line: string) => void): Promise<void> {
  // The position in this list is the path of the page: the named pages come first, and the sizes
  // follow at an offset of their count.
  const pages = [...Object.values(PAGES), ...SIZES.map((nodes) => chapters(nodes / 6, 2))];
  const site = await startSite(
    Object.fromEntries(pages.map((page, at) => [`/${at}`, `<!doctype html><title>Page</title>${page}`])),
  );
  const agent = await startAgent();
  const { look, leave } = startOnlooker(agent);
  const browser = await chromium.launch({ executablePath: findChromium(process.env) });
  const other = await browser.newPage();
  await agent.run('newTab', 's', { url: site.url('/0') });
  for (const [at, what] of Object.keys(PAGES).entries()) {
    const url = site.url(`/${at}`);
    await agent.run('navigate', 's', { url });
    await other.goto(url, { waitUntil: 'networkidle' });
    const { client } = agent.runtime.workbenches.get('s')!;
    const times = { observe: [] as number[], bare: [] as number[], other: [] as number[] };
    // The three sides take turns within a round, so a slow spell of the machine does not fall on
    // one of them alone.
    for (let round = 0; round < WARM_UP + ROUNDS; round += 1) {
      times.observe.push(await look());
      times.bare.push(
        await time(async () => {
          // Each call waits for the one before it, so the time is the sum of the three.
          await client.send('Runtime.evaluate', { expression: 'document.body.innerText', returnByValue: true });
          await client.send('Accessibility.getFullAXTree');
          await client.send('DOMSnapshot.captureSnapshot', { computedStyles: ['display'], includePaintOrder: true });
        }),
      );
      times.other.push(await time(() => other.locator('body').ariaSnapshot()));
    }
    const warm = (all: number[]) => median(all.slice(WARM_UP));
    const [own, bare, theirs] = [warm(times.observe), warm(times.bare), warm(times.other)];
    report(
      `observe ${what}: ${own.toFixed(0)} ms, the bare protocol calls one after the other ${bare.toFixed(0)} ms, ratio ` +
        `${(own / bare).toFixed(2)} (at most 1.0); playwright-core's ariaSnapshot ${theirs.toFixed(0)} ms, ratio ` +
        `${(own / theirs).toFixed(1)} (to come down to 2)`,
    );
  }
  await browser.close();
  // Time per node at the size before; zero means that there is none yet, and the first report
  // leaves out the growth.
  let smaller = 0;
  for (const [at, nodes] of SIZES.entries()) {
    await agent.run('navigate', 's', { url: site.url(`/${Object.keys(PAGES).length + at}`) });
    await agent.run('settle', 's');
    // Not timed, so that the measured look is not the first one at this page.
    await look();
    const pauses = monitorEventLoopDelay({ resolution: 1 });
    pauses.enable();
    const took = await look();
    pauses.disable();
    // For example, 100 ms for 10,000 nodes and 1500 ms for 100,000 are 0.01 and 0.015 ms a node,
    // which is reported as 1.5.
    const growth = smaller ? `, ${(took / nodes / smaller).toFixed(1)} times as long for each node (1 is linear)` : '';
    smaller = took / nodes;
    report(
      `observe ${nodes} nodes: ${took.toFixed(0)} ms${growth}; the longest pause of the shell ${(pauses.max / 1e6).toFixed(0)} ` +
        'ms (at most 20)',
    );
  }
  // The open channel to the child would keep this process from ending.
  leave();
  await agent.stop();
  await site.close();
}

/** Asks for observations from another process: to read a long answer would be a pause of this one. */
function startOnlooker({ url, token }: Agent) {
  const onlooker = fork(new URL('onlooker.js', import.meta.url));
  const look = async () => {
    onlooker.send({ url, token, id: 's' } satisfies Look);
    // Answers carry nothing that ties them to a request, so only one look may be under way at a
    // time.
    const [{ status, took }] = (await once(onlooker, 'message')) as [Seen];
    // A failed observation may be a quick one, and its time would make the result look better.
    if (status !== 200) throw new Error(`The observation failed: ${status}`);
    return took;
  };
  return { look, leave: () => onlooker.disconnect() };
}
