/*
 * Drives hover, click, drag, scroll and screenshot in a real browser against small pages that
 * record what reached them. One site and one agent serve all the tests, while each call of open
 * makes a session of its own, so no test depends on the page another has left. A test finds
 * elements by their text, passes their indexes to an action, and then reads the title, a log or a
 * scroll position out of the page. The result is thus judged by what the page noticed, and not
 * just by what the action returned.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type Site, startSite } from '../../harness/site.js';
import { until } from '../../harness/until.js';
import { type Agent, startAgent } from '../agent.js';
import { whileUserTypes } from '../user-at-work.js';

/**
 * The list of a .menu is shown only while the pointer is over the menu or the list within it. A
 * pointer that leaves both on its way to an item hides the item before it can be pressed.
 */
const STYLE = `<!doctype html><style>
  body { margin: 20px; font: 16px sans-serif }
  .menu { position: relative; width: 90px } .menu ul { display: none; position: absolute; margin: 0; padding: 4px }
  .menu:hover ul { display: block } li { width: 200px; height: 30px; border: 1px solid; cursor: pointer }
</style>`;
/** A thing that can be carried, and a place that takes it. */
const CARRY = `<div draggable="true" id="parcel" style="width: 80px">Parcel</div>
  <div role="button" id="shelf" style="margin: 60px 0 0 150px; width: 100px; height: 60px">Shelf</div><script>
  const log = [];
  for (const type of ['dragstart', 'dragover', 'drop', 'dragend']) addEventListener(type, (event) => {
    if (type === 'dragstart') event.dataTransfer.setData('text/plain', 'a gift');
    if (type === 'dragover') event.preventDefault();
    if (type === 'drop') { event.preventDefault(); shelf.textContent = event.dataTransfer.getData('text/plain'); }
    if (log.at(-1) !== type) log.push(type);
    if (type === 'dragend') { shelf.textContent += ' on ' + event.target.id; top.postMessage(shelf.textContent, '*'); }
  });
</script>`;

/**
 * Each page writes the outcome where a script can read it: the title, the text of an element, or a
 * global such as log or seen. The pages that carry share one markup. /board takes the button role
 * off the shelf and gives it an ondrop attribute instead, and /far moves the shelf 1200 pixels
 * down.
 */
const PAGES: Record<string, string> = {
  '/menu': `${STYLE}<div class="menu"><a href="#">Menu</a><ul><li role="menuitem" onclick="document.title = 'opened'">Open</li>
    <li role="menuitem" onclick="document.title = 'closed'">Close</li></ul></div><p>Below the menu</p>`,
  // The straight way to one of the inner list leads over its neighbours, which close it.
  '/menus': `${STYLE}<style>ul { list-style: none; margin: 0; padding: 0 } li { position: relative }
    li ul { display: none; position: absolute; left: 100%; top: 0 } li:hover > ul { display: block }</style>
    <ul>${['File', 'Edit', 'View', 'Help'].map((name) => `<li><span role="menuitem">${name}</span><ul>${[1, 2, 3, 4].map((at) => `<li role="menuitem" onclick="document.title = isTrusted(event) + this.textContent">${name} ${at}</li>`).join('')}</ul></li>`).join('')}</ul>
    <script>const isTrusted = (event) => event.isTrusted ? 'pressed ' : 'called '</script>`,
  '/slider': `${STYLE}<input type="range" id="slider" value="10" style="width: 400px; margin: 0">
    <button style="position: absolute; left: 306px; top: 70px; width: 20px; padding: 0">3/4</button>`,
  // It follows the pointer from move to move and listens in the place of its items, as such lists do.
  '/list': `${STYLE}<style>li { cursor: default }</style>
    <ul id="list">${['One', 'Two', 'Three', 'Four'].map((name) => `<li>${name}</li>`).join('')}</ul><script>
    let held = null;
    list.addEventListener('pointerdown', ({ target }) => { held = target; });
    list.addEventListener('dragover', () => {});
    onpointermove = ({ clientY, buttons }) => {
      if (!held || buttons !== 1) return;
      const over = [...list.children].find((item) => item !== held && clientY > item.offsetTop && clientY < item.offsetTop + 30);
      if (over) over[held.offsetTop < over.offsetTop ? 'after' : 'before'](held);
    };
    onpointerup = () => { held = null; };
  </script>`,
  '/carry': `${STYLE}${CARRY}`,
  '/board': `${STYLE}${CARRY.replace('role="button"', 'ondrop="void 0"')}`,
  '/far': `${STYLE}${CARRY}<style>#shelf { margin-top: 1200px !important }</style>`,
  '/frames': `${STYLE}<p style="height: 900px">Above</p><iframe src="/carry" style="width: 400px; height: 250px; border: 7px solid"></iframe>
    <iframe style="width: 400px; height: 250px; border: 7px solid"></iframe><iframe style="display: block; height: 1500px"></iframe><script>
    frames[1].frameElement.src = '//b.localhost:' + location.port + '/carry';
    frames[2].frameElement.src = '//b.localhost:' + location.port + '/far';
    onmessage = ({ data }) => { document.title += data + ';'; };
  </script>`,
  '/leave': `${STYLE}<button style="width: 200px; height: 100px" onmousedown="window.close()">Close</button>`,
  '/scroll': `${STYLE}<style>body { height: 4000px }</style><div id="box" style="height: 200px; overflow: auto">
    <p style="height: 2000px">Box</p></div>`,
  '/places': `${STYLE}<select style="position: fixed; left: 0; top: 0; width: 90px; height: 40px"><option>One</select>
    <button style="position: fixed; left: 50%; top: 50%; margin: -40px; width: 80px; height: 80px">Middle</button><script>
    const seen = [];
    for (const type of ['click', 'auxclick']) {
      addEventListener(type, ({ target, button, isTrusted }) => seen.push([target.tagName, button, isTrusted].join()));
    }
  </script>`,
};

let agent: Agent;
let site: Site;
// The site comes first because the tabs of the agent load from it. The way back is the reverse, so
// the agent has stopped before its server closes.
before(async () => {
  site = await startSite(PAGES);
  agent = await startAgent();
});
after(async () => {
  await agent.stop();
  await site.close();
});

let opened = 0;
/**
 * Opens a path in a new session and waits until it has settled, so the helpers it returns work on
 * a loaded page. The counter makes the name unique even when a path is opened twice: the first
 * call, for /menu, gives menu-1. Both run and ask pass an action on; the tests use ask where they
 * expect a refusal and want to read its body.
 */
async function open(path: string) {
  const session = `${path.slice(1)}-${++opened}`;
  await agent.run('newTab', session, { url: site.url(path) });
  await agent.run('settle', session);
  const entry = agent.runtime.workbenches.get(session)!;
  return {
    entry,
    run: (action: string, params?: object) => agent.run(action, session, params),
    ask: (action: string, params?: object) => agent.ask(action, session, params),
    read: async (expression: string) =>
      (await entry.client.send('Runtime.evaluate', { expression, returnByValue: true })).result.value,
    /** The indexes of the elements with these texts. */
    find: async (...texts: string[]) => {
      // Every call observes the page afresh, so elements that a hover has just brought up are
      // found as well.
      const { elements } = await agent.run('observe', session);
      return texts.map((text) => {
        const found = elements.filter((element: { text: string }) => element.text === text);
        assert.ok(found.length, `${text} is not among ${elements.map((element: { text: string }) => element.text)}`);
        // When several elements have the same text, the last one listed is taken.
        return found.at(-1).index as number;
      });
    },
  };
}

// Both pages hide their items as soon as the pointer strays, so the click has to move there from
// where the hover left the pointer, without leaving the open menu.
test('a menu that opens under the pointer stays open for a click in it', async () => {
  const { run, find, read } = await open('/menu');
  const [menu] = await find('Menu');
  await run('hover', { index: menu });
  const [item] = await find('Close');
  await run('click', { index: item });
  assert.equal(await read('document.title'), 'closed');

  const menus = await open('/menus');
  const [file] = await menus.find('File');
  await menus.run('hover', { index: file });
  // File 4 stands to the right of File and three rows lower, beside Help. A straight line from
  // File would cross Edit while still in the left column, which would open the list of Edit and
  // hide that of File.
  const [last] = await menus.find('File 4');
  await menus.run('click', { index: last });
  // The word "pressed" stands for a trusted event. A click called from a script would have given
  // "called File 4".
  assert.equal(await menus.read('document.title'), 'pressed File 4');
});

test('a slider and a list that can be sorted follow a drag', async () => {
  const slider = await open('/slider');
  const [mark] = await slider.find('3/4');
  const { elements } = await slider.run('observe');
  const { index } = elements.find(({ tag }: { tag: string }) => tag === 'input');
  // The slider begins at 20 pixels and is 400 wide. With a thumb of 16 pixels, the middle of the
  // thumb can go from 28 to 412. The button has its middle at 316, and (316 - 28) / 384 is 0.75,
  // hence the value 75.
  await slider.run('drag', { index, targetIndex: mark });
  assert.equal(await slider.read('slider.value'), '75');

  const list = await open('/list');
  const [one, three] = await list.find('One', 'Three');
  // The list reorders itself on pointermove while the left button is held, with no drop event to
  // rely on. A press and a release with no moves between them would leave the order as it was.
  await list.run('drag', { sourceIndex: one, targetIndex: three });
  assert.equal(await list.read('list.innerText'), 'Two\nThree\nOne\nFour');
});

test('a place that takes things gets what is dropped there, in frames too', async () => {
  const { run, find, read } = await open('/board');
  // The shelf has no role here, only its ondrop attribute, and must still be among the observed
  // elements for find to return its index.
  const [parcel, shelf] = await find('Parcel', 'Shelf');
  await run('drag', { index: parcel, targetIndex: shelf });
  // The text has two sources: "a gift" was put into the data at dragstart and read at the drop,
  // and "on parcel" was added at dragend. Both must have happened, with the same data carried
  // through.
  assert.equal(await read('shelf.textContent'), 'a gift on parcel');
  // The page logs an event only when it differs from the one before, so any number of dragover
  // events in a row counts as one.
  assert.equal(await read('log.join()'), 'dragstart,dragover,drop,dragend');

  const frames = await open('/frames');
  const seen = (await frames.run('observe')).elements as { text: string; index: number; sessionId?: string }[];
  // The frames hold the same page, so their elements share their texts. The order in the list
  // pairs each parcel with the shelf at the same position.
  const named = (text: string) => seen.filter((element) => element.text === text);
  assert.equal(named('Parcel').length, 3);
  for (const [at, from] of named('Parcel').entries()) {
    await frames.run('drag', { index: from.index, targetIndex: named('Shelf')[at]!.index });
  }
  const title = () => frames.entry.webContents.getTitle();
  // Each frame posts its text at dragend, and the outer page adds it to the title with a
  // semicolon. Three messages split into four parts, the last of them empty.
  await until('all pages have told', () => title().split(';').length === 4, title);
  assert.equal(await frames.read('document.title'), 'a gift on parcel;'.repeat(3));
  // The first parcel is in a frame of the page's own origin and the second shelf in one from
  // another host. A drag between the two is refused with an error.
  const between = { index: named('Parcel')[0]!.index, targetIndex: named('Shelf')[1]!.index };
  assert.match((await frames.ask('drag', between)).body.error, /different browser targets/);
});

test('the wheel scrolls what lies under the pointer, by the pixels of the page', async () => {
  const { run, read, entry } = await open('/scroll');
  entry.webContents.setZoomFactor(0.58);
  // The zoom takes effect only after a while. At 0.58 a window about 1000 wide shows some 1724
  // pixels of the page, so more than 1600 tells that it has come.
  await until('the page is zoomed', async () => (await read('innerWidth')) > 1600);
  const scrolled = () => read('[Math.round(scrollY), Math.round(box.scrollTop)].join()');
  assert.equal((await run('mouse', { operation: 'scroll', deltaY: 320 })).method, 'mouseWheel');
  // Scrolling stops at whole pixels of the screen, which explains the odd one: 320 * 0.58 is
  // 185.6, rounded to 186, and 186 / 0.58 is 320.7, which the page rounds to 321. Without x and y
  // the wheel turns outside the box, whose own position stays at 0.
  assert.equal(await scrolled(), '321,0');
  await run('mouse', { operation: 'wheel', deltaY: -320 });
  // The point (60, 60) lies in the box, which therefore scrolls in place of the page. Here 200 *
  // 0.58 is exactly 116, so nothing is rounded.
  await run('mouse', { operation: 'wheel', x: 60, y: 60, deltaY: 200 });
  assert.equal(await scrolled(), '0,200');
});

test('a click at a place needs a picture of the page when the place was read off one', async () => {
  const { run, ask, read, entry } = await open('/places');
  // Reading empties the log, so each check sees only the clicks since the one before.
  const seen = async () => (await read('seen.splice(0).join(" ")')) as string;
  // Normalized coordinates run to 1000 across the page whatever its size, so 500 and 500 hit the
  // button in the middle at either zoom.
  const middle = { coordinate_x: 500, coordinate_y: 500, normalized: true };
  for (const zoom of [0.58, 2]) {
    entry.webContents.setZoomFactor(zoom);
    await until('the page is zoomed', async () => Math.abs((await read('innerWidth')) - 1000 / zoom) < 20);
    assert.equal((await ask('click', middle)).body.errorCode, 'VISUAL_EVIDENCE_REQUIRED');
    const { visualEvidenceToken } = await run('screenshot');
    const { clickedCoordinate, force } = await run('click', { ...middle, visualEvidenceToken, waitForDownload: false });
    assert.deepEqual([clickedCoordinate, force, await seen()], [true, true, 'BUTTON,0,true']);
    // The token was used up by the click above, so the same place needs a new screenshot.
    assert.equal((await ask('click', { ...middle, visualEvidenceToken })).body.errorCode, 'VISUAL_EVIDENCE_REQUIRED');
  }
  assert.equal((await ask('mouse', { operation: 'click', ...middle })).body.errorCode, 'VISUAL_EVIDENCE_REQUIRED');
  // Plain pixels need no token. The point is on the select, so the click is refused with a hint at
  // the right actions, and the empty log shows that the page got no event.
  const { body } = await ask('click', { x: 20, y: 24, force: false });
  assert.equal(body.error, 'Cannot click on <select> elements. Use dropdownOptions/select for coordinates (20, 24).');
  assert.equal(await seen(), '');
  await run('mouse', { operation: 'click', x: 300, y: 30, button: 'middle' });
  assert.equal(await seen(), 'HTML,1,true');

  const closing = await open('/leave');
  // The page closes its window on mousedown, so the tab may be gone before the button is released.
  // The click still counts as done.
  assert.equal((await closing.run('mouse', { operation: 'click', x: 60, y: 60 })).clickedCoordinate, true);
});

test('whatever the pointer does in a tab behind, the user types and points on', async () => {
  const { run, find, read } = await open('/carry');
  const [parcel, shelf] = await find('Parcel', 'Shelf');
  // All the pointer actions run while the user is at work elsewhere, so none of them may depend on
  // the tab being in front.
  await whileUserTypes(agent, async () => {
    await run('drag', { index: parcel, targetIndex: shelf });
    await run('hover', { index: parcel });
    await run('mouse', { operation: 'scroll', deltaY: 50 });
    for (const button of ['left', 'right']) await run('mouse', { operation: 'click', x: 60, y: 30, button });
    await run('screenshot', { fullPage: true });
  });
  assert.equal(await read('shelf.textContent'), 'a gift on parcel');
});
