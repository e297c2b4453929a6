import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { DebuggerClient } from '../../../src/browser-runtime/cdp/debugger-client.js';
import { enablePageDomains } from '../../../src/browser-runtime/cdp/domains.js';
import { TargetManager } from '../../../src/browser-runtime/cdp/target-manager.js';
import { BrowserRuntimeEventBus } from '../../../src/browser-runtime/events/event-bus.js';
import type { CdpMessage } from '../../../src/browser-runtime/events/event-payloads.js';
import { EVENT_TYPES } from '../../../src/browser-runtime/events/event-types.js';
import type { BrowserWindow } from '../../../src/engine/contract.js';
import { addView, load, next, startEngine, type TestEngine } from '../../harness/engine.js';
import { type Site, startSite } from '../../harness/site.js';
import { until } from '../../harness/until.js';

const frame = (host: string, path: string) => `<iframe></iframe><script>
  document.currentScript.previousSibling.src = 'http://${host}.localhost:' + location.port + '${path}';
</script>`;
const FRAMES = ['b /frame-1', 'c /frame-2', 'c /plain', 'd /frame-3'];
const PDF = `%PDF-1.1
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]>>endobj
trailer<</Root 1 0 R>>`;

let engine: TestEngine;
let window: BrowserWindow;
let site: Site;

before(async () => {
  site = await startSite({
    '/frames': frame('b', '/frame-1') + frame('c', '/plain'),
    '/frame-1': frame('c', '/frame-2'),
    '/frame-2': frame('d', '/frame-3'),
    '/document': (_request, response) => response.writeHead(200, { 'Content-Type': 'application/pdf' }).end(PDF),
  });
  engine = await startEngine();
  window = new engine.BrowserWindow({ show: false, width: 800, height: 600 });
});

after(async () => {
  await engine.stop();
  await site.close();
});

/** A tab as the runtime drives it, ready for its first action. */
async function openTab(partition = 'one') {
  const { page } = addView(engine, window, [0, 0, 800, 600], { webPreferences: { partition } });
  const eventBus = new BrowserRuntimeEventBus();
  const client = new DebuggerClient({ id: 'tab', webContents: page, eventBus });
  const manager = new TargetManager({ id: 'tab', client, eventBus });
  const messages: CdpMessage[] = [];
  eventBus.on(EVENT_TYPES.CDP_MESSAGE, ({ payload }) => messages.push(payload));
  /** Looks again at each protocol event. */
  const until = (wanted: () => unknown) =>
    new Promise<void>((resolve) => {
      const look = () => {
        if (!wanted()) return;
        stop();
        resolve();
      };
      const stop = eventBus.on(EVENT_TYPES.CDP_MESSAGE, look);
      look();
    });
  const prepare = async () => {
    await enablePageDomains(client);
    return manager.start();
  };
  const evaluate = async (expression: string, sessionId?: string) => {
    const { result } = await client.send('Runtime.evaluate', { expression, awaitPromise: true }, sessionId);
    return result.value;
  };
  /** What the frames of other sites show, once all of them are attached. */
  const frames = async () => {
    await until(() => manager.attachedTargets().length === FRAMES.length);
    const places = manager
      .attachedTargets()
      .map(({ sessionId }) => evaluate(`location.hostname[0] + ' ' + location.pathname`, sessionId));
    return (await Promise.all(places)).sort();
  };
  assert.equal(await prepare(), true);
  return { page, client, manager, messages, until, prepare, evaluate, frames };
}

test('reaches frames of other sites inside each other, and hears their requests', async () => {
  const { page, manager, messages, until, evaluate, frames } = await openTab();
  await load(page, site.url('/frames'));
  assert.deepEqual(await frames(), FRAMES);
  const { sessionId } = manager.attachedTargets().at(-1)!;
  await evaluate(`fetch('/from-frame').then(() => 1)`, sessionId);
  await until(() =>
    messages.some(
      (message) =>
        message.method === 'Network.requestWillBeSent' &&
        message.sessionId === sessionId &&
        message.params.request.url.endsWith('/from-frame'),
    ),
  );
  // Chromium would not tell a second time of what it has told already.
  manager.stop();
  assert.equal(await manager.start(), true);
  assert.deepEqual(await frames(), FRAMES);
  page.close();
});

test('what is under way ends with its frame, page or debugger, and the tab goes on', async (t) => {
  const { page, client, manager, prepare, evaluate, frames } = await openTab();
  const endings: Record<string, () => unknown> = {
    'the frames are removed': () => evaluate('document.querySelectorAll("iframe").forEach((frame) => frame.remove())'),
    'the page leaves': () => load(page, site.url('/elsewhere', 'e.localhost')),
    'the page crashes': () =>
      Promise.all([next(page, 'render-process-gone'), assert.rejects(client.send('Page.crash'))]),
    'the debugger is taken away': () => page.debugger.detach(),
    'the page is closed': () => page.close(),
  };
  for (const [name, end] of Object.entries(endings)) {
    await t.test(name, async () => {
      await load(page, site.url('/frames'));
      assert.equal(await prepare(), true);
      assert.deepEqual(await frames(), FRAMES);
      const sessions: (string | undefined)[] = manager.attachedTargets().map(({ sessionId }) => sessionId);
      if (!/frames|leaves/.test(name)) sessions.push(undefined);
      const commands = sessions.map((session) =>
        assert.rejects(evaluate('new Promise(() => {})', session), /closed|crash|destroyed/),
      );
      await end();
      await Promise.all(commands);
      // A frame's document is left before its session ends.
      await until('no session to be left', () => !manager.attachedTargets().length);
    });
  }
  assert.equal(await manager.start(), false);
  await assert.rejects(client.attach(), /webContents is unavailable/);
});

test('a page that another debugger holds is refused at once, and taken when it is free', async () => {
  const { page, client, prepare, evaluate } = await openTab();
  await client.detach();
  engine.test.settings.debuggerTaken = true;
  try {
    await assert.rejects(client.send('Page.enable'), { code: 'CDP_DEBUGGER_STOLEN' });
    assert.equal(await prepare(), false);
  } finally {
    engine.test.settings.debuggerTaken = false;
  }
  assert.equal(await prepare(), true);
  assert.equal(await evaluate('1 + 1'), 2);
  page.close();
});

test("the session's own tabs can be named, others can not", async () => {
  const [tab, sibling, stranger] = await Promise.all([openTab(), openTab(), openTab('two')]);
  await load(tab.page, site.url('/frames'));
  await tab.frames();
  const idOf = async ({ client }: typeof tab) => (await client.send('Target.getTargetInfo')).targetInfo.targetId;
  const own = [await idOf(sibling), ...tab.manager.attachedTargets().map(({ targetId }) => targetId)];
  for (const id of own) assert.equal(tab.manager.resolveTarget(id.slice(-12))?.targetId, id);
  const foreign = await idOf(stranger);
  assert.deepEqual([tab.manager.isForeignTarget(foreign), tab.manager.resolveTarget(foreign)], [true, null]);
  for (const { page } of [tab, sibling, stranger]) page.close();
});

test("the PDF viewer's own requests stay out of the page's", async () => {
  const { page, manager, messages, until } = await openTab();
  await load(page, site.url('/document'));
  await until(() => manager.attachedTargets().some(({ target }) => target!.url.endsWith('/document')));
  const viewer = manager.attachedTargets().find(({ target }) => target!.url.startsWith('chrome-extension:'))!;
  const requests = messages.filter(({ method }) => method === 'Network.requestWillBeSent');
  assert.ok(requests.length > 0);
  assert.ok(requests.every(({ sessionId }) => sessionId !== viewer.sessionId));
  page.close();
});
