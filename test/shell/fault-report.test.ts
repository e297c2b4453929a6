/*
 * Checks that `FaultReporter` sends a start-up fault without personal details and stops after five
 * attempts. A local HTTP server plays the receiver and is made known through `QUOR_SERVER_BASE`.
 * The reporter's log lines collect in an array, the only place where the outcome of an attempt
 * shows.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import test, { type TestContext } from 'node:test';
import { FaultReporter } from '../../src/shell/fault-report.js';

async function vendor(t: TestContext) {
  const server: Server = createServer();
  // Port 0 lets the system pick a free port, so the address can be built only after listening has
  // begun.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => {
    // Closing alone would wait for connections that the client keeps open.
    server.closeAllConnections();
    server.close();
  });
  return { server, base: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

function reporter(base: string, lines: string[]) {
  return new FaultReporter({
    appVersion: '1.2.3',
    buildCommit: 'abcdef0',
    readIdentity: () => ({ anonymousId: 'a-1' }),
    log: (text) => lines.push(text),
    env: { QUOR_SERVER_BASE: base },
  });
}

test('a report names the fault but not the person', async (t) => {
  const { server, base } = await vendor(t);
  const lines: string[] = [];
  const message = `spawn /home/ada/python for ada@example.com ${'x'.repeat(1000)}`;
  reporter(base, lines).reportBootFault('spawn-error', message);
  // The report is sent in the background. The listener is added in the same turn, before the
  // request can arrive.
  const [request, response] = await once(server, 'request');
  let body = '';
  for await (const chunk of request) body += chunk;
  const report = JSON.parse(body);
  assert.equal(request.url, '/analytics/desktop/track');
  assert.match(report.eventId, /^desktop_bootfault_\d+_[0-9a-f]{8}$/);
  assert.deepEqual([report.errorCode, report.anonymousId, 'deviceId' in report], ['spawn-error', 'a-1', false]);
  // The cleaned beginning takes 36 characters, so at most 764 of the 1000 letters remain.
  assert.equal(report.properties.message.length, 800);
  assert.ok(report.properties.message.startsWith('spawn ~/python for [REDACTED_EMAIL] xxx'));
  response.writeHead(202).end('ignored');
  // The log line follows the response, so the loop yields to the event loop until it is there.
  while (!lines.length) await new Promise(setImmediate);
  assert.deepEqual(lines, ['[fault-report] spawn-error → 202']);
});

test('five reports are tried at most, whatever becomes of them', async () => {
  const lines: string[] = [];
  // This base fails while the request is being built, so the lines can be counted right after the
  // loop. Failed attempts use up the allowance too: seven calls leave five lines.
  const faults = reporter('not an address', lines);
  for (let count = 0; count < 7; count += 1) faults.reportBootFault('startup-error', undefined);
  assert.equal(lines.length, 5);
  assert.match(lines[0] ?? '', /^\[fault-report\] startup-error build failed: /);
});
