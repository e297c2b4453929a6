/*
 * Checks the size, format and colours of pictures taken through the page and through its debugger.
 * The tests share one engine and one window; each adds views of its own, loads a page with known
 * colours into them and closes them again. The window's own page serves to read the colours out of
 * the bytes. The screen has a scale factor of 2, so full pictures have twice the width and height
 * of the view.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { BrowserWindow, Picture } from '../../../../src/engine/contract.js';
import { addView, colorsAt, load, startEngine, type TestEngine } from '../../../harness/engine.js';
import { until } from '../../../harness/until.js';

/** Two columns, red and blue, far down in a page that is yellow above. */
const PAGE = `data:text/html,<body style="margin:0;background:yellow"><div style="height:2000px"></div>
<div style="height:900px;background:linear-gradient(90deg,red 50vw,blue 50vw)"></div><script>scrollTo(0, 2000)</script>`;

let engine: TestEngine;
let window: BrowserWindow;

before(async () => {
  // A view of 300 by 200 gives a picture of 600 by 400. Scrollbars are hidden so that they neither
  // cover the colours at the edge nor take width from the page.
  engine = await startEngine({ switches: { 'force-device-scale-factor': '2', 'hide-scrollbars': undefined } });
  window = new engine.BrowserWindow({ show: true, width: 800, height: 600 });
  await load(window.webContents, 'data:text/html,');
});
after(() => engine.stop());

test('pictures show what the user sees, in the size and format that were asked for', async () => {
  const { page, view } = addView(engine, window, [50, 50, 300, 200]);
  await load(page, PAGE);
  page.setZoomFactor(1.5);
  // The format is read from the first bytes and not from what was asked for. The two points lie
  // just inside the top left and bottom right corners, where the page is red and blue.
  const facts = async ({ width, height, bytes }: Picture) => ({
    size: [width, height],
    format: bytes.toString('latin1', 1, 4) === 'PNG' ? 'png' : bytes.readUInt16BE() === 0xffd8 ? 'jpeg' : 'unknown',
    colors: await colorsAt(window.webContents, bytes, [
      [1, 1],
      [width - 2, height - 2],
    ]),
  });
  const both = ['ff0000', '0000ff'];
  assert.deepEqual(await facts(await page.capturePage()), { size: [600, 400], format: 'png', colors: both });
  // The height follows the width: 600 by 400 becomes 150 by 100. JPEG does not keep colours
  // exactly, so they are left out on both sides.
  const small = await page.capturePage(undefined, { maxWidth: 150, format: 'jpeg', quality: 82 });
  assert.deepEqual({ ...(await facts(small)), colors: 0 }, { size: [150, 100], format: 'jpeg', colors: 0 });
  // A limit above the real width of 600 changes nothing, for pictures are not enlarged.
  const large = await page.capturePage(undefined, { maxWidth: 2000 });
  assert.deepEqual(await facts(large), { size: [600, 400], format: 'png', colors: both });
  // The part spans 160 to 260 and so lies right of the middle at 150, hence blue at both ends. It
  // would be 200 by 100 at the scale of the screen, and the limit halves that.
  const right = await page.capturePage({ x: 160, y: 20, width: 100, height: 50 }, { maxWidth: 100 });
  assert.deepEqual(await facts(right), { size: [100, 50], format: 'png', colors: ['0000ff', '0000ff'] });
  // Without any width there is nothing to draw, and the answer is an empty picture instead of an
  // error.
  view.setBounds({ x: 0, y: 0, width: 0, height: 100 });
  assert.deepEqual(await page.capturePage(), { width: 0, height: 0, bytes: Buffer.alloc(0) });
  page.close();
});

test('a view that lies outside the window is drawn all the same', async () => {
  // The first three places leave no part of the view inside the window. The last leaves a corner
  // of 100 by 80.
  for (const [x, y] of [
    [5000, 10],
    [-5000, -5000],
    [10, -200],
    [-200, -120],
  ] as const) {
    const { page, view } = addView(engine, window, [x, y, 300, 200]);
    await load(page, PAGE);
    page.debugger.attach('1.3');
    for (const isShown of [true, false]) {
      view.setVisible(isShown);
      const { width, height, bytes } = await page.capturePage();
      const ends = await colorsAt(window.webContents, bytes, [
        [1, 1],
        [598, 398],
      ]);
      assert.deepEqual([width, height, ...ends], [600, 400, 'ff0000', '0000ff'], `${x} ${y} ${isShown}`);
      // In a PNG the width stands at byte 16 and the height at byte 20, both with the high byte
      // first.
      const { data } = (await page.debugger.sendCommand('Page.captureScreenshot')) as { data: string };
      assert.equal(Buffer.from(data, 'base64').readUInt32BE(16), 600);
    }
    page.close();
  }
});

test('the user sees nothing of how a view that is partly outside the window is drawn', async () => {
  // The window shows only what lies beyond 200 in the view, which is right of the middle at 150,
  // so the user sees blue.
  const { page } = addView(engine, window, [-200, -120, 300, 200]);
  await load(page, PAGE);
  const seen = async () => (await colorsAt(window.webContents, await engine.test.picture(window), [[10, 10]]))[0]!;
  await until('the page is shown', async () => (await seen()) === '0000ff');
  let looksAfter = 0;
  // Two pictures at once must not disturb each other, nor put the view back while the other still
  // needs it.
  const taking = Promise.all([page.capturePage(), page.capturePage()]).finally(() => {
    looksAfter = 3;
  });
  // Looks go on as long as the pictures are being taken. Once the counter is 3, it falls to 2, 1
  // and 0 after each look, so two full looks follow the one in progress and would catch a late
  // change. Each channel may be off by one.
  do assert.match(await seen(), /^0[01]0[01]f[ef]$/);
  while (!looksAfter || --looksAfter);
  for (const { width } of await taking) assert.equal(width, 600);
  page.close();
});

test("a client's pictures show any part of a page, and the whole of it, whatever its zoom", async () => {
  const { page } = addView(engine, window, [0, 0, 800, 600]);
  await load(page, PAGE);
  page.debugger.attach('1.3');
  /** The size, and the colours near the corners. */
  const take = async (request: object) => {
    const { data } = (await page.debugger.sendCommand('Page.captureScreenshot', request)) as { data: string };
    const bytes = Buffer.from(data, 'base64');
    const [width, height] = [bytes.readUInt32BE(16), bytes.readUInt32BE(20)];
    // The order is top left, top right, bottom left, bottom right.
    const corners = [1, height - 2].flatMap((y) => [1, width - 2].map((x) => [x, y] as [number, number]));
    return { size: [width, height], colors: await colorsAt(window.webContents, bytes, corners) };
  };
  for (const zoom of [0.58, 2]) {
    page.setZoomFactor(zoom);
    // The zoom reaches the page a little later, so it looks at each frame until its width fits: at
    // a zoom of 2 that is about 400.
    const width = `new Promise((done) => {
      const look = () => (Math.abs(innerWidth - 800 / ${zoom}) < 2 ? done(innerWidth) : requestAnimationFrame(look));
      look();
    })`;
    const inner = (await page.executeJavaScript(width)) as number;
    // The page is 2000 and 900 high, 2900 in its own pixels at either zoom, which makes 5800 in
    // the picture.
    const whole = await take({ captureBeyondViewport: true });
    assert.deepEqual(whole.colors, ['ffff00', 'ffff00', 'ff0000', '0000ff']);
    assert.deepEqual(whole.size, [inner * 2, 5800]);
    // The part lies around the point where yellow, red and blue meet: 50 to either side of the
    // middle, and 50 above and below 2000.
    const clip = { x: inner / 2 - 50, y: 1950, width: 100, height: 100, scale: 1 };
    assert.deepEqual(await take({ clip }), { size: [200, 200], colors: ['ffff00', 'ffff00', 'ff0000', '0000ff'] });
  }
  // With a scale of 1 the picture is exactly 900 by 500. Scrolled to 1900, it shows 100 of yellow
  // above the columns.
  const viewport = { width: 900, height: 500, deviceScaleFactor: 1, mobile: false };
  await page.debugger.sendCommand('Emulation.setDeviceMetricsOverride', viewport);
  await page.executeJavaScript('scrollTo(0, 1900)');
  assert.deepEqual(await take({}), { size: [900, 500], colors: ['ffff00', 'ffff00', 'ff0000', '0000ff'] });
  page.close();
});
