// A person writes Chinese while an agent clicks and types. SCENE_WORDS=100 makes it long, SCENE_SEED repeats a run:
// node scripts/test.mjs composing.live
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { missing, startDisplay } from '../../../harness/display.js';
import { addView, load, startEngine } from '../../../harness/engine.js';
import { missingInputMethod, startInputMethod } from '../../../harness/input-method.js';
import { sitDownAt } from '../../../harness/person.js';
import { randomOf } from '../../../harness/random.js';
import { startSite } from '../../../harness/site.js';
import { together } from '../../../harness/together.js';
import { until } from '../../../harness/until.js';
import { click, press } from './client.js';

/**
 * The number of words that the person writes, eight unless SCENE_WORDS says otherwise. The agent
 * has no number of its own: it works for as long as the writing lasts.
 */
const WORDS = Number(process.env.SCENE_WORDS ?? 8);
const SEED = Number(process.env.SCENE_SEED ?? 1);

/**
 * The letters that the person presses, and the word that the field must show for them after the
 * space.
 */
const LEXICON = { nihao: '你好', zhongguo: '中国', women: '我们', pengyou: '朋友' };
/**
 * The person's window and the agent's page load the same form, so a key or a click that went
 * astray would show in the other one. The button counts its clicks in its own text.
 */
const FORM = `<!doctype html><style>* { position: absolute; left: 0; margin: 0 } textarea { width: 300px; height: 200px }</style>
  <textarea id="field"></textarea><button id="button" style="top: 250px; width: 100px; height: 30px">0</button>
  <script>button.onclick = () => { button.textContent = Number(button.textContent) + 1 }</script>`;
const FIELD = { x: 200, y: 150 };
const BUTTON = { x: 50, y: 265 };

const skip = missing('Xvfb', 'openbox', 'xdotool') || missingInputMethod();
test('words of an input method come whole into the field of the person', { skip }, async (t) => {
  const display = await startDisplay({ windowManager: true });
  const method = await startInputMethod(display);
  const site = await startSite({ '/': FORM });
  const engine = await startEngine({ display: display.name });
  const window = new engine.BrowserWindow({ show: true, x: 20, y: 20, width: 1000, height: 600 });
  const { webContents: own } = window;
  await load(own, site.url('/'));
  const { page } = addView(engine, window, [500, 0, 500, 600]);
  await load(page, site.url('/'));
  page.debugger.attach('1.3');
  await engine.test.picture(window);
  const person = await sitDownAt(window);
  // Also after a word that never came.
  t.after(async () => {
    await person.leave();
    await engine.stop();
    await site.close();
    await method.stop();
    await display.stop();
  });
  await person.move(FIELD.x, FIELD.y);
  await person.button(true);
  await person.button(false);
  // Letters pressed before the field has the focus would be lost, and each later comparison with
  // what was written would fail.
  await until('the click to arrive', () => own.executeJavaScript('document.activeElement === field'));

  const random = randomOf(SEED);
  let isWriting = true;
  let written = '';
  const writes = async () => {
    for (let count = 0; count < WORDS; count++) {
      // The 4 is the number of words in the lexicon. A fifth word would never be chosen unless
      // this number grew with it.
      const [letters, word] = Object.entries(LEXICON)[Math.floor(random() * 4)]!;
      // People see the last word before they begin the next one. On a busy machine a click takes about as long.
      await pause(300);
      for (const letter of `${letters} `) {
        await pause(50 + 100 * random());
        await person.key(letter);
      }
      written += word;
      const value = () => own.executeJavaScript('field.value');
      // The whole field is compared, not only its end. After nihao and women it must hold 你好我们, so
      // a word that was split, doubled or left as letters never matches.
      await until(word, async () => (await value()) === written, value);
    }
  };
  let digits = '';
  let clicks = 0;
  const works = async () => {
    // Looked at only between two rounds, so a round that has begun is finished, and the digits and
    // clicks counted are those that were sent.
    while (isWriting) {
      await click(page, FIELD);
      // The click puts the caret where it lands in the text. From the end on, the ten digits
      // follow those of the round before.
      await press(page, 'Control+End');
      for (const digit of '0123456789') await press(page, digit);
      digits += '0123456789';
      await click(page, BUTTON);
      clicks += 1;
    }
  };
  await together(
    writes().finally(() => {
      // Also when the writing fails, or the agent's loop would go on without end.
      isWriting = false;
    }),
    works(),
  );
  assert.equal(await page.executeJavaScript('field.value + " " + button.textContent'), `${digits} ${clicks}`);
});
