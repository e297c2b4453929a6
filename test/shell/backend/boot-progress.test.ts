/*
 * Checks how BootProgress turns updates into state, broadcasts and log lines, and how long its
 * fake steps pause. `setUp` builds an instance whose broadcast and log just append to arrays. The
 * first test drives one instance through a sequence, so each assertion rests on the updates before
 * it; the second replaces `setTimeout` and steps the clock by hand.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import type { BootProgressState } from '../../../src/bridge/index.js';
import { BootProgress, clampBootProgress } from '../../../src/shell/backend/boot-progress.js';

function setUp(env: NodeJS.ProcessEnv = {}) {
  const sent: BootProgressState[] = [];
  const lines: string[] = [];
  const progress = new BootProgress({ env, broadcast: (state) => sent.push(state), log: (text) => lines.push(text) });
  return { progress, sent, lines };
}

test('the percentage only rises unless an update may lower it, and errors stay until cleared', async () => {
  const { progress, sent, lines } = setUp();
  await progress.advanceBootProgress('backend.wait', 'Waiting', 90);
  progress.updateBootProgress(
    { phase: 'backend.error', message: 'Failed', error: 'x', running: false },
    { allowDecrease: true },
  );
  // The update named no percentage, so 90 stays although a decrease was allowed.
  assert.deepEqual([progress.state.progress, progress.state.error], [90, 'x']);
  progress.updateBootProgress({ running: true });
  assert.deepEqual([progress.state.error, progress.state.message], ['x', 'Failed']);
  // Advancing clears the error, but 8 is below 90 and cannot lower it.
  await progress.advanceBootProgress('backend.resolve', 'Again', 8);
  assert.deepEqual(
    [progress.state.phase, progress.state.progress, progress.state.error],
    ['backend.resolve', 90, null],
  );
  progress.updateBootProgress({ progress: Number.NaN });
  assert.equal(progress.state.progress, 90);
  progress.updateBootProgress({ progress: Number.NaN }, { allowDecrease: true });
  assert.equal(progress.state.progress, 0);
  // Two advances and four updates make six broadcasts, while the three updates without a message
  // add no log line.
  assert.equal(sent.length, 6);
  assert.deepEqual(lines, ['[boot] Waiting', '[boot] Failed', '[boot] Again']);
  assert.deepEqual([150, 33.6, -3, 0.5].map(clampBootProgress), [100, 34, 0, 1]);
});

test('fake steps last as long as they are set to, at least 120 ms', async (t) => {
  const cases: [env: NodeJS.ProcessEnv, pause: number][] = [
    [{ QUOR_DESKTOP_BOOT_FAKE: '1', QUOR_DESKTOP_BOOT_FAKE_STEP_MS: '50' }, 120],
    [{ QUOR_DESKTOP_BOOT_FAKE: '1', QUOR_DESKTOP_BOOT_FAKE_STEP_MS: ' 200ms' }, 200],
    [{ QUOR_DESKTOP_BOOT_FAKE: '1' }, 650],
    [{ QUOR_DESKTOP_BOOT_FAKE: 'true' }, 0],
  ];
  for (const [env, pause] of cases) {
    t.mock.timers.enable({ apis: ['setTimeout'] });
    const { progress } = setUp(env);
    let done = false;
    const step = progress.advanceBootProgress('backend.port', 'Port', 16).then(() => {
      done = true;
    });
    // Stops one millisecond short of the pause. `setImmediate` is not mocked, so it still gives
    // waiting promise callbacks a turn before `done` is read.
    if (pause) t.mock.timers.tick(pause - 1);
    await new Promise(setImmediate);
    assert.equal(done, pause === 0);
    t.mock.timers.tick(1);
    await step;
    t.mock.timers.reset();
  }
});
