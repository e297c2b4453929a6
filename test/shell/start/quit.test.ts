/*
 * Plays a quit from the first request to the teardown. A request is held while the page saves; its
 * answer, or the timeout, makes QuitSequence call app.quit again, and that second request passes
 * and runs the teardown steps. The fake app feeds its quit straight back into the sequence, and
 * `requests` keeps true for each request held and false for each let through.
 */
import assert from 'node:assert/strict';
import test, { type TestContext } from 'node:test';
import { QuitSequence, TEARDOWN_STEPS, type Teardown } from '../../../src/shell/start/quit.js';
import { cancellable, fakeWindow } from '../fake-engine.js';

function setUp(t: TestContext, platform: NodeJS.Platform = 'linux') {
  // Both kinds of timer are mocked, so the wait for the page and the renewed quit happen only on a
  // tick.
  t.mock.timers.enable({ apis: ['setTimeout', 'setImmediate'] });
  const { page, asWindow, from } = fakeWindow();
  const steps: string[] = [];
  const log: string[] = [];
  const requests: boolean[] = [];
  const teardown = Object.fromEntries(
    TEARDOWN_STEPS.map((name) => [name, () => steps.push(name)]),
  ) as unknown as Teardown;
  /** As the engine does it: each request raises the event anew. */
  const request = () => {
    // Uses `quit` before its declaration, which works because nothing calls this until setUp has
    // built it.
    const event = cancellable();
    quit.onQuitRequested(event);
    requests.push(event.defaultPrevented);
  };
  const quit = new QuitSequence({
    app: { quit: request },
    getMainWindow: () => asWindow,
    teardown,
    log: (text) => log.push(text),
    platform,
  });
  return { quit, page, from, steps, log, requests, request, teardown, timers: t.mock.timers };
}

test('the page may save once, then everything is torn down once, in order', (t) => {
  const { quit, page, from, steps, log, requests, request, timers } = setUp(t);
  request();
  // A second request during the wait is held too, but the page isn't asked again.
  request();
  assert.equal(quit.isAppQuitting, true);
  assert.deepEqual(page.sent, [['quor:lifecycle:before-quit', { timeoutMs: 1250 }]]);

  // The answer counts only from the main window showing its own page: a wrong address and another
  // window's sender are both refused.
  quit.onQuitFlushComplete(from({ url: 'about:blank' }));
  quit.onQuitFlushComplete(fakeWindow().from());
  assert.deepEqual(log, Array(2).fill('[lifecycle] ignored quit flush acknowledgement from an unexpected renderer'));
  assert.deepEqual(steps, []);

  quit.onQuitFlushComplete(from());
  assert.deepEqual(requests, [true, true], 'the quit is renewed only after the message was handled');
  timers.tick(0);
  assert.deepEqual(requests, [true, true, false]);
  assert.deepEqual(steps, [...TEARDOWN_STEPS]);
  // After the teardown a late answer is ignored, and another request doesn't repeat the steps.
  quit.onQuitFlushComplete(from());
  request();
  assert.equal(steps.length, TEARDOWN_STEPS.length);
  assert.match(log.at(-1) ?? '', /ignored/);
});

test('a silent page costs 1250 ms, and one that cannot be asked costs nothing', (t) => {
  const silent = setUp(t);
  silent.request();
  silent.timers.tick(1249);
  assert.deepEqual(silent.steps, []);
  silent.timers.tick(1);
  // The timeout only schedules the renewed quit, so it takes one more tick.
  silent.timers.tick(0);
  assert.equal(silent.steps.length, TEARDOWN_STEPS.length);
  // Mocked timers can't be enabled twice, so each further setUp in a test needs this reset.
  t.mock.timers.reset();

  for (const state of [{ loading: true }, { crashed: true }, { destroyed: true }, { url: '' }]) {
    const { page, request, requests, steps } = setUp(t);
    Object.assign(page, state);
    request();
    // The one request passes at once and tears down within the call, with no tick.
    assert.deepEqual([requests, page.sent, steps.length], [[false], [], TEARDOWN_STEPS.length], JSON.stringify(state));
    t.mock.timers.reset();
  }

  const failing = setUp(t);
  failing.page.send = () => {
    throw new Error('gone');
  };
  failing.request();
  failing.timers.tick(0);
  // The failed send still holds the first request, but the quit is renewed without the 1250 ms
  // wait.
  assert.deepEqual(failing.requests, [true, false]);
});

test('a failing step leaves none of the later ones out', (t) => {
  const { page, request, steps, teardown, log } = setUp(t);
  // A loading page isn't asked, so the teardown runs inside request().
  page.loading = true;
  // Replaced after the sequence was built, which works because it looks the step up in this same
  // object when it runs.
  teardown.terminals = () => {
    throw new Error('stuck');
  };
  request();
  assert.deepEqual(steps, TEARDOWN_STEPS.slice(1));
  assert.deepEqual(log, ['[lifecycle] teardown failed at terminals: stuck']);
});

test('closing the last window asks the page first, where that quits', (t) => {
  const { quit, from, page, requests, steps, timers } = setUp(t);
  const first = cancellable();
  assert.equal(quit.holdWindowClose(first), true);
  // Holding the close raises a quit request, which is itself held while the page saves.
  assert.deepEqual([first.defaultPrevented, requests, page.sent.length], [true, [true], 1]);
  assert.equal(quit.holdWindowClose(cancellable()), true);
  assert.equal(page.sent.length, 1);
  quit.onQuitFlushComplete(from());
  timers.tick(0);
  assert.equal(steps.length, TEARDOWN_STEPS.length);
  assert.equal(quit.holdWindowClose(cancellable()), false, 'the released quit closes the window');
  t.mock.timers.reset();

  // On macOS closing the window doesn't quit, so there is nothing to hold.
  assert.equal(setUp(t, 'darwin').quit.holdWindowClose(cancellable()), false);
});
