import { ThinHost } from './thin-host.js';

const SESSIONS = 1000;
const TABS = 20;
const ROUNDS = 300;
const SWITCHES = 50;

async function hostOf(sessionCount: number): Promise<ThinHost> {
  const host = new ThinHost({ maxTotalViews: 2 * SESSIONS, liveViewBudget: 2 * SESSIONS });
  const tabs = Array.from({ length: TABS }, (_, index) => ({ url: `https://${index}/`, title: `Page ${index}` }));
  for (let index = 0; index < sessionCount; index += 1) await host.tabs.restoreTabs(`s${index}`, { tabs });
  return host;
}

/** Microseconds for one switch between two live tabs, projections to the runtime and the UI included. */
function switchTime(host: ThinHost): number {
  const start = performance.now();
  for (let index = 0; index < SWITCHES; index += 1) {
    if (!host.tabs.setActiveTab('s0', index % 2 ? 's0' : 's0#t7', 'user')) throw new Error('The switch was refused');
  }
  host.sent.length = 0;
  return ((performance.now() - start) * 1000) / SWITCHES;
}

export async function run(report: (line: string) => void): Promise<void> {
  const one = await hostOf(1);
  const many = await hostOf(SESSIONS);
  let alone = Number.POSITIVE_INFINITY;
  let among = Number.POSITIVE_INFINITY;
  // By turns, and the best of each: whatever else the machine does only adds.
  for (let round = 0; round < ROUNDS; round += 1) {
    alone = Math.min(alone, switchTime(one));
    among = Math.min(among, switchTime(many));
  }
  report(
    `workbench model: a tab switch among ${SESSIONS} sessions of ${TABS} tabs takes ${(among / alone).toFixed(2)} times ` +
      `as long as with one session (${among.toFixed(0)} µs)`,
  );
}
