import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type Site, startSite } from '../harness/site.js';
import { until } from '../harness/until.js';
import { type Agent, startAgent } from './agent.js';

let agent: Agent;
let site: Site;
before(async () => {
  site = await startSite({
    '/outer': `<iframe></iframe><script>
      document.currentScript.previousSibling.src = 'http://b.localhost:' + location.port + '/inner';
    </script>`,
  });
  agent = await startAgent();
});
after(async () => {
  await agent.stop();
  await site.close();
});

const evaluate = (expression: string) => ({
  method: 'Runtime.evaluate',
  params: { expression, awaitPromise: true, returnByValue: true },
});
const where = async (session: string) =>
  (await agent.run('cdp', session, evaluate('location.pathname'))).result.value as string;

test('two sessions at work never see or touch each other', async () => {
  const { ask, run } = agent;
  const open = async (session: string) => {
    for (const number of [1, 2]) await run('newTab', session, { url: site.url(`/${session}-${number}`) });
    await run('settle', session);
  };
  await Promise.all([open('red'), open('blue')]);
  const targetOf = async (session: string) =>
    (await run('cdp', session, { method: 'Target.getTargetInfo' })).targetInfo.targetId as string;
  const foreign = await targetOf('blue');
  const attempts: [action: string, params: object][] = [
    ['switchTab', { tabId: 'blue' }],
    ['closeTab', { tabId: 'blue' }],
    ['closeTarget', { tabId: foreign }],
    ['targetInfo', { tabId: foreign }],
    ['cdp', { method: 'Target.closeTarget', params: { targetId: foreign } }],
    ['cdp', { method: 'Target.attachToTarget', params: { targetId: foreign, flatten: true } }],
  ];
  for (const [action, params] of attempts) {
    const { body } = await ask(action, 'red', params);
    assert.equal(body.errorCode, 'TAB_NOT_FOUND', `${action} ${JSON.stringify(params)}`);
  }
  for (const method of ['Browser.close', 'Browser.crash', 'Target.createTarget']) {
    assert.match((await ask('cdp', 'red', { method })).body.errorCode, /_BLOCKED$/);
  }
  // Everything that red can read at all.
  const reads = [
    await run('cdp', 'red', { method: 'Target.getTargets' }),
    await run('listTabs', 'red'),
    await run('liveState', 'red'),
    await run('events', 'red', { limit: 100 }),
  ];
  assert.match(JSON.stringify(reads), /red-1.*red-2/);
  assert.doesNotMatch(JSON.stringify(reads), /blue/);
  assert.equal(await where('blue'), '/blue-2');
  assert.equal(await where('red'), '/red-2');
});

test('an action runs once, however often it is asked for and whether or not anybody hears its answer', async () => {
  const { ask, run, runtime } = agent;
  const open = () => ask('newTab', 'retry', { url: site.url('/once') }, { actionId: 'open' });
  const [first, second] = await Promise.all([open(), open()]);
  assert.deepEqual(first, second);
  assert.equal((await run('listTabs', 'retry')).tabs.length, 1);
  await run('settle', 'retry');

  const count = evaluate('window.count = (window.count ?? 0) + 1; new Promise((done) => { window.done = done; })');
  const lost = new AbortController();
  const unheard = ask('cdp', 'retry', count, { actionId: 'count' }, lost.signal);
  const { client } = runtime.workbenches.get('retry')!;
  const read = async (expression: string) => (await client.send('Runtime.evaluate', { expression })).result.value;
  await until('the action is under way', () => read('window.count'));
  lost.abort();
  await assert.rejects(unheard, { name: 'AbortError' });
  const again = run('cdp', 'retry', count, { actionId: 'count' });
  assert.equal((await run('actionStatus', 'retry', {}, { actionId: 'count' })).status, 'running');
  await read('done(window.count)');
  assert.equal((await again).result.value, 1);
  assert.equal((await run('actionStatus', 'retry', {}, { actionId: 'count' })).status, 'completed');
});

test('a tab that closes, crashes or hangs fails its action, and the next one works', async () => {
  const { ask, run, runtime, host } = agent;
  const session = 'trouble';
  const open = async (path: string) => {
    await run('newTab', session, { url: site.url(path) });
    await run('settle', session);
    return runtime.workbenches.get(runtime._activeTabId(session))!;
  };
  /** Resolves with the status of an action that never ends by itself, once the page runs it. */
  const begin = async ({ webContents }: Awaited<ReturnType<typeof open>>) => {
    const answer = ask('cdp', session, evaluate('new Promise(() => { document.title = "busy"; })'));
    await until('the action is under way', () => webContents.getTitle() === 'busy');
    return { ends: answer.then(({ status }) => status) };
  };
  const first = await open('/first');
  const second = await open('/second');

  const closing = await begin(second);
  await host.removeTab(session, second.id);
  assert.equal(await closing.ends, 500);
  assert.equal(await where(session), '/first');

  const crashing = await begin(first);
  first.client.send('Page.crash').catch(() => {});
  assert.equal(await crashing.ends, 500);
  await until('the tab has a page again', () => host.livePage(session) !== first.webContents);
  await run('settle', session);
  assert.equal(await where(session), '/first');

  Object.assign(runtime.workbenches.get(session)!.client, { commandTimeoutMs: 500 });
  assert.equal((await ask('cdp', session, evaluate('while (true);'))).body.errorCode, 'CDP_COMMAND_TIMEOUT');
  assert.equal((await open('/third')).webContents.getTitle(), '/third');
});

test('a turn follows its tab, frees a waiting action at its end, and ends with its session', async () => {
  const { ask, run, host } = agent;
  const session = 'turns';
  for (const path of ['/first', '/second']) await run('newTab', session, { url: site.url(path) });
  await run('beginControl', session, { controlId: 'one' });
  await host.removeTab(session, `${session}#t1`);
  const { active, activeTabId } = await run('controlState', session);
  assert.deepEqual([active, activeTabId], [true, session]);

  const waiting = ask('wait', session, { seconds: 200 });
  await until('the action waits', () => host.browserRuntime!.isWorkbenchBusy(session));
  await run('endControl', session, { controlId: 'one' });
  assert.equal((await waiting).body.errorCode, 'BROWSER_STATE_CHANGED');

  await run('beginControl', session, { controlId: 'two' });
  await agent.browser.handlers['quor:browser:destroy']({ id: session });
  assert.equal((await run('controlState', session)).active, false);
  assert.equal(host.browserRuntime!.isOperating(session), false);
});

test("a page's dialog is answered at once, so that the page goes on, and told once", async () => {
  const { run } = agent;
  await run('newTab', 'dialogs', { url: site.url('/dialogs') });
  await run('settle', 'dialogs');
  const answers = evaluate('JSON.stringify([alert("a"), confirm("b"), prompt("c", "d")])');
  const { result, dialogs } = await run('cdp', 'dialogs', answers);
  assert.equal(result.value, '[null,true,null]');
  assert.deepEqual(dialogs, [
    { type: 'alert', message: 'a', accepted: true },
    { type: 'confirm', message: 'b', accepted: true },
    { type: 'prompt', message: 'c', accepted: false },
  ]);
  const told = async () => (await run('observe', 'dialogs')).text.match(/<answered_dialogs>.*/)?.[0];
  // It can come before the answer, and is told there.
  const { dialogs: early } = await run('cdp', 'dialogs', evaluate('setTimeout(alert, 0, "late")'));
  if (!early) await until('the agent hears of it', told);
  assert.equal(await told(), undefined);
  assert.deepEqual(await run('dialog', 'dialogs').then(({ handled }) => handled), false);
});

test('a frame of another site is described and brought forward, and closing it spares the page', async () => {
  const { ask, run, runtime } = agent;
  await run('newTab', 'frames', { url: site.url('/outer') });
  await run('settle', 'frames');
  const { targetManager, selectorMap } = runtime.workbenches.get('frames')!;
  const isInner = ({ target }: ReturnType<typeof targetManager.attachedTargets>[number]) =>
    target?.url.endsWith('/inner');
  await until('the frame is attached', () => targetManager.attachedTargets().some(isInner));
  const { targetId, sessionId } = targetManager.attachedTargets().find(isInner)!;
  const tabId = targetId.slice(-8);
  assert.deepEqual((await run('switchTarget', 'frames', { tabId })).targetId, targetId);
  assert.equal(selectorMap.reason, 'switch-target');
  const info = await run('targetInfo', 'frames', { tab_id: tabId });
  assert.deepEqual([info.type, info.sessionId, info.current], ['iframe', sessionId, true]);
  assert.equal((await run('closeTarget', 'frames', { tabId })).closed, false);
  assert.equal(await where('frames'), '/outer');
  assert.equal((await ask('closeTarget', 'frames', { tabId: 'nothing' })).body.errorCode, 'TAB_NOT_FOUND');
  assert.deepEqual((await run('targetInfo', 'frames')).url, site.url('/outer'));
});
