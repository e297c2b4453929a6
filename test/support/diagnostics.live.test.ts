/*
 * Runs the diagnostics store in processes of its own and in a running shell, because an uncaught
 * error, a natural exit or a kill cannot be watched from inside the process it ends. Each child or
 * shell writes into a folder under a temporary root. The test then opens its own store over that
 * folder, after the other process has ended, and judges by what reached the disk.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { createSupportDiagnosticsStore } from '../../src/support/index.js';
import { startShell } from '../harness/shell.js';

const root = mkdtempSync(join(tmpdir(), 'quor-diagnostics-live-'));
after(() => rmSync(root, { recursive: true }));

/**
 * The child's program is passed as text and has no file of its own for a relative import to start
 * from, so it gets the full URL.
 */
const support = new URL('../../src/support/index.js', import.meta.url).href;

/** A process of its own with a store in `rootDir`. */
function run(rootDir: string, code: string) {
  // JSON.stringify turns URL and path into string literals, which keeps backslashes in a Windows
  // path intact.
  const program = `
    import * as support from ${JSON.stringify(support)};
    const rootDir = ${JSON.stringify(rootDir)};
    const store = support.createSupportDiagnosticsStore({ rootDir });
    ${code}`;
  return spawn(process.execPath, ['--input-type=module', '-e', program], { stdio: ['ignore', 'pipe', 'ignore'] });
}

/**
 * Each entry pairs the code that fails with the details expected on disk; platform and arch are
 * added at the comparison.
 */
const unhandled: Record<string, [code: string, details: object]> = {
  'an uncaught error': [
    `throw new TypeError('password=hunter2');`,
    { errorName: 'TypeError', message: 'password=[REDACTED]' },
  ],
  'an unhandled rejection': [
    `void Promise.reject(new RangeError('too far'));`,
    { errorName: 'RangeError', message: 'too far', reason: 'unhandledRejection' },
  ],
  'a rejection without an error': [
    `void Promise.reject('just text');`,
    { errorName: 'Error', message: 'just text', reason: 'unhandledRejection' },
  ],
};
for (const [name, [code, details]] of Object.entries(unhandled)) {
  test(`${name} is recorded once and ends the process`, async () => {
    const rootDir = join(root, name);
    // Other work is still waiting when it happens.
    const child = run(
      rootDir,
      `support.installProcessDiagnosticCapture(store); setInterval(() => {}, 1000); setTimeout(() => { ${code} }, 1);`,
    );
    const [status] = await once(child, 'exit');
    // The interval alone would keep the child running, so its exit is the work of the capture.
    // After a signal the status is null, which fails this check too.
    assert.ok(status > 0, `the process ended with ${status}`);
    const { platform, arch } = process;
    assert.deepEqual(
      createSupportDiagnosticsStore({ rootDir })
        .list()
        .map((record) => [record.kind, record.occurrenceCount, record.details]),
      [['MAIN_ERROR', 1, { ...details, platform, arch }]],
    );
  });
}

test('opening the diagnostics imports what an earlier crash left, and keeps no process alive', async () => {
  const rootDir = join(root, 'opened');
  mkdirSync(join(rootDir, 'crash-dumps', 'pending'), { recursive: true });
  writeFileSync(join(rootDir, 'crash-dumps', 'pending', 'one.dmp'), 'process memory');
  // The app and the crash reporter are stubs that do nothing. The code never calls exit, so a
  // timer left holding the process would make this test hang.
  const child = run(
    rootDir,
    `support.openSupportDiagnostics({
      app: { setPath() {} }, crashReporter: { start() {} }, diagnosticsRoot: rootDir, appVersion: '1.2.3', buildCommit: '',
    });`,
  );
  // Exit code 0 and no signal.
  assert.deepEqual(await once(child, 'exit'), [0, null]);
  const [record, ...others] = createSupportDiagnosticsStore({ rootDir }).listPending();
  assert.deepEqual([record?.kind, record?.hasDump, record?.details.appVersion], ['NATIVE_CRASH', true, '1.2.3']);
  assert.equal(others.length, 0);
});

test("a crash of the shell's page leaves one diagnostic, which takes Chromium's dump", async () => {
  const home = join(root, 'home');
  const shell = await startShell({ home });
  await shell.platform.ask('crashPage');
  // The shell outlives the crash of its page and still ends in order. Its store is opened here
  // only after that.
  assert.equal(await shell.stop(), 0);
  const rootDir = join(home, 'support', 'diagnostics');
  const crashDumps = join(rootDir, 'crash-dumps');
  const store = createSupportDiagnosticsStore({ rootDir });
  // The dump joins the crash that the shell recorded. A NATIVE_CRASH in the result would mean that
  // no record was found for it.
  const imported = store.importCrashDumps(crashDumps);
  assert.deepEqual(
    imported.map(({ kind, hasDump }) => [kind, hasDump]),
    [['RENDERER_CRASH', true]],
  );
  assert.deepEqual(store.list(), imported);
  assert.deepEqual(store.importCrashDumps(crashDumps), []);
  // Declining has to delete the real dump and its notes, in whichever subfolder Chromium left
  // them.
  store.setConsent(imported[0]!.id, false);
  const left = readdirSync(crashDumps, { recursive: true, encoding: 'utf8' });
  assert.deepEqual(
    left.filter((name) => /\.(?:dmp|meta)$/.test(name)),
    [],
  );
});

test('a process killed while it writes loses nothing that was recorded', async () => {
  const rootDir = join(root, 'killed');
  let recorded = 0;
  // All rounds share one folder and one growing record, so each also has to read what the kill
  // before it left.
  for (let round = 1; round <= 8; round++) {
    // The long stack makes every write large. A dot is written synchronously after record has
    // returned, so each dot stands for a finished record.
    const child = run(
      rootDir,
      `for (;;) {
        store.record('MAIN_ERROR', { message: 'the same', stack: 'x'.repeat(30000) });
        (await import('node:fs')).writeSync(1, '.');
      }`,
    );
    // Each round is killed at another point of a later write.
    let written = 0;
    // The first round kills after 7 dots, the eighth after 56. Reading on to the end of the stream
    // also counts dots that were in the pipe at the kill.
    for await (const dots of child.stdout) {
      written += dots.length;
      if (written >= round * 7) child.kill('SIGKILL');
    }
    recorded += written;
    const records = createSupportDiagnosticsStore({ rootDir }).list();
    assert.equal(records.length, 1);
    // The write that the kill interrupted may have come through, its report not.
    const count = records[0]!.occurrenceCount;
    assert.ok(count === recorded || count === recorded + 1, `${count} on disk, ${recorded} reported`);
    // Goes on from the count on disk, or an unreported write would be missing from the next
    // round's sum.
    recorded = count;
  }
  assert.ok(!readdirSync(rootDir).some((name) => name.includes('.corrupt-')));
});
