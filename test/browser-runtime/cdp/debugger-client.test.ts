/*
 * Runs a DebuggerClient against the fake page's debugger, which answers commands, sends events and
 * drops the connection when a test tells it to. A test builds its own client, channel and list of
 * published texts, so nothing carries over between tests. Commands go in through the client,
 * appear in the channel's list of sent commands and are settled from there, while attachments,
 * losses and messages come out on the event bus. Several checks stand directly after a call that
 * is not awaited, because what must happen before that call returns is part of what they prove.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DebuggerClient } from '../../../src/browser-runtime/cdp/debugger-client.js';
import { EVENT_TYPES } from '../../../src/browser-runtime/events/event-types.js';
import { fakePage } from './fake-page.js';

/**
 * Used as an expected error: assert.rejects compares these properties strictly, with the details
 * as a whole, and ignores further ones on the error.
 */
const RETIRED = {
  code: 'WORKBENCH_RETIRED',
  message: 'Browser workbench tab has been retired',
  details: { retryable: false, workbenchId: 'tab' },
};

/**
 * Leaving commandTimeoutMs out keeps the key off the constructor's argument altogether, so the
 * client's own default applies.
 */
function clientOnFakePage(options: { commandTimeoutMs?: number } = {}) {
  const fake = fakePage();
  const client = new DebuggerClient({ id: 'tab', webContents: fake.page, eventBus: fake.eventBus, ...options });
  return { ...fake, client };
}

test('attaches once for many commands, and hands on every event of the page and its frames', async () => {
  const { client, channel, eventBus, published } = clientOnFakePage();
  const messages: object[] = [];
  eventBus.on(EVENT_TYPES.CDP_MESSAGE, ({ payload }) => messages.push(payload));
  // Nothing is awaited between these calls and the next check, so the client must attach and pass
  // on all three in the same synchronous run.
  const answers = Promise.all([
    client.send('Page.navigate', { url: 'about:blank' }),
    client.send('DOM.enable', undefined, 'frame'),
    client.send('Page.enable', undefined, ''),
  ]);
  assert.deepEqual(
    channel.sent.map(({ method, params, sessionId }) => [method, params, sessionId]),
    [
      ['Page.navigate', { url: 'about:blank' }, undefined],
      ['DOM.enable', {}, 'frame'],
      ['Page.enable', {}, undefined],
    ],
    'sent at once, in the order of the calls',
  );
  // Answering last to first proves that a result is matched to its own command and not to the
  // order of arrival.
  for (const { answer, method } of channel.sent.toReversed()) answer({ method });
  assert.deepEqual(await answers, [{ method: 'Page.navigate' }, { method: 'DOM.enable' }, { method: 'Page.enable' }]);
  channel.say('Page.loadEventFired', { timestamp: 1 });
  channel.say('DOM.documentUpdated', {}, 'frame');
  // The fake reports the page's own events with an empty session id. The strict comparison demands
  // that the key is then missing, not just undefined.
  assert.deepEqual(messages, [
    { id: 'tab', method: 'Page.loadEventFired', params: { timestamp: 1 } },
    { id: 'tab', method: 'DOM.documentUpdated', params: {}, sessionId: 'frame' },
  ]);
  assert.deepEqual(published, ['attached tab']);
});

test('a lost debugger fails what is under way, and is attached again without doubling the listeners', async () => {
  const { client, channel, eventBus, published } = clientOnFakePage();
  let messages = 0;
  eventBus.on(EVENT_TYPES.CDP_MESSAGE, () => messages++);
  // Each round attaches anew through send, since the round before lost the debugger. The empty
  // reason must be published as "unknown".
  for (const reason of ['target closed', '', 'canceled_by_user']) {
    const command = client.send('Page.getFrameTree');
    channel.lose(reason);
    // This text comes from the fake's own refusal, so the client hands the protocol error on
    // unchanged.
    await assert.rejects(command, { message: 'target closed while handling command' });
    assert.equal(client.attached, false);
  }
  await client.attach();
  channel.say('DOM.documentUpdated', {});
  // This is the fourth attachment. Had the listeners piled up, the one event would have been
  // counted more than once.
  assert.equal(messages, 1);
  assert.deepEqual([channel.listenerCount('detach'), channel.listenerCount('message')], [1, 1]);
  const reasons = published.filter((text) => text.startsWith('detached'));
  assert.deepEqual(reasons, ['detached tab: target closed', 'detached tab: unknown', 'detached tab: canceled_by_user']);
});

test('another debugger on the page is named as the reason, until it has gone', async () => {
  const { client, channel, published } = clientOnFakePage();
  channel.heldByOther = true;
  // The client wraps the fake's error: its own code and explanation first, the original text at
  // the end.
  await assert.rejects(client.send('Page.enable'), {
    code: 'CDP_DEBUGGER_STOLEN',
    message: /^浏览器调试通道被占用.*原始错误: Another debugger is Already Attached to this page$/,
  });
  assert.deepEqual([client.attached, published], [false, []]);
  channel.heldByOther = false;
  // Without this the fake would leave the command open and the next await would never finish.
  channel.respond = () => ({});
  await client.send('Page.enable');
  assert.deepEqual(published, ['attached tab']);
});

test('each command has a time limit, after which its answer no longer matters', async (t) => {
  // setImmediate stays real, because the loop below needs it to let promise callbacks run while
  // the timers stand still.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // A positive number given with the command wins, then a positive limit of the client, then
  // 60,000 ms. So -5 with 10,000 gives 10,000, while 300 with 0, -1 or a word stays 300.
  const limits: [clientMs: number | undefined, commandMs: unknown, expected: number][] = [
    [undefined, undefined, 60_000],
    [0, undefined, 60_000],
    [-5, 10_000, 10_000],
    [300, 0, 300],
    [300, -1, 300],
    [300, 'soon', 300],
  ];
  for (const [commandTimeoutMs, override, expected] of limits) {
    const { client, channel } = clientOnFakePage(commandTimeoutMs === undefined ? {} : { commandTimeoutMs });
    let settled = false;
    // The cast just quiets the type checker; the table passes a string on purpose.
    const command = client.send('Page.enable', undefined, undefined, override as number).finally(() => {
      settled = true;
    });
    // Attached before the clock moves, so the rejection has a handler by the time it comes.
    const failure = command.catch((error) => error);
    // For a limit of 300 the clock stops at 299, where the command must still be open; the single
    // tick further down completes it.
    t.mock.timers.tick(expected - 1);
    await new Promise(setImmediate);
    assert.equal(settled, false, `still waiting before ${expected} ms`);
    t.mock.timers.tick(1);
    const { code, message, method, stack } = await failure;
    assert.deepEqual([code, method], ['CDP_COMMAND_TIMEOUT', 'Page.enable']);
    assert.equal(message, `CDP command timed out after ${expected}ms: Page.enable`);
    assert.match(stack, /debugger-client\.test/, 'the stack names the caller');
    channel.sent[0]!.refuse('too late'); // An unhandled rejection would fail this test.
    channel.respond = () => ({ alive: true });
    // The timeout ends one command and not the connection, so the same client can go on sending.
    assert.deepEqual(await client.send('Page.enable'), { alive: true });
  }
});

test('a disposed client is retired at once and for good', async () => {
  const { client, channel, published } = clientOnFakePage();
  const running = client.send('Page.enable');
  // Not awaited, so the next check sees just what dispose did synchronously.
  const disposed = client.dispose();
  assert.deepEqual(published, ['attached tab', 'detached tab: runtime.dispose'], 'published before the call returns');
  // The command under way fails with the loss itself; the retired error is for calls made
  // afterwards.
  await assert.rejects(running, { message: 'target closed while handling command' });
  await assert.rejects(client.send('Page.enable'), RETIRED);
  await assert.rejects(client.attach(), RETIRED);
  // A second dispose resolves too and publishes nothing more, which keeps the count at two.
  await Promise.all([disposed, client.dispose()]);
  assert.deepEqual([published.length, channel.isAttached(), channel.listenerCount('message')], [2, false, 0]);

  const early = clientOnFakePage();
  // Disposes in the middle of the attachment that send has begun. The client has to look again
  // after attaching, or the command would still go out.
  early.eventBus.on(EVENT_TYPES.CDP_ATTACHED, () => void early.client.dispose());
  await assert.rejects(early.client.send('Page.enable'), RETIRED);
  assert.deepEqual(early.channel.sent, []);
});

test('detaching tells of it when there is a page, also when it fails', async () => {
  const { client, channel, page, published } = clientOnFakePage();
  await client.detach();
  assert.deepEqual(published, ['detached tab: runtime.detach']);
  await client.attach();
  // Replaces the fake's method on this one object. The error must reach the caller, yet the
  // detachment is published all the same.
  channel.detach = () => {
    throw new Error('no');
  };
  await assert.rejects(client.detach(), { message: 'no' });
  assert.deepEqual(published.slice(1), ['attached tab', 'detached tab: runtime.detach']);
  await client.attach();
  page.destroyed = true;
  await client.dispose();
  // Three texts were there before the last attach, so that attach and the disposal of the
  // destroyed page add one between them. The listeners are removed even though the page is gone.
  assert.deepEqual([published.length, channel.listenerCount('detach')], [4, 0]);
});

test('never loads an address past the guard of the requests', async () => {
  const { client, channel } = clientOnFakePage();
  const load = { url: 'http://169.254.169.254/', options: { disableCache: true, includeCredentials: false } };
  // The refusal must hold for the page's own session and for a frame's, and come before anything
  // reaches the channel.
  for (const session of [undefined, 'frame']) {
    const loaded = client.sendAny('Network.loadNetworkResource', load, session);
    await assert.rejects(loaded, { code: 'CDP_RESOURCE_LOAD_BLOCKED' });
  }
  assert.deepEqual(channel.sent, []);
});

test('refuses to work without a page or a method', async () => {
  const { client, page, published } = clientOnFakePage();
  await assert.rejects(client.sendAny(''), { message: 'CDP method is required' });
  assert.deepEqual(published, ['attached tab'], 'the method is looked at after the attachment');
  page.destroyed = true;
  const unavailable = { message: 'Cannot attach CDP: workbench tab webContents is unavailable' };
  await assert.rejects(client.attach(), unavailable);
  // Neither a page nor an event bus is given here: attaching fails with the same message as for a
  // destroyed page, and dispose still resolves.
  const pageless = new DebuggerClient({ id: 'tab', webContents: null });
  await assert.rejects(pageless.attach(), unavailable);
  await pageless.dispose();
});
