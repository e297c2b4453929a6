/*
 * Starts the shell once as it should run, and then in places where it can't: a path that can't be
 * a folder, and a disk without room. The failing starts run the program directly and wait for it
 * to end, since its exit code and its error output are what counts.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';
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
  // Asked while the backend still runs; the token in it is needed after the stop.
  const environment = await shell.backend.env();
  if (process.env.QUOR_PICTURE) await shell.picture(process.env.QUOR_PICTURE);
  assert.equal(await shell.stop(), 0);
  // Read after the stop, so the search for the token covers the shutdown too.
  const log = shell.log().join('\n');
  assert.match(log, /Quor backend is ready/);
  assert.ok(!log.includes(environment.QUOR_DESKTOP_SESSION_TOKEN!));
});

test('a folder that can not hold the data ends the start with one sentence', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-unusable-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const file = join(folder, 'file');
  writeFileSync(file, '');
  const program = fileURLToPath(new URL('../../src/main.js', import.meta.url));
  const cases = [
    [file, 'EEXIST'],
    // The system lets nobody make a file or folder there.
    ...(process.platform === 'linux' ? [['/proc/x'], ['/proc']] : []),
  ];
  // The cases without a code of their own get ENOENT.
  for (const [userData, code = 'ENOENT'] of cases) {
    const env = { ...process.env, HOME: folder, QUOR_HOME: join(folder, 'home'), QUOR_DESKTOP_USER_DATA_DIR: userData };
    const { status, stderr } = spawnSync(process.execPath, [program], { env, encoding: 'utf8' });
    // The dot doesn't match a line break, so the output has to be this one line, without a stack
    // trace.
    assert.match(stderr, new RegExp(`^Quor can't start: ${code}: .*'${userData}.*\\.\n$`));
    assert.equal(status, 1);
  }
  // The home folder was not made either: a start that fails leaves no trace.
  assert.deepEqual(readdirSync(folder), ['file']);
});

/** A mount that only one process and its children see, and that ends with them. */
const APART = ['--user', '--map-root-user', '--mount'];
/**
 * Tries a real mount, as the right to it can't be told from the platform alone. The status is null
 * if unshare itself is missing, which also skips the test.
 */
const canMount = spawnSync('unshare', [...APART, 'mount', '-t', 'tmpfs', 'tmpfs', tmpdir()]).status === 0;

test('a full disk ends the start with one sentence', { skip: !canMount && 'nothing can be mounted' }, (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-full-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const program = fileURLToPath(new URL('../../src/main.js', import.meta.url));
  const env = { ...process.env, HOME: folder, QUOR_HOME: join(folder, 'home'), QUOR_DESKTOP_USER_DATA_DIR: folder };
  // Chromium would have no room, or not even the lock has.
  for (const fill of ['', 'head -c 4096 /dev/zero > fill &&']) {
    // The file system holds 4 KiB, so the 4096 bytes of the second round use it up. It covers the
    // home folder only after the mount, hence the cd before the file is written. With exec the
    // program takes the place of sh, and the exit code is its own.
    const start = `mount -t tmpfs -o size=4k tmpfs "$HOME" && cd "$HOME" && ${fill} exec "$0" "$1"`;
    const started = spawnSync('unshare', [...APART, 'sh', '-c', start, process.execPath, program], { env });
    // Not tied to the beginning, unlike the test above, so other lines may come before the
    // sentence.
    assert.match(String(started.stderr), new RegExp(`Quor can't start: the disk with ${folder} is full.\n$`));
    assert.equal(started.status, 1);
  }
});
