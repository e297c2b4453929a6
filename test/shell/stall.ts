import { setImmediate as nextTurn } from 'node:timers/promises';

/**
 * The longest turn of the event loop, in milliseconds, while `run` goes on. Counts no more than the processor time that
 * the process had, or another program's load would look like a stall.
 */
export async function longestStall(run: () => Promise<void>): Promise<number> {
  let running = true;
  let last = { at: performance.now(), used: process.cpuUsage() };
  const done = run().finally(() => {
    running = false;
  });
  let longest = 0;
  while (running) {
    await nextTurn();
    const { user, system } = process.cpuUsage(last.used);
    const at = performance.now();
    longest = Math.max(longest, Math.min(at - last.at, (user + system) / 1000));
    last = { at, used: process.cpuUsage() };
  }
  await done;
  return longest;
}
