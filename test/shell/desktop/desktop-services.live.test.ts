/*
 * Runs a real shell twice on one temporary profile and calls the page's `quorDesktop` bridge
 * through `evaluate`, while `platform.ask` sets and reads the state of the platform side. The
 * first run stores a vault entry and then tries link titles, a notification, external links and a
 * terminal. The second run only reads the vault back. Both runs must use the same `userData`, and
 * the first has to stop before the second starts, because the restart is what puts the vault to
 * the test.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { loadTerminalLibrary } from '../../../src/shell/terminal/terminal-library.js';
import { isAlive } from '../../harness/processes.js';
import { removeProfile } from '../../harness/profile.js';
import { startShell } from '../../harness/shell.js';
import { startSite } from '../../harness/site.js';
import { until } from '../../harness/until.js';

/** In the page: types into a new terminal and resolves with the process id that its shell tells. */
const ASK_SHELL = `new Promise(async (resolve) => {
  const { id } = await quorDesktop.terminal.start({ cols: 90 });
  let output = '';
  quorDesktop.terminal.onData(id, (text) => {
    output += text;
    const found = /Quor 24 90 (\\d+)/.exec(output);
    if (found) resolve(Number(found[1]));
  });
  await quorDesktop.terminal.write(id, 'echo $TERM_PROGRAM $(stty size) $$\\n');
})`;

test('the page has terminals, a vault that outlives a restart, link titles, notifications and links', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'quor-services-'));
  const site = await startSite({ '/page': '<title>A &amp; B</title>' });
  try {
    const first = await startShell({ userData, withoutBackend: true, env: { SHELL: '/bin/sh' } });
    const { evaluate } = first.ui;
    const store = `quorDesktop.vault.set({ phone: '+49 30 1234567' })`;
    assert.equal(await evaluate(store), false, 'there is no keychain');
    // The same store call is made before and after this switch, so nothing but the key store can
    // turn the answer from false to true.
    await first.platform.ask('set', { keyStore: true });
    assert.equal(await evaluate(store), true);

    // The site sends the ampersand as an entity, so the title has to come back decoded.
    assert.equal(await evaluate(`quorDesktop.fetchLinkTitle('${site.url('/page')}')`), 'A & B');
    assert.equal(await evaluate(`quorDesktop.notify({ title: 'Done' })`), true);
    await evaluate(`quorDesktop.openExternal('https://a.example')`);
    await assert.rejects(evaluate(`quorDesktop.openExternal('ftp://a.example')`), /Invalid external URL/);
    const records = await first.platform.ask('records');
    // The list below has one address, so the refused ftp address did not reach `openExternal`. The
    // accepted one arrives with the slash that URL parsing adds.
    const names = ['Notification.show', 'shell.openExternal'];
    assert.deepEqual(
      records.filter(({ name }) => names.includes(name)).map(({ args }) => args[0]),
      [{ title: 'Done', body: '', silent: false }, 'https://a.example/'],
    );

    // The typed command holds unexpanded variables, so its echo cannot match the pattern; only the
    // output can, such as `Quor 24 90 4711`. The 90 is the width asked for, and the 24 rows were
    // not given. Without a loadable terminal library this part is skipped.
    const pid = loadTerminalLibrary(null) ? await evaluate<number>(ASK_SHELL) : null;
    assert.equal(await first.stop(), 0);
    // The process may still be ending when the shell has already exited, hence the wait instead of
    // a single check.
    if (pid) await until('its shell has ended', () => !isAlive(pid));

    const second = await startShell({ userData, withoutBackend: true });
    await second.platform.ask('set', { keyStore: true });
    const found = await second.ui.evaluate(`quorDesktop.vault.get(['phone', 'other'])`);
    assert.deepEqual(found, { phone: '+49 30 1234567' });
    // The digits must not stand readable in the file, although the page gets them back unchanged.
    assert.doesNotMatch(readFileSync(join(userData, 'collect-vault.json'), 'utf8'), /1234567/);
    assert.equal(await second.stop(), 0);
  } finally {
    await site.close();
    await removeProfile(userData);
  }
});
