/*
 * Follows the record that the runtime keeps for a tab from registration through release to
 * replacement, and what it does on the debugger channel in between. The tests stand alone, each
 * with its own fake tabs, and read the order of things from lists that the fakes or their own
 * hooks fill.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTabs } from './fake-tabs.js';

test('a tab has one record for each of its views, and lets go of the old one at once', async () => {
  const { runtime, pages, events, open } = startTabs();
  const first = open('s');
  // Registering the same page again gives back the record that is there.
  assert.equal(runtime.registerWorkbench('s'), first);
  await first.client.attach();
  const order: string[] = [];
  const { watchdog, targetManager } = first;
  watchdog.disposers.push(() => order.push(`watchdog ${runtime.workbenches.has('s')}`));
  targetManager.stop = () => order.push('targets');
  runtime.eventBus.on('workbench.unregistered', () => order.push(`told, ${first.client.closed ? 'released' : 'held'}`));
  const released = runtime.unregisterWorkbench('s');
  // Nothing was awaited since the call, so all this happens synchronously: the record leaves the
  // map before its watchdog stops, and listeners are told while the client is still open.
  assert.deepEqual(order, ['watchdog false', 'targets', 'told, held']);
  // The id is taken again while the old record is still being released; that release must not
  // remove the new one.
  const second = open('s');
  assert.equal(await released, true);
  assert.deepEqual([runtime.workbenches.get('s') === second, first.retired], [true, true]);
  await assert.rejects(first.client.send('Page.enable'), { code: 'WORKBENCH_RETIRED' });

  pages.get('s')!.isGone = true;
  assert.throws(() => runtime.getWorkbench('s'), { code: 'WORKBENCH_NOT_FOUND' });
  // The failed lookup has already removed the record of the dead page, so there is nothing left to
  // unregister.
  assert.deepEqual([runtime.workbenches.size, await runtime.unregisterWorkbench('s')], [0, false]);
  assert.equal(events.filter(({ type }) => type === 'workbench.unregistered').length, 2);
});

test('an action on a tab whose page was ended gets it a new one', () => {
  const asked: string[] = [];
  const { runtime, pages, open } = startTabs({
    tabController: {
      materializeTab: (session, tabId) => {
        asked.push(`${session} ${tabId}`);
        if (tabId === 's#t1') open(tabId);
        return pages.has(tabId);
      },
    },
  });
  open('s#t1');
  assert.equal(runtime.getWorkbench('s#t1').id, 's#t1');
  assert.deepEqual(asked, []);
  runtime.unregisterWorkbench('s#t1');
  // Without this the fake would still have the old page, and the lookup would prove nothing.
  pages.delete('s#t1');
  assert.equal(runtime.getWorkbench('s#t1').webContents, pages.get('s#t1'));
  assert.throws(() => runtime.getWorkbench('gone'), { code: 'WORKBENCH_NOT_FOUND' });
  // The session is the part before the “#”, and an id without one stands for both. The lookup of
  // the living tab asked for nothing.
  assert.deepEqual(asked, ['s s#t1', 'gone gone']);
});

test('each new attachment switches on first what the runtime relies on', async () => {
  const { runtime, pages, open } = startTabs();
  const entry = open('s');
  const channel = pages.get('s')!.debugger;
  await entry.client.send('Runtime.evaluate', { expression: '1' });
  assert.deepEqual(channel.methods.slice(0, 2), ['Page.enable', 'Runtime.enable']);
  assert.equal(channel.methods.at(-1), 'Runtime.evaluate');
  // Pretends that the earlier attachment had left these behind; they describe a page state that
  // ends with it.
  Object.assign(entry, { _interventionArmed: true, _operatingFrameScript: '1' });
  channel.lose('target closed');
  // Forgets the first attachment, so that the first method found below belongs to the second.
  channel.sent.length = 0;
  await runtime._prepare(entry);
  assert.equal(channel.methods[0], 'Page.enable');
  assert.deepEqual([entry._interventionArmed, entry._operatingFrameScript], [false, null]);
});

test('an object taken from the page is let go in its own session, also after a failure', async () => {
  const { runtime, pages, open } = startTabs();
  const entry = open('s');
  const channel = pages.get('s')!.debugger;
  await assert.rejects(
    runtime._usingResolvedBackendNode(entry, 7, undefined, () => 1),
    /failed to resolve backend node/,
  );
  channel.respond = () => ({ object: { objectId: 'o' } });
  const failing = runtime._usingResolvedBackendNode(entry, 7, 'child', (id) => Promise.reject(new Error(`used ${id}`)));
  await assert.rejects(failing, /used o/);
  const { method, sessionId, params } = channel.sent.at(-1)!;
  // The release is the last message and goes to the child session, although the callback has
  // rejected.
  assert.deepEqual([method, sessionId, params], ['Runtime.releaseObject', 'child', { objectId: 'o' }]);
});
