/*
 * Times how long the agent takes to fill in form fields and how long playwright-core takes, and
 * reports the medians of both with their ratio. Both work on the same served page and get the same
 * texts, first one field at a time and then a whole form at once. On either side the check of what
 * a field holds lies within the measured time, and a mismatch ends the run with an error. The runs
 * alternate and are awaited one after the other, so the two tools do not type at the same time.
 */
import { chromium } from 'playwright-core';
import { findChromium } from '../../../src/engine/chromium/start/browser-process.js';
import { median } from '../../bench/median.js';
import { time } from '../../bench/time.js';
import { startSite } from '../../harness/site.js';
import { startAgent } from '../agent.js';
import { formPages } from './form-pages.js';

const ROUNDS = 60;
const FORMS = 5;
const FIELDS = 30;

/** What it takes to fill in a field and to read back what it holds, against another tool that drives the same Chromium. */
export async function run(report: (line: string) => void): Promise<void> {
  const site = await startSite(formPages);
  const agent = await startAgent();
  // Nobody watches, so nothing has to be slow enough to be followed.
  agent.runtime.operatingVisuals = false;
  const browser = await chromium.launch({ executablePath: findChromium(process.env) });
  const page = await browser.newPage();
  const url = site.url('/form');
  await page.goto(url);
  await agent.run('newTab', 's', { url });
  await agent.run('settle', 's');
  const { elements } = await agent.run('observe', 's');
  // The ids count from 1, field-1 to field-30. Indexes are looked up once and stay in use for the
  // whole run; an id that was not observed throws here, before anything is timed.
  const fields = Array.from({ length: FIELDS }, (_, at) => `field-${at + 1}`).map((id) => ({
    id,
    index: elements.find((element: { attributes: { id?: string } }) => element.attributes.id === id).index,
  }));

  const fillTheirs = async (id: string, text: string) => {
    const field = page.locator(`#${id}`);
    await field.fill(text);
    if ((await field.inputValue()) !== text) throw new Error(`${id} holds something else`);
  };
  // A readback without valueMatches, as when it was skipped, counts as a failure too.
  const assertFilled = ({ readback }: { readback: { valueMatches?: boolean } }) => {
    if (!readback.valueMatches) throw new Error('A field holds something else');
  };
  const compare = (what: string, ours: number[], others: number[]) => {
    const [own, theirs] = [median(ours), median(others)];
    const ratio = (own / theirs).toFixed(2);
    report(
      `${what}: ${own.toFixed(1)} ms, playwright-core's fill ${theirs.toFixed(1)} ms, ratio ${ratio} (at most 1.0)`,
    );
  };

  const one = { ours: [] as number[], theirs: [] as number[] };
  for (let round = 0; round < ROUNDS; round += 1) {
    // With 60 rounds over 30 fields, round 30 comes back to field-1. The round number in the text
    // makes the second fill a real change.
    const { id, index } = fields[round % FIELDS]!;
    const text = `Some words, ${round}`;
    // The agent's list of elements stays, or each round would begin with a look at the page.
    const request = { index, text, fast: true, preserveSelectorMap: true };
    one.ours.push(await time(async () => assertFilled(await agent.run('type', 's', request))));
    one.theirs.push(await time(() => fillTheirs(id, text)));
  }
  compare('fill in a field', one.ours, one.theirs);

  const all = { ours: [] as number[], theirs: [] as number[] };
  for (let round = 0; round < FORMS; round += 1) {
    // The spread keeps id and index, so one list serves both tools: fillForm takes it whole, while
    // fillTheirs goes through it field by field.
    const texts = fields.map((field) => ({ ...field, text: `${field.id} in round ${round}`, typingMode: 'fast' }));
    all.ours.push(
      await time(async () => {
        const filled = await agent.run('fillForm', 's', { fields: texts });
        for (const field of filled.fields) assertFilled(field);
      }),
    );
    all.theirs.push(
      await time(async () => {
        for (const { id, text } of texts) await fillTheirs(id, text);
      }),
    );
  }
  compare(`fill in ${FIELDS} fields, and look at the page afterwards`, all.ours, all.theirs);
  await browser.close();
  await agent.stop();
  await site.close();
}
