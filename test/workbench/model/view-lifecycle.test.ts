/*
 * Checks which native calls BrowserViewLifecycle makes, in which order, and how it recovers when
 * one fails. nativeWindow stands in for a window and its views: calls that change a view, page or
 * child list are noted by name, and a fault planted under such a name hits the next call of that
 * name. A test acts, reads the notes with taken(), which also empties them, and compares. An extra
 * taken() before an action drops the notes of the preparation, so the comparison covers that
 * action alone.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { BrowserViewLifecycle } from '../../../src/workbench/model/index.js';

/**
 * 'throws' works for any noted call. 'leaves the child' has an effect only on removeChildView and
 * 'closes later' only on close; elsewhere they are used up without effect.
 */
type Fault = 'throws' | 'leaves the child' | 'closes later';

/** A window whose native calls are noted and can fail, each fault once. */
function nativeWindow() {
  const calls: string[] = [];
  const faults: Partial<Record<string, Fault>> = {};
  const children: unknown[] = [];
  // Notes the call first, so a failing call is listed too, and clears the fault before throwing,
  // so a retry succeeds. With faults.remove = 'throws', the first remove throws "remove broke" and
  // the second goes through.
  const call = (name: string): Fault | undefined => {
    calls.push(name);
    const fault = faults[name];
    delete faults[name];
    if (fault === 'throws') throw new Error(`${name} broke`);
    return fault;
  };
  const contentView = {
    children,
    addChildView(view: unknown) {
      call('add');
      // Adding a present child moves it to the end instead of listing it twice, which is what
      // makes raising visible in the order.
      if (children.includes(view)) children.splice(children.indexOf(view), 1);
      children.push(view);
    },
    removeChildView(view: unknown) {
      // With 'leaves the child' the call returns normally and the view stays, so the failure can
      // only be noticed by looking at children.
      if (call('remove') !== 'leaves the child' && children.includes(view)) children.splice(children.indexOf(view), 1);
    },
  };
  const newView = () => {
    let destroyed = false;
    const page = Object.assign(new EventEmitter(), {
      isDestroyed: () => destroyed,
      getURL: () => '',
      getTitle: () => '',
      loadURL: async () => {},
      setBackgroundThrottling: (on: boolean) => void call(`throttling ${on}`),
      setAudioMuted: (on: boolean) => void call(`muted ${on}`),
      // The page is gone with the call; its event comes when the test says so.
      close: ({ waitForBeforeUnload }: { waitForBeforeUnload: boolean }) => {
        // The flag flips without an event, except for 'closes later', where the page stays alive
        // until die(). If the call throws, the assignment is never reached and the page also stays
        // alive. The noted name tells whether the page would have been asked first.
        destroyed = call(waitForBeforeUnload ? 'close after asking' : 'close') !== 'closes later';
      },
      die() {
        // Set before the event goes out, so listeners already see isDestroyed() return true.
        destroyed = true;
        page.emit('destroyed');
      },
    });
    return { webContents: page, setVisible: (on: boolean) => void call(on ? 'visible' : 'invisible') };
  };
  return { calls, faults, children, contentView, newView, taken: () => calls.splice(0) };
}

function setup() {
  const window = nativeWindow();
  const log: string[] = [];
  const lifecycle = new BrowserViewLifecycle({
    getContentView: () => window.contentView,
    log: (line) => log.push(line),
  });
  return { ...window, log, lifecycle, view: window.newView() };
}

test('a view joins the native tree once, and is shown, hidden and raised without moving others', () => {
  const { lifecycle, view, newView, children, taken } = setup();
  assert.ok(lifecycle.show(view) && lifecycle.show(view));
  assert.deepEqual(taken(), ['add', 'visible', 'visible']);
  assert.ok(lifecycle.isAttached(view) && lifecycle.isVisible(view));

  const other = newView();
  assert.ok(lifecycle.prepare(other) && lifecycle.prepare(other));
  assert.deepEqual(taken(), ['add', 'invisible', 'invisible']);
  assert.ok(lifecycle.isAttached(other) && !lifecycle.isVisible(other));

  lifecycle.attach(view);
  assert.deepEqual(children, [view, other]);
  // Raising turns [view, other] into [other, view]; the plain attach above left the order alone.
  lifecycle.attach(view, { raise: true });
  assert.deepEqual(children, [other, view]);

  taken();
  assert.ok(lifecycle.detach(view));
  assert.deepEqual(taken(), ['invisible', 'remove']);
  assert.ok(!lifecycle.isAttached(view) && !lifecycle.isVisible(view));
  assert.equal(lifecycle.detach(null), false);
});

test('a disposal runs in a fixed order and is final', () => {
  const { lifecycle, view, newView, taken } = setup();
  lifecycle.show(view);
  taken();
  assert.ok(lifecycle.dispose(view));
  assert.deepEqual(taken(), ['invisible', 'remove', 'throttling true', 'muted true', 'close']);
  // A finished disposal leaves no listener of its own on the page.
  assert.equal(view.webContents.listenerCount('destroyed'), 0);
  assert.ok(lifecycle.dispose(view));
  assert.ok(!lifecycle.show(view) && !lifecycle.isAttached(view));
  assert.deepEqual(taken(), []);

  const dead = newView();
  lifecycle.show(dead);
  dead.webContents.die();
  taken();
  assert.equal(lifecycle.attach(dead), false);
  assert.ok(lifecycle.dispose(dead));
  // The page is already gone, so throttling, muting and closing are left out, but the view still
  // has to leave the tree.
  assert.deepEqual(taken(), ['invisible', 'remove']);

  const withoutPage = { webContents: undefined, setVisible() {} };
  assert.equal(lifecycle.attach(withoutPage), false);
  assert.ok(lifecycle.dispose(withoutPage));
  assert.deepEqual(lifecycle.pendingViews(), []);
});

test('whatever fails in a disposal is completed later, and nothing is closed twice', async (t) => {
  // After a failed removal the page is already closed, so only hiding and removing are repeated.
  // After a failed close the view is already out of the tree, so the second list has no 'remove'
  // but goes through the page steps again.
  const again = ['invisible', 'remove'];
  const wholeAgain = ['invisible', 'throttling true', 'muted true', 'close'];
  // The calls field lists what the second step alone causes. A page that closes later is no
  // failure, so its log is empty and its destroyed event finishes the disposal without further
  // native calls.
  const cases: { fault: [call: string, Fault]; log: string[]; next: 'dispose' | 'destroyed'; calls: string[] }[] = [
    {
      fault: ['remove', 'throws'],
      log: ['browser view detach failed: remove broke'],
      next: 'dispose',
      calls: again,
    },
    {
      fault: ['remove', 'leaves the child'],
      log: ['browser view detach failed: native view remains attached'],
      next: 'dispose',
      calls: again,
    },
    { fault: ['close', 'throws'], log: ['browser view close failed: close broke'], next: 'dispose', calls: wholeAgain },
    { fault: ['close', 'closes later'], log: [], next: 'destroyed', calls: [] },
  ];
  for (const { fault, log: expectedLog, next, calls } of cases) {
    await t.test(fault.join(' '), () => {
      const { lifecycle, view, children, faults, log, taken } = setup();
      lifecycle.show(view);
      faults[fault[0]] = fault[1];
      assert.equal(lifecycle.dispose(view), false);
      assert.deepEqual(log, expectedLog);
      assert.deepEqual(lifecycle.pendingViews(), [view]);
      assert.equal(lifecycle.show(view), false);

      taken();
      if (next === 'dispose') assert.ok(lifecycle.dispose(view));
      else view.webContents.die();
      assert.deepEqual(taken(), calls);
      assert.deepEqual([lifecycle.pendingViews(), children], [[], []]);
      assert.ok(lifecycle.dispose(view));
      assert.deepEqual(taken(), []);
    });
  }
});

test('the destroyed event completes a removal that had failed, inside the closing call or later', () => {
  const { lifecycle, view, newView, children, faults, taken } = setup();
  lifecycle.show(view);
  faults.remove = 'leaves the child';
  assert.equal(lifecycle.dispose(view), false);
  taken();
  view.webContents.die();
  assert.deepEqual(taken(), ['invisible', 'remove']);

  const sudden = newView();
  // Here the event fires inside the close call. The first remove throws, close emits 'destroyed',
  // the handler removes the view with the fault used up, and dispose can already return true.
  sudden.webContents.close = sudden.webContents.die;
  lifecycle.show(sudden);
  faults.remove = 'throws';
  assert.ok(lifecycle.dispose(sudden));
  assert.deepEqual([lifecycle.pendingViews(), children], [[], []]);
});

test('a failed removal leaves the view hidden and tracked until the next call', () => {
  const { lifecycle, view, faults, log } = setup();
  lifecycle.show(view);
  faults.remove = 'throws';
  faults.invisible = 'throws';
  assert.equal(lifecycle.detach(view), false);
  assert.deepEqual(log, ['browser view hide failed: invisible broke', 'browser view detach failed: remove broke']);
  // A failed hide does not stop the removal attempt, and the view counts as invisible even though
  // the native call threw.
  assert.ok(lifecycle.isAttached(view) && !lifecycle.isVisible(view));
  assert.ok(lifecycle.detach(view));
  assert.ok(!lifecycle.isAttached(view));

  faults.visible = 'throws';
  assert.equal(lifecycle.show(view), false);
  // A show that cannot make the view visible does not leave it attached.
  assert.ok(!lifecycle.isAttached(view));
});

test('the end of a window releases its own views, and every view when the window cannot be asked', () => {
  const [first, second] = [nativeWindow(), nativeWindow()];
  // Reassigned during the test, so views shown later join the second window while a and b belong
  // to the first.
  let current: typeof first.contentView | null = first.contentView;
  const lifecycle = new BrowserViewLifecycle({ getContentView: () => current });
  const [a, b, c] = [first.newView(), first.newView(), second.newView()];
  lifecycle.show(a);
  lifecycle.show(b);
  first.faults.close = 'closes later';
  lifecycle.dispose(b);
  current = second.contentView;
  lifecycle.show(c);

  // Releasing must forget a even with a removal fault planted, and must drop b from the pending
  // views although its page never sent 'destroyed'. The view c in the other window stays attached.
  first.faults.remove = 'throws';
  lifecycle.releaseHost(first.contentView);
  assert.deepEqual([lifecycle.isAttached(a), lifecycle.isAttached(c)], [false, true]);
  assert.deepEqual(lifecycle.pendingViews(), []);
  assert.ok(lifecycle.dispose(a));

  current = null;
  assert.equal(lifecycle.show(first.newView()), false);
  const deadWindow = {
    get contentView(): typeof first.contentView {
      throw new Error('Object has been destroyed');
    },
  };
  // Reading contentView throws, so the host cannot be matched to its views and all are released.
  // That includes c, which also leaves the children of the second window.
  lifecycle.releaseHost(deadWindow);
  assert.equal(lifecycle.isAttached(c), false);
  assert.deepEqual(second.children, []);
});
