/*
 * Drives navigation against fake tabs, so no browser takes part and the answers of the protocol
 * are set by hand. Each test opens the tab 's', replaces its debugger's respond function where an
 * answer matters, and then looks at the windows, the events or the code of the rejection.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTabs } from '../fake-tabs.js';

test('the windows of a load wait keep within their bounds', async () => {
  const { runtime, open } = startTabs();
  const entry = open('s');
  // The numbers are the expected stable window, idle window and idle timeout in milliseconds.
  // Small values are raised (1 to 100, 10 to 50) and large ones lowered (9000 to 5000), while
  // 'none' and -1 give the defaults. In the last row the wait timeout of 400 caps an idle timeout
  // of 9000.
  const cases: [params: object, stable: number, idle: number, grace: number][] = [
    [{}, 600, 300, 3000],
    [{ documentStableMs: 0, networkIdleMs: 'none', networkIdleTimeoutMs: -1 }, 600, 300, 3000],
    [{ documentStableMs: 1, networkIdleMs: 10, networkIdleTimeoutMs: 0 }, 100, 50, 50],
    [{ document_stable_ms: 9000, network_idle_ms: '9000', network_idle_timeout_ms: 9000 }, 5000, 5000, 9000],
    [{ waitTimeoutMs: 0, wait_timeout_ms: 400, networkIdleTimeoutMs: 9000 }, 600, 300, 400],
  ];
  for (const [params, ...expected] of cases) {
    const result = await runtime._waitForLoad(entry, { waitUntil: ' None ', ...params });
    const { stableWindowMs, networkIdleMs, networkIdleTimeoutMs } = result;
    assert.deepEqual([stableWindowMs, networkIdleMs, networkIdleTimeoutMs], expected, JSON.stringify(params));
    assert.equal(result.loadCompleted, null);
  }
});

test('a page that loads nothing by itself is sent by the protocol, and a failure names its reason', async () => {
  const { runtime, pages, open, events } = startTabs();
  open('s');
  const { debugger: channel } = pages.get('s')!;
  // The protocol reports a failed load as errorText within an ordinary answer, so the failure
  // shows only to a caller that reads it.
  channel.respond = (method) => (method === 'Page.navigate' ? { errorText: 'net::ERR_NAME_NOT_RESOLVED' } : {});
  await assert.rejects(runtime.navigate('s', ' http://nobody/ '), {
    code: 'NAVIGATION_FAILED',
    message: 'net::ERR_NAME_NOT_RESOLVED while loading http://nobody/',
    userRetryable: true,
  });
  assert.deepEqual(
    events.map(({ type }) => type).filter((type) => type.startsWith('navigation.')),
    ['navigation.started', 'navigation.failed'],
  );
});

test("the agent's own navigation commands go through the shell, or not at all", async () => {
  // currentIndex is a position and not an id: the entry with id 2 is the current one, and entryId
  // 1 goes back.
  const history = { currentIndex: 1, entries: [1, 2].map((id) => ({ id, url: `http://site/${id}` })) };
  const ask = async (options: object, method: string, params: object) => {
    const { runtime, pages, open } = startTabs(options);
    open('s');
    pages.get('s')!.debugger.respond = () => history;
    return runtime.cdp('s', method, params);
  };
  const urls: string[] = [];
  // Notes the URL it is given; the command itself runs only because execute is called here.
  const managed = {
    runNavigationCommand: async ({ url, execute }: { url: string; execute: () => unknown }) => {
      urls.push(url);
      return { result: await execute(), transaction: {} };
    },
  };
  await ask(managed, 'Page.navigateToHistoryEntry', { entryId: 1 });
  await ask(managed, 'Page.reload', {});
  await ask(managed, 'Page.navigate', { url: ' http://else/ ' });
  assert.deepEqual(urls, ['http://site/1', 'http://site/', 'http://else/']);
  const unknown = ask(managed, 'Page.navigateToHistoryEntry', { entryId: 9 });
  await assert.rejects(unknown, { code: 'HISTORY_ENTRY_NOT_FOUND' });
  // With no runNavigationCommand in the options the command is refused, not sent past the shell.
  await assert.rejects(ask({}, 'Page.reload', {}), { code: 'NAVIGATION_COORDINATOR_UNAVAILABLE' });
});
