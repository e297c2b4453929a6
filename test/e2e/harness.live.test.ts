/*
 * Tests the harness that the other live tests stand on: that pointer and native menu reach the
 * page, and that no process of the shell survives a test that is killed.
 */
import assert from 'node:assert/strict';
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { isAlive } from '../harness/processes.js';
import { startShell } from '../harness/shell.js';
import { until } from '../harness/until.js';

test('a test works on the page with the pointer and its menu', async (t) => {
  const ui = mkdtempSync(join(tmpdir(), 'quor-ui-'));
  // The field covers the whole window, so the points clicked below are sure to hit it.
  writeFileSync(join(ui, 'index.html'), '<!doctype html><textarea style="position:fixed;inset:0">words</textarea>');
  const shell = await startShell({ ui, withoutBackend: true });
  t.after(async () => {
    assert.equal(await shell.stop(), 0);
    rmSync(ui, { recursive: true });
  });
  const field = `document.querySelector('textarea')`;
  const text = () => shell.ui.evaluate(`${field}.value`);
  await shell.clickAt(30, 20);
  await until('the field has the focus', () => shell.ui.evaluate(`document.activeElement === ${field}`));
  await shell.ui.evaluate(`${field}.select()`);
  // The order matters: Cut empties the field and fills the clipboard, from which Paste brings the
  // words back.
  for (const [item, left] of [
    ['Cut', ''],
    ['Paste', 'words'],
  ] as const) {
    await shell.clickAt(30, 20, { button: 'right' });
    await until('there is a menu', () => shell.platform.ask('menu'));
    await shell.platform.ask('clickMenu', item);
    await until(item, async () => (await text()) === left, text);
  }
});

test('a test that dies takes its shell along', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-dying-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  // A full address, because the script lies in a temporary folder from which no relative path
  // leads here.
  const harness = new URL('../harness/shell.js', import.meta.url).href;
  const dying = join(folder, 'dying.mjs');
  writeFileSync(
    dying,
    `import { startShell } from ${JSON.stringify(harness)};
    const shell = await startShell();
    process.send(await shell.platform.ask('processIds'));`,
  );
  // What the killed process leaves in its temporary folder goes into this one, which is removed
  // afterwards.
  const child = fork(dying, { env: { ...process.env, TMPDIR: folder } });
  const [processes] = (await once(child, 'message')) as [number[]];
  // With an empty list the wait below would succeed without showing anything.
  assert.ok(processes.length > 3);
  // SIGKILL can't be caught, so no cleanup in the child runs and the shell has to end without its
  // help.
  child.kill('SIGKILL');
  await until(
    'every process has ended',
    () => !processes.some(isAlive),
    () => processes.filter(isAlive),
  );
});
