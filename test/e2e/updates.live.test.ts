/*
 * Takes a shell through a whole update against a local feed: the check, an installer whose hash is
 * wrong, then the right one and the exit that makes room for it. The feed reads `installer` at
 * each request, so changing that variable turns the forged download into the genuine one without a
 * new release. The order matters, since the last step ends the shell.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { UpdateProgress } from '../../src/bridge/index.js';
import { startShell } from '../harness/shell.js';
import { startSite } from '../harness/site.js';

test('a packaged build finds the next release, refuses a forged one, and makes room for the installer', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-update-'));
  const installed = join(folder, 'installed');
  let installer = 'forged';
  // The hash is that of `genuine`, so the bytes of `forged` can't match it.
  const release = {
    version: '99.0.0',
    releaseNotes: 'Faster',
    files: [{ url: 'quor-installer', sha256: createHash('sha256').update('genuine').digest('hex') }],
  };
  const feed = await startSite({
    '/latest.json': JSON.stringify(release),
    '/quor-installer': (_request, response) => response.end(installer),
  });
  t.after(async () => {
    await feed.close();
    rmSync(folder, { recursive: true });
  });

  const shell = await startShell({ withoutBackend: true });
  const updates = <T>(call: string) => shell.ui.evaluate<T>(`quorDesktop.updates.${call}`);
  // Until `useUpdater` is called, the shell counts as a development build and only gives that as
  // its reason.
  assert.equal((await updates<{ reason: string }>('check()')).reason, 'dev-build');
  await shell.platform.ask('useUpdater', feed.url('', '127.0.0.1'), installed);
  const status = await updates<{ behind: number; targetSha: string; releaseNotes: string }>('check()');
  assert.deepEqual([status.behind, status.targetSha, status.releaseNotes], [1, '99.0.0', 'Faster']);

  // The final `1` makes a plain number the result, whatever `onProgress` returns.
  await shell.ui.evaluate('window.progress = []; quorDesktop.updates.onProgress((one) => progress.push(one)); 1');
  assert.deepEqual(await updates('apply()'), {
    ok: false,
    error: 'apply-failed',
    message: 'The installer is not the one that was released',
  });
  installer = 'genuine';
  // In one go, since the page is about to close.
  const [answer, progress] = await updates<[object, UpdateProgress[]]>('apply().then((answer) => [answer, progress])');
  assert.deepEqual(answer, { ok: true, handedOff: true });
  // The list holds both attempts: the first three entries end in the error of the forged
  // installer, the other three in the restart.
  assert.deepEqual(
    progress.map(({ stage, percent }) => [stage, percent]),
    [
      ['prepare', 0],
      ['fetch', 43],
      ['error', null],
      ['prepare', 0],
      ['fetch', 43],
      ['restart', 100],
    ],
  );
  // The shell ends by itself, so it is awaited and not stopped.
  assert.equal(await shell.exited, 0);
  assert.equal(readFileSync(installed, 'utf8'), 'genuine, then start: true');
});
