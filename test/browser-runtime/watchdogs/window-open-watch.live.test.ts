/*
 * Lets a real page open windows and reads from the event bus what the runtime decided about each.
 * The tab's popup policy and URL policy are changed between the calls, and the tab list shows
 * whether a decision also had its effect.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type Site, startSite } from '../../harness/site.js';
import { type RunningBrowser, startBrowser, until } from '../../workbench/host/running-browser.js';

let browser: RunningBrowser;
let site: Site;
before(async () => {
  site = await startSite({ '/closed': '<title>closed</title>' });
  browser = await startBrowser();
});
after(async () => {
  await browser.stop();
  await site.close();
});

test('a window that a page opens becomes a tab beside it, unless the tab may not go there', async () => {
  const { ask, host } = browser;
  await ask('quor:browser:newTab', { id: 'one', url: site.url('/opener') });
  const urls = () => ask('quor:browser:listTabs', { id: 'one' }).tabs.map(({ url }) => new URL(url).pathname);
  await until('the opener is there', () => urls().join() === '/opener');
  const runtime = host.browserRuntime!;
  const entry = runtime.workbenches.get('one')!;
  const seen: unknown[] = [];
  runtime.eventBus.on('popup.handled', ({ payload }) => seen.push(payload.action));
  /** The engine asks what to do with the window after the page's call has returned. */
  const open = async (path: string) => {
    // Emptied first, or the wait below would end at once with the decision about the window
    // before.
    seen.length = 0;
    // The void keeps the window object out of the result, which could not be handed over to this
    // process.
    await host.livePage('one')!.executeJavaScript(`void window.open(${JSON.stringify(site.url(path))})`, true);
    await until('it was decided', () => seen.length > 0);
    return seen.join();
  };
  assert.equal(await open('/opened'), 'open-new-tab');
  await until('the popup is a tab', () => urls().join() === '/opener,/opened');
  entry.popupPolicy = 'same-workbench';
  assert.equal(await open('/here'), 'navigate-current-workbench');
  entry.popupPolicy = 'new-tab';
  // Set last, because the windows before lead to the same site.
  runtime.setUrlPolicy('one', { prohibited_domains: ['a.localhost'] });
  assert.equal(await open('/closed'), 'blocked-by-url-policy');
  // The refused window has added no tab.
  assert.deepEqual(urls(), ['/opener', '/opened']);
});
