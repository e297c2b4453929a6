// A person uses the mouse while two agents click, drag and scroll, one of them in a tab that nobody sees.
// SCENE_GESTURES=100 SCENE_RUNS=10 makes it long, SCENE_SEED repeats a run: node scripts/test.mjs gestures.live
import assert from 'node:assert/strict';
import { after, before, describe, mock, test } from 'node:test';
import { Host } from '../../../../src/engine/chromium/host/host.js';
import type { Page } from '../../../../src/engine/chromium/page/page.js';
import type { BrowserWindow, WebContents } from '../../../../src/engine/contract.js';
import { missing, startDisplay, type VirtualDisplay } from '../../../harness/display.js';
import { addView, load, startEngine, type TestEngine } from '../../../harness/engine.js';
import { type Person, sitDownAt } from '../../../harness/person.js';
import { type Random, randomOf } from '../../../harness/random.js';
import { type Site, startSite } from '../../../harness/site.js';
import { together } from '../../../harness/together.js';
import { until } from '../../../harness/until.js';
import { click, mouse, type Place } from './client.js';

const GESTURES = Number(process.env.SCENE_GESTURES ?? 8);
const RUNS = Number(process.env.SCENE_RUNS ?? 1);
const SEED = Number(process.env.SCENE_SEED ?? 1);

/**
 * Elements lie at fixed places and are 30 pixels high unless they say otherwise, so the gestures
 * can reckon with numbers: what has its top at 60 has its middle at 75.
 */
const HEAD = `<!doctype html><style>
  * { position: absolute; margin: 0; box-sizing: border-box } head { display: none }
  div, button, select { width: 100px; height: 30px; background: silver; user-select: none } p { font: 20px monospace; white-space: nowrap }
  </style>`;
/**
 * The names are globals, so executeJavaScript can read them. What a gesture has achieved goes into
 * did, and the raw events go into seen, which tells where the pointer is and explains a failure.
 * While something is dragged over the bin, over holds the x of the last dragover, and null once it
 * has left or dropped.
 */
const PERSONS = `${HEAD}
  <p>The quick brown fox jumps over</p>
  <div id="item" draggable="true" style="top: 60px"></div><div id="bin" style="top: 60px; left: 300px"></div>
  <div id="bar" style="top: 120px"><div id="menu" hidden style="top: 30px; height: 90px">
    <div data-n="0"></div><div data-n="1" style="top: 30px"></div><div data-n="2" style="top: 60px"></div></div></div>
  <select id="list" style="top: 270px"><option>0<option>1<option>2<option>3</select>
  <script>
    did = []; seen = [];
    for (const type of ['mousemove', 'mousedown', 'mouseup', 'click', 'dragstart', 'dragend', 'drop', 'pointercancel'])
      addEventListener(type, ({ x, y }) => seen.push(type + ' ' + x + ' ' + y), true);
    bar.onmouseenter = () => { menu.hidden = false };
    bar.onmouseleave = () => { menu.hidden = true };
    menu.onclick = ({ target }) => did.push('menu ' + target.dataset.n);
    item.ondragstart = ({ dataTransfer }) => dataTransfer.setData('text/plain', 'item');
    over = null;
    bin.ondragover = (event) => { event.preventDefault(); over = event.x };
    bin.ondragleave = () => { over = null };
    bin.ondrop = (event) => { event.preventDefault(); over = null; did.push('drop ' + event.dataTransfer.getData('text/plain')) };
    list.onchange = () => did.push('list ' + list.value);
    onmouseup = () => { if (!getSelection().isCollapsed) did.push('select ' + getSelection()) };
  </script>`;
/**
 * Each mousemove that the page gets is noted in moves, which the agent compares with what it sent.
 * The knob is 20 pixels wide and follows with its middle: a pointer at 90 puts its left edge at
 * 80. It needs both a press that it saw itself and a button held in the move.
 */
const AGENTS = `${HEAD}
  <button id="button">0</button><div id="knob" style="top: 60px; width: 20px"></div>
  <div id="item" draggable="true" style="top: 120px"></div><div id="bin" style="top: 120px; left: 300px"></div>
  <div id="box" style="top: 180px; height: 100px; overflow: auto"><div style="height: 100000px"></div></div>
  <div id="bar" style="top: 300px"><div id="menu" hidden style="top: 30px"></div></div>
  <script>
    did = []; moves = []; held = false; chosen = 0;
    addEventListener('mousemove', ({ x, y }) => moves.push(x + ' ' + y));
    button.onclick = () => { button.textContent = Number(button.textContent) + 1 };
    knob.onmousedown = () => { held = true };
    onmouseup = () => { held = false };
    onmousemove = ({ x, buttons }) => { if (held && buttons) knob.style.left = x - 10 + 'px' };
    item.ondragstart = ({ dataTransfer }) => dataTransfer.setData('text/plain', 'item');
    bin.ondragover = (event) => event.preventDefault();
    bin.ondrop = (event) => { event.preventDefault(); did.push(event.dataTransfer.getData('text/plain')) };
    bar.onmouseenter = () => { menu.hidden = false };
    bar.onmouseleave = () => { menu.hidden = true };
    menu.onclick = () => { chosen += 1 };
  </script>`;

/**
 * Drawn from Math.random and not from the seed: a repeated seed gives the same gestures, but not
 * the same pauses. With one argument the pause has that length.
 */
const pause = (least: number, most = least) =>
  new Promise((resolve) => setTimeout(resolve, least + Math.random() * (most - least)));

describe('in a real window', { skip: missing('Xvfb', 'openbox', 'xdotool') }, () => {
  let display: VirtualDisplay;
  let site: Site;
  let engine: TestEngine;
  let window: BrowserWindow;
  let person: Person;
  let host: Host;

  before(async () => {
    display = await startDisplay({ windowManager: true });
    site = await startSite({ '/person': PERSONS, '/agent': AGENTS });
    // Must come before the engine starts, since it records the call that opens the host. The mock
    // has no implementation of its own, so the real method still runs.
    const { mock: opened } = mock.method(Host, 'open');
    engine = await startEngine({ display: display.name });
    window = new engine.BrowserWindow({ show: true, x: 20, y: 20, width: 1000, height: 600 });
    await load(window.webContents, site.url('/person'));
    person = await sitDownAt(window);
    // The recorded result is the promise that the call returned, hence the await. One test needs
    // the host to keep the engine's own page busy.
    host = await opened.calls[0]!.result!;
  });
  // The display goes last, because the engine and the person work on it.
  after(async () => {
    await person.leave();
    await engine.stop();
    await site.close();
    await display.stop();
  });

  /** Each does one thing and gives the word that the page has for it. */
  function gestures(random: Random): (() => Promise<string>)[] {
    const own = window.webContents;
    // Kept from one selection to the next within a run. A step of 1 to 5 among 6 places cannot end
    // where it began.
    let letter = 0;
    return [
      async () => {
        // In the middle of letters 12 pixels wide, where a pixel more or less makes no difference.
        const middle = (letter: number) => letter * 12 + 3;
        // Never twice at the same place, which would be a double click.
        letter = (letter + 1 + Math.floor(random() * 5)) % 6;
        // Begins at one of the letters 2 to 7 and ends at one of 12 to 23, so x runs from at most
        // 87 to at least 147. The selection always goes to the right and is never empty.
        const from = middle(2 + letter);
        const to = middle(12 + Math.floor(random() * 12));
        await person.move(from, 10);
        await person.button(true);
        await pause(40);
        await person.move(to, 12);
        // The page itself says which letters lie between the two points. The selection must be
        // complete before the button goes up, because the page reads it in its mouseup handler to
        // note the word.
        const word = await own.executeJavaScript(`document.querySelector('p').textContent.slice(
          document.caretPositionFromPoint(${from}, 10).offset, document.caretPositionFromPoint(${to}, 12).offset)`);
        const selected = () => own.executeJavaScript('String(getSelection())');
        await until(`the selection of ${word}`, async () => (await selected()) === word, selected);
        await person.button(false);
        return `select ${word}`;
      },
      async () => {
        // Over the agent's tab, as people do who look where they are going.
        await person.move(50, 75);
        await person.button(true);
        await pause(40);
        await person.move(100, 80);
        if (random() < 0.5) await person.move(700, 200);
        // People let go when they see that the place takes it. Chromium learns that from one move and heeds it with the next.
        const facts = () => own.executeJavaScript('over + " after " + seen.slice(-9)');
        // The bin reaches from 300 to 400, so both places are over it. They differ so that the
        // second wait cannot be met by what the first move left in over.
        for (const x of [340, 350]) {
          await person.move(x, 75);
          await until('the bin to open', () => own.executeJavaScript(`over === ${x}`), facts);
        }
        await person.button(false);
        return 'drop item';
      },
      async () => {
        // Entry n has its middle at 165 + 30 * n: 120 for the bar, 30 for the menu, 15 for half an
        // entry. The last one is at 225. The menu is a child of the bar, so going down into it
        // does not count as leaving the bar, which would hide it.
        const n = Math.floor(random() * 3);
        await person.move(50, 135);
        await until('the menu to open', () => own.executeJavaScript('!menu.hidden'));
        await person.move(50, 165 + 30 * n);
        await pause(100);
        await person.button(true);
        await person.button(false);
        return `menu ${n}`;
      },
      async () => {
        // The entries are 0 to 3. From 3 there is nothing further down, and without a change the
        // page would note nothing, so there the choice goes up to 2.
        const value = Number(await own.executeJavaScript('list.value'));
        await person.move(50, 285);
        await person.button(true);
        await person.button(false);
        await until('the list to open', () => own.executeJavaScript('list.matches(":open")'));
        await pause(200, 600);
        await person.key(value === 3 ? 'Up' : 'ArrowDown');
        await person.key('Enter');
        return `list ${value === 3 ? 2 : value + 1}`;
      },
      async () => {
        // Only across the agent's tab, and out of the window.
        await person.move(1050, 310);
        await person.move(450, 400);
        // Without a word there is nothing to wait for, and the check that follows demands that the
        // page did nothing.
        return '';
      },
    ];
  }

  test("the person's pointer gets to where it stops, also while the engine's own page is busy", async () => {
    const { webContents: own } = window;
    const { page } = addView(engine, window, [500, 0, 500, 600]);
    await load(page, site.url('/agent'));
    await engine.test.picture(window);
    await person.move(10, 400);
    const last = () => own.executeJavaScript('seen.at(-1)');
    await until('the pointer to arrive', async () => (await last()) === 'mousemove 10 400', last);
    // Half a second in which the engine's own page can do nothing else. The command is not awaited
    // before the pointer moves, so the move falls into that time.
    const expression = '{ const end = Date.now() + 500; while (Date.now() < end); }';
    const busy = host.session.send('Runtime.evaluate', { expression });
    await person.move(50, 135);
    await busy;
    await until('the menu to open', () => own.executeJavaScript('!menu.hidden'));
    page.close();
  });

  test("the person's pointer stays where it stops when an older place reaches the page later", async () => {
    const own = window.webContents as Page;
    const last = () => own.executeJavaScript('seen.at(-1)');
    await person.move(300, 200);
    await until('the pointer to arrive', async () => (await last()) === 'mousemove 300 200', last);
    // The real method, taken before it is replaced, so that the mock can pass each command on.
    const { ask } = own;
    const event = { type: 'mouseMoved', x: 300, y: 210, modifiers: 0 } as const;
    await new Promise<void>((resolve) => {
      const asked = mock.method(own, 'ask', async (command: Parameters<typeof ask>[0]) => {
        // The page is asked whether the pointer has stopped, and then told where.
        const isTold = asked.mock.callCount() > 0;
        // The mock records a call when it returns, so the count is 0 during the first one and 1
        // during the second. The second waits until the person has moved on to 10, 400, and only
        // then takes the older place to the page. The mock is removed first, so what that move
        // asks is not held up.
        if (isTold) {
          asked.mock.restore();
          await person.move(10, 400);
        }
        const answer = await ask.call(own, command);
        if (isTold) resolve();
        return answer;
      });
      // A report made by hand: the pointer rests at 300, 200, and this one puts it ten pixels
      // lower.
      own.input.glass.hear({ report: 'glass', view: own.id, event, at: Date.now() });
    });
    await until('the pointer to be back', async () => (await last()) === 'mousemove 10 400', last);
  });

  test("the person's pointer gets to where it stops while pages give way to others", async () => {
    const { webContents: own } = window;
    const { page } = addView(engine, window, [500, 0, 500, 600]);
    let isLoading = true;
    const loads = (async () => {
      // The flag is read between loads, so the last one runs to its end. The test awaits that
      // before it closes the page.
      while (isLoading) await load(page, site.url('/agent'));
    })();
    const last = () => own.executeJavaScript('seen.at(-1)');
    for (let y = 300; y < 500; y += 20) {
      await person.move(400, 20);
      await person.move(10, y);
      // It may stop a pixel short, which nobody notices.
      const places = [10, 11].flatMap((x) => [y - 1, y, y + 1].map((near) => `mousemove ${x} ${near}`));
      await until(`the pointer to be at ${y}`, async () => places.includes(String(await last())), last);
    }
    isLoading = false;
    await loads;
    page.close();
  });

  // One test for each seed from SEED on. The seed in the name of a failed one can be given as
  // SCENE_SEED to run its gestures alone.
  for (let run = 0; run < RUNS; run++) {
    test(`everybody uses the mouse in a page of their own, with seed ${SEED + run}`, async () => {
      const random = randomOf(SEED + run);
      const { webContents: own } = window;
      await load(own, site.url('/person'));
      const agents: WebContents[] = [];
      // Both agents have the same place in the window, but the second one's view is hidden and
      // must work just as well.
      for (const isVisible of [true, false]) {
        const { page, view } = addView(engine, window, [500, 0, 500, 600]);
        await load(page, site.url('/agent'));
        view.setVisible(isVisible);
        page.debugger.attach('1.3');
        agents.push(page);
      }
      await engine.test.picture(window);
      // The person passes over the agents' place with the pointer but never presses there.
      // Whatever arrives here was thus taken for the person's by mistake.
      const told: string[] = [];
      for (const page of agents) page.on('user-input', (_event, kind) => told.push(kind));

      const gesture = gestures(random);
      const persons = async () => {
        for (let count = 0; count < GESTURES; count++) {
          const word = await gesture[Math.floor(random() * gesture.length)]!();
          const did = () => own.executeJavaScript('did.join()');
          const seen = () => own.executeJavaScript('did.join() + " after " + seen.slice(-40)');
          if (word) await until(word, async () => (await did()) === word, seen);
          // Compares all that the page did, so a second click or a stray drop fails too. Both are
          // cleared for the next gesture: a selection left over would be noted again at the next
          // mouseup.
          assert.equal(await own.executeJavaScript('getSelection().empty(), did.splice(0).join()'), word);
        }
      };
      // Each has a generator of its own, such as 1, 1001 and 2001 for the first run. With a shared
      // one, the choices would depend on who happens to be faster.
      const work = agents.map((page, index) => workIn(page, randomOf(SEED + run + 1000 * (index + 1))));
      await together(persons(), ...work);
      assert.deepEqual(told, []);
      for (const page of agents) page.close();
    });
  }
});

/**
 * Does random acts in one page through its debugger. Each act checks its own effect, and after
 * each the moves that the page heard must be exactly those sent, in the same order and number. A
 * move of the person that strayed into this page would show there.
 */
async function workIn(page: WebContents, random: Random): Promise<void> {
  const read = (expression: string) => page.executeJavaScript(expression);
  const sent: string[] = [];
  const move = (place: Place, more = {}) => {
    sent.push(`${place.x} ${place.y}`);
    return mouse(page, 'mouseMoved', place, { button: 'none', clickCount: 0, ...more });
  };
  const held = { button: 'left', buttons: 1 };
  const drags: Protocol[] = [];
  page.debugger.on('message', (_event, method, params) => {
    if (method === 'Input.dragIntercepted') drags.push((params as { data: Protocol }).data);
  });
  // Chromium then starts no drag of its own but hands its data to the client, which has to send
  // the drag events itself. The listener is there before the first drag can begin.
  await page.debugger.sendCommand('Input.setInterceptDrags', { enabled: true });
  await move({ x: 300, y: 500 });
  const acts = [
    async () => {
      const before = Number(await read('button.textContent'));
      await move({ x: 50, y: 10 });
      await click(page, { x: 50, y: 10 });
      assert.equal(await read('button.textContent'), String(before + 1));
    },
    async () => {
      const x = Number(await read('knob.offsetLeft + 10'));
      const to = 20 + Math.floor(random() * 400);
      await move({ x, y: 75 });
      await mouse(page, 'mousePressed', { x, y: 75 });
      for (let step = 1; step <= 8; step++) {
        // Steps of an eighth, the last of which is exactly the goal: from 10 to 90 they are 20, 30
        // and so on up to 90. They are rounded because the page's notes are compared with them as
        // text.
        await move({ x: Math.round(x + ((to - x) * step) / 8), y: 75 }, held);
        await pause(10, 60);
      }
      await mouse(page, 'mouseReleased', { x: to, y: 75 });
      assert.equal(await read('knob.offsetLeft + 10'), to);
    },
    async () => {
      await move({ x: 50, y: 135 });
      await mouse(page, 'mousePressed', { x: 50, y: 135 });
      await move({ x: 60, y: 135 }, held);
      await move({ x: 80, y: 135 }, held);
      await until('the drag to begin', () => drags.length);
      // A drag is left out of the comparison of moves. What was sent is forgotten here, and the
      // read at the end of this act empties what the page has noted, so two empty lists meet.
      sent.length = 0;
      const data = drags.pop();
      for (const type of ['dragEnter', 'dragOver', 'drop']) {
        await page.debugger.sendCommand('Input.dispatchDragEvent', { type, x: 350, y: 135, data });
      }
      await mouse(page, 'mouseReleased', { x: 350, y: 135 });
      assert.equal(await read('moves.length = 0, did.splice(0).join()'), 'item');
    },
    async () => {
      const top = Number(await read('box.scrollTop'));
      // The content is 100000 pixels high, so the box can take 832 such turns before it reaches
      // its end and scrolls by less than 120.
      await mouse(page, 'mouseWheel', { x: 50, y: 230 }, { button: 'none', deltaX: 0, deltaY: 120 });
      await until(
        'the box to scroll',
        async () => (await read('box.scrollTop')) === top + 120,
        () => read('box.scrollTop'),
      );
    },
    async () => {
      const before = Number(await read('chosen'));
      await move({ x: 50, y: 310 });
      // The menu must stay open all this time, while the person's pointer goes about elsewhere in
      // the window.
      await pause(500, 1500);
      await move({ x: 50, y: 345 });
      await click(page, { x: 50, y: 345 });
      assert.equal(await read('chosen'), before + 1);
      // Off the bar, so that the menu is closed again when the next act begins.
      await move({ x: 300, y: 500 });
    },
  ];
  for (let count = 0; count < GESTURES; count++) {
    sent.length = 0;
    // Emptied together with what was sent, so that each act is compared by itself.
    await read('moves.length = 0');
    await acts[Math.floor(random() * acts.length)]!();
    assert.deepEqual(await read('moves'), sent);
  }
}

type Protocol = object;
