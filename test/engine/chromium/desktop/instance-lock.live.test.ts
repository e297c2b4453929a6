/*
 * Checks the lock that lets one process per folder run, with real processes that share nothing but
 * that folder. Each child is forked from the same small program and driven by messages: prepare
 * starts it and waits until it is ready, ask makes it try for the lock, and end stops it, either
 * in order or by SIGKILL. The tests cover the handover of a command line, a holder that is ending,
 * what killed processes leave behind, and a race.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { fileURLToPath } from 'node:url';

const program = fileURLToPath(new URL('./instance-lock-process.js', import.meta.url));

function temporaryFolder(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'instance-lock-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** A process that is about to ask for the lock. */
async function prepare(t: TestContext, folder: string, ...argv: string[]): Promise<ChildProcess> {
  // Without the empty execArgv the child would inherit the Node options of the test process.
  const child = fork(program, [folder, ...argv], { execArgv: [] });
  t.after(() => child.kill('SIGKILL'));
  // The first message says that the child listens. If it were not taken here, ask would receive it
  // as its answer and fail.
  await once(child, 'message');
  return child;
}

/** Asks for the lock, and answers whether the process got it. */
async function ask(child: ChildProcess): Promise<boolean> {
  // Listening starts before the question is sent, so a quick answer is not missed. A holder
  // answers with the message 'held', while a process that came too late exits with code 3;
  // anything else fails the assertion.
  const answer = Promise.race([once(child, 'message'), once(child, 'exit')]);
  child.send('ask');
  const [result] = await answer;
  assert.ok(result === 'held' || result === 3, String(result));
  return result === 'held';
}

async function end(child: ChildProcess, signal?: 'SIGKILL'): Promise<void> {
  const exit = once(child, 'exit');
  if (signal) child.kill(signal);
  else child.send('end');
  await exit;
}

test('a second process hands its command line to the first before it ends', async (t) => {
  // The longer folder leaves no room for the socket's address.
  for (const folder of [temporaryFolder(t), join(temporaryFolder(t), 'long'.repeat(30))]) {
    const first = await prepare(t, folder, 'first');
    assert.equal(await ask(first), true);
    // The mask covers the rights of the group and of others: 0o600 gives 0, whereas 0o644 would
    // give 0o044 and fail.
    for (const name of readdirSync(folder)) assert.equal(statSync(join(folder, name)).mode & 0o077, 0, name);
    // Asking again while holding the lock succeeds and does not count as a second process.
    assert.equal(await ask(first), true);

    const message = once(first, 'message');
    // Quotes, a line of non-ASCII text and 100,000 characters: more than a socket usually delivers
    // in one piece, so the receiver has to put the parts together.
    const argv = ['second', '--open', 'quor://ü "x"', 'y'.repeat(100_000)];
    assert.equal(await ask(await prepare(t, folder, ...argv)), false);
    // The undefined is the second argument of Node's message event, the handle, which is not used
    // here.
    assert.deepEqual(await message, [{ others: argv, cwd: '/home/second' }, undefined]);

    await end(first);
    // The child left by process.exit without releasing the lock, and still nothing of it may
    // remain.
    assert.deepEqual(readdirSync(folder), []);
    const third = await prepare(t, folder, 'third');
    assert.equal(await ask(third), true);
    // The third process gives the lock away but lives on. When it ends later, its tidying must not
    // remove the files of the fourth.
    const released = once(third, 'message');
    third.send('release');
    await released;
    const fourth = await prepare(t, folder, 'fourth');
    assert.equal(await ask(fourth), true);
    await end(third);
    // The lock is no longer its own.
    assert.ok(readdirSync(folder).includes('instance.lock'));
    await end(fourth);
  }
});

test('a process that comes while the holder ends takes over', async (t) => {
  const folder = temporaryFolder(t);
  const first = await prepare(t, folder, 'first');
  assert.equal(await ask(first), true);
  const ending = once(first, 'message');
  first.send('be slow to end');
  await ending;
  const heard = once(first, 'message');
  // Not awaited: the second process gets no answer while the first is slow to end. Only after the
  // first has heard of it and is gone can this promise resolve, and then with true.
  const second = ask(await prepare(t, folder, 'second'));
  await heard;
  await end(first);
  assert.equal(await second, true);
});

test('what a killed process left behind does not count, even when its process id is used again', async (t) => {
  const folder = temporaryFolder(t);
  const killed = await prepare(t, folder, 'killed');
  assert.equal(await ask(killed), true);
  // SIGKILL leaves the holder no chance to tidy up, so its files stay.
  await end(killed, 'SIGKILL');
  const second = await prepare(t, folder, 'second');
  assert.equal(await ask(second), true);
  const lock = join(folder, 'instance.lock');
  const content = JSON.parse(readFileSync(lock, 'utf8'));
  await end(second, 'SIGKILL');

  // The first content is a real lock with the id of this test process, which is certainly running,
  // so a check of the id alone would take the lock as held. The second is a lock file without
  // content.
  for (const left of [JSON.stringify({ ...content, pid: process.pid }), '']) {
    writeFileSync(lock, left);
    const next = await prepare(t, folder, 'next');
    assert.equal(await ask(next), true);
    await end(next);
  }
});

test('of several processes that find a stale lock exactly one gets it', async (t) => {
  const folder = temporaryFolder(t);
  for (let round = 0; round < 5; round++) {
    // All are started and ready before the first one asks, so that the questions come as close
    // together as possible.
    const racers = await Promise.all(Array.from({ length: 6 }, (_, i) => prepare(t, folder, `racer-${i}`)));
    const results = await Promise.all(racers.map(ask));
    assert.deepEqual(
      results.filter((held) => held),
      [true],
    );
    // Killing the winner leaves the stale lock for the next round; the first round starts with an
    // empty folder. The results are in the order of the racers, so the index finds the winner.
    await end(racers[results.indexOf(true)]!, 'SIGKILL');
  }
});
