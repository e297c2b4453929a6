/*
 * Runs the font setup against a temporary home and reads back the fontconfig file it writes,
 * judging each run by what it logs.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import test from 'node:test';
import { ensureWslWindowsFonts } from '../../../src/shell/start/wsl-fonts.js';

test('the Windows fonts are wired once, and only under WSL', (t) => {
  const userHome = mkdtempSync(join(tmpdir(), 'quor-fonts-'));
  t.after(() => rmSync(userHome, { recursive: true, force: true }));
  const fonts = join(userHome, 'fonts');
  mkdirSync(fonts);
  const lines: string[] = [];
  const run = (isWsl: boolean) =>
    ensureWslWindowsFonts({ isWsl, userHome, folders: ['/missing', fonts], log: (text) => lines.push(text) });
  run(false);
  assert.deepEqual(lines, []);
  run(true);
  // Finds the file already in place and stays silent. The missing folder is passed over for the
  // one that exists.
  run(true);
  assert.deepEqual(lines, [`[fonts] wired WSL Windows fonts for renderer: ${fonts}`]);
  const file = join(userHome, '.config', 'fontconfig', 'conf.d', '99-quor-wsl-windows-fonts.conf');
  assert.equal(readFileSync(file, 'utf8').split('\n')[3], `  <dir>${fonts}</dir>`);

  rmSync(join(userHome, '.config'), { recursive: true });
  // A file where the folder should go makes the setup fail, which must end in a log line, not an
  // exception.
  writeFileSync(join(userHome, '.config'), 'in the way');
  run(true);
  assert.match(lines[1] ?? '', /^\[fonts\] WSL font setup skipped: /);
});
