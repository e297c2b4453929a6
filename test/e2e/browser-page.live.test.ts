/*
 * Works the browser page of the shell with pointer and keyboard, and compares the tab strip and
 * the visible page with one short line of text. The tests run in order and share their state: the
 * tabs left by the first are those where the agent works in the second, and those that the third
 * expects after a restart. The shell is replaced at each restart while the folder with its data
 * stays, and a cookie shows in the page's title whether a login was kept.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { removeProfile } from '../harness/profile.js';
import { type RunningShell, startShell } from '../harness/shell.js';
import { type Site, startSite } from '../harness/site.js';
import { until } from '../harness/until.js';

let folder: string;
let shell: RunningShell;
let site: Site;

before(async () => {
  folder = mkdtempSync(join(tmpdir(), 'quor-browsing-'));
  // The first visit says “Welcome” and sets the cookie; a later request that brings it gets
  // “Welcome back”. Max-Age makes the cookie outlast the browser process.
  site = await startSite({
    '/account': ({ headers }, response) =>
      response
        .writeHead(200, { 'Content-Type': 'text/html', 'Set-Cookie': 'user=Ada; Max-Age=1000' })
        .end(`<title>${headers.cookie ? 'Welcome back' : 'Welcome'}</title><a href="/second">Next</a>`),
  });
  await start();
});
after(async () => {
  assert.equal(await shell?.stop(), 0);
  await site.close();
  // Last, when no process uses the folder any more.
  await removeProfile(folder);
});

async function start(env: Record<string, string> = {}): Promise<void> {
  // The same two folders each time, so a second start finds what the first has saved.
  shell = await startShell({ home: join(folder, 'home'), userData: join(folder, 'user-data'), env });
  await shell.ui.evaluate(`quorDesktop.windowControls.setProfile('workspace')`);
  await shell.ui.evaluate('void location.reload()');
  await click('[data-view=Browser]');
}

/** The middle of the first such element that is seen and can be used, once there is one. */
async function middleOf(selector: string): Promise<[x: number, y: number]> {
  let middle: [number, number] | null = null;
  await until(selector, async () => {
    // The place is right only when two looks in a row agree. On the first look this is “null”,
    // which can't equal a found place.
    const before = String(middle);
    middle = await shell.ui.evaluate(`(() => {
      const isUsable = (one) => one.checkVisibility() && !one.disabled;
      const found = [...document.querySelectorAll(${JSON.stringify(selector)})].find(isUsable);
      const { x, y, width, height } = found?.getBoundingClientRect() ?? {};
      return found ? [x + width / 2, y + height / 2] : null;
    })()`);
    // What still moves would be missed.
    return middle && String(middle) === before;
  });
  return middle!;
}
async function click(selector: string): Promise<void> {
  const [x, y] = await middleOf(selector);
  const isHovered = `[...document.querySelectorAll(${JSON.stringify(selector)})].some((one) => one.matches(':hover'))`;
  // Chromium sends the pointer to what it has drawn, which on a busy machine can be a page in the place or size that it had
  // before. A person sees that.
  await until(`the pointer is over ${selector}`, async () => {
    await shell.platform.ask('point', 'mouseMoved', x, y, false);
    return shell.ui.evaluate(isHovered);
  });
  // Only now, since a press before the pointer has arrived could hit something else.
  for (const type of ['mousePressed', 'mouseReleased'] as const) await shell.platform.ask('point', type, x, y);
}

async function drag(selector: string, to: string): Promise<void> {
  const from = await middleOf(selector);
  const [x, y] = await middleOf(to);
  const point = (...args: ['mouseMoved' | 'mousePressed' | 'mouseReleased', number, number]) =>
    shell.platform.ask('point', ...args);
  await point('mousePressed', ...from);
  // Several moves, as a drag is made of. From x = 100 to 200 they come at 120, 140, 160, 180 and
  // 200, all at the height of the target.
  for (let step = 1; step <= 5; step++) await point('mouseMoved', from[0] + ((x - from[0]) * step) / 5, y);
  await point('mouseReleased', x, y);
}

async function goTo(path: string): Promise<void> {
  await click('[aria-label=Address]');
  await shell.type(site.url(path));
  await shell.press('Enter');
}

/** What the tabs say, the active one in brackets, and which page is seen. */
async function seen(): Promise<string> {
  const tabs = await shell.ui.evaluate<string>(
    `[...document.querySelectorAll('.tab')].map(({ classList, innerText }) =>
      classList.contains('active') ? '[' + innerText.trim() + ']' : innerText.trim()).join(' ')`,
  );
  // With several visible pages the paths would be joined by commas, so a page left showing by
  // mistake spoils the comparison.
  const page = (await shell.views()).filter(({ visible }) => visible).map(({ url }) => new URL(url).pathname);
  return `${tabs} ${page}`;
}
const sees = (expected: string) => until(expected, async () => (await seen()) === expected, seen);

test('a person opens, moves, closes and brings back tabs, and goes through their pages', async () => {
  await goTo('/account');
  await sees('[Welcome] /account');
  await goTo('/second');
  await sees('[/second] /second');
  await click('[aria-label=Back]');
  // Still the old title: a new request would have brought the cookie and got “Welcome back”. Going
  // back shows the page as it was, and only the reload below asks the site again.
  await sees('[Welcome] /account');
  await click('[aria-label=Reload]');
  await sees('[Welcome back] /account');
  await click('[aria-label=Forward]');
  await sees('[/second] /second');

  await click('[aria-label="New tab"]');
  await shell.type(site.url('/third'));
  await shell.press('Enter');
  await sees('/second [/third] /third');
  // The second selector finds the icon of the first tab, so the active tab is dropped at the
  // front.
  await drag('.tab.active', '.tab .site-icon');
  await sees('[/third] /second /third');
  await click('.tab.active [aria-label="Close tab"]');
  await sees('[/second] /second');
  await click('[aria-label="New tab"]');
  // The start page offers the tab that was closed above.
  await click('.start button');
  await sees('/second [/third] /third');
});

test('a person sees where the agent works, can take over there, and closes nothing under its hands', async () => {
  const agent = async (action: string, params: object = {}) => {
    const { body } = await shell.rpc(action, 'quor-dev', params);
    return (body as { result: Record<string, unknown> }).result;
  };
  // The text goes into a quoted script unchanged, so it must not contain a straight single quote.
  const says = (selector: string, text: string) =>
    until(text, () => shell.ui.evaluate(`document.querySelector('${selector}')?.innerText.includes('${text}')`));
  await click('[aria-label="All sessions"]');
  await click('.board .new');
  // Nobody has been there in this session.
  await goTo('/account');
  // “Welcome” although the first session has the cookie: a new session begins without the logins
  // of the others.
  await sees('[Welcome] /account');

  await agent('beginControl', { controlId: 'work' });
  // The agent works in the first session, while the person is looking at the new one.
  await says('.agent', 'The agent is at work in “/third”');
  await click('[aria-label="All sessions"]');
  await until('the agent’s page lies on its tile', async () => {
    const [tile, ...others] = (await shell.views()).filter(({ visible }) => visible);
    // The width tells a page on a tile from one that fills the browser view, and no other page may
    // be visible.
    return tile?.url === site.url('/third') && tile.bounds.width < 500 && !others.length;
  });
  await click('article.working p');
  await sees('/second [/third] /third');
  // The agent is at work in this tab, so the close button leads to a question. Agreeing stops the
  // agent, and its next action is turned away.
  await click('.tab.active [aria-label="Close tab"]');
  await says('dialog', 'Its tabs stay open');
  await click('dialog button[value=act]');
  await says('.agent', 'The agent stops for you');
  assert.equal((await agent('newTab', { url: site.url('/late') })).blocked, 'human-intervention');

  await click('[aria-label="All sessions"]');
  await agent('endControl', { controlId: 'work' });
  // Once the control has ended, the tile needs no live page, only an image held in the document
  // itself.
  await until('the live page has become a picture', async () => {
    const isLive = (await shell.views()).some(({ visible }) => visible);
    return (
      !isLive && (await shell.ui.evaluate(`document.querySelector('article.current img').src.startsWith('data:')`))
    );
  });
});

test('sessions, tabs and logins are there after a restart, until they are deleted', async () => {
  assert.equal(await shell.stop(), 0);
  await start();
  await sees('/second [/third] /third');
  await click('[aria-label="All sessions"]');
  // The person left the first session open, so the other one is the session with the login.
  await click('article:not(.current) button');
  // The cookie has survived the restart.
  await sees('[Welcome back] /account');
  await click('[aria-label="All sessions"]');
  await click('article.current [aria-label="Delete session"]');
  await click('dialog button[value=act]');
  await until('one is left', () => shell.ui.evaluate(`document.querySelectorAll('article').length === 1`));
  await click('article button');
  await sees('/second [/third] /third');

  // The tabs that are too many are offered like closed ones.
  assert.equal(await shell.stop(), 0);
  await start({ ELECTRON_BROWSER_MAX_TABS: '1' });
  // With room for one, the first tab is restored, although /third was the active one.
  await sees('[/second] /second');
  await click('[aria-label="New tab"]');
  await click('.start button');
  await sees('/second [/third] /third');
});
