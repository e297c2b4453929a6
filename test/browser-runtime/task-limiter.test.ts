/*
 * Checks when the limiter starts, queues and refuses tasks, and what it does on close, on failure
 * and with odd limits. The first two tests use heldTasks, whose tasks end only when released by
 * name, so that each slot is freed at a chosen moment. After a release they wait a turn of the
 * event loop before they look at what has started.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BrowserTaskLimiter } from '../../src/browser-runtime/task-limiter.js';

/** Tasks that note their start and run until they are released. */
function heldTasks(limiter: BrowserTaskLimiter) {
  const started: string[] = [];
  const release = new Map<string, () => void>();
  const run = (session: string, name: string) =>
    limiter.run(session, () => {
      started.push(name);
      // The release exists only once the task has started; releasing a name that still waits would
      // throw.
      return new Promise<string>((resolve) => release.set(name, () => resolve(name)));
    });
  return { started, run, release: (name: string) => release.get(name)!() };
}

/**
 * Promise callbacks that are due run before setImmediate fires, so starts that a release brings
 * about are visible afterwards.
 */
const turn = () => new Promise((resolve) => setImmediate(resolve));

test('runs four tasks in all and one for each session, the earliest that can start first', async () => {
  const { started, run, release } = heldTasks(new BrowserTaskLimiter());
  const a1 = run('a', 'a1');
  assert.deepEqual(started, [], 'no task starts within run');
  // The order decides: a2 comes first but its session is busy, b1, c1 and d1 fill the four slots,
  // and e1 lacks only a slot. So e1 overtakes a2 once b1 ends.
  const others = [run('a', 'a2'), run('b', 'b1'), run('c', 'c1'), run('d', 'd1'), run('e', 'e1'), run('a', 'a3')];
  await turn();
  assert.deepEqual(started, ['a1', 'b1', 'c1', 'd1']);
  release('b1');
  await turn();
  assert.deepEqual(started.slice(4), ['e1'], 'a2 and a3 wait for their session');
  release('a1');
  // Handed in as soon as the outcome is seen, and still behind what waits.
  const a4 = a1.then(() => run('a', 'a4'));
  // The turn before each release lets the next task of session a start, since a2, a3 and a4 can
  // only run one after the other.
  for (const name of ['a2', 'a3', 'a4', 'c1', 'd1', 'e1']) {
    await turn();
    release(name);
  }
  assert.deepEqual(await Promise.all([a4, ...others]), ['a4', 'a2', 'b1', 'c1', 'd1', 'e1', 'a3']);
  assert.deepEqual(started.slice(5), ['a2', 'a3', 'a4']);
});

test('refuses only what would have to wait in a full queue', async () => {
  const limiter = new BrowserTaskLimiter({ maxConcurrent: 2, maxQueued: 1 });
  const { started, run, release } = heldTasks(limiter);
  // The empty session name and main count as one session, so main2 waits although a second slot is
  // free, and takes the only place in the queue.
  const running = [run('', 'main1'), run('main', 'main2')];
  await assert.rejects(run('main', 'main3'), {
    code: 'BROWSER_QUEUE_FULL',
    statusCode: 429,
    message: 'Browser task queue is full',
  });
  // The queue is still full, but this task can start at once and needs no place in it.
  running.push(run('idle', 'idle1'));
  await turn();
  assert.deepEqual(started, ['main1', 'idle1']);
  const refused: string[] = [];
  const closed = assert.rejects(
    running[1]!.finally(() => refused.push('main2')),
    {
      code: 'BROWSER_QUEUE_CLOSED',
      statusCode: 503,
    },
  );
  // Closing rejects the waiting main2 and whatever comes later, while main1 and idle1 run on to
  // their results.
  limiter.close();
  await closed;
  await assert.rejects(run('new', 'new1'), { code: 'BROWSER_QUEUE_CLOSED' });
  release('main1');
  release('idle1');
  assert.deepEqual(await Promise.all([running[0], running[2]]), ['main1', 'idle1']);
  assert.deepEqual(refused, ['main2']);
});

test('a failing task frees its session', async () => {
  const limiter = new BrowserTaskLimiter({ maxConcurrent: 1, maxQueued: 1 });
  const failed = limiter.run('a', () => {
    throw new Error('boom');
  });
  // With one slot, this waits for both the slot and the session; it would never settle if the
  // throw kept either.
  const next = limiter.run('a', () => 'next');
  await assert.rejects(failed, /boom/);
  assert.equal(await next, 'next');
  await assert.rejects(limiter.run('a', 'no function' as never), {
    name: 'TypeError',
    message: 'task must be a function',
  });
});

test('odd limits fall back to sound ones', () => {
  const limits = (maxConcurrent: number, maxQueued: number) => {
    const limiter = new BrowserTaskLimiter({ maxConcurrent, maxQueued });
    return [limiter.maxConcurrent, limiter.maxQueued];
  };
  assert.deepEqual(limits(0, Number.POSITIVE_INFINITY), [4, 128]);
  assert.deepEqual(limits(Number.NaN, Number.NaN), [4, 128]);
  // Negative numbers are raised to the least allowed, 1 running and 0 queued, whereas a
  // concurrency of 0 gives the default 4. A queue of 0 is kept as it is.
  assert.deepEqual(limits(-3, -1), [1, 0]);
  assert.deepEqual(limits(2, 0), [2, 0]);
});
