/*
 * Checks how a TargetManager keeps its book of targets and sessions from the protocol events of
 * one tab. The events enter through the fake debugger, pass through a real DebuggerClient onto the
 * event bus and reach the manager from there. A start sends three commands in a fixed order, and
 * much here is about starts that are shared, fail, or are cut off by a stop or a loss. The rest
 * covers which sessions get set up and which targets count as the tab's own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DebuggerClient } from '../../../src/browser-runtime/cdp/debugger-client.js';
import { TargetManager } from '../../../src/browser-runtime/cdp/target-manager.js';
import { EVENT_TYPES } from '../../../src/browser-runtime/events/event-types.js';
import { fakePage } from './fake-page.js';

/**
 * The tab's own target. Its parent WINDOW-1 and its context "mine" matter below, where other
 * targets share one or the other without being judged alike.
 */
const OWN = { targetId: 'OWN-0000', type: 'page', browserContextId: 'mine', parentId: 'WINDOW-1' };

function managerOnFakePage() {
  const fake = fakePage();
  // Answers at once, so a start runs through unless a test replaces this function.
  fake.channel.respond = (method) => (method === 'Target.getTargetInfo' ? { targetInfo: OWN } : {});
  const client = new DebuggerClient({ id: 'tab', webContents: fake.page, eventBus: fake.eventBus });
  const manager = new TargetManager({ id: 'tab', client, eventBus: fake.eventBus });
  const create = (targetInfo: object) => fake.channel.say('Target.targetCreated', { targetInfo });
  // The parent is the session the event arrives in; left out, the event belongs to the page
  // itself.
  const attach = (sessionId: string, targetInfo?: object, parent?: string) =>
    fake.channel.say('Target.attachedToTarget', { sessionId, targetInfo }, parent);
  return { ...fake, client, manager, create, attach };
}

/**
 * One turn of the event loop, enough for the promise callbacks that are already due to run.
 */
const turn = () => new Promise((resolve) => setImmediate(resolve));
const SET_UP = ['Target.getTargetInfo', 'Target.setDiscoverTargets', 'Target.setAutoAttach'];

test('keeps each target until its last session has gone', async () => {
  const { manager, channel, create, attach, eventBus } = managerOnFakePage();
  // Three calls in the same run must send the three commands once between them.
  assert.deepEqual(await Promise.all([manager.start(), manager.start(), manager.start()]), [true, true, true]);
  assert.deepEqual(channel.methods, SET_UP, 'callers share one start');
  // The same frame is reported three times with changing addresses, and the newest one must win
  // for both of its sessions.
  create({ targetId: 'FRAME-12ab', type: 'iframe', url: '' });
  attach('s1', { targetId: 'FRAME-12ab', type: 'iframe', url: 'http://b.test/' });
  attach('s2', { targetId: 'FRAME-12ab', type: 'iframe', url: 'http://b.test/now' });
  attach('s3', { targetId: 'WORKER-1', type: 'worker' });
  // A session may come without target information, and s5 below is known merely because an event
  // carried its id. Both are kept with an empty target id.
  attach('s4');
  channel.say('Page.loadEventFired', {}, 's5');
  // An event of another tab on the shared bus. Were its id not compared, the frame would vanish
  // from this book.
  eventBus.emit(EVENT_TYPES.CDP_MESSAGE, {
    id: 'other tab',
    method: 'Target.targetDestroyed',
    params: { targetId: 'FRAME-12ab' },
  });
  const target = { targetId: 'FRAME-12ab', type: 'iframe', url: 'http://b.test/now' };
  // The worker and the two sessions without a target are left out here, though the snapshot lists
  // them.
  assert.deepEqual(manager.attachedTargets(), [
    { sessionId: 's1', targetId: 'FRAME-12ab', target },
    { sessionId: 's2', targetId: 'FRAME-12ab', target },
  ]);
  assert.deepEqual(
    manager.snapshot().sessions.map(({ sessionId, targetId }) => `${sessionId} ${targetId}`),
    ['s1 FRAME-12ab', 's2 FRAME-12ab', 's3 WORKER-1', 's4 ', 's5 '],
  );
  channel.say('Target.detachedFromTarget', { sessionId: 's1' });
  // s2 still holds the frame, so losing s1 does not remove it.
  assert.equal(manager.resolveTarget('12ab')?.targetId, 'FRAME-12ab');
  channel.say('Target.detachedFromTarget', { sessionId: 's2' });
  assert.equal(manager.resolveTarget('12ab'), null);
  // Destroying a target takes its sessions along: s3 goes without a detach event of its own.
  channel.say('Target.targetDestroyed', { targetId: 'WORKER-1' });
  assert.deepEqual(
    manager.snapshot().sessions.map(({ sessionId }) => sessionId),
    ['s4', 's5'],
  );
});

test('sets up each frame session, without the requests of an extension that shows a document', async () => {
  const { manager, channel, attach } = managerOnFakePage();
  await manager.start();
  const request = (frameId: string, url: string, sessionId?: string) =>
    channel.say('Network.requestWillBeSent', { type: 'Document', frameId, request: { url } }, sessionId);
  // The document request is seen before the frame's session attaches, and decides how that session
  // is set up. F1 shows an ordinary address, so s1 gets Network.enable; F2 shows an extension's
  // page, so s2 does not. The worker session s3 gets no command.
  request('F1', 'http://b.test/');
  attach('s1', { targetId: 'F1', type: 'iframe' });
  request('F2', 'chrome-extension://viewer/index.html', 's1');
  attach('s2', { targetId: 'F2', type: 'iframe' }, 's1');
  attach('s3', { targetId: 'W', type: 'worker' }, 's1');
  assert.deepEqual(
    channel.sent.slice(SET_UP.length).map(({ method, sessionId }) => `${sessionId} ${method}`),
    ['s1 Target.setAutoAttach', 's1 Page.enable', 's1 Network.enable', 's2 Target.setAutoAttach', 's2 Page.enable'],
  );
});

test('a start that fails or is overtaken leaves nothing behind, and the next one begins afresh', async () => {
  // Three ways to cut a start short while its latest command is open.
  const overtake: Record<string, (fake: ReturnType<typeof managerOnFakePage>) => void> = {
    refused: ({ channel }) => channel.sent.at(-1)!.refuse('no'),
    lost: ({ channel }) => channel.lose('target closed'),
    stopped: ({ manager, channel }) => {
      manager.stop();
      // The answer arrives after the stop, so the waiting start wakes up and must notice that it
      // is no longer wanted.
      channel.sent.at(-1)!.answer();
    },
  };
  // Three steps and three ways give nine cases, each on a new fake.
  for (const stuck of SET_UP) {
    for (const [how, happen] of Object.entries(overtake)) {
      const fake = managerOnFakePage();
      const { manager, channel, create, eventBus } = fake;
      const { respond } = channel;
      // Returning undefined leaves the chosen step open, while the steps before it are answered as
      // usual.
      channel.respond = (method) => (method === stuck ? undefined : respond(method));
      const first = manager.start();
      await turn();
      assert.equal(channel.methods.at(-1), stuck);
      happen(fake);
      // Called before the first start has settled; it must end as false too and not hang.
      const joined = manager.start();
      assert.deepEqual([await first, await joined, manager.started], [false, false, false], `${how} at ${stuck}`);
      create({ targetId: 'LATE', type: 'page' });
      assert.deepEqual(manager.snapshot(), { targets: [], sessions: [] });
      // The manager has to unsubscribe, not just ignore late events.
      assert.equal(eventBus.handlers.has(EVENT_TYPES.CDP_MESSAGE), false);

      channel.respond = respond;
      assert.equal(await manager.start(), true);
      // The new start repeats all three steps, whichever one the old start had reached.
      assert.deepEqual(channel.methods.slice(-3), SET_UP);
      create({ targetId: 'KNOWN', type: 'page' });
      assert.equal(manager.resolveTarget('KNOWN')?.ambiguous, false);
    }
  }
});

test('a start that was stopped before it sent anything sends nothing', async () => {
  const { manager, channel } = managerOnFakePage();
  const started = manager.start();
  // Stops in the same run as the start, which therefore must not send before it has given way
  // once.
  manager.stop();
  assert.deepEqual([await started, channel.sent.length], [false, 0]);
});

test('a lost debugger empties the book, also for one who starts again at the news', async () => {
  const { manager, channel, attach, eventBus } = managerOnFakePage();
  let again: Promise<boolean> | undefined;
  // Restarts from inside the news of the loss. Clearing up after that loss must not undo the start
  // it triggered.
  const stop = eventBus.on(EVENT_TYPES.CDP_DETACHED, () => {
    manager.stop();
    again = manager.start();
  });
  await manager.start();
  channel.lose('target closed');
  assert.equal(await again, true);
  // Takes the restarting listener away, so the second loss shows what the manager does by itself.
  stop();
  attach('s1', { targetId: 'F1', type: 'iframe' });
  channel.lose('target closed');
  assert.deepEqual([manager.started, manager.snapshot()], [false, { targets: [], sessions: [] }]);
  assert.equal(await manager.start(), true);
  assert.deepEqual(channel.methods.slice(-3), SET_UP);
});

test("finds the tab's own targets by the end of their ids, and never those of others", async () => {
  const { manager, create } = managerOnFakePage();
  await manager.start();
  create(OWN);
  // Owned through its parent alone, as it names no context. INNER-a1 is reached over two steps,
  // POPUP-b1 through the shared context, and BARE-c1 names neither parent nor context and still
  // counts as own.
  create({ targetId: 'FRAME-a1', type: 'iframe', parentId: 'OWN-0000' });
  create({ targetId: 'INNER-a1', type: 'iframe', parentId: 'FRAME-a1', browserContextId: 'mine' });
  create({ targetId: 'POPUP-b1', type: 'page', browserContextId: 'mine' });
  create({ targetId: 'BARE-c1', type: 'other' });
  // A shared context is not enough: the tab's parent and another child of that parent are foreign.
  // An unknown parent makes a target foreign as well, and the two that name each other as parent
  // check that the climb comes to an end.
  const foreign = [
    { targetId: 'WINDOW-1', type: 'app', browserContextId: 'mine' },
    { targetId: 'SIBLING-1', type: 'page', parentId: 'WINDOW-1', browserContextId: 'mine' },
    { targetId: 'THEIRS-b1', type: 'page', browserContextId: 'theirs' },
    { targetId: 'ORPHAN-1', type: 'iframe', parentId: 'unknown' },
    { targetId: 'RING-1', type: 'iframe', parentId: 'RING-2' },
    { targetId: 'RING-2', type: 'iframe', parentId: 'RING-1' },
  ];
  for (const target of foreign) {
    create(target);
    assert.equal(manager.isForeignTarget(target.targetId), true, target.targetId);
    assert.equal(manager.resolveTarget(target.targetId), null, target.targetId);
  }
  assert.equal(manager.isForeignTarget('never heard of'), true);
  for (const own of ['OWN-0000', 'FRAME-a1', 'INNER-a1', 'POPUP-b1', 'BARE-c1']) {
    assert.equal(manager.isForeignTarget(own), false, own);
    // Blanks around an id are ignored.
    assert.equal(manager.resolveTarget(` ${own} `)?.targetId, own);
  }
  // THEIRS-b1 ends the same way, but a foreign target must not make the answer ambiguous.
  assert.equal(manager.resolveTarget('b1')?.targetId, 'POPUP-b1');
  // Two own targets end in a1, so none is chosen and both are handed back as matches.
  const ambiguous = manager.resolveTarget('a1');
  assert.ok(ambiguous?.ambiguous);
  assert.deepEqual(
    [ambiguous.targetId, ambiguous.target, ambiguous.matches.map(({ targetId }) => targetId)],
    ['', null, ['FRAME-a1', 'INNER-a1']],
  );
  // Every id ends with the empty string, so blank input must find nothing instead of matching
  // everything.
  for (const nothing of ['', '  ', undefined, null, 'zz']) assert.equal(manager.resolveTarget(nothing), null);
});
