/*
 * Launches Chromium twice on one profile, with HOME set to an empty folder so that menu entries
 * would show up there. Each turn asks the host page for its size, looks for desktop files and
 * uninstalls the app.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { HOST_ORIGIN } from '../../../../src/engine/chromium/host/host.js';
import { endLaunched, launch } from '../../../../src/engine/chromium/start/launch.js';
import { createTestSettings } from '../../../../src/engine/chromium/start/records.js';
import { removeProfile } from '../../../harness/profile.js';

test('Chromium’s app stays out of the user’s menu, and opens again after it was uninstalled', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-launch-'));
  // Apart from the profile, where files come and go.
  const home = join(folder, 'home');
  mkdirSync(home);
  const { HOME } = process.env;
  // Set for the whole process, since launch takes no home folder as an option.
  process.env.HOME = home;
  t.after(async () => {
    process.env.HOME = HOME;
    await removeProfile(folder);
  });
  for (let turn = 0; turn < 2; turn++) {
    const launched = await launch({
      userData: join(folder, 'profile'),
      headless: true,
      switches: [],
      crashDumps: undefined,
      log: undefined,
      settings: createTestSettings(''),
    });
    try {
      assert.ok(((await launched.host.ask('size')) as { width: number }).width > 0);
      const names = readdirSync(home, { recursive: true }) as string[];
      assert.deepEqual(
        names.filter((name) => name.endsWith('.desktop')),
        [],
      );
      // Leaves the profile without the app, so the second turn shows that a launch copes with
      // that.
      await launched.chromium.connection.root.send('PWA.uninstall', { manifestId: `${HOST_ORIGIN}/` });
    } finally {
      // Must be done before the next turn, which uses the same profile.
      await endLaunched(launched);
    }
  }
});
