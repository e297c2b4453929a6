import type { WebContents } from '../../src/engine/contract.js';
import { median } from '../bench/median.js';
import { addView, load, startEngine, type TestEngine } from '../harness/engine.js';
import { startSite } from '../harness/site.js';
import { openBare } from './bare-chromium.js';

const ROUNDS = 6;
const CHARACTERS = 50;
const LOADS = 12;
const FORM = '<!doctype html><textarea id="field"></textarea>';
const KEY = { key: 'a', code: 'KeyA', windowsVirtualKeyCode: 65 };

type Send = (method: string, params: object) => Promise<unknown>;

/** What the input of a page's protocol client costs, against the same commands to a plain page with the keyboard. */
export async function run(report: (line: string) => void): Promise<void> {
  const site = await startSite({ '/': FORM, '/next': FORM });
  const engine = await startEngine();
  const bare = await openBare(site.url('/'));
  const window = new engine.BrowserWindow({ show: true, width: 1000, height: 800 });
  await load(window.webContents, site.url('/'));
  const { page } = addView(engine, window, [500, 0, 500, 800]);
  await load(page, site.url('/'));
  page.debugger.attach('1.3');
  const ours: Send = (method, params) => page.debugger.sendCommand(method, params);
  const frame = await bare.stay();
  const theirs: Send = (method, params) => frame.sendAny(method, params);
  for (const send of [ours, theirs]) {
    await click(send);
    for (let count = 0; count < CHARACTERS; count++) await character(send);
  }

  const compare = async (who: string, keyboard: WebContents) => {
    keyboard.focus();
    const [our, their]: number[][] = [[], []];
    for (let round = 0; round < ROUNDS * CHARACTERS; round++) {
      our!.push(await character(ours));
      their!.push(await character(theirs));
    }
    const [one, plain] = [median(our!), median(their!)];
    report(
      `a character while ${who} has the keyboard: ${one.toFixed(2)} ms, bare ${plain.toFixed(2)} ms, ratio ${(one / plain).toFixed(2)} (at most 1.2)`,
    );
  };
  await compare('the page', page);
  await compare('another', window.webContents);

  const [our, their]: number[][] = [[], []];
  for (let count = 0; count < LOADS; count++) {
    const url = site.url(count % 2 ? '/' : '/next');
    await page.loadURL(url);
    our!.push(await character(ours));
    const loaded = new Promise<void>((resolve) => frame.on('Page.loadEventFired', () => resolve()));
    await frame.send('Page.enable');
    await frame.send('Page.navigate', { url });
    await loaded;
    their!.push(await character(theirs));
  }
  const more = median(our!) - median(their!);
  report(
    `the first character after a load: ${median(our!).toFixed(0)} ms, bare ${median(their!).toFixed(0)} ms, ${more.toFixed(0)} ms more (at most 100)`,
  );
  await clicks(engine, () => click(ours), report);
  await bare.close();
  await engine.stop();
  await site.close();

  async function clicks({ test }: TestEngine, once: () => Promise<number>, tell: typeof report): Promise<void> {
    const [calm, typing]: number[][] = [[], []];
    for (let count = 0; count < CHARACTERS; count++) calm!.push(await once());
    for (let count = 0; count < CHARACTERS; count++) {
      await test.press(window, 'x');
      typing!.push(await once());
    }
    tell(
      `a click while the person rests: ${median(calm!).toFixed(1)} ms, while they type ${median(typing!).toFixed(1)} ms`,
    );
  }
}

/** Answers with the milliseconds that it took. */
async function character(send: Send): Promise<number> {
  const started = performance.now();
  await send('Input.dispatchKeyEvent', { type: 'keyDown', text: 'a', ...KEY });
  await send('Input.dispatchKeyEvent', { type: 'keyUp', ...KEY });
  return performance.now() - started;
}

async function click(send: Send): Promise<number> {
  const started = performance.now();
  const place = { x: 20, y: 20, button: 'left', clickCount: 1 };
  await send('Input.dispatchMouseEvent', { type: 'mousePressed', ...place });
  await send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...place });
  return performance.now() - started;
}
