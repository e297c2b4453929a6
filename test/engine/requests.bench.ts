import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { median } from '../bench/median.js';
import { addView, load, startEngine } from '../harness/engine.js';
import { openBare } from './bare-chromium.js';

const RUNS = 9;
const UPLOAD = `fetch('/', { method: 'POST', body: new Uint8Array(50e6) })`;
const SMALL = "Promise.all(Array.from({ length: 500 }, (_, index) => fetch('/' + index)))";

/** What pages wait for their requests in a partition with a listener, against a frame that nobody follows. */
export async function run(report: (line: string) => void): Promise<void> {
  const site = new Worker(new URL('./counting-site.js', import.meta.url));
  const [port] = (await once(site, 'message')) as [number];
  const url = `http://a.localhost:${port}/`;
  const engine = await startEngine();
  const bare = await openBare(url);
  const window = new engine.BrowserWindow({ show: true, width: 1000, height: 800 });
  const { page } = addView(engine, window, [0, 0, 800, 600]);
  page.session.webRequest.onBeforeRequest((_details, callback) => callback({ cancel: false }));
  await load(page, url);
  const inPlainFrame = await bare.inFrame();

  const compare = async (what: string, limit: number, requests: string) => {
    const script = `(async () => {
      const started = performance.now();
      await ${requests};
      return performance.now() - started;
    })()`;
    const ours: number[] = [];
    const theirs: number[] = [];
    for (let run = 0; run < RUNS; run++) {
      ours.push((await page.executeJavaScript(script)) as number);
      theirs.push(await inPlainFrame(script));
    }
    const [our, their] = [median(ours), median(theirs)];
    report(
      `${what}: ${our.toFixed(0)} ms, plain Chromium ${their.toFixed(0)} ms, ratio ${(our / their).toFixed(2)} (at most ${limit})`,
    );
  };
  await compare('uploading 50 MB from memory', 1.5, UPLOAD);
  await compare('500 small requests at once', 1.2, SMALL);

  await bare.close();
  await engine.stop();
  await site.terminate();
}
