/*
 * Checks that a mutating action sent with an action id runs once, and that repeats get the kept
 * outcome. Requests go over HTTP through `startRpc` to a host whose calls stay open until the test
 * settles them, so the tests can look at an action while it waits, runs or has ended.
 * `actionStatus` reads the same ledger without running anything on the host. The later tests cover
 * time-outs and the limits on what is kept.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ManualHost, startRpc } from './rpc-fixture.js';

/**
 * Carries the code of an action whose time is up although its work may still go on, which makes
 * the session wait for idleness.
 */
const timedOut = () => Object.assign(new Error('click timed out'), { code: 'ACTION_TIMEOUT_PENDING' });

test('an action id sent ten times at once runs once, also when the first caller hangs up', async (context) => {
  const host = new ManualHost();
  const { send, limiter } = await startRpc(context, host);
  const click = { action: 'click', id: 's', actionId: 'a1', params: { index: 3 } };
  const hangUp = new AbortController();
  // The check is attached before the abort, so the rejection is handled as soon as it comes.
  const first = assert.rejects(send(click, { signal: hangUp.signal }), { name: 'AbortError' });
  const call = await host.call(0);
  const others = Array.from({ length: 9 }, () => send(click));
  // The question names tab `s#t2` and spells the id `action_id` inside `params`, yet finds the
  // click sent for `s`: the ledger goes by the session before the `#`.
  const status = await send({ action: 'actionStatus', id: 's#t2', params: { action_id: 'a1' } });
  assert.equal(status.body.result.status, 'running');
  assert.equal(status.body.result.finishedAt, null);
  // The first caller leaves while the click is still open. The run must go on for the nine others,
  // who share its result.
  hangUp.abort();
  await first;
  call.resolve({ clicked: 3 });
  const replies = await Promise.all(others);
  // Also later, and whatever the repeated request asks for.
  replies.push(await send(click), await send({ ...click, action: 'navigate' }));
  // Compares the raw text, so a replayed reply has to match to the byte. The last request asks for
  // `navigate` under the same id and still gets the click's result.
  for (const { status, text } of replies) assert.deepEqual([status, text], [200, '{"ok":true,"result":{"clicked":3}}']);
  assert.equal(host.calls.length, 1);
  assert.equal(limiter.queue.length, 0);
});

test('ten at once run once while they wait, and share a failure', async (context) => {
  const host = new ManualHost();
  const { send, limiter } = await startRpc(context, host);
  // Takes the session's turn, so that the clicks below have to queue.
  const running = send({ action: 'observe', id: 's' });
  const observe = await host.call(0);
  const clicks = Array.from({ length: 10 }, () => send({ action: 'click', id: 's', action_id: 'a1' }));
  // Each status request is a full round trip that gives the clicks time to arrive. It is answered
  // although the session is taken, so the loop can go on until the click is in the queue.
  while (!limiter.queue.length) await send({ action: 'actionStatus' });
  observe.resolve(null);
  await running;
  const click = await host.call(1);
  assert.equal(click.request.actionId, 'a1');
  click.reject(Object.assign(new Error('gone'), { code: 'TAB_NOT_FOUND', statusCode: 404 }));
  for (const { status, body } of await Promise.all(clicks)) {
    assert.deepEqual([status, body], [404, { ok: false, error: 'gone', errorCode: 'TAB_NOT_FOUND' }]);
  }
  // One observe and one click: ten requests made a single run, and its failure went to all ten.
  assert.equal(host.calls.length, 2);
});

test('the id counts for its session only, at the top level only, and for mutating actions only', async (context) => {
  let calls = 0;
  // The result is a running number, so a replay shows itself by repeating an old one.
  const { send } = await startRpc(context, { handleRpc: async () => ++calls });
  const results = [];
  const requests = [
    { action: 'click', id: 's', actionId: 'a' },
    { action: 'click', id: 'other', actionId: 'a' },
    { action: 'click', id: 's', params: { actionId: 'a' } },
    { action: 'click', id: 's' },
    { action: 'observe', id: 's', actionId: 'b' },
    { action: 'observe', id: 's', actionId: 'b' },
    { action: 'click', id: 's', actionId: 'a' },
  ];
  for (const request of requests) results.push((await send(request)).body.result);
  // Six requests run and get 1 to 6, among them both observes with id `b`, because reading is not
  // recorded. The last one repeats the first session and id, so it gets 1 again and not 7. The id
  // inside `params` does not count for the third request, which therefore runs as number 3.
  assert.deepEqual(results, [1, 2, 3, 4, 5, 6, 1]);
  const status = async (fields: object) => (await send({ action: 'actionStatus', id: 's', ...fields })).body.result;
  assert.deepEqual(await status({ actionId: 'b' }), { status: 'unknown', actionId: 'b' });
  assert.deepEqual(await status({}), { status: 'unknown', actionId: '' });
  // The two times differ from run to run, so they are taken out here and checked for their order
  // below.
  const { startedAt, finishedAt, ...rest } = await status({ actionId: 'a' });
  assert.deepEqual(rest, { actionId: 'a', action: 'click', status: 'completed', result: 1 });
  assert.ok(startedAt <= finishedAt && finishedAt <= Date.now());
});

test('a refused action stays refused, and was never run', async (context) => {
  const host = new ManualHost();
  const { send, limiter } = await startRpc(context, host);
  // A closed limiter refuses the action before it gets a turn, so its entry ends as failed with
  // `startedAt` still null.
  limiter.close();
  for (const _ of [1, 2]) assert.equal((await send({ action: 'click', actionId: 'a' })).status, 503);
  const { body } = await send({ action: 'actionStatus', actionId: 'a' });
  assert.deepEqual(
    [body.result.status, body.result.startedAt, body.result.error.errorCode],
    ['failed', null, 'BROWSER_QUEUE_CLOSED'],
  );
  assert.equal(host.calls.length, 0);
});

test('after a time-out the session stays taken until its work has stopped', async (context) => {
  const host = new ManualHost();
  let stopped = (_error: Error) => {};
  // The executor runs at once, so `stopped` is already the real reject function when the test
  // calls it.
  const idle = new Promise<never>((_, reject) => {
    stopped = reject;
  });
  const waitForSessionIdle = (session: string) => {
    assert.equal(session, 's');
    return idle;
  };
  const { send, log } = await startRpc(context, {
    handleRpc: (request) => host.handleRpc(request),
    waitForSessionIdle,
  });
  const status = async () => (await send({ action: 'actionStatus', id: 's', actionId: 'a' })).body.result;
  const click = send({ action: 'click', id: 's', actionId: 'a' });
  (await host.call(0)).reject(timedOut());
  const next = send({ action: 'observe', id: 's' });
  // The host has already reported the time-out, but its work has not stopped. So the click still
  // counts as running and the observe behind it has not reached the host.
  assert.equal((await status()).status, 'running');
  assert.equal(host.calls.length, 1);
  // Even a failed wait for idleness frees the session. Its error goes to the log, while the caller
  // gets the original time-out.
  stopped(new Error('no idea'));
  const reply = await click;
  assert.deepEqual([reply.status, reply.body.errorCode], [500, 'ACTION_TIMEOUT_PENDING']);
  assert.equal((await status()).error.errorCode, 'ACTION_TIMEOUT_PENDING');
  assert.equal(log[0], 'browser runtime idle wait failed after timeout: no idea');
  (await host.call(1)).resolve('observed');
  assert.equal((await next).body.result, 'observed');
});

test('keeps 32 ended actions for ten minutes in 32 sessions, and never drops a running one', async (context) => {
  const host = new ManualHost();
  const { send, actionLedger } = await startRpc(context, {
    // A request with params `hold` stays open until the test resolves it; others end at once.
    handleRpc: (request) => (request.params === 'hold' ? host.handleRpc(request) : Promise.resolve('done')),
  });
  const status = async (id: string, actionId: string) =>
    (await send({ action: 'actionStatus', id, actionId })).body.result.status;
  const act = (id: string, actionId: string, params?: string) => send({ action: 'click', id, actionId, params });

  const held = act('held', 'h', 'hold');
  const call = await host.call(0);
  // The 33rd action goes one over the limit of 32, so the oldest, `m0`, drops out and `m1` stays.
  for (let index = 0; index < 33; index += 1) await act('many', `m${index}`);
  assert.deepEqual([await status('many', 'm0'), await status('many', 'm1')], ['unknown', 'completed']);
  assert.equal(actionLedger.get('many')!.size, 32);

  await act('old', 'o');
  // Moves the end back by eleven minutes, past the ten that are kept. The next question then finds
  // nothing, and the emptied session leaves the ledger too.
  actionLedger.get('old')!.get('o')!.finishedAt! -= 11 * 60 * 1000;
  assert.equal(await status('old', 'o'), 'unknown');
  assert.equal(actionLedger.has('old'), false);

  // `held` and `many` are the oldest; the question about `many` makes it a used one.
  for (let index = 0; index < 30; index += 1) await act(`s${index}`, 'a');
  // Now there are 32 sessions: `held`, `many` and `s0` to `s29`. Adding `s30` needs room. `held`
  // has a running action and `many` was just asked about, so `s0` has to go.
  assert.equal(await status('many', 'm1'), 'completed');
  await act('s30', 'a');
  assert.deepEqual(
    [await status('held', 'h'), await status('many', 'm1'), await status('s0', 'a'), await status('s1', 'a')],
    ['running', 'completed', 'unknown', 'completed'],
  );
  assert.equal(actionLedger.size, 32);
  call.resolve('released');
  assert.equal((await held).body.result, 'released');
});
