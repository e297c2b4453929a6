/*
 * Takes pictures and prints of real pages and checks them by size and by the colour of single
 * pixels. The main page has buttons of known colours, some in frames from its own site and from
 * another, so a picture cut out at the wrong place shows the wrong colour. The tests share one tab
 * and run in order: each starts from the page, zoom and presentation that the one before has left.
 * look reads a picture's size and colours, and elements gives the indexes of the buttons.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { callText } from '../../../src/base/page-script.js';
import { colorsAt } from '../../harness/engine.js';
import { type Site, startSite } from '../../harness/site.js';
import { until } from '../../harness/until.js';
import { PANE } from '../../workbench/host/running-browser.js';
import { type Agent, startAgent } from '../agent.js';

/**
 * Written without the number sign, in the form in which colorsAt gives them back, so both can be
 * compared directly.
 */
const COLORS: Record<string, string> = {
  first: 'ff0000',
  inner: '00ff00',
  deep: '0000ff',
  last: 'ffff00',
  outer: '00ffff',
};
/** A button of one colour. */
const button = (name: string) =>
  `<button aria-label="${name}" style="display: block; width: 60px; height: 40px; border: 0; background: #${COLORS[name]}"></button>`;
/**
 * The border of 9 pixels is counted again in corners below, so the two have to change together.
 */
const FRAME = 'width: 300px; height: 150px; border: 9px solid';

let agent: Agent;
let site: Site;
let folder: string;
before(async () => {
  const pages: Record<string, string> = {
    '/inner': `<!doctype html><body style="margin: 20px">${button('inner')}
      <p style="height: 500px"></p>${button('deep')}`,
  };
  site = await startSite(pages);
  // Added when the site is already running, because the frames need its address. The site has to
  // look pages up in this same object at each request for that to work.
  pages['/outer'] = `<!doctype html><body style="margin: 20px">${button('outer')}
    <iframe src="${site.url('/inner')}" style="${FRAME}"></iframe>`;
  pages['/'] = `<!doctype html><title>Quarterly: figures</title><body style="position: relative; margin: 50px">
    ${button('first')}<iframe src="/inner" style="${FRAME}"></iframe><p style="height: 1500px"></p>
    ${button('last')}<iframe src="${site.url('/outer', 'b.localhost')}" style="${FRAME}"></iframe>`;
  // The upper 1200 pixels are red and everything below is blue, so one pixel tells which part of
  // the page a picture shows.
  pages['/bands'] = `<!doctype html><body style="margin: 0; background: #00f">
    <div style="height: 1200px; background: red"></div><button style="margin-bottom: 2000px">Below</button>`;
  agent = await startAgent();
  folder = mkdtempSync(join(tmpdir(), 'quor-pictures-'));
  Object.assign(agent.runtime, { downloadsPath: folder });
  await agent.run('newTab', 's', { url: site.url('/') });
  await agent.run('settle', 's');
});
after(async () => {
  await agent.stop();
  await site.close();
  rmSync(folder, { recursive: true, force: true });
});

const run = (action: string, params?: object) => agent.run(action, 's', params);

async function look(data: string, places?: [x: number, y: number][]) {
  const bytes = Buffer.from(data, 'base64');
  // A PNG holds its width and height as big-endian numbers at the bytes 16 and 20, so the size can
  // be read without decoding the picture.
  const [width, height] = [bytes.readUInt32BE(16), bytes.readUInt32BE(20)];
  // Halved and rounded down to whole pixels: (30, 20) for a button of 60 by 40.
  const middle: [number, number] = [width >> 1, height >> 1];
  return { width, height, colors: await colorsAt(agent.state.window!.webContents, bytes, places ?? [middle]) };
}

async function elements() {
  const seen = (await run('observe')).elements as { index: number; tag: string; attributes: Record<string, string> }[];
  // Pairs instead of an object, because the button "inner" is there twice, once in each copy of
  // its page, and one name would hide the other.
  return seen
    .filter(({ tag }) => tag === 'button')
    .map(({ index, attributes }) => [attributes['aria-label']!, index] as const);
}

test('each element has its picture, wherever it is and however far the page is zoomed', async () => {
  const { webContents } = agent.runtime.workbenches.get('s')!;
  for (const zoom of [0.58, 2]) {
    webContents.setZoomFactor(zoom);
    const names: string[] = [];
    // Observed anew after each change of zoom, so the indexes belong to the page as it is laid out
    // now.
    for (const [name, index] of await elements()) {
      const { data, clipSource } = await run('screenshot', { index });
      const { width, height, colors } = await look(data);
      // The size stays 60 by 40 at either zoom, so a picture is measured in the page's own pixels.
      // The colour in its middle shows that it was cut out at the right place.
      assert.deepEqual([width, height, colors, clipSource], [60, 40, [COLORS[name]], 'contentQuads'], name);
      names.push(name);
    }
    assert.deepEqual(names.sort(), ['deep', 'first', 'inner', 'inner', 'last', 'outer']);
  }
  // The zoom belongs to the tab, which the following tests go on using.
  webContents.setZoomFactor(1);
});

test('numbers are drawn on every element, show on a picture that asks for them, and then go', async () => {
  await run('navigate', { url: site.url('/?again') });
  // Frames may arrive after their page, so this looks until all six buttons are seen.
  await until('all frames are there', async () => (await elements()).length === 6);
  const { client } = agent.runtime.workbenches.get('s')!;
  /** Right above the corners of four buttons, two of them in frames, in the whole page. */
  const corners = () => {
    const buttons = document.querySelectorAll('button');
    const frames = document.querySelectorAll('iframe');
    const places = [buttons[0]!, buttons[1]!, frames[0]!, frames[1]!].map((element) => {
      const { left, top } = element.getBoundingClientRect();
      // The frame's border and the margin of its document.
      const inside = element.tagName === 'IFRAME' ? 9 + 20 : 0;
      // One pixel in from the left edge and ten above the top. The first button stands at (50,
      // 50), which gives (51, 40). For a frame, 29 is added on both sides to reach the button
      // inside it.
      return [left + inside + 1, top + inside - 10] as [x: number, y: number];
    });
    return JSON.stringify(places);
  };
  const places = JSON.parse((await client.send('Runtime.evaluate', { expression: callText(corners) })).result.value);
  // Takes the whole page and joins the colours at the four places, so that one comparison covers
  // all of them.
  const whole = async (params: object) => {
    const { data } = await run('screenshot', { fullPage: true, ...params });
    return (await look(data, places)).colors.join();
  };
  const bare = 'ffffff,ffffff,ffffff,ffffff';
  const { highlighted } = await run('highlight', { color: '#123456' });
  assert.equal(highlighted, (await run('observe')).elements.length);
  // Those in frames are tinted by the frame's own box.
  assert.match(await whole({ includeHighlights: true }), /^(1[12]3[0-9a-f]{3},?){4}$/);
  assert.equal(await whole({}), bare);
  // Asking for the numbers again doesn't bring them back: they have gone from the page and have to
  // be drawn anew.
  assert.equal(await whole({ includeHighlights: true }), bare);
  assert.equal((await run('highlight', { limit: 2 })).highlighted, 2);
  assert.equal((await run('highlight', { clear: true })).cleared, true);
  assert.equal(await whole({ includeHighlights: true }), bare);
});

test('pictures and prints are saved under free names, or where the agent wants them', async () => {
  // Takes the wanted name beforehand, so the picture has to find a free one and leave this file as
  // it is.
  writeFileSync(join(folder, 'Saved Shot.png'), 'older');
  const shot = await run('saveScreenshot', { file_name: 'Saved Shot' });
  assert.deepEqual([shot.fileName, shot.format, shot.path], ['Saved Shot (1).png', 'png', join(folder, shot.fileName)]);
  assert.equal(readFileSync(shot.path).length, shot.bytes);
  assert.equal(readFileSync(join(folder, 'Saved Shot.png'), 'utf8'), 'older');

  // A path given by the agent is used as it stands, without an ending being added.
  const path = join(folder, 'part');
  // The first button reaches from 50 to 110 and from 50 to 90. The part from 55 to 85 and from 55
  // to 75 lies inside it, so its middle has the button's colour.
  await run('saveScreenshot', { path, x: 55, y: 55, width: 30, height: 20 });
  const { width, height, colors } = await look(readFileSync(path, 'base64'));
  assert.deepEqual([width, height, colors], [30, 20, [COLORS.first]]);

  const pdf = await run('savePdf', { paper_format: 'A4', landscape: true });
  // The name comes from the page's title "Quarterly: figures", without the colon, which not every
  // file system accepts.
  assert.deepEqual([pdf.fileName, pdf.paperFormat], ['Quarterly figures.pdf', 'a4']);
  const bytes = readFileSync(pdf.path);
  assert.deepEqual([bytes.length, bytes.toString('latin1', 0, 5)], [pdf.bytes, '%PDF-']);
});

test('the user sees nothing of a picture that is being taken', async () => {
  await run('navigate', { url: site.url('/bands') });
  const page = agent.runtime.workbenches.get('s')!.webContents;
  const window = agent.state.window!;
  agent.browser.handlers['quor:browser:present']({ id: 's', rect: PANE, ownerId: 'ui' });
  // The colour that the window itself shows in the middle of the pane, which is what the user
  // would see there.
  const middle = async () => {
    const picture = await agent.engine.test.picture(window);
    const [color] = await colorsAt(window.webContents, picture, [[PANE.x + PANE.width / 2, PANE.y + PANE.height / 2]]);
    return color!;
  };
  await until('the page is shown', async () => (await middle()) === 'ff0000');
  // The second width leaves out a scroll bar, so the pair also reveals one that has come or gone.
  const widths = () => page.executeJavaScript('[innerWidth, document.documentElement.clientWidth].join()');
  const before = await widths();
  let isDone = false;
  // Not awaited yet: the loop below keeps looking at the window while the picture is being taken.
  // The flag is also set on failure, so the loop ends then too.
  const taking = run('screenshot', { fullPage: true }).finally(() => {
    isDone = true;
  });
  // What lies behind shines through by a trace.
  while (!isDone) assert.match(await middle(), /^f[ef]0\d0\d$/);
  const { data } = await taking;
  // 2500 is far below the red band, so blue there shows that the picture goes beyond what the
  // window shows.
  const { height, colors } = await look(data, [[100, 2500]]);
  assert.ok(height > 3000);
  // Afterwards the page has its old widths, and the window still shows its red top.
  assert.deepEqual([colors, await widths(), await middle()], [['0000ff'], before, 'ff0000']);
});
