import { setImmediate as nextTurn } from 'node:timers/promises';

/** Longest time in milliseconds between two turns of the event loop while `run` goes on. */
export async function longestStall(run: () => Promise<void>): Promise<number> {
  let running = true;
  let last = performance.now();
  const done = run().finally(() => {
    running = false;
  });
  let longest = 0;
  while (running) {
    await nextTurn();
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  }
  await done;
  return longest;
}
