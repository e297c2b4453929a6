/*
 * Four tests send mouse and key input to a window whose own page is partly covered by an added
 * view, and check which of the two pages receives it. Each makes delivery hard in another way: by
 * constant loading, a blocked shell, a busy page or a hanging one. The first gives its input
 * through the engine's test interface and needs no display, while the others use a real X display
 * and are skipped where its tools are missing. What arrived is read back from the pages by script,
 * mostly by polling, because input takes effect some time after it was sent.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import type { ServerResponse } from 'node:http';
import { mock, test } from 'node:test';
import { Host } from '../../../../src/engine/chromium/host/host.js';
import type { Page } from '../../../../src/engine/chromium/page/page.js';
import { evaluateApart } from '../../../../src/engine/chromium/protocol/page-script.js';
import type { WebContents } from '../../../../src/engine/contract.js';
import { missing, startDisplay } from '../../../harness/display.js';
import { addView, load, startEngine } from '../../../harness/engine.js';
import { originOf, sitDownAt } from '../../../harness/person.js';
import { startSite } from '../../../harness/site.js';
import { until } from '../../../harness/until.js';

/**
 * Sets the length of the first test: the clicking goes on until the added view has loaded this
 * many times.
 */
const LOADS = 25;

test('each click of the person reaches its page while another one loads again and again', async () => {
  const site = await startSite({
    '/own': `<button style="width: 200px; height: 100px">0</button>
      <script>document.querySelector('button').onclick = ({ target }) => { target.textContent = Number(target.textContent) + 1 }</script>`,
    '/other': 'Another page',
  });
  const engine = await startEngine();
  const window = new engine.BrowserWindow({ show: true, width: 800, height: 600 });
  const own = window.webContents;
  await load(own, site.url('/own'));
  const { page } = addView(engine, window, [100, 200, 400, 300]);
  let loads = 0;
  // Runs beside the clicks and shares its counter with their loop. The number in the query makes
  // each load go to a new address.
  const loading = (async () => {
    for (; loads < LOADS; loads += 1) await load(page, site.url(`/other?${loads}`));
  })();
  const count = () => own.executeJavaScript('Number(document.querySelector("button").textContent)');
  try {
    // The point 50, 50 is on the button of the own page, as the view starts at 100, 200.
    for (let click = 1; loads < LOADS; click++) {
      await engine.test.point(window, 'mousePressed', 50, 50, true);
      await engine.test.point(window, 'mouseReleased', 50, 50, true);
      // The count has to match exactly: a lost click leaves it behind, and a doubled one takes it
      // past the number awaited.
      await until(`click ${click}`, async () => (await count()) === click, count);
    }
  } finally {
    // The loads have to be over before the engine they run in is stopped.
    await loading;
    await engine.stop();
    await site.close();
  }
});

const skip = missing('Xvfb', 'openbox', 'xdotool');
test('keys follow the press before them, also while the shell is too busy to pass it on', { skip }, async () => {
  const display = await startDisplay({ windowManager: true });
  const site = await startSite({ '/': '<style>body { margin: 0 }</style><input id="field" style="height: 100px">' });
  const engine = await startEngine({ display: display.name });
  const window = new engine.BrowserWindow({ show: true, width: 800, height: 600 });
  const own = window.webContents;
  const { page } = addView(engine, window, [300, 0, 300, 300]);
  for (const each of [own, page]) await load(each, site.url('/'));
  const [left, top] = await originOf(window);
  const value = (of: WebContents) => of.executeJavaScript('field.value');
  try {
    // Gives the keyboard to the field of the own page first, so that keys which run ahead of the
    // next press would show up there.
    await engine.test.clickAt(window, 50, 50);
    // Its client's pointer keeps the person's away, so that the shell has to pass the press on.
    page.debugger.attach('1.3');
    await page.debugger.sendCommand('Input.dispatchMouseEvent', { type: 'mouseMoved', x: 50, y: 200 });
    const place = [left + 350, top + 50].map((pixels) => String(Math.round(pixels)));
    // The result depends on the order: the letters make aBc, Left goes before the c and BackSpace
    // takes the B, which leaves ac.
    const keys = ['a', 'B', 'c', 'Left', 'BackSpace'];
    // The shell, which runs in this process, stands still meanwhile.
    execFileSync('xdotool', ['mousemove', ...place, 'click', '1', 'sleep', '1', 'key', '--delay', '50', ...keys]);
    await until(
      'the keys are in the page',
      async () => (await value(page)) === 'ac',
      () => value(page),
    );
    assert.equal(await value(own), '');
  } finally {
    await engine.stop();
    await site.close();
    await display.stop();
  }
});

test('letters follow the click before them, also when Chromium takes its time with that', { skip }, async () => {
  // The rows below name these fields by index. At 50 pixels each, field 3 has its middle at 175.
  // It holds a single letter, and field 4 writes its letters by script and cancels the normal
  // input.
  const fields = [
    '<textarea></textarea>',
    '<textarea></textarea>',
    '<input type="email">',
    '<input maxlength="1">',
    '<input onkeypress="this.value += event.key; event.preventDefault()">',
  ];
  const style = 'body { margin: 0 } textarea, input { display: block; box-sizing: border-box; height: 50px }';
  const display = await startDisplay({ windowManager: true });
  const site = await startSite({ '/': `<style>${style}</style>${fields.join('')}` });
  // Without a replacement the method still does its work, and the mock records what it returns. It
  // has to be in place before the engine starts, since the session is taken from the first call.
  const { mock: opened } = mock.method(Host, 'open');
  const engine = await startEngine({ display: display.name });
  const window = new engine.BrowserWindow({ show: true, width: 800, height: 600 });
  const own = window.webContents;
  const { page } = addView(engine, window, [300, 0, 300, 300]);
  for (const each of [own, page]) await load(each, site.url('/'));
  const { session } = await opened.calls[0]!.result!;
  const [left, top] = await originOf(window);
  const textsOf = (each: WebContents) =>
    each.executeJavaScript('[...document.querySelectorAll("textarea, input")].map(({ value }) => value).join()');
  // Gives -1 while none of the fields has the focus.
  const focused = () =>
    own.executeJavaScript('[...document.querySelectorAll("textarea, input")].indexOf(document.activeElement)');
  // Five values joined by commas for the own page, a space, then five for the view: ",,,, ab,,,,"
  // means that just the view's first field has text.
  const texts = async () => (await Promise.all([own, page].map(textsOf))).join(' ');
  const shows = (all: string) => until(all, async () => (await texts()) === all, texts);
  const act = (...words: (string | number)[]) => execFileSync('xdotool', words.map(String));
  const click = (x: number, field: number) => {
    const place = [left + x, top + 50 * field + 25].map(Math.round);
    act('mousemove', ...place, 'sleep', 0.05, 'mousedown', 1, 'mouseup', 1, 'sleep', 0.01);
  };
  // Spreading the string hands xdotool one key name for each letter.
  const type = (letters: string) => act('key', '--delay', 10, ...letters);
  const busy = (milliseconds: number) => `{ const end = Date.now() + ${milliseconds}; while (Date.now() < end); }`;
  try {
    await engine.test.picture(window);
    click(350, 0);
    type('ab');
    await shows(',,,, ab,,,,');
    // Each row gives the field to click, the letters and the text of all fields afterwards. The
    // texts build on each other, so the order of the rows matters. The letters lm are expected in
    // field 4 although the click goes to field 0, and no then stays in field 0, which has the
    // focus by that time.
    for (const [field, letters, all] of [
      [0, 'cd', 'cd,,,, ab,,,,'],
      [1, 'efg', 'cd,efg,,, ab,,,,'],
      [2, 'hi', 'cd,efg,hi,, ab,,,,'],
      [4, 'jk', 'cd,efg,hi,,jk ab,,,,'],
      // The old field has written them by itself, and would keep them as well.
      [0, 'lm', 'cd,efg,hi,,jklm ab,,,,'],
      // They would not all fit in.
      [3, 'no', 'cdno,efg,hi,,jklm ab,,,,'],
      [1, 'p', 'cdno,efgp,hi,,jklm ab,,,,'],
    ] as const) {
      // Chromium asks the window's page what lies below other views.
      const done = session.send('Runtime.evaluate', { expression: busy(500) });
      click(50, field);
      type(letters);
      // Awaited after the click and the letters, so that these fall into the 500 milliseconds in
      // which the page is busy. The pauses of a click add up to just 60.
      await done;
      await shows(all);
      // Where the letters stay in the old field, they say nothing of the click.
      await until(`field ${field} has the focus`, async () => (await focused()) === field, focused);
    }

    // The system's clock is set back before the next click.
    const { targetId } = own as Page;
    // Each call wraps the clock that the one before it left, and the braces keep the name now
    // local, so that the code can run twice. An hour forward and then an hour back ends at the
    // real time, which the page sees as a jump back by an hour.
    const setClock = (now: string) =>
      (own as Page).ask((session) => evaluateApart(session, targetId, `{ const now = Date.now; Date.now = ${now}; }`));
    await setClock('() => now() + 3_600_000');
    // No click comes before this letter. It goes to field 1, which has the focus since the last
    // row.
    type('q');
    await shows('cdno,efgpq,hi,,jklm ab,,,,');
    await setClock('() => now() - 3_600_000');
    click(50, 0);
    type('r');
    await shows('cdnor,efgpq,hi,,jklm ab,,,,');
  } finally {
    await engine.stop();
    await site.close();
    await display.stop();
  }
});

test('the mouse goes on while the page hangs that gets the keyboard', { skip }, async () => {
  const display = await startDisplay({ windowManager: true });
  let hold: (response: ServerResponse) => void;
  // The function given to a promise runs at once, so hold is set before the site can receive a
  // request.
  const held = new Promise<ServerResponse>((resolve) => {
    hold = resolve;
  });
  // The hanging page sends a synchronous request from its click handler, which stops its scripts
  // until the answer ends. The site passes that response to the test, which thereby decides how
  // long the page hangs.
  const site = await startSite({
    '/': `<style>body { margin: 0 } button { width: 200px; height: 100px }</style><button onclick="clicks += 1">Count</button>
      <script>clicks = 0</script>`,
    '/hanging': `<style>body { margin: 0 } button { width: 200px; height: 100px }</style><button>Hang</button><script>
      document.querySelector('button').onclick = () => {
        const request = new XMLHttpRequest();
        request.open('GET', '/held', false);
        request.send();
      };
    </script>`,
    '/held': (_request, response) => hold(response),
  });
  const engine = await startEngine({ display: display.name });
  const window = new engine.BrowserWindow({ show: true, width: 800, height: 600 });
  const own = window.webContents;
  const { page, view } = addView(engine, window, [300, 0, 300, 300]);
  // Chromium asks the pages themselves what lies under the pointer once one is clipped.
  view.setBorderRadius?.(10);
  await load(own, site.url('/'));
  await load(page, site.url('/hanging'));
  await engine.test.picture(window);
  const person = await sitDownAt(window);
  const click = async (x: number) => {
    await person.move(x, 50);
    await person.button(true);
    await person.button(false);
  };
  try {
    await click(350);
    // Once the request has come in, the page is known to be hanging.
    const answer = await held;
    // Asks for the keyboard on behalf of a page that cannot respond yet. It is asked again after
    // each click, as a click on the own page may move the focus there.
    page.focus();
    for (let clicks = 1; clicks < 4; clicks++) {
      await click(50);
      // These clicks have to be counted while the response is still open, so waiting for the
      // hanging page would stall the test here.
      await until(`click ${clicks}`, async () => (await own.executeJavaScript('clicks')) === clicks);
      page.focus();
    }
    answer.end();
    // The last request for the focus came after the third click, so the page has to have the
    // keyboard once it runs again.
    await until('the keyboard to be there', () => page.executeJavaScript('document.hasFocus()'));
  } finally {
    await person.leave();
    await engine.stop();
    await site.close();
    await display.stop();
  }
});
