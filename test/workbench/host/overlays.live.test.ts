/*
 * Checks the layers that lie above pages: the scrim of a dialog, the catchers over live tiles, and
 * the stills taken of pages. Requests go in through `ask`, and the results are read from the
 * window's children, the messages to the UI and the host's own maps. The tests share three
 * sessions and run in order: the last one needs `one` in front as the second leaves it, and ends
 * by closing the window.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { WebContentsView } from '../../../src/engine/contract.js';
import { type Site, startSite } from '../../harness/site.js';
import { crash, PANE, type RunningBrowser, startBrowser, until } from './running-browser.js';

let browser: RunningBrowser;
let site: Site;
before(async () => {
  site = await startSite();
  browser = await startBrowser();
  for (const id of ['one', 'two', 'three']) {
    await browser.ask('quor:browser:newTab', { id, url: site.url(`/${id}`) });
  }
});
after(async () => {
  await browser.stop();
  await site.close();
});

/**
 * Only the first tile has a `storageId`, which a click must report in place of its `id`. The
 * second starts at a fraction of a pixel.
 */
const TILES = [
  { id: 'one', storageId: 'saved-one', rect: { x: 20, y: 20, width: 320, height: 200 } },
  { id: 'two', rect: { x: 360.4, y: 20, width: 320, height: 200 } },
];
/**
 * The children are ordered from bottom to top, so the last one covers the others.
 */
const children = () => browser.state.window!.contentView.children;
const catcher = (id: string) => browser.host.overviewCatchers.get(id) as WebContentsView;
/**
 * A new view isn't loading before its load begins, so the address is checked as well.
 */
const isLoaded = (view: WebContentsView) =>
  view.webContents!.getURL().startsWith('data:') && !view.webContents!.isLoading();
const click = (x: number, y: number) => browser.engine.test!.clickAt(browser.state.window!, x, y);
const still = async (id: string) => (await browser.ask('quor:browser:captureOverviewThumbnail', { id })).dataUrl;

test('a dialog dims the pages, which stay live below, and hears of a click and of Escape', async () => {
  const { ask, host, messages, shown } = browser;
  // Hiding a scrim that was never shown succeeds, whereas showing one without a place is refused.
  assert.deepEqual(ask('quor:browser:scrim:hide'), { ok: true });
  assert.deepEqual(ask('quor:browser:scrim:show'), { ok: false });
  assert.deepEqual(ask('quor:browser:scrim:show', { rect: PANE }), { ok: true });
  const scrim = host.scrimView!;
  ask('quor:browser:present', { id: 'one', rect: PANE, ownerId: 'ui' });
  await until('the page is shown', () => shown().join() === 'one');
  // The page was presented after the scrim and must still go in below it.
  assert.equal(children().at(-1), scrim);

  await until('the dim layer has loaded', () => isLoaded(scrim));
  await click(PANE.x + 50, PANE.y + 50);
  await until('the click is told', () => messages.length === 1);
  // The layer that it dismisses need not answer that the key is up.
  browser.engine.test!.press(browser.state.window!, 'Escape').catch(() => {});
  await until('the key is told', () => messages.length === 2);
  // `splice` also empties the list, so the next test can count its messages from zero.
  assert.deepEqual(messages.splice(0), [['quor:scrim:dismissed'], ['quor:scrim:dismissed']]);
  // A click and Escape are only reported. The scrim stays until `scrim:hide` is asked for.
  assert.equal(scrim.getVisible!(), true);

  ask('quor:browser:scrim:hide');
  assert.ok(!children().includes(scrim));
  // The page gets the focus first, so the check below proves that the scrim takes it back when it
  // is shown again.
  host.livePage('one')!.focus();
  ask('quor:browser:scrim:show', { rect: PANE });
  // Hiding took the view out of the window but kept it, and the same one is used again.
  assert.equal(host.scrimView, scrim);
  assert.ok(scrim.webContents!.isFocused(), 'the page below gets no keys');
  await crash(scrim.webContents);
  ask('quor:browser:scrim:hide');
  assert.ok(!children().includes(scrim), 'nothing covers the page when the dim layer had crashed');
});

test('live tiles float above the board, open what they stand for, and turn into stills', async () => {
  const { ask, host, messages, shown } = browser;
  assert.equal(ask('quor:browser:hideAll', { reason: 'overlay' }).ok, true);
  ask('quor:browser:scrim:show', { rect: PANE });
  // The last two entries have no width or no place at all. They are dropped without spoiling the
  // rest of the list.
  ask('quor:browser:overviewTiles', {
    tiles: [...TILES, { id: 'three', rect: { width: 0, height: 9 } }, { id: 'none' }],
  });
  assert.deepEqual(shown().sort(), ['one', 'two']);
  assert.deepEqual([...host.overviewTileIds], ['one', 'two']);
  // The catchers lie above the pages to receive the clicks, and the scrim lies above them all.
  assert.deepEqual(children().slice(-3), [catcher('one'), catcher('two'), host.scrimView]);
  ask('quor:browser:scrim:hide');

  await until('the catchers have loaded', () => isLoaded(catcher('one')) && isLoaded(catcher('two')));
  // The point lies inside the first tile, which spans 20 to 340 across and 20 to 220 down.
  await click(50, 50);
  await until('the click is told', () => messages.length === 1);
  assert.deepEqual(messages.splice(0), [['quor:overview:open', { id: 'saved-one' }]]);

  // `/9j/` is how the first three bytes of a JPEG, FF D8 FF, look in Base64.
  assert.match((await still('two'))!, /^data:image\/jpeg;base64,\/9j\//);
  assert.equal(await still('three'), null);
  await host
    .livePage('two')!
    .executeJavaScript("document.body.append(Object.assign(document.createElement('i'), { id: '__quor_cursor' }))");
  assert.equal(await still('two'), null, 'with the cursor of the agent in it');
  // The capture is deliberately not awaited, so that the tile moves from x = 20 to 30 while it is
  // under way. The list also leaves out `two`, which drops that tile and its catcher.
  const taken = still('one');
  ask('quor:browser:overviewTiles', { tiles: [{ ...TILES[0], rect: { ...TILES[0]!.rect, x: 30 } }] });
  assert.equal(await taken, null, 'of a tile that moved meanwhile');
  assert.deepEqual([shown(), [...host.overviewCatchers.keys()]], [['one'], ['one']]);

  // The tile follows the agent to another tab, below the same catcher.
  const tabId = await host.browserTabManager.addTab('one', site.url('/next'), 'agent');
  await until('the tile shows the new tab', () => shown().join() === tabId);
  assert.equal(children().at(-1), catcher('one'));

  ask('quor:browser:overviewTiles', { tiles: [] });
  // The map of what each catcher opens must be emptied along with the catchers.
  assert.deepEqual([shown(), host.overviewCatchers.size, host.overviewCatcherOpenTarget.size], [[], 0, 0]);
  ask('quor:browser:present', { id: 'one', rect: PANE, ownerId: 'ui' });
  // The view had the size of its tile until now and must fill the pane again.
  assert.deepEqual(host.browserViews.get(tabId!)!.getBounds(), PANE);
});

test('a still of the session in front exists only while the agent does not work there', async () => {
  const { ask, host } = browser;
  const capture = async (id: string) => (await ask('quor:browser:captureThumbnail', { id })).dataUrl;
  // There is none before the page has been drawn in its new place.
  await until('a still', async () => /^data:image\/jpeg/.test((await capture('one')) ?? ''));
  // `two` isn't in front, so this request has nothing to capture for it.
  assert.equal(await capture('two'), null);
  const runtime = host.browserRuntime!;
  await runtime.beginControl('one', { controlId: 'turn' });
  const { state } = ask('quor:browser:controlState', { id: 'one' });
  assert.deepEqual([state!.active, state!.operating, state!.controlId], [true, true, 'turn']);
  // The same request gave an image a moment ago; it is the turn alone that withholds it now.
  assert.equal(await capture('one'), null);

  // The user's window goes: so does every pin, and no page is left.
  browser.state.window!.close();
  // Nobody calls `endControl` here: the closing of the window has to end the turn by itself.
  await until('the turn has ended', () => !host.isSessionOperating('one'));
  assert.deepEqual([host.browserViews.size, host.anchorBySession.size, host.scrimView], [0, 0, null]);
});
