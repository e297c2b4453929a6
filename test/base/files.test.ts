/*
 * Exercises folder creation on the real file system, inside a temporary directory that is removed
 * when the test ends.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { makeFolder } from '../../src/base/files.js';

test('a folder is made with its parents, or refused', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'quor-files-'));
  t.after(() => rmSync(root, { recursive: true }));
  const deep = join(root, 'a', 'b', 'c');
  makeFolder(deep, 0o700);
  // Asking again for a folder that exists must not throw.
  makeFolder(deep);
  // The mode has to reach the parents made on the way, not just the deepest folder.
  if (process.platform !== 'win32') assert.equal(statSync(join(root, 'a')).mode & 0o777, 0o700);
  const file = join(root, 'file');
  writeFileSync(file, '');
  // An existing file is not accepted as the folder.
  assert.throws(() => makeFolder(file), { code: 'EEXIST' });
  assert.throws(() => makeFolder(join(file, 'x')), { code: process.platform === 'win32' ? 'ENOENT' : 'ENOTDIR' });
  if (process.platform === 'linux') assert.throws(() => makeFolder('/proc/a/b'), { code: 'ENOENT' });
});
