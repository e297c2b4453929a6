/*
 * Checks folder listings and the search for a git root on a small tree that is built once in a
 * temporary folder. The tree has a `.git` folder at the top, a `.git` that is a plain file in
 * `linked`, and a symbolic link to a folder. The tests only read it, so their order does not
 * matter.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { findGitRoot, listFolder } from '../../../src/shell/files/folders.js';

let root: string;
before(() => {
  // The temporary folder may itself lie behind a link; resolving it first keeps the expected paths
  // comparable.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'quor-folders-')));
  for (const folder of ['.git', '.github', 'node_modules', 'dist', 'src/deep', 'linked']) {
    mkdirSync(join(root, folder), { recursive: true });
  }
  for (const file of ['.env', 'Zebra', 'apple', 'src/file', 'linked/.git']) writeFileSync(join(root, file), '');
  symlinkSync(join(root, 'src'), join(root, 'link'));
});
after(() => rmSync(root, { recursive: true }));

test("a listing shows folders first and leaves out the tools' own", async () => {
  const { entries, error } = await listFolder(root);
  assert.equal(error, undefined);
  // Names sort without regard to case, so `apple` comes before `Zebra`. `.github` stays although
  // `.git` goes, and the link to a folder counts as a file.
  assert.deepEqual(
    entries.map(({ name, isDirectory }) => name + (isDirectory ? '/' : '')),
    ['.github/', 'linked/', 'src/', '.env', 'apple', 'link', 'Zebra'],
  );
  assert.equal(entries[1]?.path, join(root, 'linked'));
  // A failed listing does not reject; it gives no entries and the system's error code.
  assert.deepEqual(await listFolder(join(root, 'gone')), { entries: [], error: 'ENOENT' });
  assert.deepEqual(await listFolder(join(root, 'apple')), { entries: [], error: 'ENOTDIR' });
});

test('the git root is found from files, missing paths and linked work trees', async () => {
  // The search climbs from paths that do not exist, but not without end: from 50 levels down it
  // gives up, although the root above has a `.git`.
  const cases: [path: string, found: string | null][] = [
    [join(root, 'src', 'file'), root],
    [pathToFileURL(join(root, 'src', 'deep')).href, root],
    [join(root, 'gone', 'further'), root],
    [join(root, 'linked'), join(root, 'linked')],
    [join(root, ...Array<string>(50).fill('deep')), null],
    ['/', null],
  ];
  for (const [path, found] of cases) assert.equal(await findGitRoot(path), found, path);
  await assert.rejects(findGitRoot('file://host/x'));
});
