/*
 * Drives one browser session from two sides: as the user through `ask`, and as the agent through
 * `act`, which goes to the runtime's RPC handler. The first test takes a turn of control from
 * start to end and checks what the user may do meanwhile; the second lets the agent manage tabs.
 * Both share one browser and one session, and the second needs the tabs as the first leaves them.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { _viewProtectionReason } from '../../../src/workbench/host/eviction.js';
import { ensureBrowserRuntime } from '../../../src/workbench/host/runtime.js';
import { type Site, startSite } from '../../harness/site.js';
import { PANE, type RunningBrowser, startBrowser, until } from './running-browser.js';

const id = 'agent';
const second = `${id}#t1`;
let browser: RunningBrowser;
let site: Site;
before(async () => {
  site = await startSite();
  browser = await startBrowser();
  await browser.ask('quor:browser:create', { id, url: site.url('/one') });
  browser.ask('quor:browser:present', { id, rect: PANE, ownerId: 'ui' });
  await until('the page is shown', () => browser.shown().length);
});
after(async () => {
  await browser.stop();
  await site.close();
});

/**
 * `params` carries no session, since `id` is added here to every call, so all actions go to the
 * one session of these tests.
 */
const act = (action: string, params: object = {}) =>
  ensureBrowserRuntime(browser.host).handleRpc({ action, id, params }) as Promise<Record<string, unknown>>;

test('While the agent works, its page stays; the user may move on, and the agent hears of it', async () => {
  const { ask, events, host, lastEvent, shown } = browser;
  await act('beginControl', { controlId: 'turn' });
  // The revision counts changes of this state: 1 at the start of the turn, 2 at its end.
  assert.deepEqual(lastEvent('operating.state'), { id, workbenchId: id, active: true, revision: 1 });
  await until('the turn is told', () => lastEvent('control.state')?.active === true);
  assert.equal(host.anchorBySession.get(id), id);
  assert.equal(_viewProtectionReason(host, id), 'agent-session');

  // Whatever would take the page away from the agent is refused with this answer, and the page is
  // still shown after all the attempts.
  const blocked = { ok: false, blocked: 'operating' };
  assert.deepEqual(await ask('quor:browser:closeTab', { id, tabId: id }), blocked);
  assert.deepEqual(ask('quor:browser:hibernate', { id }), { ...blocked, count: 0 });
  assert.deepEqual(ask('quor:browser:hideAll'), blocked);
  assert.deepEqual(ask('quor:browser:setVisible', { id, visible: false }), blocked);
  // Without `visible` the request is refused with no `blocked`, so a malformed request can be told
  // from one that the turn forbids.
  assert.deepEqual(ask('quor:browser:setVisible', { id }), { ok: false });
  assert.equal(ask('quor:browser:detachSurface', { id, ownerId: 'ui' }).blocked, 'operating');
  assert.deepEqual(shown(), [id]);

  // Opening another tab is allowed during the turn, but it counts as an intervention: the agent's
  // next click is refused, and the anchor stays on the tab where the agent works.
  assert.equal((await ask('quor:browser:newTab', { id, url: site.url('/two') })).tabId, second);
  assert.equal(lastEvent('tabs.state')!.interventionPending, true);
  assert.equal((await act('click', { index: 1 })).blocked, 'human-intervention');
  assert.deepEqual(host.browserRuntime!._interventions.get(id)?.anchorTabId, id);

  await act('endControl', { controlId: 'turn' });
  assert.deepEqual(lastEvent('operating.state'), { id, workbenchId: id, active: false, revision: 2 });
  await until('the end is told', () => lastEvent('control.state')?.active === false);
  assert.equal(host.anchorBySession.has(id), false);
  // The same kind of request that was blocked above succeeds now, as the turn is over. It also
  // leaves the next test a single tab.
  assert.deepEqual(await ask('quor:browser:closeTab', { id, tabId: second }), { ok: true });
  assert.ok(!events.some(({ type }) => type === 'cdp.message' || type === 'workbench.registered'));
});

test('The agent opens, switches and closes the tabs that the user sees', async () => {
  const { ask, shown } = browser;
  await act('newTab', { url: site.url('/three') });
  // The number goes on from `#t1` although that tab was closed, so an id is not given out again.
  const tabId = `${id}#t2`;
  await until('its new tab is shown', () => shown().join() === tabId);
  await act('switchTab', { tabId: id });
  assert.deepEqual(shown(), [id]);
  await act('closeTab', { tabId });
  assert.deepEqual(
    ask('quor:browser:listTabs', { id }).tabs.map((tab) => tab.tabId),
    [id],
  );
});
