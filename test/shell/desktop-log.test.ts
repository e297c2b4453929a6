/*
 * Checks how the log cleans up text, keeps the newest lines in memory and writes to its file.
 * Lines are remembered first and handled over later turns of the event loop, so the tests flush
 * before they read the file. Several tests put pressure on this delay, with a burst, with a final
 * flush at different moments, and with a path that can't be written.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { DesktopLog, recentLogs, revealLog } from '../../src/shell/desktop-log.js';

const root = mkdtempSync(join(tmpdir(), 'quor-log-'));
after(() => rmSync(root, { recursive: true }));

let count = 0;
/**
 * A folder of its own for each log, not created yet, so the log has to make it.
 */
const newLog = () => new DesktopLog(join(root, `${++count}`, 'logs', 'desktop.log'));
const read = (log: DesktopLog, suffix = '') => readFileSync(log.path + suffix, 'utf8');

test('keeps redacted, prefixed lines in memory and in a private file', async () => {
  const log = newLog();
  log.rememberLog(' \n ');
  log.rememberLog(undefined);
  assert.deepEqual(log.recentLines(300), []);
  // The text is trimmed at its ends, but the blank line within it stays as a bare prefix.
  log.rememberLog(Buffer.from('  first é\r\n\r\npassword=hunter2\n'));
  log.rememberLog(new Error('third'));
  const lines = ['[quor] first é', '[quor] ', '[quor] password=[REDACTED]', '[quor] Error: third'];
  assert.deepEqual(recentLogs(log), { path: log.path, lines });
  await log.flushDesktopLogBufferAsync();
  assert.equal(read(log), `${lines.join('\n')}\n`);
  if (process.platform !== 'win32') assert.equal(statSync(log.path).mode & 0o777, 0o600);
});

test('answers with the newest lines', () => {
  const log = newLog();
  for (let index = 1; index <= 301; index++) log.rememberLog(`line ${index}`);
  assert.equal(log.recentLines(999).length, 300);
  assert.deepEqual(recentLogs(log).lines.slice(0, 1), ['[quor] line 102']);
  assert.equal(log.recentQuorLog().split('\n')[0], '[quor] line 282');
});

test('a burst loses no line, mixes up no order and leaves other work its turn', async () => {
  const log = newLog();
  const lines = Array.from({ length: 100_000 }, (_, index) => `${index} ${'some text, '.repeat(8)}`);
  // One line of a megabyte at the front, so that a single slow piece is part of the burst too.
  log.rememberLog('a-'.repeat(524_288));
  for (let index = 0; index < lines.length; index += 500) {
    log.rememberLog(lines.slice(index, index + 500).join('\n'));
  }
  for (let done = 0; done < lines.length; ) {
    await nextTurn();
    // Reads how far the log has got from its newest line. Without a number there it counts as 0
    // lines done.
    const next = Number(/^\[quor\] (\d+) /.exec(log.recentLines(1)[0] ?? '')?.[1] ?? -1) + 1;
    // Fewer than 10,000 lines may be handled in one turn, or other work would have to wait too
    // long.
    assert.ok(next - done < lines.length / 10, `${next - done} lines in one turn of the event loop`);
    done = next;
  }
  await log.flushDesktopLogBufferAsync();
  const logged = ['.2', '.1', ''].map((suffix) => {
    assert.ok(statSync(log.path + suffix).size <= 5_242_880);
    return read(log, suffix);
  });
  const numbers = logged.join('').match(/(?<=^\[quor\] )\d+(?= )/gm);
  assert.deepEqual(numbers, Array.from(lines.keys(), String));
});

test('the last flush writes all that was logged before, in order, whatever is under way', async () => {
  // Counts only whole lines with all 9999 repeats, so a torn line shows up as a missing number.
  const numbers = (log: DesktopLog) =>
    [...read(log).matchAll(/^\[quor\] (\S+)(?: x){9999}$/gm)].map(([, number]) => number);
  for (let turns = 0; turns < 12; turns++) {
    const log = newLog();
    // All of it just fits into the file, so nothing may be rotated away.
    mkdirSync(dirname(log.path), { recursive: true });
    // 4,400,001 bytes and 41 lines of about 20,008 make some 5.22 million, just under the limit of
    // 5,242,880.
    writeFileSync(log.path, `${'.'.repeat(4_400_000)}\n`);
    const expected = Array.from({ length: 41 }, (_, index) => `${index}`);
    for (const number of expected.slice(0, 40)) log.rememberLog(number + ' x'.repeat(9999));
    // Lets the background writing advance by 0 to 11 turns, so that the synchronous flush meets it
    // at different stages.
    for (let turn = 0; turn < turns; turn++) await nextTurn();
    log.flushDesktopLogBufferSync();
    assert.deepEqual(numbers(log), expected.slice(0, 40), `after ${turns} turns`);
    // One more line shows that a write which was under way neither repeats old lines nor blocks
    // later ones.
    log.rememberLog(expected[40] + ' x'.repeat(9999));
    await log.flushDesktopLogBufferAsync();
    assert.deepEqual(numbers(log), expected, `after ${turns} turns and once more`);
  }
});

test('never follows a link, and nobody hears of it', { skip: process.platform === 'win32' }, async () => {
  const log = newLog();
  const target = join(root, 'target');
  writeFileSync(target, 'untouched');
  mkdirSync(dirname(log.path), { recursive: true });
  symlinkSync(target, log.path);
  log.rememberLog('text');
  await log.flushDesktopLogBufferAsync();
  // Once more for the synchronous flush, which must refuse the link just as quietly.
  log.rememberLog('text');
  log.flushDesktopLogBufferSync();
  assert.equal(readFileSync(target, 'utf8'), 'untouched');
});

test('shows the log in the file manager', async () => {
  const log = newLog();
  const shown: string[] = [];
  const shell = { showItemInFolder: (path: string) => void shown.push(path) };
  assert.deepEqual(await revealLog(log, shell), { ok: true, path: log.path });
  // Nothing was logged, yet the file exists and is empty: it is made so that there is something to
  // show.
  assert.deepEqual([shown, read(log)], [[log.path], '']);
  // Uses the existing log file as a folder, which makes creating this log fail.
  const blocked = new DesktopLog(join(log.path, 'desktop.log'));
  const answer = await revealLog(blocked, shell);
  assert.ok(!answer.ok && answer.error.includes(log.path));
});
