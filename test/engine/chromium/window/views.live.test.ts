/*
 * Checks how views in a window are stacked, clicked, captured, printed, hidden and zoomed, by the
 * colours in pictures and by what their pages report. One engine, one white window of 800 by 600
 * and one site serve every test. The tests close the pages they add, because a view left behind
 * would cover the window for the next one. A print made by one test is served back by the site
 * through a shared variable.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { BrowserWindow, WebContents } from '../../../../src/engine/contract.js';
import { addView, colorsAt, load, next, openPopup, startEngine, type TestEngine } from '../../../harness/engine.js';
import { type Site, startSite } from '../../../harness/site.js';
import { until } from '../../../harness/until.js';

/**
 * The page keeps each press in a global, in its own coordinates, until clicksOf takes them out.
 * The same click therefore reads differently depending on the page that got it.
 */
const plain = (color: string) => `<body style="margin:0;background:${color}"><script>
  clicks = [];
  addEventListener('mousedown', (event) => clicks.push(event.clientX + ',' + event.clientY));
</script>`;

let engine: TestEngine;
let window: BrowserWindow;
let site: Site;

before(async () => {
  // In /form, the hidden input named "matches" hides the form's own matches() method, so a script
  // that calls it on that form fails. /filled gets its text by script, so its markup alone doesn't
  // hold it. /around builds the frame's address while it runs, since the port is known only then.
  site = await startSite({
    '/window': plain('white'),
    '/red': plain('red'),
    '/first': '<script>first = [innerWidth, innerHeight, document.visibilityState]</script>',
    '/clear': `${plain('transparent')}<div style="width:50px;height:50px;background:blue">`,
    '/pdf': (_request, response) => response.writeHead(200, { 'Content-Type': 'application/pdf' }).end(pdf),
    '/form': `<style>@page { size: 400px 300px }</style><form><input><input type="hidden" name="matches"></form>
      <canvas width="60" height="60"></canvas>`,
    '/filled': `<input><canvas width="60" height="60"></canvas><script>
      document.querySelector('input').value = 'typed';
    </script>`,
    '/around': `<iframe></iframe><script>
      document.querySelector('iframe').src = '//b.localhost:' + location.port + '/filled';
    </script>`,
  });
  engine = await startEngine();
  window = new engine.BrowserWindow({ show: true, width: 800, height: 600 });
  await load(window.webContents, site.url('/window'));
});

after(async () => {
  await engine.stop();
  await site.close();
});

/**
 * The /pdf route reads this at each request, so the print test can assign its own output here and
 * then load it.
 */
let pdf = Buffer.alloc(0);
const colors = (picture: Buffer, ...places: [x: number, y: number][]) => colorsAt(window.webContents, picture, places);

const clicksOf = (page: WebContents) => page.executeJavaScript('clicks.splice(0).join(" ")');

test('views are shown and clicked in their order; hidden ones are neither, but can be captured', async () => {
  const { view: red, page: redPage } = addView(engine, window, [50, 50, 300, 200]);
  const { view: clear, page: clearPage } = addView(engine, window, [200, 100, 300, 200]);
  // The view's background has to be clear as well as the page's for what lies beneath to show
  // through.
  clear.setBackgroundColor('#00000000');
  await Promise.all([load(redPage, site.url('/red')), load(clearPage, site.url('/clear'))]);
  // A page has loaded before it is drawn.
  await Promise.all([redPage.capturePage(), clearPage.capturePage()]);
  const look = async () => {
    const picture = await engine.test.picture(window);
    await engine.test.clickAt(window, 210, 110);
    return {
      // Both views, the lower one through the upper one, the window's page through that, and the window's page itself.
      colors: await colors(picture, [210, 110], [300, 200], [400, 200], [10, 10]),
      clicks: [await clicksOf(redPage), await clicksOf(clearPage), await clicksOf(window.webContents)],
    };
  };
  // The click at 210,110 is 10,10 in the upper view, which starts at 200,100, and falls on its
  // blue square. At 300,200 the views overlap and red shows through the clear one; at 400,200
  // there is only the clear one over the white window.
  assert.deepEqual(await look(), { colors: ['0000ff', 'ff0000', 'ffffff', 'ffffff'], clicks: ['', '10,10', ''] });
  // Adding a view that is already there moves it to the top and doesn't list it twice. The same
  // click is then 160,60 in the red view, which starts at 50,50.
  window.contentView.addChildView(red);
  assert.deepEqual(window.contentView.children, [clear, red]);
  assert.deepEqual(await look(), { colors: ['ff0000', 'ff0000', 'ffffff', 'ffffff'], clicks: ['160,60', '', ''] });
  // The capture begins while the view is shown and is awaited only after it was hidden; it must
  // still deliver the red page.
  const last = redPage.capturePage();
  red.setVisible(false);
  clear.setVisible(false);
  assert.deepEqual(await colors((await last).bytes, [10, 10]), ['ff0000']);
  assert.deepEqual(await look(), { colors: ['ffffff', 'ffffff', 'ffffff', 'ffffff'], clicks: ['', '', '210,110'] });

  const captured = await redPage.capturePage(undefined, { stayHidden: true });
  assert.deepEqual([captured.width, captured.height], [300, 200]);
  assert.deepEqual(await colors(captured.bytes, [10, 10]), ['ff0000']);
  // A screenshot taken over the debugger must also work while the view is hidden.
  redPage.debugger.attach('1.3');
  const { data } = (await redPage.debugger.sendCommand('Page.captureScreenshot', { format: 'png' })) as {
    data: string;
  };
  assert.deepEqual(await colors(Buffer.from(data, 'base64'), [10, 10]), ['ff0000']);
  // The point lies within the red view's bounds, so white proves that neither capture brought the
  // view back on screen.
  assert.deepEqual(await colors(await engine.test.picture(window), [60, 60]), ['ffffff']);
  redPage.close();
  clearPage.close();
});

test('views look the same after all text of a message was selected', async () => {
  const { page } = addView(engine, window, [50, 50, 300, 200]);
  await load(page, site.url('/red'));
  // One point is on the window's page and one in the view, so a lasting change to either is
  // noticed.
  const look = async () => colors(await engine.test.picture(window), [10, 10], [100, 100]);
  const before = await look();
  const options = { message: 'Sent', detail: 'All of it', buttons: ['OK'] };
  const answer = engine.dialog.showMessageBox(window, options);
  // The message changes the window's own pixel. Without this wait the keys could come before there
  // is any text to select.
  await until('the message is shown', async () => (await look())[0] !== before[0]);
  await engine.test.press(window, 'Control+a');
  await engine.test.press(window, 'Enter');
  await answer;
  // Compared once, without waiting: the message must have left the picture by the time its answer
  // arrives.
  assert.deepEqual(await look(), before);
  page.close();
});

test('a view prints with what was typed and drawn', async () => {
  const { page } = addView(engine, window, [0, 0, 300, 200]);
  // The page starts with an empty input, so the first print has no text and thus no font. That
  // makes a font in the later prints proof of the typed text.
  await load(page, site.url('/form'));
  page.debugger.attach('1.3');
  const print = async () => {
    const options = { printBackground: true, preferCSSPageSize: true };
    const { data } = (await page.debugger.sendCommand('Page.printToPDF', options)) as { data: string };
    // latin1 turns each byte into one character and back without loss, so the PDF can be searched
    // as text and later served unchanged.
    return Buffer.from(data, 'base64').toString('latin1');
  };
  const empty = await print();
  // 400 by 300 CSS pixels, in points.
  assert.match(empty, /MediaBox \[0 0 300(\.\d+)? 22[45](\.\d+)?\]/);
  assert.doesNotMatch(empty, /FontName/);
  // The canvas comes as an image.
  assert.match(empty, /Width 60/);
  // Setting the value leaves the markup as it was, so a print made from the markup alone would
  // miss the text.
  await page.executeJavaScript(`document.querySelector('input').value = 'typed'`);
  // Two prints of one page at the same time must not spoil each other.
  const [printed, again] = await Promise.all([print(), print()]);
  for (const text of [printed, again]) assert.match(text!, /FontName/);
  // One that is shown is its own print.
  pdf = Buffer.from(printed!, 'latin1');
  await load(page, site.url('/pdf'));
  assert.equal(await print(), printed);
  // Also in a frame of another site.
  await load(page, site.url('/around'));
  const around = await print();
  assert.match(around, /FontName/);
  assert.match(around, /Width 60/);
  page.close();
});

test("a page begins with its size, or the window's, and as one that is seen, also while it is hidden", async () => {
  const first = 'String(first)';
  // With bounds of its own the page starts at 300 by 200; with empty bounds it starts at the
  // window's 800 by 600.
  const cases: [bounds: Parameters<typeof addView>[2], expected: string][] = [
    [[0, 0, 300, 200], '300,200,visible'],
    [[0, 0, 0, 0], '800,600,visible'],
  ];
  for (const [bounds, expected] of cases) {
    const { view, page } = addView(engine, window, bounds);
    // Hidden before the load, so the page's first script already runs in a hidden view and must
    // still see "visible".
    view.setVisible(false);
    await load(page, site.url('/first'));
    assert.equal(await page.executeJavaScript(first), expected);
    // The popup starts at the window's size, even when its opener is 300 by 200.
    const popup = await openPopup(page, '/first');
    assert.equal(await popup.executeJavaScript(first), '800,600,visible');
    for (const each of [page, popup]) each.close();
  }
});

test('a page is slowed down while it is hidden, unless that is switched off', async () => {
  const { view, page } = addView(engine, window, [0, 0, 300, 200]);
  await load(page, site.url('/red'));
  // The page looks at its own state every 5 ms or more. The promise resolves only when the wanted
  // state is there, so a state that doesn't come shows as a wait and not as false.
  const state = (wanted: string) =>
    page.executeJavaScript(`new Promise((resolve) => {
      const look = () => (document.visibilityState === '${wanted}' ? resolve(true) : setTimeout(look, 5));
      look();
    })`);
  view.setVisible(false);
  assert.equal(await state('hidden'), true);
  // With throttling off, the page counts as visible although its view stays hidden; switching it
  // on again makes it hidden without touching the view.
  page.setBackgroundThrottling(false);
  assert.equal(await state('visible'), true);
  page.setBackgroundThrottling(true);
  assert.equal(await state('hidden'), true);
  view.setVisible(true);
  assert.equal(await state('visible'), true);

  // One that is shown again while it has no process is told by the next.
  view.setVisible(false);
  assert.equal(await state('hidden'), true);
  // Listening starts before the crash, so the event can't be missed. The crash command is not
  // awaited and its failure is ignored, as the process that it ends is the one it was sent to.
  const gone = next(page, 'render-process-gone');
  page.debugger.attach('1.3');
  page.debugger.sendCommand('Page.crash').catch(() => {});
  await gone;
  view.setVisible(true);
  await load(page, site.url('/red'));
  assert.equal(await state('visible'), true);
  page.close();
});

test('a view that begins while the page beside it crashes loads all the same', async () => {
  // A partition of its own for each round keeps the rounds apart, while the two views within a
  // round share one.
  for (const partition of ['crash one', 'crash two', 'crash three']) {
    const add = () => addView(engine, window, [0, 0, 400, 300], { webPreferences: { partition } }).page;
    const neighbour = add();
    await neighbour.loadURL(site.url('/red'));
    neighbour.debugger.attach('1.3');
    // Not awaited on purpose: the second view has to begin while the crash is still under way.
    neighbour.debugger.sendCommand('Page.crash').catch(() => {});
    const page = add();
    await page.loadURL(site.url('/clear'));
    page.close();
    neighbour.close();
  }
});

test('each view has a zoom of its own, also beside another page of the same site', async () => {
  const pages = [0, 400].map((x) => addView(engine, window, [x, 0, 400, 300]).page);
  for (const page of pages) await load(page, site.url('/red'));
  const widths = () => Promise.all(pages.map((page) => page.executeJavaScript('innerWidth')));
  // At half the zoom, a view 400 wide has room for 800 CSS pixels. Chromium itself remembers zoom
  // by host, and both pages have the same one, so the second page staying at 400 is the point of
  // the test.
  pages[0]!.setZoomFactor(0.5);
  await until('the page is zoomed', async () => (await widths())[0] === 800);
  await load(pages[0]!, site.url('/clear'));
  await until('the next one too', async () => (await widths())[0] === 800);
  assert.deepEqual(await widths(), [800, 400]);
  for (const page of pages) page.close();
});
