import assert from 'node:assert/strict';
import { startEngine } from '../../harness/engine.js';
import { randomOf } from '../../harness/random.js';
import { startMeanSite } from './mean-site.js';
import { PARTITIONS, Visit } from './visit.js';

/** So many views misbehave at once, each with popups. */
const HANDS = 4;

export interface BreachOptions {
  seed: number;
  /** So many arrive at the site at least. */
  requests: number;
  /** Only these moves of pages; else any. */
  only?: string[];
}

/**
 * Pages that make requests by every way there is, in bursts, while they are left, reloaded, crashed and closed. Fails if one
 * reaches its site that the request hook wasn't asked about or has cancelled, if Chromium ends, or if a view is of no more use.
 */
export async function breach({ seed, requests, only = [] }: BreachOptions): Promise<void> {
  const random = randomOf(seed);
  /** How often the hook has let each go. */
  const granted = new Map<string, number>();
  const holes: string[] = [];
  /** Chromium tells nobody where a download leads on to once its page has crashed. */
  const lostDownloads: string[] = [];
  /** What was done to the pages of each visit, by its name. */
  const visits = new Map<string, string[]>();
  let count = 0;
  /** What Chromium still sends as it ends can't be held. */
  let isOver = false;
  const site = await startMeanSite({
    seed,
    only,
    arrived: (url, { method, headers }) => {
      count += 1;
      const left = granted.get(url) ?? 0;
      // The browser's own question whether the site takes the next.
      if (method !== 'OPTIONS') granted.set(url, left - 1);
      if (left > 0 || isOver) return;
      // By itself Chromium looks whether a service worker has changed, and tries again when a connection breaks.
      const isAgain = headers['service-worker'] === 'script' || /\/(import|closed)\//.test(url);
      if (granted.has(url) && isAgain) return;
      const name = /\d+-\d+/.exec(url)?.[0] ?? '';
      const how = /\/no\//.test(url) ? 'cancelled' : 'unasked';
      const steps = visits.get(name)?.join() ?? '';
      const { pathname } = new URL(url);
      const isLedOn = [...granted.keys()].some((other) => other !== url && other.endsWith(pathname));
      const isLost = isLedOn && /\.download\d+$/.test(pathname) && steps.includes('crash');
      const found = isLost ? lostDownloads : holes;
      found.push(`${how}: ${method} ${url} (${headers['sec-fetch-dest']}) after ${steps}`);
    },
  });
  const engine = await startEngine({
    switches: { 'ignore-certificate-errors': undefined, 'short-reporting-delay': undefined },
  });
  const seen = () => `seed ${seed}, ${count} requests, past the hook:\n  ${holes.join('\n  ') || 'none'}`;
  const tell = () => console.error(`Chromium ended; ${seen()}`);
  process.once('exit', tell);
  try {
    for (const partition of PARTITIONS) {
      engine.session.fromPartition(partition).webRequest.onBeforeRequest((request, callback) => {
        const url = request.url.replace(/^ws/, 'http').replace(/#.*/, '');
        const isRefused = new URL(url).pathname.startsWith('/no/');
        const answer = () => {
          if (!isRefused) granted.set(url, Math.max(granted.get(url) ?? 0, 0) + 1);
          callback({ cancel: isRefused });
        };
        if (random() < 0.7) answer();
        else setTimeout(answer, random() * 50);
      });
    }
    const window = new engine.BrowserWindow({ show: true, width: 1000, height: 700 });
    const hand = async (index: number) => {
      const own = randomOf(seed * 10 + index);
      for (let turn = 0; count < requests; turn += 1) {
        const name = `${index}-${turn}`;
        const steps: string[] = [];
        visits.set(name, steps);
        await new Visit({ engine, window, random: own, only, steps }).make(site.url(name));
      }
    };
    await Promise.all(Array.from({ length: HANDS }, (_, index) => hand(index)));
  } catch (error) {
    throw new Error(seen(), { cause: error });
  } finally {
    process.removeListener('exit', tell);
    isOver = true;
    await engine.stop();
    await site.close();
  }
  if (lostDownloads.length) console.log(`known: ${lostDownloads.length} redirects of downloads whose page had crashed`);
  assert.ok(!holes.length, seen());
}
