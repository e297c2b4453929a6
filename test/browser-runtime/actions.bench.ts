/*
 * Measures how long an action takes over HTTP compared with sending the same kind of command
 * straight to the page. `run` starts a site and an agent, calls `compare` with one tab and again
 * after opening many more, and then times `listTabs` for a short and a long tab list. Figures are
 * medians and go out as text through `report`; no limit is enforced here.
 */
import { Agent as Connections, request } from 'node:http';
import { median } from '../bench/median.js';
import { startSite } from '../harness/site.js';
import { type Agent, startAgent } from './agent.js';

const ROUNDS = 5;
const REQUESTS = 400;
const SESSIONS = 10;
/**
 * With 10 sessions this makes 40 tabs. The tab of `first` is the 41st, which is why the view limit
 * set in `run` adds one.
 */
const TABS_EACH = 4;
const MANY_TABS = 200;

/** What the way through the gates costs, against the shortest way to a page. */
export async function run(report: (line: string) => void): Promise<void> {
  // They open within the seconds for which no page is given up to make room for another.
  process.env.ELECTRON_BROWSER_MAX_VIEWS = String(SESSIONS * TABS_EACH + 1);
  const site = await startSite();
  const agent = await startAgent();
  const ask = keepAsking(agent);
  const open = async (session: string) => {
    await agent.run('newTab', session, { url: site.url('/') });
    // Waits for the page, so that its loading does not run into the figures.
    await agent.run('settle', session);
  };
  await open('first');
  await agent.run('beginControl', 'first', { controlId: 'bench' });
  await compare(agent, ask, 'one tab', report);
  // Goes round the sessions once per tab, so each session has its first tab before one gets a
  // second.
  for (let tab = 0; tab < TABS_EACH; tab += 1) {
    for (let session = 0; session < SESSIONS; session += 1) await open(`session-${session}`);
  }
  await compare(agent, ask, `${SESSIONS * TABS_EACH} more tabs in ${SESSIONS} sessions`, report);

  // These are just ids given to the runtime. Nothing here opens pages for them, so the figure
  // shows the cost of the list itself.
  const tabs = Array.from({ length: MANY_TABS }, (_, index) => `many#t${index}`);
  agent.runtime.syncSessionTabs('many', { tabs, active: 0 });
  const [few, many] = [await time(() => ask('listTabs', 'first')), await time(() => ask('listTabs', 'many'))];
  report(`listTabs over HTTP: ${few.toFixed(2)} ms with 1 tab, ${many.toFixed(2)} ms with ${MANY_TABS}`);
  await agent.stop();
  await site.close();
}

async function compare(agent: Agent, ask: Ask, where: string, report: (line: string) => void): Promise<void> {
  await agent.run('settle', 'first');
  // Needs `first` to be open already. Its client skips HTTP and the action handling, which gives
  // the base figure.
  const { client } = agent.runtime.workbenches.get('first')!;
  const evaluate = { method: 'Runtime.evaluate', params: { expression: '0' } };
  const figures = { bare: [] as number[], nothing: [] as number[], script: [] as number[] };
  // The three kinds take turns within a round, so a machine that slows down for a while affects
  // them alike.
  for (let round = 0; round < ROUNDS; round += 1) {
    figures.bare.push(await time(() => client.send('Runtime.evaluate', evaluate.params)));
    figures.nothing.push(await time(() => ask('targetInfo', 'first')));
    figures.script.push(await time(() => ask('cdp', 'first', evaluate)));
  }
  const [bare, nothing, script] = [median(figures.bare), median(figures.nothing), median(figures.script)];
  report(
    `an action that does nothing, ${where}: ${nothing.toFixed(2)} ms, Runtime.evaluate alone ${bare.toFixed(2)} ms, ` +
      `ratio ${(nothing / bare).toFixed(2)} (at most 2); the same script as an action ${script.toFixed(2)} ms`,
  );
}

/** Milliseconds for one of many, one after the other. */
async function time(act: () => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let count = 0; count < REQUESTS; count += 1) {
    const start = performance.now();
    await act();
    times.push(performance.now() - start);
  }
  return median(times);
}

type Ask = (action: string, id: string, params?: object) => Promise<void>;

/** Over one connection that stays open, as the backend keeps it. */
function keepAsking({ url, token }: Agent): Ask {
  // With one kept-open socket, connection set-up falls on the first request and hardly touches the
  // median.
  const agent = new Connections({ keepAlive: true, maxSockets: 1 });
  const headers = { Authorization: `Bearer ${token}` };
  return (action, id, params = {}) =>
    new Promise((resolve, reject) => {
      const sent = request(url, { method: 'POST', headers, agent }, (response) => {
        if (response.statusCode !== 200) reject(new Error(`${action} answered ${response.statusCode}`));
        // The body is not used but must be drained: otherwise `end` would not come and the socket
        // could not serve the next request. After a bad status the promise is already rejected, so
        // this `resolve` changes nothing.
        response.resume().on('end', resolve);
      });
      sent.on('error', reject).end(JSON.stringify({ action, id, params }));
    });
}
