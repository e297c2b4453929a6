/*
 * Takes two pictures of the same page in turn, the bare one and then a scaled JPEG, and reports
 * the medians over all turns in one line. The processor time of this process is read around the
 * second picture only, so it leaves out the cost of the bare one. The engine is stopped before
 * anything is reported.
 */
import { median } from '../../../bench/median.js';
import { addView, load, startEngine } from '../../../harness/engine.js';

const RUNS = 15;
const LINES = Array.from({ length: 80 }, (_, line) => `<p>${line} <a href="#">Some words</a> of a page</p>`).join('');
const PAGE = `data:text/html,<body style="background:linear-gradient(lightblue,pink)">${LINES}`;

/** What a small picture for a card costs over the bare one of the page, and how long it holds up the shell. */
export async function run(report: (line: string) => void): Promise<void> {
  const engine = await startEngine();
  const window = new engine.BrowserWindow({ show: true, width: 1400, height: 900 });
  const { page } = addView(engine, window, [0, 0, 1366, 768]);
  await load(page, PAGE);
  const times = { whole: [] as number[], small: [] as number[], shell: [] as number[] };
  for (let turn = 0; turn < RUNS; turn++) {
    const started = performance.now();
    await page.capturePage();
    const between = performance.now();
    const before = process.cpuUsage();
    await page.capturePage(undefined, { maxWidth: 960, format: 'jpeg', quality: 82 });
    const { user, system } = process.cpuUsage(before);
    times.whole.push(between - started);
    times.small.push(performance.now() - between);
    // The usage is the difference since the reading before, in microseconds: 4000 of user and 1000
    // of system time make 5 ms.
    times.shell.push((user + system) / 1000);
  }
  await engine.stop();
  const [whole, small, shell] = [median(times.whole), median(times.small), median(times.shell)];
  report(
    `small picture of a page: ${small.toFixed(0)} ms, ${(small / whole).toFixed(2)} × the bare one, ${shell.toFixed(1)} ms of work for the shell`,
  );
}
