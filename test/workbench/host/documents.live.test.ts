/*
 * Takes one tab through pages that load well, badly, never or only in part, and checks what the UI
 * is told and whether the page is shown. The site answers each path in its own way, and the events
 * that the browser records are read back through `state` and `tab`. All tests use the same tab in
 * turn, so each one starts on the page that the last one left.
 */
import assert from 'node:assert/strict';
import type { ServerResponse } from 'node:http';
import { after, before, test } from 'node:test';
import type { PresentationSnapshot, TabsStateEntry } from '../../../src/workbench/model/index.js';
import { colorsAt } from '../../harness/engine.js';
import { type Site, startSite } from '../../harness/site.js';
import { PANE, type RunningBrowser, startBrowser, until } from './running-browser.js';

const id = 'documents';
let browser: RunningBrowser;
let site: Site;
/** Nobody listens there. */
const deadUrl = 'http://b.localhost:65534/';

before(async () => {
  // The body is the same kind of small page for each status, so it is the status and not an empty
  // page that makes the difference. Without `text` the reason is sent empty.
  const answer = (status: number, text?: string) => (_: unknown, response: ServerResponse) =>
    response.writeHead(status, text ?? '', { 'Content-Type': 'text/html' }).end(`<title>${status}</title>`);
  // The odd capitals check that `rel` is read without regard to case, and the touch icon that it
  // isn't taken in place of the ordinary one.
  const icons = '<link rel="Shortcut ICON" href="/a.png"><link rel="apple-touch-icon" href="/touch.png">';
  site = await startSite({
    '/404': answer(404),
    '/500': answer(500, ' '),
    '/503': answer(503, 'Service Unavailable'),
    '/redirect': (_request, response) => response.writeHead(302, { Location: deadUrl }).end(),
    '/icons': `${icons}<title>icons</title>`,
    '/dark': '<meta name="color-scheme" content="dark"><title>dark</title>',
    '/never': () => {},
    '/nothing': (_request, response) => response.writeHead(204).end(),
    '/endless': (_request, response) => {
      // The response is never ended: the title arrives, but the load can't finish by itself.
      response.writeHead(200, { 'Content-Type': 'text/html' }).write('<title>endless</title><p>The beginning');
    },
  });
  browser = await startBrowser();
  await browser.ask('quor:browser:create', { id, url: site.url('/start') });
  browser.ask('quor:browser:present', { id, rect: PANE, ownerId: 'ui' });
  await until('the first page is shown', () => browser.shown().length);
});
after(async () => {
  await browser.stop();
  await site.close();
});

const state = () => browser.lastEvent('presentation.state') as unknown as PresentationSnapshot;
const tab = () => (browser.lastEvent('tabs.state')!.tabs as TabsStateEntry[])[0]!;
/**
 * This looks at the newest event only. Straight after a navigation that may still be the `ready`
 * of the page before, so callers first wait for a sign of the new load.
 */
const settled = () => until('the tab is ready or failed', () => ['ready', 'failed'].includes(state().phase));

test('A page without a ground of its own stands on white, or on black when it asks for a dark one', async () => {
  const page = browser.host.livePage(id)!;
  const ground = async () => {
    const { bytes } = await page.capturePage();
    // The point lies 20 pixels in from the lower right corner, where these small pages have no
    // text and only the ground shows.
    return colorsAt(browser.state.window!.webContents, bytes, [[PANE.width - 20, PANE.height - 20]]);
  };
  assert.deepEqual(await ground(), ['ffffff']);
  browser.ask('quor:browser:navigate', { id, url: site.url('/dark') });
  await until('the dark page is there', () => page.getTitle() === 'dark' && !page.isLoading());
  assert.deepEqual(await ground(), ['121212']);
});

test('A page that could not be loaded is hidden and told of; an ordinary answer is a page', async () => {
  // A 404 counts as a page while 500 and 503 count as failures. The reason joins the description
  // only if it isn't blank, and `/500` sends a single space. `/fine` comes last to show that a
  // good page clears the error and is seen again.
  const cases: [path: string, error: { code: number; description: string } | null][] = [
    ['/404', null],
    ['/503', { code: 503, description: 'HTTP ERROR 503: Service Unavailable' }],
    ['/500', { code: 500, description: 'HTTP ERROR 500' }],
    ['/redirect', { code: -102, description: 'ERR_CONNECTION_REFUSED' }],
    ['/fine', null],
  ];
  for (const [path, error] of cases) {
    const before = state();
    assert.equal(browser.ask('quor:browser:navigate', { id, url: site.url(path) }).ok, true);
    // Without this wait `settled` could be content with the page before, and the checks would read
    // its state.
    await until(`${path} is under way`, () => state().navigationEpoch > before.navigationEpoch);
    await settled();
    // The error names the address that failed. After the redirect this is its target, not the
    // address that was asked for.
    const url = path === '/redirect' ? deadUrl : site.url(path);
    assert.deepEqual(state().error, error && { ...error, url });
    // On success the key is absent or undefined; `false` would fail the strict comparison.
    assert.equal(tab().loadFailed, error ? true : undefined);
    assert.deepEqual(browser.shown(), error ? [] : [id]);
  }
});

test('A newer navigation ends an older one without a failure', async () => {
  const { navigationEpoch } = state();
  browser.ask('quor:browser:navigate', { id, url: site.url('/never') });
  // The first load must have begun, or there would be nothing for the second one to end.
  await until('the UI is told of the load', () => browser.lastEvent('nav.state')!.loading);
  browser.ask('quor:browser:navigate', { id, url: site.url('/newer') });
  await until('the newer page is there', () => state().committedUrl === site.url('/newer'));
  await settled();
  assert.equal(state().error, null);
  // Both navigations are counted, the one that was cut short as well.
  assert.equal(state().navigationEpoch, navigationEpoch + 2);
});

test('A page that the user stops is shown as far as it came', async () => {
  browser.ask('quor:browser:navigate', { id, url: site.url('/endless') });
  // The title proves that part of the document has arrived, so the stop comes in the middle of the
  // load and not before it.
  await until('the page has begun', () => tab().title === 'endless');
  browser.ask('quor:browser:nav', { id, op: 'stop' });
  await until('it is shown', () => state().phase === 'ready' && browser.shown().length);
  assert.equal(browser.ask('quor:browser:navState', { id }).loading, false);
});

test('A tab has the icon of its own document, and none while the next one loads', async () => {
  browser.ask('quor:browser:navigate', { id, url: site.url('/icons') });
  await until('the declared icon is there', () => tab().favicon === site.url('/a.png'));
  await settled();
  const before = state();
  // Within the document neither the icon nor the document's identity changes.
  browser.ask('quor:browser:navigate', { id, url: `${site.url('/icons')}#part` });
  await until('the fragment is there', () => tab().url.endsWith('#part'));
  assert.equal(tab().favicon, site.url('/a.png'));
  const { documentRevision, navigationEpoch } = state();
  assert.deepEqual([documentRevision, navigationEpoch], [before.documentRevision, before.navigationEpoch]);

  // `firstStrip` reads `seen` anew at each call, so moving the mark further down makes it look for
  // the first tab strip after that point.
  let seen = browser.events.length;
  const firstStrip = () => browser.events.slice(seen).find(({ type }) => type === 'tabs.state')?.payload;
  // A 204 brings no document, so the old page stays. The strip sent at the start of the load must
  // be awaited first, as the icon of before would satisfy the next wait at once.
  browser.ask('quor:browser:navigate', { id, url: site.url('/nothing') });
  await until('the load has begun', firstStrip);
  await until('the icon is back, as the page has stayed', () => tab().favicon === site.url('/a.png'));
  assert.deepEqual([tab().url, browser.shown()], [`${site.url('/icons')}#part`, [id]]);

  seen = browser.events.length;
  // This page declares no icon, and the site's `/favicon.ico` is taken. By then the empty icon is
  // gone from the newest state, so it is looked up in the recorded events.
  browser.ask('quor:browser:navigate', { id, url: site.url('/plain') });
  await until('the icon of the site is there', () => tab().favicon === site.url('/favicon.ico'));
  const [first] = firstStrip()!.tabs as TabsStateEntry[];
  assert.deepEqual([first!.favicon, first!.faviconPending], ['', true]);
});
