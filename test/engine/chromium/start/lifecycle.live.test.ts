/*
 * Runs a small shell as a real process on a temporary profile and follows it through its messages,
 * its error output and its exit code. Tests wait for "open", then signal, kill or crash something,
 * and check how the shell ends and that the processes it reported are gone. Some put a script in
 * Chromium's place to bring about failures in the start or a browser that can't be reached. The
 * profile, the shells and the reported process numbers are shared with the hooks, which clean up
 * after each test.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, execFileSync, fork } from 'node:child_process';
import { chmodSync, existsSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { findChromium } from '../../../../src/engine/chromium/start/browser-process.js';
import { freeProfile } from '../../../../src/engine/chromium/start/profile-holder.js';
import { missing, startDisplay } from '../../../harness/display.js';
import { isAlive } from '../../../harness/processes.js';
import { removeProfile } from '../../../harness/profile.js';
import { until } from '../../../harness/until.js';

const PROGRAM = fileURLToPath(new URL('./engine-process.js', import.meta.url));

interface Report {
  event: string;
  processes?: number[];
  argv: string[];
  cwd: string;
  reason: string;
}

let userData: string;
let started: ChildProcess[] = [];
/** Every process that a shell has told of. */
let known: number[] = [];

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'quor-life-'));
});
// The order matters: the shells are killed first, then their reported processes must end, and only
// then is the profile freed and removed, when those no longer write to it.
afterEach(async () => {
  for (const child of started) child.kill('SIGKILL');
  started = [];
  await nothingIsLeft(known);
  known = [];
  await freeProfile(userData);
  await removeProfile(userData);
});

/**
 * DISPLAY is emptied, which makes the shell headless unless a test passes a display of its own.
 * Further arguments follow the profile, so the first of them is the shell's mode.
 */
function start(env: NodeJS.ProcessEnv = {}, ...args: string[]) {
  const child = fork(PROGRAM, [userData, ...args], {
    // A process group of its own, as a terminal makes one.
    detached: true,
    silent: true,
    env: { ...process.env, DISPLAY: '', ...env },
  });
  started.push(child);
  const seen: Report[] = [];
  const waiting = new Set<() => void>();
  let said = '';
  child.stderr!.setEncoding('utf8').on('data', (text) => {
    said += text;
  });
  child.on('message', (report: Report) => {
    seen.push(report);
    known.push(...(report.processes ?? []));
    for (const look of waiting) look();
  });
  // Waits for "close" and not "exit", because the error output may still be arriving when the
  // process exits.
  const ended = new Promise<{ code: number | null; said: string }>((resolve) =>
    child.once('close', (code) => resolve({ code, said })),
  );
  return {
    pid: child.pid!,
    child,
    ended,
    /** Resolves with the first report of this event. */
    told: (event: string) =>
      new Promise<Report>((resolve, reject) => {
        const look = () => {
          const found = seen.find((report) => report.event === event);
          if (!found) return;
          waiting.delete(look);
          resolve(found);
        };
        // Added first and then called at once, so a report that came before the question is found
        // too, and the look removes itself again.
        waiting.add(look);
        look();
        // Without this a shell that dies early would leave the test waiting. Once the report has
        // been found, the rejection has no effect.
        ended.then(({ code }) => reject(new Error(`Ended with ${code} before "${event}": ${said}`)));
      }),
  };
}

async function nothingIsLeft(processes: number[]): Promise<void> {
  const living = () => processes.filter(isAlive);
  const list = () => execFileSync('ps', ['-o', 'pid,stat,args', '-p', living().join()], { encoding: 'utf8' });
  await until('every process has ended', () => !living().length, list);
}

test('signals ask for a quit that can be held, and leave nothing behind', async () => {
  for (const signal of ['SIGTERM', 'SIGINT'] as const) {
    const shell = start({}, 'hold');
    const { processes = [] } = await shell.told('open');
    assert.ok(processes.length > 3);
    // To the whole group, as Ctrl+C in a terminal does.
    process.kill(-shell.pid, signal);
    await shell.told('quitting');
    // Makes the shell quit a second time. Its listener that holds a quit is registered for one
    // event, so this one goes through.
    shell.child.send('go on');
    await shell.told('will-quit');
    assert.equal((await shell.ended).code, 0);
    await nothingIsLeft(processes);
    assert.deepEqual(
      readdirSync(userData).filter((name) => /lock|sock|Singleton/i.test(name)),
      [],
    );
  }
});

test('a second process hands over its command line and ends', async () => {
  const first = start();
  await first.told('open');
  // The address also stands in the place of the mode, where anything but "hold" changes nothing.
  const second = start({}, 'quor://open/this');
  assert.equal((await second.ended).code, 0);
  const { argv, cwd } = await first.told('second');
  assert.equal(argv.at(-1), 'quor://open/this');
  assert.equal(cwd, process.cwd());
});

test('a start that comes while the first one quits takes over', { skip: process.platform !== 'linux' }, async () => {
  const first = start({}, 'hold');
  await first.told('open');
  process.kill(first.pid, 'SIGTERM');
  await first.told('quitting');
  const second = start();
  // Counts the lines of the first shell's socket beyond the listening one. That one alone splits
  // the text in two, which gives 0; with one connection there are three parts, which gives 1 and
  // ends the wait.
  const connections = () => readFileSync('/proc/net/unix', 'utf8').split(join(userData, 'instance.sock')).length - 2;
  await until('the second one asks the first', connections);
  // Let go only now that the second shell is connected; otherwise the first could be gone before
  // it was asked, and the test would show a plain start.
  first.child.send('go on');
  assert.equal((await first.ended).code, 0);
  await second.told('open');
});

test('a killed shell or Chromium does not stand in the way of the next start', async () => {
  const killed = start();
  const { processes = [] } = await killed.told('open');
  process.kill(killed.pid, 'SIGKILL');
  await killed.ended;
  const next = start();
  const { processes: others = [] } = await next.told('open');
  await nothingIsLeft(processes);
  // Read while Chromium runs: the link in the profile leads to a socket in a temporary folder,
  // which a killed Chromium leaves behind. The next start has to clear it away, as the end of this
  // test checks.
  const temporary = dirname(readlinkSync(join(userData, 'SingletonSocket')));
  // The second number reported has to be that of Chromium itself, as the expected message about
  // SIGKILL shows.
  process.kill(others[1]!, 'SIGKILL');
  await next.told('quitting');
  const { code, said } = await next.ended;
  assert.equal(code, 1);
  assert.match(said, /^Chromium ended by SIGKILL.*\n$/);
  await nothingIsLeft(others);
  assert.equal(existsSync(temporary), true);
  await start().told('open');
  assert.equal(existsSync(temporary), false);
});

test('a window whose own process crashes ends the shell, which says so', async () => {
  const shell = start();
  const { processes = [] } = await shell.told('open');
  // The wide output keeps ps from cutting off the arguments, among which the type of process is
  // found. Every reported renderer is killed, so the window's own is among them.
  const list = execFileSync('ps', ['-ww', '-o', 'pid=,args=', '-p', processes.join()], { encoding: 'utf8' });
  for (const [, pid] of list.matchAll(/^ *(\d+) .*--type=renderer/gm)) process.kill(Number(pid), 'SIGKILL');
  const { code, said } = await shell.ended;
  assert.match(said, /^The window has crashed; Quor can't go on without it\.$/m);
  assert.equal(code, 1);
  await nothingIsLeft(processes);
});

test('a Chromium that can not be used is told in one sentence', async () => {
  const fake = join(userData, 'chromium');
  // A script that waits for the first command on descriptor 3, answers on descriptor 4 with the
  // given product, and exits when its input ends. The reply has id 1, so it fits just the first
  // command.
  const answer = (product: string) =>
    `#!/usr/bin/env node
    const fs = require('node:fs');
    process.stdin.resume();
    const reply = JSON.stringify({ id: 1, result: { product: '${product}', userAgent: '' } });
    fs.createReadStream(null, { fd: 3 }).once('data', () => fs.writeSync(4, reply + '\\0')).on('end', () => process.exit());`;
  const cases: [name: string, script: string | null, expected: RegExp][] = [
    ['missing', null, /^QUOR_CHROMIUM names .*chromium, which is not a program that can be run\.\n$/],
    ['old', answer('Chromium/99.0.1'), /^Chromium\/99.0.1 is too old: Quor needs Chromium \d+ or later\.\n$/],
    ['dying', '#!/bin/sh\necho No room left >&2\nexit 7', /^Chromium ended with code 7 .*: No room left\.\n$/],
  ];
  // The missing program has to come first, as the later cases write a file at that same path.
  for (const [name, script, expected] of cases) {
    if (script) {
      writeFileSync(fake, script);
      chmodSync(fake, 0o700);
    }
    const { code, said } = await start({ QUOR_CHROMIUM: fake }).ended;
    assert.match(said, expected, name);
    assert.equal(code, 1, name);
  }
  // With no program named and nothing on the PATH, the search fails. The shell itself still
  // starts, because fork runs Node by its full path.
  const { ended } = start({ QUOR_CHROMIUM: '', PATH: '/nowhere' });
  assert.match((await ended).said, /^Chromium is missing: install it .*\n$/);
});

// The wrapper starts the real browser in the background and closes its own copies of descriptors 3
// and 4. The browser's death therefore ends the pipes, although the process that the shell started
// lives on in its sleep.
test('a Chromium that lives on but can not be reached ends the shell', async () => {
  const chromium = join(userData, 'chromium');
  // When the browser is killed its wrapper stays, as a hung one would.
  writeFileSync(
    chromium,
    `#!/bin/sh\n${findChromium(process.env)} "$@" & exec 3<&- 4>&-; echo $! > ${userData}/browser; wait; sleep 600`,
  );
  chmodSync(chromium, 0o700);
  const shell = start({ QUOR_CHROMIUM: chromium });
  const { processes = [] } = await shell.told('open');
  process.kill(Number(readFileSync(join(userData, 'browser'), 'utf8')), 'SIGKILL');
  const { code, said } = await shell.ended;
  assert.match(said, /^Chromium can no longer be reached; Quor can't go on without it\.$/m);
  assert.equal(code, 1);
  await nothingIsLeft(processes);
});

test('a Chromium that hangs in its start ends with the shell', async () => {
  const chromium = join(userData, 'chromium');
  const started = join(userData, 'browser');
  // Written under another name and then moved, so that once the file exists its number is
  // complete. The exec keeps the process number, which is thus also that of the sleep.
  writeFileSync(chromium, `#!/bin/sh\necho $$ > ${started}.new; mv ${started}.new ${started}; exec sleep 600`);
  chmodSync(chromium, 0o700);
  const shell = start({ QUOR_CHROMIUM: chromium });
  await until('it is started', () => existsSync(started));
  // No "open" can be awaited here, since the script answers nothing; the signal arrives in the
  // middle of the start.
  shell.child.kill('SIGTERM');
  await shell.ended;
  await nothingIsLeft([Number(readFileSync(started, 'utf8'))]);
});

test("a crashed page's dump lands in the chosen folder", async () => {
  const shell = start();
  await shell.told('open');
  shell.child.send('crash');
  assert.equal((await shell.told('gone')).reason, 'crashed');
  const pending = join(userData, 'dumps', 'pending');
  // The folder may not exist yet when first asked for, and the dump may come later than the report
  // of the crash, hence the repeated look.
  const dumps = () => (existsSync(pending) ? readdirSync(pending).filter((name) => name.endsWith('.dmp')) : []);
  await until('there is a dump', () => dumps().length);
});

test('closing the window quits', { skip: missing('Xvfb', 'openbox', 'xdotool') }, async () => {
  const display = await startDisplay({ windowManager: true });
  try {
    const shell = start({ DISPLAY: display.name }, 'hold');
    const { processes = [] } = await shell.told('open');
    const env = { ...process.env, DISPLAY: display.name };
    // Alt+F4 is handled by the window manager, which then asks the window to close. The sync
    // option waits until the window has the focus, so the keys don't go elsewhere.
    const search = 'xdotool search --onlyvisible --classname crx_ windowfocus --sync key --clearmodifiers alt+F4';
    execFileSync('sh', ['-c', search], { env });
    await shell.told('close');
    await shell.told('quitting');
    shell.child.send('go on');
    assert.equal((await shell.ended).code, 0);
    await nothingIsLeft(processes);
  } finally {
    await display.stop();
  }
});
