/*
 * Checks when the runtime counts a tab as busy and a session as operating. The tests hold a piece
 * of work open through a promise they settle themselves, and read the flags before and after. They
 * also cover what is reported to the outside, and that quiet reads report nothing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTabs } from '../fake-tabs.js';

test('an action that timed out counts as in flight until its work has ended', async () => {
  const reports: string[] = [];
  const { runtime, events } = startTabs({
    onActionActivity: (session, tab, active) => {
      reports.push(`${session} ${tab} ${active} ${runtime.isOperating(session)}`);
      // Thrown on purpose: a failing listener must not replace the action's own time-out error or
      // stop the second report.
      throw new Error('not the action’s concern');
    },
  });
  let finish!: () => void;
  const work = new Promise<void>((resolve) => {
    finish = resolve;
  });
  // Asks for 25 ms but gets 100, as the error message and the event below show: shorter limits are
  // raised.
  const timed = runtime._withActionTimeout('s#t2', 'click', work, 25);
  assert.deepEqual(reports, ['s s#t2 true true']);
  await assert.rejects(timed, { code: 'ACTION_TIMEOUT_PENDING', message: /click timed out after 100ms/ });
  const { action, timeoutMs } = events.at(-1)!.payload;
  assert.deepEqual([action, timeoutMs, runtime.isOperating('s')], ['click', 100, true]);
  // The wait starts while the work is still open, so it has something to wait for. The call at the
  // end of the test has nothing left and must return too.
  const idle = runtime.waitForSessionIdle('s');
  finish();
  await idle;
  assert.deepEqual([reports[1], runtime.isWorkbenchBusy('s#t2')], ['s s#t2 false false', false]);
  await runtime.waitForSessionIdle('s');
});

test("the agent's quiet reads keep the tab, and the user hears nothing of them", async () => {
  const reports: unknown[] = [];
  const { runtime, open } = startTabs({ onOperatingStateChange: (...report) => reports.push(report) });
  open('s');
  const seen: boolean[] = [];
  Object.assign(runtime, {
    // Notes both flags from inside the action. A passive read gives busy but not operating, a
    // plain one gives both.
    observe: async () => void seen.push(runtime.isWorkbenchBusy('s'), runtime.isOperating('s')),
  });
  await runtime.handleRpc({ action: 'observe', id: 's', params: { _quorPassiveRead: true } });
  assert.deepEqual([seen, reports], [[true, false], []]);
  await runtime.handleRpc({ action: 'observe', id: 's' });
  assert.deepEqual(
    [seen.slice(2), reports],
    [
      [true, true],
      [
        ['s', 's', true],
        ['s', 's', false],
      ],
    ],
  );
});

test('a tab is busy until its prints are saved, and no longer than that', async () => {
  const { runtime, pages, open } = startTabs();
  const tab = await open('s');
  let fail!: (error: Error) => void;
  const printed = new Promise<object>((_, reject) => {
    fail = reject;
  });
  pages.get('s')!.debugger.respond = (method) => (method === 'Page.printToPDF' ? printed : {});
  const saved = runtime._savePrint(tab, {});
  // Read before anything is awaited, so the tab has to be marked busy within the call itself.
  assert.equal(runtime.isWorkbenchBusy('s'), true);
  fail(new Error('the page has gone'));
  // A failed print resolves to null instead of rejecting, and frees the tab all the same.
  assert.deepEqual([await saved, runtime.isWorkbenchBusy('s')], [null, false]);
});
