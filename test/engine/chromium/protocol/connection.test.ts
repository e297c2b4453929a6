/*
 * Plays the browser's end of a Connection over two in-memory streams, with JSON messages that end
 * in a NUL character. A test sends a command, reads its id from what was written, and answers with
 * that id, or makes up events of a session. The cases cover size limits, the order kept within a
 * session but not between sessions, failures that are logged, and what follows a crash or a lost
 * connection.
 */
import assert from 'node:assert/strict';
import { PassThrough } from 'node:stream';
import { test } from 'node:test';
import { Connection } from '../../../../src/engine/chromium/protocol/connection.js';

/** A connection whose other end is the test. */
function connect() {
  const read = new PassThrough();
  const write = new PassThrough();
  const logged: string[] = [];
  const connection = new Connection(read, write, (line) => logged.push(line));
  const say = (message: object | string) =>
    read.write(`${typeof message === 'string' ? message : JSON.stringify(message)}\0`);
  return {
    connection,
    read,
    logged,
    say,
    // Takes out what was written since the last call, so a second call shows just the newer
    // commands. The filter drops the empty text after the last NUL.
    sent: () =>
      String(write.read() ?? '')
        .split('\0')
        .filter(Boolean),
  };
}

test('a command that Chromium could not take is refused, and the next one passes', async () => {
  const { connection, say, sent } = connect();
  // Each é is one character but two bytes in UTF-8: 50 × 2^20 of them are exactly 100 MiB, and the
  // rest of the command puts it over the limit. A count of characters would let it pass.
  const expression = 'é'.repeat(50 * 2 ** 20);
  await assert.rejects(connection.root.send('Runtime.evaluate', { expression }), {
    name: 'ProtocolError',
    message: 'Runtime.evaluate is too large for Chromium: 101 MB, where 100 can pass',
  });
  const answer = connection.root.send('Runtime.evaluate', { expression: '1' });
  // The first text written is already the small command; had the refused one reached the stream,
  // it would stand here and the answer would carry the wrong id.
  const [command] = sent();
  say({ id: JSON.parse(command!).id, result: { result: { value: 1 } } });
  assert.deepEqual(await answer, { result: { value: 1 } });
});

test('only its own session waits while a large answer is read', async () => {
  const { connection, say, sent } = connect();
  const [large, small] = [
    connection.session('page').send('DOM.getDocument'),
    connection.root.send('Target.getTargets'),
  ];
  const [first, second] = sent().map((text) => JSON.parse(text).id);
  const root = { children: Array.from({ length: 100_000 }, (_, nodeId) => ({ nodeId, localName: 'p' })) };
  const heard: string[] = [];
  connection.session('page').on('DOM.documentUpdated', () => heard.push('another document'));
  // The answer and the event after it share a session, so the event has to wait until the answer
  // is read. The root session's answer comes last and still overtakes both.
  say({ id: first, result: { root }, sessionId: 'page' });
  say({ method: 'DOM.documentUpdated', params: {}, sessionId: 'page' });
  say({ id: second, result: { targetInfos: [] } });
  assert.deepEqual(await small, { targetInfos: [] });
  assert.deepEqual(heard, []);
  assert.deepEqual(await large, { root });
  assert.deepEqual(heard, ['another document']);
});

test('of a large request only the body is left out', () => {
  const { connection, say } = connect();
  const heard: unknown[] = [];
  connection.root.on('Fetch.requestPaused', ({ request }) => heard.push(request));
  // Ends in quotes, backslashes and something like a key, which JSON escapes. Looking for the end
  // of the body by its quotes alone would stop too early or find a false "bytes".
  const body = `${'x'.repeat(2 ** 20)}"\\"bytes":"\\`;
  const request = {
    url: 'http://a/',
    postData: body,
    postDataEntries: [{ bytes: body }, {}, { bytes: 'more' }],
    method: 'POST',
  };
  say({ method: 'Fetch.requestPaused', params: { request } });
  // The short "more" is emptied along with the long body, while the entry without bytes stays as
  // it is.
  assert.deepEqual(heard, [{ ...request, postData: '', postDataEntries: [{ bytes: '' }, {}, { bytes: '' }] }]);
});

test('what a page says at great length holds up no other, and is left out in the end', async () => {
  const { connection, say } = connect();
  const heard: number[] = [];
  const all = new Promise<void>((resolve) => {
    connection.session('page').on('Runtime.consoleAPICalled', ({ timestamp }) => {
      heard.push(timestamp);
      if (timestamp === 2) resolve();
    });
  });
  connection.root.on('Runtime.consoleAPICalled', ({ timestamp }) => heard.push(timestamp));
  // The index serves as timestamp: 0 has 8 MiB, 1 has 17 MiB and 2 is empty. The root's event 3 is
  // said last but heard first; then 0 and 2 follow in order, and 1 is left out.
  for (const [timestamp, length] of [8, 17, 0].entries()) {
    const args = [{ type: 'string', value: 'x'.repeat(length * 2 ** 20) }];
    say({ method: 'Runtime.consoleAPICalled', params: { type: 'log', args, timestamp }, sessionId: 'page' });
  }
  say({ method: 'Runtime.consoleAPICalled', params: { type: 'log', args: [], timestamp: 3 } });
  await all;
  assert.deepEqual(heard, [3, 0, 2]);
});

test('an address that is too long for Chromium itself is not read', () => {
  const { connection, say } = connect();
  const heard: number[] = [];
  connection.root.on('Page.frameRequestedNavigation', ({ url }) => heard.push(url.length));
  connection.root.on('Page.navigatedWithinDocument', ({ url }) => heard.push(url.length));
  for (const length of [2, 4]) {
    const params = { frameId: 'a', url: 'x'.repeat(length * 2 ** 20) };
    for (const method of ['frameRequestedNavigation', 'navigatedWithinDocument'])
      say({ method: `Page.${method}`, params });
  }
  // Both events pass with 2 MiB. With 4 MiB one of them is still heard, with an empty address, and
  // the other is not heard at all.
  assert.deepEqual(heard, [2 ** 21, 2 ** 21, 0]);
});

test('failures that nobody waits for are logged, but for those of a target that has gone', async () => {
  const { connection, logged, say, sent } = connect();
  connection.root.post('Page.enable');
  connection.root.post('Page.disable');
  const [first, second] = sent().map((text) => JSON.parse(text).id);
  say({ id: first, error: { message: 'Session with given id not found.' } });
  say({ id: second, error: { message: 'Not supported' } });
  // This one gets no answer, so it must not be logged either. The turn of the event loop below
  // gives the two failures time to reach the log.
  connection.root.post('DOM.enable');
  await new Promise(setImmediate);
  assert.deepEqual(logged, ['Chromium failed at Page.disable: Not supported']);
});

test('the process after a crash is told what the one before has not taken up', async () => {
  const { connection, say, sent } = connect();
  const page = connection.session('page');
  const told = () => sent().map((text) => JSON.parse(text) as { id: number; method: string; params?: object });
  page.post('Runtime.enable');
  page.post('Runtime.addBinding', { name: 'a' });
  page.post('Runtime.evaluate', { expression: '1' });
  // Reading here also empties the stream, so the later call shows just what is sent after the
  // crash. Runtime.enable gets its answer and counts as taken up; of the two without one, the
  // binding is sent again but the evaluation is not.
  const [enabled] = told();
  say({ id: enabled!.id, result: {}, sessionId: 'page' });
  await new Promise(setImmediate);
  for (const method of ['targetCrashed', 'targetReloadedAfterCrash'])
    say({ method: `Inspector.${method}`, params: {}, sessionId: 'page' });
  await new Promise(setImmediate);
  assert.deepEqual(
    told().map(({ method, params }) => [method, params]),
    [['Runtime.addBinding', { name: 'a' }]],
  );
});

test('a lost connection fails what waits, and tells', async () => {
  const { connection, read, logged } = connect();
  const answer = connection.session('page').send('Page.enable');
  // Nobody waits for this command, and its failure through the lost connection must leave the log
  // empty.
  connection.root.post('DOM.enable');
  read.destroy();
  await assert.rejects(answer, { message: 'target closed while handling command' });
  await connection.closed;
  await assert.rejects(connection.root.send('Page.enable'), { name: 'ProtocolError' });
  assert.deepEqual(logged, []);
});
