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
    // The superuser may read everything, so somebody else has to try. Only now: the code may lie where they can't enter.
    if (process.getuid?.() === 0) {
      process.setgroups([]);
      process.setgid(65534);
      process.setuid(65534);
    }
    const { code, message } = await resolveReadableFileForIpc(${JSON.stringify(file)}).catch((error) => error);
    console.log(JSON.stringify({ code, message }));`;
  const answer = execFileSync(process.execPath, ['--input-type=module', '-e', script], { cwd: folder });
  assert.deepEqual(JSON.parse(answer.toString()), {
    code: 'EACCES',
    message: 'File read failed: file is not readable.',
  });
});
