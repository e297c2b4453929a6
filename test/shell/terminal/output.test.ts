/*
 * Checks how TerminalOutput holds a program back when the page falls behind. busyTerminal pushes
 * output until the program is paused, so each test starts at the limit and then lets the page
 * answer, stay silent or be given up.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { TerminalOutput } from '../../../src/shell/terminal/output.js';

/** What a system hands out at once. */
const CHUNK = 'x'.repeat(4096);

function busyTerminal(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const state = { paused: false, sent: 0, messages: 0, answers: [] as (() => void)[] };
  const output = new TerminalOutput({
    program: {
      pause: () => {
        state.paused = true;
      },
      resume: () => {
        state.paused = false;
      },
    },
    send: (text) => {
      state.sent += text.length;
      state.messages += 1;
    },
    pageAnswer: () => new Promise<void>((resolve) => state.answers.push(resolve)),
  });
  // Ends only because push itself pauses the program; the mocked clock stands still here.
  while (!state.paused) output.push(CHUNK);
  return { state, output };
}

test('a program waits while the page lags 1 MB behind, until the page answers', async (t) => {
  const { state, output } = busyTerminal(t);
  // 1,048,576 characters in 16 messages make 65,536 each, so 16 chunks travel together.
  assert.deepEqual([state.sent, state.messages], [1_048_576, 16], 'in few messages');
  assert.equal(state.answers.length, 1, 'one question at a time');
  state.answers[0]?.();
  await nextTurn();
  assert.equal(state.paused, false);
  while (!state.paused) output.push(CHUNK);
  // Release resumes the paused program without waiting for an answer.
  output.release();
  assert.equal(state.paused, false, 'a terminal that is given up can end');
});

test('a page that never answers only slows the program down', async (t) => {
  const { state, output } = busyTerminal(t);
  for (let round = 0; round < 3; round += 1) {
    // Without an answer the pause lasts 500 ms, and each refill starts a new one.
    t.mock.timers.tick(499);
    await nextTurn();
    assert.equal(state.paused, true);
    t.mock.timers.tick(1);
    await nextTurn();
    assert.equal(state.paused, false);
    while (!state.paused) output.push(CHUNK);
  }
});
