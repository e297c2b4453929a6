/*
 * Runs the RPC server on a real loopback port and checks routing, authorization, body handling,
 * turn order and shutdown through actual connections. Most tests pair it with a host: ManualHost
 * where the test must decide when a call ends, the stub where replies may come by themselves.
 * Tests of order first wait until a call has reached the host or the limiter's queue, and only
 * then take the next step. Without these waits the requests, which use separate connections, could
 * arrive in a different order.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { connect } from 'node:net';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { createBrowserRuntimeRpcServer, startBrowserRuntimeServer } from '../../src/browser-runtime/rpc-server.js';
import { until } from '../harness/until.js';
import { ManualHost, startRpc } from './rpc-fixture.js';
import { createRuntimeStub } from './runtime-stub.js';

const NOT_FOUND = { ok: false, error: 'not found' };
const UNAUTHORIZED = { ok: false, error: 'unauthorized' };

test('takes only POST /rpc with the exact token', async (context) => {
  const host = new ManualHost();
  const { send, sendRaw, log } = await startRpc(context, host);
  // The target is compared as it was sent: '/x/../rpc' and '/r%70c' would both become '/rpc' if
  // normalised, yet get 404. The last entry has a wrong token too and still gets 404, so the place
  // is checked before the token.
  const places = [
    { method: 'GET' },
    { method: 'PUT' },
    { method: 'OPTIONS' },
    { method: 'PROPFIND' },
    { path: '/' },
    { path: '/rpc/' },
    { path: '/rpc?x=1' },
    { path: '//rpc' },
    { path: '/RPC' },
    { path: '/x/../rpc' },
    { path: '/r%70c' },
    { path: '/other', headers: { authorization: 'wrong' } },
  ];
  for (const place of places) {
    const { status, body } = await send({ action: 'click' }, place);
    assert.deepEqual([status, body], [404, NOT_FOUND], JSON.stringify(place));
  }
  // Neither line arrives as an ordinary request: Node's parser rejects a method it doesn't know
  // and reports CONNECT through an event of its own. Both must still get the same 404 body as a
  // wrong path.
  for (const line of ['BREW /rpc HTTP/1.1', 'CONNECT a.test:80 HTTP/1.1']) {
    const reply = await sendRaw(`${line}\r\nHost: x\r\n\r\n`);
    assert.match(reply, /^HTTP\/1.1 404 Not Found\r\n.*\r\n\r\n{"ok":false,"error":"not found"}$/s, line);
  }
  assert.match(await sendRaw('no http at all\r\n\r\n'), /^HTTP\/1.1 4\d\d /);
  // Near misses: scheme in lower case, two spaces, one letter in the wrong case, one letter more,
  // one less. 'Bearer sécret' has as many characters as the right header but more bytes in UTF-8,
  // which matters to a comparison that needs equal lengths.
  const authorizations = [
    '',
    'secret',
    'bearer secret',
    'Bearer  secret',
    'Bearer secreT',
    'Bearer secret2',
    'Bearer secre',
    'Bearer sécret',
  ];
  for (const authorization of authorizations) {
    const { status, body } = await send({ action: 'click' }, { headers: { authorization } });
    assert.deepEqual([status, body], [401, UNAUTHORIZED], authorization);
  }
  assert.equal(host.calls.length, 0);
  assert.deepEqual(log, []);
});

test('a flood of wrong tokens holds nothing up', async (context) => {
  const { send } = await startRpc(context, createRuntimeStub());
  // These 400 requests are started before the 50 good ones, each with its own connection and a
  // body of 10,000 characters, so the good ones have to get through while the refusals are under
  // way.
  const wrong = Array.from({ length: 400 }, (_, index) =>
    send('x'.repeat(10_000), { headers: { authorization: `Bearer ${index}` } }),
  );
  const right = Array.from({ length: 50 }, () => send({ action: 'health' }));
  assert.deepEqual(new Set((await Promise.all(wrong)).map(({ status }) => status)), new Set([401]));
  assert.deepEqual(new Set((await Promise.all(right)).map(({ status }) => status)), new Set([200]));
});

test('a bad body is answered and harms no other request', async (context) => {
  const { send, sendRaw, url, token, log } = await startRpc(context, createRuntimeStub());
  // 'null' is valid JSON but no usable request, and a lone space fails although an empty body is
  // accepted in a later test. Each failure adds one log line with the text of the reply; pop
  // removes it before the next body.
  for (const body of ['{', ' ', 'null', '{"action":"echo"}}', '\u0000']) {
    const reply = await send(body);
    assert.equal(reply.status, 500, body);
    assert.deepEqual(Object.keys(reply.body), ['ok', 'error'], body);
    assert.equal(log.pop(), `browser runtime rpc error: ${reply.body.error}`);
  }

  const head = `POST /rpc HTTP/1.1\r\nHost: x\r\nAuthorization: Bearer ${token}\r\n`;
  // The first body announces 100 bytes and ends after 10; the second has a good chunk of 5 bytes
  // followed by a line that is no chunk size. sendRaw keeps its reading side open, so the error
  // reply can still be received.
  const broken = [
    await sendRaw(`${head}Content-Length: 100\r\n\r\n{"action":`),
    await sendRaw(`${head}Transfer-Encoding: chunked\r\n\r\n5\r\n{"act\r\nnonsense\r\n`),
  ];
  for (const reply of broken) assert.match(reply, /^HTTP\/1.1 500 .*\r\n\r\n{"ok":false,"error":"[^"]+"}$/s);

  // The client must receive a whole reply with a code here; a connection that was merely cut would
  // reject the send and fail the test.
  const huge = await send(`{"action":"echo","params":"${'x'.repeat(65 * 1024 * 1024)}"}`);
  assert.deepEqual([huge.status, huge.body.errorCode], [413, 'REQUEST_TOO_LARGE']);

  // A body that comes byte by byte, with other requests served in between.
  const slow = connect(Number(new URL(url).port), '127.0.0.1');
  const text = JSON.stringify({ action: 'echo', params: { name: 'ä' } });
  slow.write(`${head}Content-Length: ${Buffer.byteLength(text)}\r\n\r\n`);
  // Awaiting a full health request between two bytes keeps them from being sent in one go. The two
  // bytes of 'ä' are thus written apart, and decoding each piece by itself would spoil the letter.
  for (const byte of Buffer.from(text)) {
    assert.equal((await send({ action: 'health' })).status, 200);
    slow.write(Buffer.of(byte));
  }
  // Nobody has read from this socket yet, so a reply that is already there stays buffered until
  // this listener is attached.
  const [answer] = await once(slow.setEncoding('utf8'), 'data');
  assert.match(answer, /^HTTP\/1.1 200 .*{"ok":true,"result":{"name":"ä"}}$/s);
  slow.destroy();
});

test('the outcome of the host is the reply', async (context) => {
  const cycle: Record<string, unknown> = {};
  cycle.self = cycle;
  // An undefined result leaves `result` out of the reply instead of sending null, and a status
  // given as the text '410' is used as the number 410.
  const outcomes: [() => unknown, number, object][] = [
    [() => ({ text: 'ä' }), 200, { ok: true, result: { text: 'ä' } }],
    [() => undefined, 200, { ok: true }],
    [() => Promise.reject(new Error('boom')), 500, { ok: false, error: 'boom' }],
    [() => Promise.reject(Object.assign(new Error('gone'), { statusCode: '410' })), 410, { ok: false, error: 'gone' }],
  ];
  // A status that can't carry an answer, or that Node would refuse to send.
  for (const statusCode of [100, 204, 304, 1000, 404.5, -1, 'x']) {
    const fail = () => Promise.reject(Object.assign(new Error('odd'), { statusCode }));
    outcomes.push([fail, 500, { ok: false, error: 'odd' }]);
  }
  // One server serves all cases: its host calls whatever `outcome` holds at that moment, so each
  // case must be answered before the next is set.
  let outcome = outcomes[0]![0];
  const { send } = await startRpc(context, { handleRpc: async () => outcome() });
  for (const [next, status, body] of outcomes) {
    outcome = next;
    const reply = await send({ action: 'observe' });
    assert.deepEqual([reply.status, reply.body], [status, body]);
  }
  // The host succeeds this time, and it is turning its result into JSON that fails, so errors must
  // be caught after the call as well.
  outcome = () => cycle;
  const reply = await send({ action: 'health' });
  assert.equal(reply.status, 500);
  assert.match(reply.body.error, /circular/);
});

test('requests of a session take turns, but the reads and the end of a turn pass', async (context) => {
  const host = new ManualHost();
  const { send, limiter } = await startRpc(context, host);
  const first = send({ action: 'click', id: 's' });
  // The click must hold the session's turn before the observe is sent, or the observe might run
  // first.
  await host.call(0);
  // 's#t1' counts as session 's', so this request has to wait behind the click.
  const second = send({ action: 'observe', id: 's#t1', params: { a: 1 } });
  for (const [index, action] of ['health', 'events', 'liveState', 'endControl'].entries()) {
    const passing = send({ action, id: 's' });
    (await host.call(index + 1)).resolve(action);
    assert.equal((await passing).body.result, action);
  }
  // actionStatus is answered without the host, so polling with it needs no manual answer and
  // shifts no call numbers: 0 is the click, 1 to 4 are the passing actions and 5 is the observe.
  while (!limiter.queue.length) await send({ action: 'actionStatus' });
  assert.equal(limiter.queue[0]!.session, 's');
  host.calls[0]!.resolve('clicked');
  assert.equal((await first).body.result, 'clicked');
  const observe = await host.call(5);
  assert.deepEqual(observe.request, { action: 'observe', id: 's#t1', params: { a: 1 } });
  observe.resolve('observed');
  assert.equal((await second).body.result, 'observed');

  // Without a session there is one all the same.
  const bodies: [string, string][] = [
    ['', 'main'],
    ['[1]', 'main'],
    ['{"workbenchId":"w","id":""}', 'w'],
    ['{"id":"#t1"}', 'main'],
  ];
  // An empty `id` falls through to `workbenchId`, and '#t1' has nothing before the '#', so it ends
  // up as 'main'. Each reply is awaited before the next body goes out, which leaves exactly one
  // active session to compare.
  for (const [index, [body, session]] of bodies.entries()) {
    const reply = send(body);
    const call = await host.call(6 + index);
    assert.deepEqual([...limiter.activeSessions], [session], body);
    call.resolve(null);
    await reply;
  }
});

test('what waits for a caller that has hung up does not begin', async (context) => {
  const host = new ManualHost();
  const { send, limiter, server } = await startRpc(context, host);
  const running = send({ action: 'click', id: 's' });
  const click = await host.call(0);
  const hangUp = new AbortController();
  // The rejection is awaited from the start, so that the abort below doesn't surface as an
  // unhandled one.
  const begin = assert.rejects(send({ action: 'beginControl', id: 's' }, { signal: hangUp.signal }));
  while (!limiter.queue.length) await send({ action: 'actionStatus' });
  hangUp.abort();
  await begin;
  const connections = promisify(server.getConnections.bind(server));
  // The client knows of its abort before the server does. Only the click's connection is left once
  // the server has noticed; ending the click earlier could let beginControl start.
  await until('the server has noticed', async () => (await connections()) === 1);
  click.resolve(null);
  await running;
  const next = send({ action: 'observe', id: 's' });
  // Had beginControl begun after all, it would be call 1 in place of the observe.
  const { request, resolve } = await host.call(1);
  resolve(null);
  await next;
  assert.equal(request.action, 'observe');
});

test('closing refuses what waits, answers what runs and is held up by nothing else', async (context) => {
  const host = new ManualHost();
  const { send, close, url, token, limiter } = await startRpc(context, host);
  // One connection never sends a byte, and the other promises 9 bytes but sends 1. Neither would
  // end by itself, so close must not wait for them.
  const idle = connect(Number(new URL(url).port), '127.0.0.1');
  const unfinished = connect(Number(new URL(url).port), '127.0.0.1');
  unfinished.write(`POST /rpc HTTP/1.1\r\nHost: x\r\nAuthorization: Bearer ${token}\r\nContent-Length: 9\r\n\r\n{`);
  for (const socket of [idle, unfinished]) socket.on('error', () => {}); // A reset is as good as an end.
  const running = send({ action: 'click', id: 's' });
  const call = await host.call(0);
  const waiting = send({ action: 'click', id: 's' });
  while (!limiter.queue.length) await send({ action: 'actionStatus' });
  // Two calls in a row must both settle. The waiting click is refused while the running one is
  // still open, and the running one gets its normal reply afterwards.
  const closed = Promise.all([close(), close()]);
  const refused = await waiting;
  assert.deepEqual([refused.status, refused.body.errorCode], [503, 'BROWSER_QUEUE_CLOSED']);
  call.resolve('done');
  assert.deepEqual((await running).body, { ok: true, result: 'done' });
  await closed;
  await assert.rejects(send({ action: 'health' }), { code: 'ECONNREFUSED' });
});

test('starts with a token of its own and fails to start on a taken port', async () => {
  const started = await startBrowserRuntimeServer({ runtime: createRuntimeStub() });
  assert.match(started.url, /^http:\/\/127\.0\.0\.1:\d+\/rpc$/);
  assert.match(started.token, /^[\w-]{43}$/);
  const call = async (body: object) => {
    const headers = { authorization: `Bearer ${started.token}` };
    return (await fetch(started.url, { method: 'POST', headers, body: JSON.stringify(body) })).json();
  };
  const held = call({ action: 'hold', id: 's' });
  // endControl may arrive before the hold has been registered and then reports false, so it is
  // repeated until it has really released something.
  while (!(await call({ action: 'endControl', id: 's' })).result.released);
  assert.deepEqual(await held, { ok: true, result: { released: true } });
  const options = { runtime: createRuntimeStub(), token: 'x' };
  const second = createBrowserRuntimeRpcServer(options);
  // The port is taken by the first server, and the failure has to come out of listen() as a
  // rejection.
  await assert.rejects(second.listen(Number(new URL(started.url).port)), { code: 'EADDRINUSE' });
  await started.close();
  assert.throws(() => createBrowserRuntimeRpcServer({ ...options, token: '' }), /token is required/);
});
