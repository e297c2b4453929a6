/*
 * Runs one set of checks against both the promise-based and the synchronous append, on real files
 * under a shared temporary root. Paths contain the function's name, so the two runs never meet.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { appendRotatingFile, appendRotatingFileSync } from '../../src/base/rotating-file.js';

const root = mkdtempSync(join(tmpdir(), 'quor-rotating-'));
after(() => rmSync(root, { recursive: true }));

const posix = process.platform !== 'win32';
const mode = (path: string) => statSync(path).mode & 0o777;

for (const [name, append] of Object.entries({ appendRotatingFile, appendRotatingFileSync })) {
  test(`${name} keeps the newest bytes, private and within the limit`, async () => {
    const file = join(root, name, 'deep', 'a.log');
    // Ten bytes against a limit of five: the oldest five are cut.
    await append(file, '0123456789', { maxBytes: 5, backups: 1 });
    assert.equal(readFileSync(file, 'utf8'), '56789');
    if (!posix) return;
    assert.equal(mode(file), 0o600);
    assert.equal(mode(join(root, name)), 0o700);
    // Loosened on purpose, so that the next append has to restore the private mode.
    chmodSync(file, 0o644);
    // Five bytes plus one exactly reach the limit of six, so nothing is rotated or cut.
    await append(file, 'a', { maxBytes: 6 });
    assert.equal(readFileSync(file, 'utf8'), '56789a');
    assert.equal(mode(file), 0o600);
  });

  test(`${name} rotates before it would overflow`, async () => {
    const file = join(root, name, 'b.log');
    // Each text has 13 or 14 bytes, so no two fit into 20 and each append after the first rotates.
    // With two backups, the first text drops out.
    for (const text of ['the first one', 'the second one', 'the third one', 'the fourth one']) {
      await append(file, text, { maxBytes: 20, backups: 2 });
    }
    const contents = ['', '.1', '.2'].map((suffix) => readFileSync(file + suffix, 'utf8'));
    assert.deepEqual(contents, ['the fourth one', 'the third one', 'the second one']);
    assert.throws(() => statSync(`${file}.3`));
    // Without backups the full file's text is discarded, and the older `.1` stays as it was.
    await append(file, 'no backups now', { maxBytes: 20 });
    assert.equal(readFileSync(file, 'utf8'), 'no backups now');
    assert.equal(readFileSync(`${file}.1`, 'utf8'), 'the third one');
  });

  test(`${name} writes neither through a link nor to a folder`, { skip: !posix }, async () => {
    const target = join(root, `${name}.target`);
    const link = join(root, `${name}.link`);
    writeFileSync(target, 'untouched');
    symlinkSync(target, link);
    for (const path of [link, root]) {
      // The async wrapper turns a synchronous throw into a rejection, so one assertion serves both
      // variants.
      await assert.rejects(async () => append(path, 'x'), { message: 'Log target is not a regular file' });
    }
    assert.equal(readFileSync(target, 'utf8'), 'untouched');
  });
}
