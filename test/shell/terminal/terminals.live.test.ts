/*
 * Runs scripts as login shells in real pseudo-terminals and checks what reaches a `FakePage`:
 * input, sizes, complete output, the exit, and that other pages have no say. `terminalsRunning`
 * writes the script under the shared `home`, `start` gives an id, and the tests wait with
 * `page.until` for the output or exit of that id, because output arrives in pieces of no fixed
 * size. Without the library the tests that need it are skipped, while the last one runs anyway.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { chmodSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import type { PseudoTerminals } from '../../../src/shell/terminal/pseudo-terminal.js';
import { loadTerminalLibrary } from '../../../src/shell/terminal/terminal-library.js';
import { Terminals } from '../../../src/shell/terminal/terminals.js';
import { isAlive } from '../../harness/processes.js';
import { until } from '../../harness/until.js';
import { FakePage } from './fake-page.js';

const library = loadTerminalLibrary(null) as PseudoTerminals | null;
const options = { skip: library ? false : 'the pseudo-terminal library is not installed' };

let home: string;
before(() => {
  home = realpathSync(mkdtempSync(join(tmpdir(), 'quor-terminal-')));
});
after(() => rmSync(home, { recursive: true }));

/** Terminals whose login shell is a script of the test, so that nothing but its output arrives. */
function terminalsRunning(script: string): Terminals {
  // A folder for each script lets the file name stay `shell`, which `start` reports back, and goes
  // away with `home`.
  const shell = join(mkdtempSync(join(home, 'shell-')), 'shell');
  writeFileSync(shell, script);
  chmodSync(shell, 0o755);
  const env = { PATH: process.env.PATH, SHELL: shell };
  return new Terminals({ library, appVersion: '1.2.3', homeFolder: home, env });
}

test('a full-screen program gets keys as they are, the size and its changes', options, async () => {
  // The script uses raw mode, so Ctrl+C arrives as the byte 3 instead of ending it. Each drawing
  // goes to the top left corner, writes a text and the size, and clears the rest of the line, so
  // `output` holds the drawings one after the other.
  const terminals = terminalsRunning(`#!${process.execPath}
const draw = (text) => process.stdout.write('\\x1b[H' + text + ' ' + process.stdout.getWindowSize().join('x') + '\\x1b[K');
process.stdin.setRawMode(true);
process.stdout.write('\\x1b[?1049h');
process.on('SIGWINCH', () => draw('resized'));
process.stdin.on('data', (key) => {
  if (key.toString() !== 'q') return draw(JSON.stringify(key.toString()));
  process.stdout.write('\\x1b[?1049l');
  process.exit(3);
});
draw(process.env.TERM);
`);
  const page = new FakePage();
  const { id, cwd, shell } = terminals.start(page.asPage, { cols: 100.9, rows: '30px' });
  assert.deepEqual([cwd, shell], [home, 'shell']);
  const shows = (text: string) => page.until(() => page.output(id).includes(text));
  await shows('\x1b[?1049h\x1b[Hxterm-256color 100x30');
  // One column is raised to 2, which is why the next drawing says 2x50.
  assert.equal(terminals.resize(page.asPage, id, { cols: 1, rows: 50 }), true);
  await shows('resized 2x50');
  terminals.write(page.asPage, id, '\x1b[A');
  await shows('"\\u001b[A" 2x50');
  terminals.write(page.asPage, id, '\x03');
  await shows('"\\u0003" 2x50');
  terminals.write(page.asPage, id, 'q');
  assert.deepEqual(await page.until(() => page.exit(id)), { code: 3, signal: null });
  assert.ok(page.output(id).endsWith('\x1b[?1049l'));
  assert.equal(terminals.write(page.asPage, id, 'x'), false);
});

test('50 MB reach a slow page whole and in order', options, async () => {
  const lines = 6_500_000;
  const terminals = terminalsRunning(`#!/bin/sh\nstty -onlcr\nseq 1 ${lines}\nexit 7\n`);
  const page = new FakePage();
  page.answer = () => delay(5);
  const { id } = terminals.start(page.asPage, {});
  assert.deepEqual(await page.until(() => page.exit(id)), { code: 7, signal: null });
  const [received, expected] = [createHash('sha256'), createHash('sha256')];
  // The last message is the exit, so it is left out of the hash.
  for (const [, text] of page.sent.slice(0, -1)) received.update(text as string);
  let length = 0;
  // The expected text is hashed in blocks of 1000 lines, which comes out even because 6,500,000 is
  // a multiple of 1000. It has 50,888,896 characters of one byte each.
  for (let line = 1; line <= lines; line += 1000) {
    const part = Array.from({ length: 1000 }, (_, index) => `${line + index}\n`).join('');
    expected.update(part);
    length += part.length;
  }
  assert.ok(length > 50_000_000);
  assert.equal(received.digest('hex'), expected.digest('hex'));
});

test('the last words before the exit arrive, also those that the page made wait', options, async () => {
  // Characters of three bytes, so that reads of the terminal end inside of them.
  const terminals = terminalsRunning(`#!${process.execPath}\nprocess.stdout.write('€'.repeat(1_200_000) + 'END');\n`);
  const runs = Array.from({ length: 20 }, async (_, run) => {
    const page = new FakePage();
    // Every second page never answers, so its program is held back when it ends.
    if (run % 2) page.answer = () => new Promise(() => {});
    const { id } = terminals.start(page.asPage, {});
    await page.until(() => page.exit(id));
    const output = page.output(id);
    // Each `€` is one character in the string but three bytes on the way. One that a read cuts
    // apart and that is decoded in halves would change the length from 1,200,000 + 3.
    assert.deepEqual([output.length, output.slice(-4)], [1_200_003, '€END']);
  });
  await Promise.all(runs);
});

test('a terminal ends with its page and at its disposal, and belongs to nobody else', options, async () => {
  // `exec` keeps the process number that the shell has just printed, so `pid` is that of `sleep`.
  const terminals = terminalsRunning('#!/bin/sh\necho "pid $$"\nexec sleep 600\n');
  const page = new FakePage();
  const started = async () => {
    const { id } = terminals.start(page.asPage, {});
    // The carriage return comes after the last digit; waiting for it avoids reading half a number.
    const [, pid] = await page.until(() => /pid (\d+)\r/.exec(page.output(id)));
    return { id, pid: Number(pid) };
  };
  const [first, second] = [await started(), await started()];

  const stranger = new FakePage().asPage;
  const attempts = [
    terminals.write(stranger, first.id, 'x'),
    terminals.resize(stranger, first.id, {}),
    terminals.dispose(stranger, first.id),
  ];
  assert.deepEqual(attempts, [false, false, false]);
  assert.deepEqual([terminals.dispose(page.asPage, first.id), terminals.dispose(page.asPage, first.id)], [true, false]);
  // Signal 1 is the hang-up, which `sleep` does not catch.
  assert.deepEqual(await page.until(() => page.exit(first.id)), { code: 0, signal: 1 });
  assert.equal(terminals.terminalSessions.size, 1);

  const messages = page.sent.length;
  page.destroy();
  assert.equal(terminals.terminalSessions.size, 0);
  await until('its program has ended', () => !isAlive(second.pid));
  assert.equal(page.sent.length, messages);
});

test('a disposed shell ends also when it ignores the hang-up', options, async () => {
  // The trap drops the hang-up, so the script gets to `exit 5` only when `read` returns. Code 5
  // without a signal shows that it ended by itself.
  const terminals = terminalsRunning("#!/bin/sh\ntrap '' HUP\necho ready\nread line\nexit 5\n");
  const page = new FakePage();
  const { id } = terminals.start(page.asPage, {});
  await page.until(() => page.output(id).includes('ready'));
  terminals.dispose(page.asPage, id);
  assert.deepEqual(await page.until(() => page.exit(id)), { code: 5, signal: null });
});

test('what a program left unread never gets into a file that is opened next', options, async () => {
  const terminals = terminalsRunning('#!/bin/sh\necho ready\nexec sleep 600\n');
  const page = new FakePage();
  const { id } = terminals.start(page.asPage, {});
  await page.until(() => page.output(id).includes('ready'));
  // These are 180,000 bytes that `sleep` never reads, far more than a terminal holds for its
  // program, so a rest can still be waiting to be written at the disposal.
  terminals.write(page.asPage, id, 'typed by the user\n'.repeat(10_000));
  terminals.dispose(page.asPage, id);
  await page.until(() => page.exit(id));
  // The first of them gets the descriptor of the terminal.
  const files = await Promise.all([1, 2, 3].map((name) => open(join(home, String(name)), 'w')));
  try {
    // The turns give a late write time to land; a single byte would show in the size, since `w`
    // starts each file empty.
    for (let turn = 0; turn < 100; turn += 1) {
      for (const file of files) assert.equal((await file.stat()).size, 0);
    }
  } finally {
    for (const file of files) await file.close();
  }
});

test('without the library only the start fails', () => {
  const terminals = new Terminals({ library: null, appVersion: '1', homeFolder: home });
  assert.throws(() => terminals.start(new FakePage().asPage, {}), /^Error: PTY support is unavailable\. Reinstall/);
});
