import assert from 'node:assert/strict';
import { once } from 'node:events';
import { request } from 'node:http';
import type { Socket } from 'node:net';
import test from 'node:test';
import { fetchJson } from '../../../src/shell/backend/json-client.js';
import { until } from '../../harness/until.js';
import { shellWithoutWindow } from './shell-without-window.js';

/** Opens the socket, or answers the status with which it was refused. */
async function connect(wsUrl: string): Promise<Socket | number> {
  // The key is fixed, so the accept header that answers it is a constant as well and can be
  // compared below.
  const call = request(wsUrl.replace('ws:', 'http:'), {
    headers: { Connection: 'Upgrade', Upgrade: 'websocket', 'Sec-WebSocket-Key': 'dGhlIHNhbXBsZSBub25jZQ==' },
  });
  call.end();
  return new Promise((resolve, reject) => {
    call.on('error', reject);
    // `resume` discards the body, which would otherwise keep the refused connection busy.
    call.on('response', (response) => resolve(response.resume().statusCode ?? 0));
    call.on('upgrade', (response, socket) => {
      assert.equal(response.headers['sec-websocket-accept'], 's3pPLMBiTxaQ9kYGzzhZRbK+xOo=');
      resolve(socket);
    });
  });
}

test('the stand-in backend lets in only who has the token, and answers calls line by line', async (t) => {
  const { backend } = await shellWithoutWindow(t);
  const { baseUrl, wsUrl, token } = await backend.ensureBackend();
  await assert.rejects(fetchJson(`${baseUrl}/api/status`, 'wrong'), { statusCode: 401 });
  await assert.rejects(fetchJson(`${baseUrl}/api/dev/env`, ''), { statusCode: 401 });
  assert.equal(await connect(wsUrl.replace(token, 'wrong')), 401);
  await assert.rejects(backend.api({ path: '/api/nowhere' }), /^Error: Expected JSON from /);
  await assert.rejects(backend.api({ path: `/api/ws?token=${token}` }), /^Error: /);

  const socket = (await connect(wsUrl)) as Socket;
  // The text has 40 bytes. Below 126 the length fits into the second byte of the frame, here 0x80
  // | 40 = 0xA8, and no extended length is needed.
  const message = Buffer.from('{"id":1,"method":"chat","params":["hi"]}');
  // A masked text frame, with a mask of zeros.
  socket.write(Buffer.concat([Buffer.from([0x81, 0x80 | message.length, 0, 0, 0, 0]), message]));
  const [frame] = (await once(socket, 'data')) as [Buffer];
  // The reply is short and unmasked, so its header is two bytes and the JSON begins right after
  // them.
  assert.deepEqual(JSON.parse(frame.subarray(2).toString()), {
    jsonrpc: '2.0',
    id: 1,
    result: { method: 'chat', params: ['hi'] },
  });
  socket.destroy();
});

test('ten megabytes of output in one go leave the backend usable and the log bounded', async (t) => {
  const { backend, log } = await shellWithoutWindow(t);
  // 100 digits and a newline make 101 bytes; printed 100,000 times, that is about 10.1 MB.
  const line = `${'0123456789'.repeat(10)}\n`;
  const burst = [{ print: line, times: 100_000 }, { print: 'the end\n' }];
  await backend.api({ path: '/api/dev/say', method: 'POST', body: burst });
  const status = (await backend.api({ path: '/api/status', timeoutMs: 5000 })) as { status: string };
  assert.equal(status.status, 'ok');
  await until('the last line', () => log.recentLines(1)[0] === '[quor] the end');
  // 1000 lines are asked for, but memory holds no more than the newest 300.
  assert.equal(log.recentLines(1000).length, 300);
});
