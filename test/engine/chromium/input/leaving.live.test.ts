// While an agent types, the person goes to another view or program, or closes the agent's tab. SCENE_MOMENTS=100 makes it
// long, SCENE_SEED repeats a run: node scripts/test.mjs leaving.live
import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { test } from 'node:test';
import type { WebContents } from '../../../../src/engine/contract.js';
import { missing, startDisplay } from '../../../harness/display.js';
import { addView, load, startEngine } from '../../../harness/engine.js';
import { sitDownAt } from '../../../harness/person.js';
import { type Random, randomOf } from '../../../harness/random.js';
import { startSite } from '../../../harness/site.js';
import { together } from '../../../harness/together.js';
import { until } from '../../../harness/until.js';
import { click, press } from './client.js';

const MOMENTS = Number(process.env.SCENE_MOMENTS ?? 6);
const SEED = Number(process.env.SCENE_SEED ?? 1);

/**
 * The count of clicks lets a test wait until a click has arrived in the page. The field and the
 * count are both plain globals there, so scripts can say field.value and clicks.
 */
const FORM = `<!doctype html><style>* { margin: 0 } textarea { width: 200px; height: 500px }</style>
  <textarea id="field"></textarea><script>clicks = 0; onclick = () => { clicks += 1 }</script>`;
/**
 * A place inside the field, counted from the corner of a page. The agent's page takes it as it is,
 * and for the person the left edge of the view comes on top.
 */
const FIELD = { x: 100, y: 400 };

const skip = missing('Xvfb', 'openbox', 'xdotool', 'xmessage');
test('no letter goes astray and every command is answered, whenever the person leaves', { skip }, async () => {
  const display = await startDisplay({ windowManager: true });
  const site = await startSite({ '/': FORM });
  const engine = await startEngine({ display: display.name });
  const window = new engine.BrowserWindow({ show: true, x: 20, y: 20, width: 1000, height: 600 });
  const { webContents: own } = window;
  // The views stand side by side: the window's own page keeps the left 300 pixels uncovered, this
  // one takes 300 to 600 and the agent's 600 to 900.
  const { page: other } = addView(engine, window, [300, 0, 300, 600]);
  for (const page of [own, other]) await load(page, site.url('/'));
  const program = spawn('xmessage', ['-geometry', '200x200+1100+100', 'Another program']);
  const person = await sitDownAt(window);
  const random = randomOf(SEED);

  const clickAt = async (x: number, y: number) => {
    await person.move(x, y);
    await person.button(true);
    await person.button(false);
  };
  // What the person has typed into each page during the current moment. The agent's page has no
  // entry, as no letter belongs there.
  const written = new Map<WebContents, string>();
  // Without a page the letters are meant for the other program and are not recorded, so one that
  // ends up in a view makes the comparison at the end of the moment fail.
  const write = async (page?: WebContents) => {
    for (let count = 0; count < 4; count++) {
      // The person types letters and the agent digits, so a stray key shows whose it was. A draw
      // of 0.5 gives 97 + 13, the letter n.
      const letter = String.fromCharCode(97 + Math.floor(26 * random()));
      await person.key(letter);
      if (page) written.set(page, written.get(page) + letter);
      await new Promise((resolve) => setTimeout(resolve, 50 + 100 * random()));
    }
  };
  const goTo = async (page: WebContents) => {
    // The count goes back to zero before the click, since any earlier click would end the wait
    // below at once and the letters could come before the focus.
    await page.executeJavaScript('clicks = 0');
    await clickAt(FIELD.x + (page === own ? 0 : 300), FIELD.y);
    await until('the click to arrive', () => page.executeJavaScript('clicks'));
    await write(page);
  };

  for (let moment = 0; moment < MOMENTS; moment++) {
    const { page } = addView(engine, window, [600, 0, 300, 600]);
    await load(page, site.url('/'));
    page.debugger.attach('1.3');
    await engine.test.picture(window);
    for (const view of [own, other]) {
      // An entry has to be there before the first letter, which is appended to it. Clearing the
      // fields as well confines the comparison to this moment.
      written.set(view, '');
      await view.executeJavaScript('field.value = ""');
    }
    await goTo(own);
    const acts = [
      () => goTo(other),
      async () => {
        await clickAt(1150, 150);
        const active = () => spawnSync('xdotool', ['getactivewindow', 'getwindowname']).stdout.toString();
        // Letters typed before the switch is complete would go to the page that the person is just
        // leaving.
        await until('the other program to be active', () => active().startsWith('xmessage'), active);
        await write();
      },
      async () => page.close(),
    ];
    const act = acts[Math.floor(random() * acts.length)]!;
    let isLeaving = false;
    // The agent draws from a sequence of its own. How often it draws depends on timing, and with a
    // shared one that would change what the person does under the same seed.
    const typing = typeIn(page, randomOf(SEED + moment), () => isLeaving);
    const persons = async () => {
      await write(own);
      await act();
      // Set after the act, so that the agent's last ten digits fall into the time in which the
      // person comes back and writes again.
      isLeaving = true;
      await goTo(own);
    };
    await together(persons(), typing);
    if (!page.isDestroyed()) assert.equal(await page.executeJavaScript('field.value'), await typing);
    // The own page ends with twelve letters, four from each of three turns. The other one has four
    // if the person went there, and otherwise has to be empty.
    for (const [view, text] of written) {
      const value = () => view.executeJavaScript('field.value');
      await until(text, async () => (await value()) === text, value);
    }
    page.close();
  }

  const ended = once(program, 'exit');
  program.kill();
  await ended;
  await person.leave();
  await engine.stop();
  await site.close();
  await display.stop();
});

/** Goes on for a while after the person has left, and answers with all that it has typed. */
async function typeIn(page: WebContents, random: Random, isLeaving: () => boolean): Promise<string> {
  let typed = '';
  try {
    await click(page, FIELD);
    // The countdown starts when the person has left. Until then the loop goes on without a limit,
    // and afterwards it types ten more digits.
    for (let left = 10; left; ) {
      if (random() < 0.1) await click(page, FIELD);
      // A click may put the caret in the middle of the text, while the record grows at its end.
      await press(page, 'Control+End');
      const digit = String(Math.floor(10 * random()));
      await press(page, digit);
      // Recorded once the press has been answered. A command that gets no answer holds up the
      // loop, and with it the whole test.
      typed += digit;
      if (isLeaving()) left -= 1;
    }
  } catch (error) {
    // Closing the page under the agent may make its command fail, which is expected. With the page
    // still there, an error fails the test.
    if (!page.isDestroyed()) throw error;
  }
  return typed;
}
