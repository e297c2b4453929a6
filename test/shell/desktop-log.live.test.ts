/*
 * Pipes 160,000 lines from a real child into the log and compares the files with the expected
 * text, line for line. Redacted lines have at most 79 bytes, about 12.6 MB in all, so the log is
 * spread over its rotated files.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { DesktopLog } from '../../src/shell/desktop-log.js';

test("a child's burst of 10 MB is logged whole and without its secrets", async () => {
  const root = mkdtempSync(join(tmpdir(), 'quor-log-live-'));
  try {
    const log = new DesktopLog(join(root, 'desktop.log'));
    const lines = 160_000;
    const print = `
      const text = Array.from({ length: ${lines} }, (_, i) => i + ' password=hunter2 for someone@mail.example.com at last, some more text\\n');
      process.stdout.write(text.join(''));`;
    const child = spawn(process.execPath, ['-e', print], { stdio: ['ignore', 'pipe', 'inherit'] });
    let rest = '';
    child.stdout.setEncoding('utf8').on('data', (read: string) => {
      // A chunk may end in the middle of a line: of `ab\ncd`, `ab` is logged and `cd` is kept for
      // the next chunk.
      const end = read.lastIndexOf('\n') + 1;
      log.rememberLog(rest + read.slice(0, end));
      rest = read.slice(end);
    });
    // `close` comes after the output has been read to its end, unlike `exit`.
    assert.deepEqual(await once(child, 'close'), [0, null]);
    log.flushDesktopLogBufferSync();
    // The highest suffix is the oldest file, so this order restores the sequence.
    const text = ['.2', '.1', ''].map((suffix) => readFileSync(log.path + suffix, 'utf8')).join('');
    const expected = Array.from(
      { length: lines },
      (_, index) => `[quor] ${index} password=[REDACTED] for [REDACTED_EMAIL] at last, some more text\n`,
    );
    assert.ok(text === expected.join(''), 'the log holds exactly the redacted lines');
  } finally {
    rmSync(root, { recursive: true });
  }
});
