/*
 * Checks which senders the registered bridge handlers answer, and what becomes of a message
 * handler's error. `setUp` gives `registerHandlers` a fake IPC object that files the handlers in a
 * map by channel, and the tests call through that map with events built by `from`. The sender and
 * frame in such an event, compared with the window that `state` holds at that moment, decide
 * whether a handler runs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type MessageHandlers, type RequestHandlers, registerHandlers } from '../../src/bridge/index.js';
import type { BrowserWindow, IpcEvent, IpcMain } from '../../src/engine/contract.js';

function setUp(requests: Partial<RequestHandlers>, messages: Partial<MessageHandlers> = {}) {
  const page = { mainFrame: {}, isDestroyed: () => false };
  const window = { webContents: page, isDestroyed: () => false };
  const handlers = new Map<string, (event: IpcEvent, ...args: unknown[]) => unknown>();
  const log: string[] = [];
  // `getMainWindow` reads this field at call time, so a test can set it to null after registration
  // and see the next call refused.
  const state = { window: window as unknown as BrowserWindow | null };
  const ipcMain = {
    // Requests and messages share one map, so `call` serves both kinds. A channel that is absent
    // from it gives undefined instead of an error.
    handle: (channel: string, handler: () => unknown) => handlers.set(channel, handler),
    on: (channel: string, handler: () => unknown) => handlers.set(channel, handler),
  } as unknown as IpcMain;
  registerHandlers(
    { ipcMain, getMainWindow: () => state.window, log: (text) => log.push(text) },
    requests as RequestHandlers,
    messages as MessageHandlers,
  );
  const from = (sender: unknown, senderFrame: unknown) => ({ sender, senderFrame }) as IpcEvent;
  const call = (channel: string, event: IpcEvent, ...args: unknown[]) => handlers.get(channel)?.(event, ...args);
  return { call, log, state, page, main: from(page, page.mainFrame), from };
}

test('Only the main frame of the main window is answered', () => {
  const { call, page, main, from, state } = setUp({ 'quor:fs:gitRoot': (path) => String(path) });
  assert.equal(call('quor:fs:gitRoot', main, '/a'), '/a');
  // The twin has the genuine main frame but is a different object, so a matching frame alone must
  // not suffice. The other two events have the right page with a foreign frame or none.
  const twin = { mainFrame: page.mainFrame, isDestroyed: () => false };
  for (const event of [from(page, {}), from(page, null), from(twin, page.mainFrame)]) {
    assert.throws(() => call('quor:fs:gitRoot', event, '/a'), /Only the main window/);
  }
  state.window = null;
  assert.throws(() => call('quor:fs:gitRoot', main, '/a'), /Only the main window/);
});

test('Handlers that judge the sender get it, and a new terminal is for the main page alone', () => {
  const seen: unknown[] = [];
  const { call, main, from } = setUp({
    'quor:terminal:start': (event) => {
      seen.push(event.sender);
      return { cwd: '/', id: '1' };
    },
    'quor:terminal:write': (event, id) => seen.push([event.sender, id]) > 0,
  });
  const other = from({ name: 'other' }, {});
  // The refusal comes before the handler runs, so `seen` gets no entry for this call, while the
  // write from the same sender further down does reach its handler.
  assert.throws(() => call('quor:terminal:start', other));
  call('quor:terminal:start', main);
  call('quor:terminal:write', other, '1', 'ls');
  assert.deepEqual(seen, [main.sender, [other.sender, '1']]);
});

test('A message from elsewhere is dropped and a failing handler is only logged', async () => {
  const { call, main, from, log } = setUp(
    {},
    {
      'quor:previewShortcutActive': () => {
        throw new Error('at once');
      },
      'quor:titlebar-theme': async () => {
        throw new Error('later');
      },
    },
  );
  // Neither `true` nor the foreign sender causes an error here. Had the handler run, its "at once"
  // line would be in the log.
  call('quor:previewShortcutActive', from({}, {}), true);
  assert.deepEqual(log, []);
  call('quor:previewShortcutActive', main, true);
  call('quor:titlebar-theme', main, {});
  // The second handler fails through a rejected promise, which is logged in a later microtask.
  // `setImmediate` fires after those, so both lines are in place for the comparison.
  await new Promise(setImmediate);
  assert.deepEqual(log, [
    '[bridge] quor:previewShortcutActive failed: at once',
    '[bridge] quor:titlebar-theme failed: later',
  ]);
});
