/*
 * Checks when an action may still run after the browser state has moved on. The first part takes a
 * decision token, makes one change and asks whether a given action is still accepted with it. The
 * second part deals with guards, functions that an action calls again later and that throw once
 * the turn they belong to is over. Both work on a runtime with fake tabs and call its internal
 * methods directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTabs } from '../fake-tabs.js';

/** Runs an action's check with a token from before the change; gives the facets that refuse it. */
function check(change: string, action: string, params: object = {}): string {
  // The callbacks below read these variables on every call, so assigning to them later changes
  // what the runtime sees.
  let [active, epoch] = ['s', 1];
  const { runtime, open } = startTabs({ resolveActiveTab: () => active, getViewEpoch: () => epoch });
  open('s#t1');
  const entry = open('s');
  entry.selectorMap.update([{ index: 5 } as never]);
  runtime.syncSessionTabs('s', { tabs: ['s', 's#t1'], active: 0 });
  // The token has to be taken after the setup and before the change; otherwise the setup itself
  // would count as a change, or the change would go unnoticed.
  const token = runtime._browserDecisionToken('s');
  const changes: Record<string, () => unknown> = {
    nothing: () => {},
    'a new observation': () => entry.selectorMap.update([{ index: 5 } as never]),
    'another document': () => runtime._commitDocumentState(entry, { id: 'frame' }),
    'another view': () => {
      epoch = 2;
      open('s');
      runtime.workbenches.get('s')!.selectorMap.update([]);
    },
    'another tab': () => {
      active = 's#t1';
      runtime.workbenches.get(active)!.selectorMap.update([]);
    },
    'a tab less': () => runtime.syncSessionTabs('s', { tabs: ['s'], active: 0 }),
    'no view': () => runtime.unregisterWorkbench('s'),
  };
  changes[change]!();
  try {
    runtime._assertDecisionToken('s', { ...params, _quorDecisionToken: token }, action);
    // An empty text means that the action was accepted.
    return '';
  } catch (error) {
    const { code, details } = error as { code: string; details: { stateChanges: string[]; reason: string } };
    assert.equal(details.stateChanges.join(','), details.reason);
    return `${code} ${details.reason}`;
  }
}

test('an action is refused exactly when what it relies on has changed since its decision', () => {
  const stale = 'STALE_ELEMENT_REFERENCE';
  const changed = 'BROWSER_STATE_CHANGED';
  // What matters is what an action relies on. After a new observation, a click by index is refused
  // while a click at x and y passes; an index inside `fields` or given as `sourceIndex` counts
  // too, and formSubmit is refused without one. With a tab less, closeTab is refused but sendKeys
  // passes.
  const cases: [change: string, action: string, params: object, refusal: string][] = [
    ['nothing', 'click', { index: 5 }, ''],
    ['a new observation', 'click', { index: 5 }, `${stale} selector-generation`],
    ['a new observation', 'fillForm', { fields: [{ index: 5 }] }, `${stale} selector-generation`],
    ['a new observation', 'drag', { sourceIndex: 1 }, `${stale} selector-generation`],
    ['a new observation', 'formSubmit', {}, `${stale} selector-generation`],
    ['a new observation', 'click', { x: 1, y: 2 }, ''],
    ['another document', 'wait', {}, ''],
    ['another document', 'navigate', {}, ''],
    ['another view', 'search', {}, ''],
    ['another view', 'settle', {}, `${changed} view-epoch`],
    ['another view', 'click', { index: 7 }, `${stale} view-epoch`],
    ['another tab', 'type', {}, `${changed} active-tab`],
    ['another tab', 'navigate', {}, ''],
    ['another tab', 'observe', {}, ''],
    ['another tab', 'acknowledgeIntervention', {}, ''],
    ['a tab less', 'sendKeys', {}, ''],
    ['a tab less', 'closeTab', { index: 1 }, `${changed} tab-list-generation`],
    ['no view', 'navigate', {}, `${changed} active-browser`],
    ['no view', 'screenshot', {}, ''],
  ];
  for (const [change, action, params, refusal] of cases) {
    assert.equal(check(change, action, params), refusal, `${change}, ${action} ${JSON.stringify(params)}`);
  }
});

test('a token that is none counts as changed, and the guard of an action ends with its turn', async () => {
  const { runtime, open } = startTabs();
  const entry = open('s');
  // A malformed token is not treated as a missing one: it refuses the action instead of skipping
  // the check.
  for (const token of ['text', [], { version: 2, sessionId: 's' }]) {
    const check = () => runtime._assertDecisionToken('s', { _quorDecisionToken: token }, 'click');
    assert.throws(check, { code: 'BROWSER_STATE_CHANGED' });
  }
  // Made before any turn begins, so no turn's end can stop it; it still passes at the end while
  // turn 'two' is running.
  const outsideTurn = runtime._entryActionLease(entry, {}, 'type');
  await runtime.beginControl('s', { controlId: 'one' });
  const guard = runtime._entryActionLease(entry, {}, 'type');
  // The same controlId continues the turn, so the guard made before this call stays valid.
  await runtime.beginControl('s', { controlId: 'one', toolName: 'next step' });
  guard();
  // The flag is set on another tab of session 's' and still stops a guard made for the tab 's'.
  runtime.flagIntervention('s#t1', { kind: 'tab' });
  assert.throws(guard, { code: 'HUMAN_INTERVENTION_PENDING' });
  // The end of a turn also clears the takeover, and the action must not go on all the same.
  await runtime.endControl('s', { controlId: 'one' });
  assert.throws(guard, { code: 'BROWSER_STATE_CHANGED' });
  // A new turn doesn't revive a guard from an earlier one.
  await runtime.beginControl('s', { controlId: 'two' });
  assert.throws(guard, { code: 'BROWSER_STATE_CHANGED' });
  outsideTurn();

  // Nor does an action go on whose guard comes only after its turn has ended.
  Object.assign(runtime, {
    // This click ends its own turn before it asks for a guard. The guard must therefore go by the
    // turn in which the request began, not by the state at the moment it is made, when no turn is
    // left.
    click: async () => {
      await runtime.endControl('s', { controlId: 'two' });
      runtime._entryActionLease(entry, {}, 'click')();
    },
  });
  await assert.rejects(runtime.handleRpc({ action: 'click', id: 's' }), { code: 'BROWSER_STATE_CHANGED' });
});
