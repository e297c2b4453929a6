import assert from 'node:assert/strict';
import { EventEmitter, once } from 'node:events';
import type { ServerResponse } from 'node:http';
import { after, before, test } from 'node:test';
import { ElectronBrowserRuntime, type WorkbenchEntry } from '../../../src/browser-runtime/index.js';
import type { BrowserWindow, WebContents } from '../../../src/engine/contract.js';
import { addView, load, startEngine, type TestEngine } from '../../harness/engine.js';
import { type Site, startSite } from '../../harness/site.js';
import { until } from '../../harness/until.js';

/** Writes down who does what: the user a press or a key (U), the agent a move (m), a press or a key (a). */
const PAGE = `<!doctype html><style>textarea { position: absolute; left: 100px; top: 100px }</style><textarea></textarea>
  <script>
    const note = (who) => { sessionStorage.seen = (sessionStorage.seen ?? '') + who };
    for (const type of ['pointermove', 'pointerdown', 'keydown']) {
      addEventListener(type, ({ clientY, key }) => {
        const isUser = key ? key === 'Escape' : clientY > 400;
        const isMove = type === 'pointermove';
        if (!isUser || !isMove) note(isUser ? 'U' : isMove ? 'm' : 'a');
      }, true);
    }
  </script>`;
const TARGET = { x: 150, y: 120 };
const LETTER = { key: 'a', windowsVirtualKeyCode: 65 };
const MOMENTS_IN_EACH_PHASE = 17;
/** So long does a person hold a key or a button. */
const HELD_MS = 60;

let engine: TestEngine;
let window: BrowserWindow;
let site: Site;
let page: WebContents;
let runtime: ElectronBrowserRuntime;
let entry: WorkbenchEntry;
/** Brings the answers that the site holds back. */
const held = new EventEmitter();
/** What the agent has sent since the user took over, but for the ends of presses. */
let sentLate: string[] = [];

before(async () => {
  site = await startSite({ '/': PAGE, '/next': (_request, response) => void held.emit('request', response) });
  engine = await startEngine();
  window = new engine.BrowserWindow({ show: true, width: 800, height: 600 });
  await load(window.webContents, site.url('/'));
  const added = addView(engine, window, [0, 0, 800, 600]);
  page = added.page;
  await load(page, site.url('/'));
  runtime = new ElectronBrowserRuntime({ getView: () => added.view });
  runtime.cursorGlideMaxMs = 180;
  entry = runtime.getWorkbench('s');
  await runtime._prepare(entry);
  const send = page.debugger.sendCommand.bind(page.debugger);
  page.debugger.sendCommand = (method, params, sessionId) => {
    const { type } = params as { type?: string };
    const isEnd = type === 'mouseReleased' || type === 'keyUp';
    if (method.startsWith('Input.') && !isEnd && runtime._isInterventionPending('s')) sentLate.push(method);
    return send(method, params, sessionId);
  };
});

after(async () => {
  await runtime.stop();
  await engine.stop();
  await site.close();
});

async function act(moment: number): Promise<void> {
  if (moment % 2) return engine.test.press(window, 'Escape', runtime._sleep(HELD_MS));
  for (const type of ['mousePressed', 'mouseReleased'] as const) {
    // A page that gives way to the next doesn't answer.
    engine.test.point(window, type, 500, 500, true).catch(() => {});
    await runtime._sleep(HELD_MS);
  }
}

type Guard = () => void;
const sendMouse = (type: 'mouseMoved' | 'mousePressed' | 'mouseReleased') =>
  entry.client.send('Input.dispatchMouseEvent', {
    type,
    ...TARGET,
    ...(type !== 'mouseMoved' && { button: 'left', clickCount: 1 }),
  });

async function request(action: string, params: object): Promise<void> {
  const answer = (await runtime.handleRpc({ action, id: 's', params })) as { blocked?: string };
  if (answer.blocked === 'human-intervention') runtime._assertNoSessionIntervention('s', action);
}

/** What an agent does, in the way of its actions. Each goes on until the user stops it. */
const PHASES: Record<string, (guard: Guard, userActed: Promise<void>) => Promise<void>> = {
  async 'asks for one action after the other'() {
    const params = { type: 'mouseMoved', ...TARGET };
    await request('cdp', { method: 'Input.dispatchMouseEvent', params });
  },
  async 'prepares a click'(guard) {
    await runtime._prepare(entry);
    guard();
    await runtime._cursorTo(entry, TARGET.x, TARGET.y, undefined, { click: true });
    guard();
    await sendMouse('mouseMoved');
  },
  async 'moves the pointer'(guard) {
    for (const x of [100, 300]) await runtime._humanMouseTrajectory(entry, x, TARGET.y, undefined, null, guard);
  },
  async clicks(guard) {
    await sendMouse('mouseMoved');
    await runtime._sleep(50);
    guard();
    await runtime._markActingOn(entry.client);
    guard();
    await sendMouse('mousePressed');
    await runtime._sleep(80);
    await sendMouse('mouseReleased');
    guard();
  },
  async types(guard) {
    guard();
    await entry.client.send('Input.dispatchKeyEvent', { type: 'keyDown', text: 'a', ...LETTER });
    await entry.client.send('Input.dispatchKeyEvent', { type: 'keyUp', ...LETTER });
    await runtime._sleep(20);
  },
  async 'waits for a page'(guard, userActed) {
    const asked = once(held, 'request') as Promise<[ServerResponse]>;
    await page.executeJavaScript("location.href = '/next'; 0");
    const [response] = await asked;
    // Chromium never answers what a page gets at the moment in which it gives way to the next.
    userActed.then(() => response.writeHead(200, { 'Content-Type': 'text/html' }).end(PAGE));
    await request('settle', { networkIdleMs: 20 });
    guard();
    await sendMouse('mouseMoved');
  },
};

for (const [name, phase] of Object.entries(PHASES)) {
  test(`the user's click or key stops an agent that ${name}, before its next input`, async () => {
    // The keyboard is where the user clicked last.
    await engine.test.clickAt(window, 500, 500);
    for (let moment = 0; moment < MOMENTS_IN_EACH_PHASE; moment += 1) {
      await page.executeJavaScript("sessionStorage.seen = ''");
      await runtime.beginControl('s', { controlId: `${name} ${moment}` });
      sentLate = [];
      const guard = runtime._entryActionLease(entry, {}, 'test');
      let tellActed = () => {};
      const userActed = new Promise<void>((resolve) => {
        tellActed = resolve;
      });
      const work = (async () => {
        for (;;) {
          await phase(guard, userActed).catch((error) => {
            guard(); // As every action asks before it tries again.
            throw error;
          });
        }
      })();
      const stopped = assert.rejects(work, { code: 'HUMAN_INTERVENTION_PENDING' });
      await runtime._sleep((moment * 7919) % 127);
      await act(moment);
      tellActed();
      // What falls between two documents as a whole, on a slow machine, Chromium hands to neither, or to one of which
      // nothing more is heard. A person tries again.
      let isRepeated = false;
      while (name === 'waits for a page' && !(await Promise.race([stopped.then(() => true), runtime._sleep(1000)]))) {
        isRepeated = true;
        await act(moment);
      }
      await stopped;
      assert.deepEqual(sentLate, []);
      await runtime.endControl('s', { force: true });
      const seen = (await page.executeJavaScript('sessionStorage.seen')) as string;
      // One press or key may have been on its way, and as many moves as the news of the user takes to reach the shell.
      const [, late] = /^[ma]*U((?:m{0,3}a?m{0,3})?)$/.exec(seen) ?? [];
      // A press between two documents is the shell's to hear, and reaches neither.
      const isUnseen = name === 'waits for a page' && /^[ma]*$/.test(seen);
      assert.ok(isRepeated || isUnseen || (late !== undefined && late.length <= 3), `moment ${moment}: ${seen}`);
    }
  });
}

test('a press that a script makes up is not the user', async () => {
  await runtime.beginControl('s', { controlId: 'made up' });
  const isShown = "Boolean(document.getElementById('__quor_operating_frame'))";
  await until('the page shows that the agent has it', () => page.executeJavaScript(isShown));
  const expression = "document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))";
  await entry.client.send('Runtime.evaluate', { expression });
  assert.equal(runtime._isInterventionPending('s'), false);
  await runtime.endControl('s', { force: true });
});
