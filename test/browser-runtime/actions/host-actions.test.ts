/*
 * Checks the host-side actions `settle`, `cdp` and `dialog` against a fake page. The tests script
 * the page's debugger: `respond` decides the reply to a command, `say` raises a protocol event,
 * and the recorded commands show what was sent. A dialog has to be announced by such an event
 * before `dialog` can answer it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTabs } from '../fake-tabs.js';

test('a page is settled once its document is there, complete and quiet', async () => {
  const { runtime, pages, open } = startTabs();
  open('s');
  const page = pages.get('s')!;
  // One answer per question, and the first three each lack something: no document yet, still the
  // empty one, not complete. The fourth is complete, so the page settles after exactly four.
  const answers = [
    () => Promise.reject(new Error('Cannot find default execution context')),
    () => ({ result: { value: { readyState: 'complete', url: 'about:blank', title: '' } } }),
    () => ({ result: { value: { readyState: 'interactive', url: 'http://site/', title: '' } } }),
    () => ({ result: { value: { readyState: 'complete', url: 'http://site/', title: 'Site' } } }),
  ];
  let asked = 0;
  // The tab still shows the empty document that it began with.
  Object.assign(page, { isLoadingMainFrame: () => asked < 3 });
  page.debugger.respond = (method) => {
    if (method !== 'Runtime.evaluate') return {};
    asked += 1;
    // Repeats the last answer once the list is used up: a fifth question still gets the fourth
    // entry.
    return answers[Math.min(asked, answers.length) - 1]!();
  };
  const settled = await runtime.settle('s', { networkIdleMs: 0 });
  assert.deepEqual(
    [asked, settled],
    [4, { settled: true, readyState: 'complete', url: 'http://site/', title: 'Site' }],
  );
  // The page is complete, but ten quiet seconds cannot pass within 1 ms.
  assert.equal((await runtime.settle('s', { timeoutMs: 1, networkIdleMs: 10_000 })).settled, false);

  // The evaluation now gives nothing to read. The state falls back to `loading`, and the title is
  // the tab's own `Title`, not the `Site` from the script.
  page.debugger.respond = (method) => (method === 'Runtime.evaluate' ? undefined : {});
  const busy = await runtime.settle('s', { timeoutMs: 1 });
  assert.deepEqual(busy, { settled: false, readyState: 'loading', url: 'http://site/', title: 'Title' });
});

test("the end of the agent's turn also ends its wait for a page that does not answer", async (context) => {
  const { runtime, pages, open } = startTabs();
  open('s');
  await runtime.beginControl('s', { controlId: 'turn' });
  // From here on time stands still until `tick`, so no time-out of its own can end the wait before
  // the turn does.
  context.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  const asked = new Promise<void>((resolve) => {
    pages.get('s')!.debugger.respond = (method) => (method === 'Runtime.evaluate' ? resolve() : {});
  });
  const settling = assert.rejects(runtime.settle('s'), /turn has ended/);
  // Makes sure that the page has been asked, so the turn ends in the middle of the wait.
  await asked;
  await runtime.endControl('s', { controlId: 'turn' });
  // Lets the pending timers fire. Under the mocked clock the wait would otherwise not wake up to
  // notice the end of the turn.
  context.mock.timers.tick(1000);
  await settling;
});

test("the agent's own press by protocol is no takeover", async () => {
  const { runtime, pages, open } = startTabs({ operatingVisuals: true });
  open('s');
  const method = 'Input.dispatchMouseEvent';
  for (const type of ['mouseMoved', 'mousePressed']) await runtime.cdp('s', method, { type, x: 1, y: 1 });
  // The last three commands are the move, a script and the press, so the script runs before the
  // press reaches the page.
  assert.deepEqual(pages.get('s')!.debugger.methods.slice(-3), [method, 'Runtime.evaluate', method]);
});

test('a dialog that is left to the agent waits for its answer', async () => {
  const { runtime, pages, open } = startTabs();
  const entry = open('s');
  // The dialog event below arrives over the debugger, so the client is attached first.
  await entry.client.attach();
  const channel = pages.get('s')!.debugger;
  entry.dialogPolicy = 'manual';
  channel.say('Page.javascriptDialogOpening', { type: 'prompt', message: 'Name?', url: 'http://site/' });
  assert.deepEqual(runtime.liveState('s').pendingDialog, { type: 'prompt', message: 'Name?' });
  // No `accept` is given, and the dialog is accepted with the text.
  const handled = await runtime.dialog('s', { promptText: 'Quor' });
  assert.deepEqual(handled, { handled: true, accepted: true, dialog: { type: 'prompt', message: 'Name?' } });
  const { method, params } = channel.sent.at(-1)!;
  assert.deepEqual([method, params], ['Page.handleJavaScriptDialog', { accept: true, promptText: 'Quor' }]);
  // Once the page reports the dialog closed, nothing is pending, and a second answer says so
  // without an error.
  channel.say('Page.javascriptDialogClosed', { result: true });
  assert.deepEqual(await runtime.dialog('s'), { handled: false, dialog: null });
});
