/*
 * Follows a session's control state from beginControl to endControl and compares the returned
 * snapshots with the events, notices and log lines that were gathered. Every test gets a fresh
 * runtime and empty lists, and no real page: the step that would draw in it is replaced, and some
 * tests hold it back or let it fail. Revisions tie the checks together, for each accepted change
 * takes the next number even if its event is never published.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { type ControlSnapshot, ElectronBrowserRuntime, type RuntimeEvent } from '../../../src/browser-runtime/index.js';

/** A promise that the test settles by hand. */
function deferred<Value>() {
  // The promise runs its executor at once, so both functions are set before they are returned; the
  // exclamation marks tell the type checker so.
  let resolve!: (value: Value) => void;
  let reject!: (error: Error) => void;
  const promise = new Promise<Value>((accept, refuse) => {
    resolve = accept;
    reject = refuse;
  });
  return { promise, resolve, reject };
}

let runtime: ElectronBrowserRuntime;
let activeTab: string;
/** The session's operating flag at each notice. */
let notices: string[];
let events: RuntimeEvent<'control.state'>[];
let log: string[];

beforeEach(() => {
  activeTab = 's#t1';
  notices = [];
  events = [];
  log = [];
  runtime = new ElectronBrowserRuntime({
    // Read anew at each call, so a test moves the session to another tab by assigning activeTab.
    resolveActiveTab: () => activeTab,
    onOperatingStateChange: (session, tab, active) => notices.push(`${session} ${tab} ${active}`),
    log: (line) => log.push(line),
  });
  runtime.eventBus.on('control.state', (event) => events.push(event));
  // Answers for the page without drawing: the result becomes the snapshot's visualReady.
  runtime._queueOperatingReconcile = async () => runtime._isControlActive('s');
});

const states = () => events.map(({ payload }) => `${payload.reason} ${payload.active} ${payload.revision}`);

function fieldsOf<Name extends string>(snapshot: ControlSnapshot | null, ...names: Name[]): unknown[] {
  return names.map((name) => snapshot?.[name]);
}

test('a press of the user while a turn ends does not hold back the next one', async () => {
  await runtime.beginControl('s', { controlId: 'turn' });
  // Not awaited yet, so that the press below falls into the time in which the end is still under
  // way.
  const ended = runtime.endControl('s', { controlId: 'turn' });
  runtime.flagIntervention('s', { kind: 'page' }); // The page still shows the turn.
  await ended;
  assert.equal(runtime._isInterventionPending('s'), false);
});

test('a turn begins, is refreshed for the next tool step, and ends once', async () => {
  // The input is put in order on the way: the tab id s#t1 leads to session s, the spaces around
  // the control id go, and the number 1 becomes a string.
  const begun = await runtime.beginControl('s#t1', { controlId: ' turn ', toolCallId: 1, initialUrl: 'http://a/' });
  assert.deepEqual(fieldsOf(begun, 'id', 'controlId', 'toolCallId', 'activeTabId'), ['s', 'turn', '1', 's#t1']);
  assert.deepEqual(fieldsOf(begun, 'accepted', 'started', 'updated', 'visualReady'), [true, true, false, true]);
  assert.equal(begun.eventId, events[0]!.id);

  // Gives the active tab an address, which a new tool step takes as its initialUrl when none is
  // passed.
  runtime.sessionTabs.set('s', { tabs: ['s#t1'], active: 0, tabMeta: { 's#t1': { url: 'http://b/' } } });
  // Without a toolCallId the step stays 1 and keeps the initialUrl it began with.
  const sameStep = await runtime.beginControl('s', { controlId: 'turn', targetUrl: 'http://c/' });
  assert.deepEqual(fieldsOf(sameStep, 'started', 'updated', 'toolCallId'), [false, true, '1']);
  assert.deepEqual(fieldsOf(sameStep, 'initialUrl', 'startedAt'), ['http://a/', begun.startedAt]);
  // A new toolCallId starts the step's addresses afresh: targetUrl falls back to null and
  // initialUrl comes from the tab. The turn's startedAt stays.
  const nextStep = await runtime.beginControl('s', { controlId: 'turn', toolCallId: '2' });
  assert.deepEqual(fieldsOf(nextStep, 'targetUrl', 'initialUrl', 'startedAt'), [null, 'http://b/', begun.startedAt]);

  // An end with a foreign id leaves the turn running and uses up no revision, so the real end
  // below is 4, after three begins.
  const other = await runtime.endControl('s', { controlId: 'another' });
  assert.deepEqual(fieldsOf(other, 'ended', 'stale', 'active', 'requestedControlId'), [false, true, true, 'another']);
  runtime.flagIntervention('s', { kind: 'tab' });
  const ended = await runtime.endControl('s', { controlId: 'turn', reason: 'done' });
  assert.deepEqual(fieldsOf(ended, 'ended', 'active', 'revision', 'eventId'), [true, false, 4, events.at(-1)!.id]);
  assert.equal(runtime._isInterventionPending('s'), false);
  assert.deepEqual(fieldsOf(await runtime.endControl('s', { force: true }), 'ended', 'idempotent'), [false, true]);
  // The id of an ended turn is spent: a late begin with it is refused and the revision stays 4.
  const late = await runtime.beginControl('s', { controlId: 'turn' });
  assert.deepEqual(fieldsOf(late, 'accepted', 'stale', 'revision'), [false, true, 4]);

  assert.deepEqual(states(), [
    'control-began true 1',
    'control-refreshed true 2',
    'control-refreshed true 3',
    'done false 4',
  ]);
  // Three accepted begins and one end make four notices; the refused and idempotent calls gave
  // none.
  assert.deepEqual(notices, [...Array(3).fill('s s#t1 true'), 's s#t1 false']);
});

test('a turn needs its id, and only the boolean true ends one without it', async () => {
  const refusal = { code: 'CONTROL_ID_REQUIRED' };
  for (const params of [undefined, [], { controlId: ' ' }]) {
    await assert.rejects(runtime.beginControl('s', params), refusal);
    await assert.rejects(runtime.endControl('s', params), refusal);
  }
  await assert.rejects(runtime.endControl('s', { force: 'true' }), refusal);
  // Forcing an end where nothing runs succeeds without a change, which leaves the revision at 0.
  const nothing = await runtime.endControl('s', { force: true });
  assert.deepEqual(fieldsOf(nothing, 'idempotent', 'requestedControlId', 'revision'), [true, null, 0]);
});

test('an end that overtakes a begin is the only one that is told', async () => {
  // Holds back the frame, so that begin and end are both waiting when it is let go.
  const frame = deferred<boolean>();
  runtime._queueOperatingReconcile = () => frame.promise;
  const beginning = runtime.beginControl('s', { controlId: 'turn' });
  // The flag turns before the page has answered, in both directions, without an await in between.
  assert.equal(runtime.isOperating('s'), true);
  const ending = runtime.endControl('s', { controlId: 'turn' });
  assert.equal(runtime.isOperating('s'), false);
  frame.resolve(true);
  assert.deepEqual(fieldsOf(await beginning, 'accepted', 'stale', 'active'), [false, true, false]);
  assert.equal((await ending).ended, true);
  // The begin took revision 1 but found its turn over when the frame came, so only the end's
  // revision 2 is published.
  assert.deepEqual(states(), ['control-ended false 2']);
});

test('a page that shows no frame changes nothing of the turn but that the user is not told of it', async () => {
  // Both the drawing and the clearing away fail. Neither failure reaches the caller; each leaves a
  // log line, and the begin is still accepted, though with no event.
  runtime._queueOperatingReconcile = () => Promise.reject(new Error('no page'));
  const begun = await runtime.beginControl('s', { controlId: 'turn' });
  assert.deepEqual(fieldsOf(begun, 'accepted', 'visualReady', 'eventId'), [true, false, null]);
  assert.equal((await runtime.endControl('s', { controlId: 'turn' })).ended, true);
  assert.deepEqual(states(), ['control-ended false 2']);
  assert.deepEqual(log, [
    'control visual reconcile failed for s: no page',
    'control visual cleanup failed for s: no page',
  ]);
});

test('a turn follows the active tab, and goes with its session while revisions go on', async () => {
  await runtime.beginControl('s', { controlId: 'turn' });
  const lease = runtime._controlStates.get('s');
  activeTab = 's#t2';
  const moved = runtime._refreshControlActiveTab('s');
  assert.deepEqual(fieldsOf(moved, 'activeTabId', 'revision', 'visualReady'), ['s#t2', 2, false]);
  // The move replaces the state object instead of changing it, so whoever holds the old one can
  // tell by identity that it is outdated.
  assert.notEqual(runtime._controlStates.get('s'), lease);
  // Lets the work that the refresh left running finish, so that the next call shows a settled tab
  // costs no further revision.
  await new Promise(setImmediate);
  assert.equal(runtime._refreshControlActiveTab('s').revision, 2);

  runtime.flagIntervention('s', { kind: 'tab' });
  // Returns the state as it was before deletion, active at revision 2; the session's state
  // afterwards is empty and stands at 3.
  assert.deepEqual(fieldsOf(runtime._deleteControlState('s'), 'active', 'revision'), [true, 2]);
  assert.deepEqual(fieldsOf(runtime.controlState('s'), 'active', 'controlId', 'revision'), [false, null, 3]);
  assert.equal(runtime._isInterventionPending('s'), false);
  assert.deepEqual(states(), ['control-began true 1', 'active-tab-changed true 2', 'session-deleted false 3']);
});
