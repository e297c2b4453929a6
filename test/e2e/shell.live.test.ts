import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startShell } from '../harness/shell.js';

test('the shell starts, serves its page and its backend, and leaves nothing behind', async () => {
  const shell = await startShell();
  const connection = await shell.ui.evaluate<{ mode: string; baseUrl: string }>('quorDesktop.getConnection()');
  assert.match(connection.baseUrl, /^http:\/\/127\.0\.0\.1:91\d\d$/);
  const echoed = await shell.ui.evaluate<{ body: unknown }>(
    `quorDesktop.api({ path: '/api/echo', method: 'POST', body: { hello: 1 } })`,
  );
  assert.match(JSON.stringify(echoed), /hello/);
  assert.deepEqual(await shell.rpc('health', 'session'), { status: 200, body: { ok: true, result: { ok: true } } });
  const environment = await shell.backend.env();
  if (process.env.QUOR_PICTURE) await shell.picture(process.env.QUOR_PICTURE);
  assert.equal(await shell.stop(), 0);
  const log = shell.log().join('\n');
  assert.match(log, /Quor backend is ready/);
  assert.ok(!log.includes(environment.QUOR_DESKTOP_SESSION_TOKEN!));
});
