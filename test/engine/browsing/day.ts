import assert from 'node:assert/strict';
import type { BrowserWindow } from '../../../src/engine/contract.js';
import { startEngine, type TestEngine } from '../../harness/engine.js';
import { randomOf } from '../../harness/random.js';
import { until } from '../../harness/until.js';
import { type DaySite, startDaySite } from './day-site.js';
import { Desk } from './desk.js';

/** So many steps are under way at once. */
const HANDS = 4;

export interface DayOptions {
  seed: number;
  steps: number;
  /** Each with one or two pages. */
  desks?: number;
}

/** Else it depends on the machine's memory from when on pages of one site share theirs. */
const MOST_PROCESSES = '300';

/** What all who browse share. */
export interface DayPlace {
  engine: TestEngine;
  window: BrowserWindow;
  site: DaySite;
}

/**
 * Random steps over many pages at once. What a step must lead to follows from the list of steps alone; anything else
 * that a page shows, tells or takes along with it fails the day, and the error names the steps.
 */
export async function browse({ seed, steps, desks: count = 20 }: DayOptions): Promise<void> {
  const site = await startDaySite();
  const engine = await startEngine({ switches: { 'renderer-process-limit': MOST_PROCESSES } });
  try {
    const window = new engine.BrowserWindow({ show: false, width: 1000, height: 700 });
    await window.loadURL('data:text/html,<title>window</title>');
    const pageProcesses = () => engine.app.getAppMetrics().filter(({ type }) => type === 'Tab').length;
    const before = pageProcesses();
    const desks = Array.from({ length: count }, (_, index) => {
      return new Desk(index, { engine, window, site }, randomOf(seed * 1000 + index));
    });
    let failure: unknown;
    const work = async (hand: number) => {
      const own = desks.filter((_, index) => index % HANDS === hand);
      for (let step = 0; step < steps / HANDS && !failure; step += 1) {
        const desk = own[step % own.length]!;
        await desk.step().catch((error: Error) => {
          failure ??= new Error(`seed ${seed}, ${steps} steps, ${desk}\n${error.stack}`);
        });
      }
    };
    await Promise.all(Array.from({ length: HANDS }, (_, hand) => work(hand)));
    if (failure) throw failure;
    for (const desk of desks) await desk.check();
    const views = desks.flatMap((desk) => desk.views);
    assert.deepEqual(new Set(window.contentView.children), new Set(views));
    const needed = desks.reduce((total, desk) => total + desk.processes, before);
    assert.ok(pageProcesses() >= needed, `${pageProcesses()} processes, where ${needed} are needed`);
    for (const desk of desks) await desk.clear();
    assert.equal(window.contentView.children.length, 0);
    await until(`no process is left of them`, () => pageProcesses() <= before, pageProcesses);
  } finally {
    await engine.stop();
    await site.close();
  }
}
