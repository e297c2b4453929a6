import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';

test('refuses a file that the process may not read', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-unreadable-'));
  t.after(() => rmSync(folder, { recursive: true }));
  chmodSync(folder, 0o755);
  const file = join(folder, 'notes.txt');
  writeFileSync(file, 'x', { mode: 0o200 });
  const guard = new URL('../../../src/shell/files/path-guard.js', import.meta.url).href;
  const script = `
    const { resolveReadableFileForIpc } = await import(${JSON.stringify(guard)});
    const { code, message } = await resolveReadableFileForIpc(${JSON.stringify(file)}).catch((error) => error);
    console.log(JSON.stringify({ code, message }));`;
  // The superuser may read everything, so somebody else has to try.
  const user = process.getuid?.() === 0 ? { uid: 65534, gid: 65534 } : {};
  const answer = execFileSync(process.execPath, ['--input-type=module', '-e', script], { ...user, cwd: folder });
  assert.deepEqual(JSON.parse(answer.toString()), {
    code: 'EACCES',
    message: 'File read failed: file is not readable.',
  });
});
