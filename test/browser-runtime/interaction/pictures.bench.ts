import { median } from '../../bench/median.js';
import { time } from '../../bench/time.js';
import { startSite } from '../../harness/site.js';
import { PANE } from '../../workbench/host/running-browser.js';
import { startAgent } from '../agent.js';

const ROUNDS = 25;
const NEXT_FRAMES = 'new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(() => done())))';
const LINES = Array.from({ length: 60 }, (_, at) => `<p>Line ${at} <a href="/${at}">leads on</a></p>`).join('');

/** What the agent waits for a picture of its tab, against what Chromium itself takes for it. */
export async function run(report: (line: string) => void): Promise<void> {
  const site = await startSite({ '/': `<!doctype html><body style="background: #eef">${LINES}` });
  const agent = await startAgent();
  await agent.run('newTab', 's', { url: site.url('/') });
  await agent.run('settle', 's');
  const page = agent.runtime.workbenches.get('s')!.webContents;
  const request = { format: 'png', fromSurface: true, captureBeyondViewport: false };
  for (const where of ['hidden', 'shown']) {
    if (where === 'shown') agent.browser.handlers['quor:browser:present']({ id: 's', rect: PANE, ownerId: 'ui' });
    const times = { own: [] as number[], bare: [] as number[] };
    const takeOwn = async () => times.own.push(await time(() => agent.run('screenshot', 's')));
    const takeBare = async () =>
      times.bare.push(await time(() => page.debugger.sendCommand('Page.captureScreenshot', request)));
    for (let round = 0; round < ROUNDS; round += 1) {
      for (const take of round % 2 ? [takeOwn, takeBare] : [takeBare, takeOwn]) {
        // Within the frame of the last picture, a hidden page would still be drawn. Only the bare call can be as quick as that.
        await agent.state.window!.webContents.executeJavaScript(NEXT_FRAMES);
        await take();
      }
    }
    const [own, bare] = [median(times.own), median(times.bare)];
    report(
      `screenshot of a ${where} tab: ${own.toFixed(0)} ms, the bare protocol call ${bare.toFixed(0)} ms, ratio ` +
        `${(own / bare).toFixed(2)} (at most 1.2)`,
    );
  }
  await agent.stop();
  await site.close();
}
