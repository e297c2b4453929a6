/*
 * Tests what `handleRpc` does around an operation: which names it accepts, what it adds to an
 * answer and what makes it refuse. `startSession` swaps the real operations for ones that note
 * their call, so `calls` shows what got through. Three things can hold an action back, in this
 * order: a user's takeover, an outdated decision token and a test that needs a person. The last
 * two tests cover waiting for that person, and actions still queued when a turn ends.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ElectronBrowserRuntime } from '../../../src/browser-runtime/index.js';
import { RPC_ACTIONS } from '../../../src/browser-runtime/rpc-actions.js';
import type { CaptchaState } from '../../../src/browser-runtime/workbench-entry.js';
import { until } from '../../harness/until.js';
import { startTabs } from '../fake-tabs.js';
import { startRpc } from '../rpc-fixture.js';

type Fields = Record<string, unknown>;
/**
 * `requiresUserInput` is what makes this state block. A detected state with false there lets
 * actions through.
 */
const SLIDER: CaptchaState = {
  detected: true,
  kind: 'behavioral',
  requiresUserInput: true,
  url: 'http://site/test',
  matches: [{ source: 'title', pattern: 'geetest', kind: 'behavioral', text: 'slider' }],
};

/** A session with one tab, whose operations only note that they ran. */
function startSession() {
  const tabs = startTabs();
  const { runtime } = tabs;
  const entry = tabs.open('s');
  const calls: string[] = [];
  const replace = (operations: Record<string, (...args: never[]) => unknown>) => Object.assign(runtime, operations);
  const note = (name: string) => async (tabId: string, url: unknown) => {
    calls.push([name, tabId, typeof url === 'string' ? url : ''].join(' ').trim());
    return { done: name };
  };
  for (const name of ['click', 'fillForm', 'navigate', 'observe', 'wait', 'drag', 'back'])
    replace({ [name]: note(name) });
  const ask = (action: string, params: object = {}, id = 's') =>
    runtime.handleRpc({ action, id, params }) as Promise<Fields>;
  return { ...tabs, entry, calls, replace, ask };
}

test('only the actions of the table can be reached', async () => {
  const { runtime, calls, ask } = startSession();
  // `constructor` and `__proto__` can be found on ordinary objects, so looking a name up on the
  // runtime would not be enough. `Click` shows that case counts.
  for (const action of [
    'stop',
    'constructor',
    '_prepare',
    'registerWorkbench',
    'handleRpc',
    '__proto__',
    '',
    'Click',
  ]) {
    await assert.rejects(ask(action), { code: 'UNKNOWN_ACTION' }, action);
  }
  // A request of null gets the same code as an unknown name, not a TypeError.
  await assert.rejects(runtime.handleRpc(null as never), { code: 'UNKNOWN_ACTION' });
  for (const action of RPC_ACTIONS) assert.equal(typeof runtime[action as 'click'], 'function', action);
  assert.deepEqual([calls, runtime.workbenches.size], [[], 1]);
});

test('an answer carries the new decision token, the effect and what stands in the way', async () => {
  const { runtime, entry, ask, replace } = startSession();
  // The request names tab `s#t9`, and the answer carries the decision token of `s`.
  const clicked = await ask('click', {}, 's#t9');
  assert.deepEqual(clicked, {
    done: 'click',
    __quorDecisionToken: runtime._browserDecisionToken('s'),
    effect: 'dom-structure',
  });
  assert.equal((await ask('fillForm')).effect, 'value-only');
  assert.equal((await ask('navigate')).effect, 'navigation');
  assert.equal('effect' in (await ask('wait')), false);
  // The click now clears the element map as a document update would, and that alone still counts
  // as a change of structure.
  replace({ click: () => entry.selectorMap.clear('dom.documentUpdated') ?? {} });
  assert.equal((await ask('click')).effect, 'dom-structure');
  // Here a new document is committed before the map is cleared, so the same click is reported as a
  // navigation. The effect follows from what happened, not just from the action's name.
  const load = () => runtime._commitDocumentState(entry, {}) ?? entry.selectorMap.clear('dom.documentUpdated') ?? {};
  replace({ click: load });
  assert.equal((await ask('click')).effect, 'navigation');
  // An array cannot carry the extra fields, so it comes back unchanged.
  replace({ click: () => [1] });
  assert.deepEqual(await ask('click'), [1]);

  entry.captchaState = { detected: true, kind: 'transcribable', requiresUserInput: false };
  assert.deepEqual((await ask('wait')).captchaState, entry.captchaState);
  // Asked for directly, the state is the answer itself, so it is not repeated in a `captchaState`
  // field.
  const state = await ask('captchaState');
  assert.deepEqual([state.kind, 'captchaState' in state], ['transcribable', false]);
  // The additions go into the answer and must not leak into the state that the entry keeps.
  assert.deepEqual(Object.keys(entry.captchaState), ['detected', 'kind', 'requiresUserInput']);
});

test("the user's takeover comes before a stale decision, and a stale decision before a test for a person", async () => {
  const { runtime, entry, calls, ask, replace } = startSession();
  // The token is taken before the element map is updated, and that update makes it out of date.
  const stale = { index: 1, _quorDecisionToken: runtime._browserDecisionToken('s') };
  entry.selectorMap.update([]);
  entry.captchaState = SLIDER;
  runtime.flagIntervention('s', { kind: 'tab', anchorTabId: 's', userTabId: 's#t1' });
  // The second takeover joins the first: the anchor stays `s`, while the user's tab moves on from
  // `s#t1` to `s#t2`.
  runtime.flagIntervention('s', { kind: 'tab', anchorTabId: 's#t1', userTabId: 's#t2' });
  const interventionMeta = { kind: 'tab', anchorTabId: 's', userTabId: 's#t2' };
  const held = { ok: false, blocked: 'human-intervention', interventionPending: true };
  assert.deepEqual(await ask('click', stale), { ...held, interventionMeta });
  // Reading is still allowed during a takeover, but the answer mentions it.
  assert.equal((await ask('observe')).interventionPending, true);
  assert.equal((await ask('liveState')).interventionPending, true);
  const acknowledged = await ask('acknowledgeIntervention');
  assert.deepEqual([acknowledged.acknowledged, acknowledged.interventionPending], [true, undefined]);
  // With the takeover acknowledged, the next obstacle shows. The same stale click is now rejected,
  // and without a token it gets as far as the test for a person.
  await assert.rejects(ask('click', stale), { code: 'STALE_ELEMENT_REFERENCE' });
  assert.equal((await ask('click')).blocked, 'human-verification');
  assert.deepEqual(calls, ['observe s']);

  // It begins while the action is under way.
  entry.captchaState = { detected: false };
  const takenOver = (host: ElectronBrowserRuntime) => {
    // Sets the flag directly and gives no details, so the expected answer is `held` without
    // `interventionMeta`. The thrown refusal has to come out as an ordinary answer.
    entry.interventionPending = true;
    host._assertNoSessionIntervention('s', 'navigate');
  };
  replace({ navigate: async () => takenOver(runtime) });
  assert.deepEqual(await ask('navigate'), held);
});

test('a test for a person holds the page back, and links and addresses lead out of it', async () => {
  const { entry, calls, ask, replace } = startSession();
  // The third value is the address a click should lead to, or null if the click is blocked.
  // `/home` is resolved against the page's address. Fragments, script links, new windows and
  // downloads do not take this tab to another page, so they stay blocked.
  const links: [href: string, attributes: object, leads: string | null][] = [
    ['/home', {}, 'http://site/home'],
    ['https://other.test/', { target: '_self' }, 'https://other.test/'],
    ['#help', {}, null],
    ['javascript:go()', {}, null],
    ['/home', { target: '_blank' }, null],
    ['/file', { download: '' }, null],
  ];
  entry.selectorMap.update([
    { index: 100, tag: 'div', attributes: {} } as never,
    ...links.map(([href, attributes], index) => ({ index, tag: 'A', attributes: { href, ...attributes } }) as never),
  ]);
  for (const [index, [href, attributes, url]] of links.entries()) {
    entry.captchaState = SLIDER;
    calls.length = 0;
    const answer = await ask('click', { index });
    const label = `${href} ${JSON.stringify(attributes)}`;
    // A link that leads out is followed as a navigation and then an observe. The click itself does
    // not reach the page, so `calls` has no `click` line.
    assert.deepEqual(calls, url ? [`navigate s ${url}`, 'observe s'] : [], label);
    assert.deepEqual(url ? answer.clicked : answer.blocked, url ? index : 'human-verification', label);
  }
  // Index 100 is a `div`, 200 is not in the map and the third click has only coordinates. None of
  // them names a link, so they are blocked.
  for (const params of [{ index: 100 }, { index: 200 }, { x: 1, y: 1 }]) {
    const { blocked, captchaState } = await ask('click', params);
    assert.deepEqual([blocked, captchaState], ['human-verification', SLIDER]);
  }
  assert.equal((await ask('drag')).blocked, 'human-verification');

  // Going back is allowed too. The observe that follows finds the test gone, and the answer must
  // carry this newer state.
  replace({ observe: async () => Object.assign(entry, { captchaState: { detected: false } }) && {} });
  const { done, captchaState } = await ask('back');
  assert.deepEqual([done, captchaState], ['back', { detected: false }]);
});

test('waiting for a person ends when nobody is needed any more, or when the time is up', async () => {
  const { runtime, entry, ask, replace } = startSession();
  const token = runtime._browserDecisionToken('s');
  assert.deepEqual((await ask('waitForCaptcha')).waited, false);
  entry.captchaState = SLIDER;
  const wait = { timeoutMs: 150, pollMs: 1 };
  // A failing poll does not end the wait. It runs until the 150 ms are up and reports `cleared:
  // false`.
  replace({ _pollCaptchaState: () => Promise.reject(new Error('the page is busy')) });
  const { waited, cleared } = await ask('waitForCaptcha', wait);
  assert.deepEqual([waited, cleared], [true, false]);
  // Something is still detected, but it no longer needs a person, and that is enough to end the
  // wait. The decision token stays the same as before.
  const code = { detected: true, kind: 'transcribable', requiresUserInput: false };
  replace({ _pollCaptchaState: async () => Object.assign(entry, { captchaState: code }) });
  const solved = await ask('waitForCaptcha', wait);
  assert.deepEqual([solved.cleared, solved.captcha, solved.__quorDecisionToken], [true, code, token]);

  // Nor does it outlive the turn or the tab.
  entry.captchaState = SLIDER;
  await runtime.beginControl('s', { controlId: 'one' });
  // The poll itself ends the turn, so the change falls in the middle of the wait. The case below
  // removes the tab in the same way, and the error code differs.
  replace({ _pollCaptchaState: () => runtime.endControl('s', { controlId: 'one' }) });
  await assert.rejects(ask('waitForCaptcha', { pollMs: 1 }), { code: 'BROWSER_STATE_CHANGED' });
  replace({ _pollCaptchaState: () => runtime.unregisterWorkbench('s') });
  await assert.rejects(ask('waitForCaptcha', { pollMs: 1 }), { code: 'WORKBENCH_RETIRED' });
});

test('what the agent had asked for does not start after its turn was ended', async (context) => {
  const { runtime, calls, replace } = startSession();
  const { send, limiter } = await startRpc(context, runtime);
  let finish!: (result: object) => void;
  // Resolves when the hover has really begun, and the hover then stays open until `finish` is
  // called. That keeps the session taken while the click arrives.
  const running = new Promise<void>((started) => {
    replace({
      hover: () => {
        started();
        return new Promise((resolve) => {
          finish = resolve;
        });
      },
    });
  });
  await runtime.beginControl('s', { controlId: 'one' });
  const first = send({ action: 'hover', id: 's' });
  await running;
  const second = send({ action: 'click', id: 's' });
  // The click must be in the queue before the turn ends. One that arrives afterwards is accepted,
  // as the last line shows.
  await until('the click waits', () => limiter.queue.length === 1);
  await send({ action: 'endControl', id: 's', params: { controlId: 'one' } });
  finish({});
  // The hover was already under way when the turn ended, so it may finish normally.
  assert.equal((await first).status, 200);
  assert.equal((await second).body.errorCode, 'BROWSER_STATE_CHANGED');
  assert.deepEqual(calls, []);
  assert.equal((await send({ action: 'click', id: 's' })).status, 200);
});
