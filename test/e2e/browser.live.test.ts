/*
 * Restores ten tabs through the desktop interface of the page, then crashes and reloads that page
 * to show that the tabs don't depend on it. What they show does: each new page has to ask for the
 * view again.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type RunningShell, startShell } from '../harness/shell.js';
import { type Site, startSite } from '../harness/site.js';
import { until } from '../harness/until.js';

const id = 'ten';
const TABS = 10;
let shell: RunningShell;
let site: Site;
before(async () => {
  site = await startSite();
  shell = await startShell({ withoutBackend: true });
});
after(async () => {
  await shell.stop();
  await site.close();
});

const tabs = () =>
  shell.ui.evaluate<{ active: number; tabs: { tabId: string; url: string; favicon: string }[] }>(
    `quorDesktop.browser.listTabs('${id}')`,
  );
const shown = async () => (await shell.views()).filter(({ visible }) => visible).map(({ tabId }) => tabId);
const present = () =>
  shell.ui.evaluate(`quorDesktop.browser.present('${id}', { x: 200, y: 100, width: 600, height: 400 }, 'ui')`);

test('The tabs outlive a reload and a crash of the page that shows them', async () => {
  // Addresses from /0 to /9; active 3 is therefore the tab ending in #t3.
  const saved = Array.from({ length: TABS }, (_, index) => ({ url: site.url(`/${index}`), title: '', favicon: '' }));
  await shell.ui.evaluate(`quorDesktop.browser.restoreTabs('${id}', ${JSON.stringify({ tabs: saved, active: 3 })})`);
  await present();
  await until('the restored tab is shown', async () => (await shown()).join() === `${id}#t3`);
  // The icon is part of the lists compared below, so one that came after the snapshot would make
  // them differ.
  await until('it has its icon, the last thing to come', async () => (await tabs()).tabs[3]!.favicon);
  const before = await tabs();
  assert.equal(before.tabs.length, TABS);

  await shell.platform.ask('crashPage');
  assert.deepEqual(await shown(), []);
  // While there is no page the call rejects, which here only means not yet.
  await until('the page is back', () => shell.ui.evaluate(`Boolean(window.quorDesktop)`).catch(() => false));
  assert.deepEqual(await tabs(), before);
  await present();
  assert.deepEqual(await shown(), [`${id}#t3`]);

  // Reloads from a timer, so that this call can be answered before its page goes.
  await shell.ui.evaluate('void setTimeout(() => location.reload())');
  await until('the new page has taken the old one’s away', async () => !(await shown()).length);
  assert.deepEqual(await tabs(), before);
  assert.equal(await shell.stop(), 0);
});
