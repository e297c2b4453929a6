// A person and two agents type at once, and the agents click in between. SCENE_LETTERS=500 SCENE_RUNS=10 makes it long,
// SCENE_SEED repeats a run: node scripts/test.mjs typing.live
import assert from 'node:assert/strict';
import { after, before, describe, test } from 'node:test';
import type { BrowserWindow, WebContents } from '../../../../src/engine/contract.js';
import { missing, startDisplay, type VirtualDisplay } from '../../../harness/display.js';
import { addView, load, startEngine, type TestEngine } from '../../../harness/engine.js';
import { actIn, type Person, sitDownAt } from '../../../harness/person.js';
import { randomOf } from '../../../harness/random.js';
import { type Site, startSite } from '../../../harness/site.js';
import { until } from '../../../harness/until.js';
import { click, press } from './client.js';

/**
 * With the defaults the person types 40 letters and each agent 160 digits. Only an unset variable
 * falls back to its default.
 */
const LETTERS = Number(process.env.SCENE_LETTERS ?? 40);
const RUNS = Number(process.env.SCENE_RUNS ?? 1);
const SEED = Number(process.env.SCENE_SEED ?? 1);
/** Of a practised writer, in milliseconds. */
const PACE = { least: 50, most: 150 };

const STYLE =
  '<!doctype html><style>* { position: absolute; left: 0; margin: 0 } textarea { width: 300px; height: 60px }</style>';
/** Every change of focus that the page hears of, and of the pointer: the last move can come twice. */
const WATCH = `seen = [];
  for (const type of ['focus', 'blur', 'focusin', 'focusout', 'visibilitychange', 'mouseleave', 'mousemove', 'mousedown'])
    addEventListener(type, ({ movementX, movementY }) => {
      if (type !== 'mousemove' || movementX || movementY) seen.push(type);
    }, true);`;
/** The menu stays open as long as the pointer is over it and the window has the keyboard. */
const PERSONS = `${STYLE}<textarea id="field">[]</textarea>
  <div id="bar" style="top: 80px; width: 100px; height: 30px; background: silver">Menu
    <div id="menu" hidden style="top: 30px; width: 100px; height: 60px; background: teal"></div></div>
  <script>${WATCH}
    onmousemove = ({ x, y }) => { pointer = x + ' ' + y };
    bar.onmouseenter = () => { menu.hidden = false };
    bar.onmouseleave = onblur = () => { menu.hidden = true };
  </script>`;
/**
 * The button counts in its own text, so the page itself holds how many clicks have arrived.
 */
const AGENTS = `${STYLE}<textarea id="field"></textarea><button id="button" style="top: 80px; width: 100px; height: 30px">0</button>
  <script>${WATCH} button.onclick = () => { button.textContent = Number(button.textContent) + 1 }</script>`;
/**
 * Both points are taken from the styles above: the field covers 300 by 60 from the corner, and the
 * button spans 80 to 110 downwards, so 95 is its middle.
 */
const FIELD = { x: 280, y: 50 };
const BUTTON = { x: 50, y: 95 };

for (const isReal of [true, false]) {
  const skip = isReal && missing('Xvfb', 'openbox', 'xdotool');
  describe(isReal ? 'in a real window' : 'without a screen', { skip }, () => {
    let display: VirtualDisplay | undefined;
    let site: Site;
    let engine: TestEngine;
    let window: BrowserWindow;
    let person: Person;

    // The engine needs the name of the display, and the person needs a window with a loaded page,
    // so each step waits for the one before.
    before(async () => {
      display = isReal ? await startDisplay({ windowManager: true }) : undefined;
      site = await startSite({ '/person': PERSONS, '/agent': AGENTS });
      engine = await startEngine(display ? { display: display.name } : {});
      window = new engine.BrowserWindow({ show: true, x: 20, y: 20, width: 1000, height: 600 });
      await load(window.webContents, site.url('/person'));
      person = isReal ? await sitDownAt(window) : actIn(window, engine.test);
    });
    after(async () => {
      await person.leave();
      await engine.stop();
      await site.close();
      await display?.stop();
    });

    // The view takes the right half of the window, from 500 to 1000, and so leaves the person's
    // field and menu uncovered. A hidden agent has to work just as well as a visible one.
    async function agent(isVisible: boolean): Promise<WebContents> {
      const { page, view } = addView(engine, window, [500, 0, 500, 600]);
      await load(page, site.url('/agent'));
      view.setVisible(isVisible);
      page.debugger.attach('1.3');
      return page;
    }

    // Each run has a seed of its own, counted up from the first: with SCENE_SEED=3 and two runs
    // these are 3 and 4, so a failing run can be repeated alone.
    for (let run = 0; run < RUNS; run++) {
      test(`everybody writes in a page of their own, with seed ${SEED + run}`, async () => {
        // One generator serves all three writers. Digits and letters are drawn before any agent
        // decides on a click, so they don't depend on timing; the clicks and pauses share the
        // later draws in whatever order the loops reach them.
        const random = randomOf(SEED + run);
        const { webContents: own } = window;
        await load(own, site.url('/person'));
        const agents = [await agent(true), await agent(false)];
        // Clicks reach only what has been drawn, and a picture comes when all of it has.
        await engine.test.picture(window);
        await person.move(FIELD.x, FIELD.y);
        await person.button(true);
        await person.button(false);
        await until('the click to arrive', () => own.executeJavaScript('document.activeElement === field'));
        // The caret goes between the two brackets, so the letters must end up inside them. Text
        // that lands anywhere else shows in the final comparison.
        await own.executeJavaScript('field.setSelectionRange(1, 1)');
        await person.move(50, 90);
        await until('the pointer to be over the menu', () =>
          own.executeJavaScript('!menu.hidden && pointer === "50 90"'),
        );
        // Focus and pointer have settled by now. Whatever is noted from here on was caused while
        // the agents worked, and the list must still be empty at the end.
        await own.executeJavaScript('seen.length = 0');
        // What the agents do through the protocol must not be taken for input of the user, so this
        // stays empty.
        const told: string[] = [];
        for (const page of agents) page.on('user-input', (_event, kind) => told.push(kind));

        const digits = Array.from({ length: 4 * LETTERS }, () => Math.floor(10 * random()));
        // Both agents start here and are not awaited yet, so that they work while the person types
        // below.
        const work = agents.map(async (page) => {
          let clicks = 0;
          await click(page, FIELD);
          for (const digit of digits) {
            await press(page, String(digit));
            // About one digit in twenty is followed by a trip to the button, which makes some 8
            // clicks in 160 digits.
            if (random() > 0.05) continue;
            clicks += 1;
            await click(page, BUTTON);
            await click(page, FIELD);
            // The click may have set the caret elsewhere in the text, and the next digit has to
            // follow the last one.
            await press(page, 'Control+End');
          }
          // A key or click that is lost, doubled, out of order or sent to another page changes
          // this text.
          assert.equal(
            await page.executeJavaScript('field.value + " " + button.textContent'),
            `${digits.join('')} ${clicks}`,
          );
          // They see themselves focused all the time.
          assert.equal(await page.executeJavaScript('document.hasFocus()'), true);
        });
        // The person writes only a to z and the agents only digits, so a stray character tells
        // whose it was.
        const letters = Array.from({ length: LETTERS }, () => String.fromCharCode(97 + Math.floor(26 * random()))).join(
          '',
        );
        // The pauses of 50 to 150 ms stretch 40 letters over at least two seconds, which leaves
        // room for the agents' clicks between the keys.
        for (const letter of letters) {
          await person.key(letter);
          await new Promise((resolve) => setTimeout(resolve, PACE.least + random() * (PACE.most - PACE.least)));
        }
        await Promise.all(work);
        const state = () => own.executeJavaScript('[field.value, menu.hidden, seen.join()]');
        // The brackets count too, so 40 letters make a length of 42. A failure to get there is
        // dropped here, because the comparison below shows what the field really holds.
        await until(
          'the last letter',
          async () => String(((await state()) as string[])[0]).length >= LETTERS + 2,
        ).catch(() => {});
        // The menu must still be open and no event noted: the person's page has felt nothing of
        // the agents.
        assert.deepEqual(await state(), [`[${letters}]`, false, '']);
        assert.deepEqual(told, []);
        assert.equal(own.isFocused(), true);
        // The window is used again by the next run, which adds two agents of its own.
        for (const page of agents) page.close();
      });
    }
  });
}
