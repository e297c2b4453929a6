import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { HOST_ORIGIN } from '../../../../src/engine/chromium/host/host.js';
import { endLaunched, launch } from '../../../../src/engine/chromium/start/launch.js';
import { createTestSettings } from '../../../../src/engine/chromium/start/records.js';

test('the window opens again after the user has uninstalled the app from its menu', async (t) => {
  const userData = mkdtempSync(join(tmpdir(), 'quor-launch-'));
  t.after(() => rmSync(userData, { recursive: true, force: true, maxRetries: 5 }));
  const options = { userData, headless: true, switches: [], crashDumps: undefined, log: undefined };
  const start = () => launch({ ...options, settings: createTestSettings('') });
  for (let turn = 0; turn < 2; turn++) {
    const launched = await start();
    assert.deepEqual(Object.keys((await launched.host.ask('size')) as object), ['width', 'height']);
    await launched.chromium.connection.root.send('PWA.uninstall', { manifestId: `${HOST_ORIGIN}/` });
    await endLaunched(launched);
  }
});
