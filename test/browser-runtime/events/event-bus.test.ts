/*
 * Checks the event bus from the outside: what its handlers hear, what its history keeps, and that
 * a throwing callback does not break publishing. Each test makes its own bus and passes in the
 * callback that it wants to fail or to watch. The last test covers the check on the table of event
 * names.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BrowserRuntimeEventBus } from '../../../src/browser-runtime/events/event-bus.js';
import { _checkEventNamesDontOverlap, EVENT_TYPES } from '../../../src/browser-runtime/events/event-types.js';

test('a payload that can not be sanitised leaves no trace', () => {
  const bus = new BrowserRuntimeEventBus({
    sanitize: (type, payload) => {
      if (type === 'secret') throw new Error('unreadable');
      return { ...payload, seen: true };
    },
  });
  const heard: object[] = [];
  // Listens to the failing type, to show that a handler gets the replacement as well and not the
  // raw payload.
  bus.on('secret', ({ payload }) => heard.push(payload));
  const event = bus.emit('secret', { password: 'hunter2' });
  assert.deepEqual(event.payload, { redacted: true, reason: 'event-sanitization-failed' });
  assert.deepEqual(heard, [event.payload]);
  // A limit of 0 returns the whole history, so the search covers every event kept so far.
  assert.doesNotMatch(JSON.stringify(bus.getHistory(0)), /hunter2/);
  assert.deepEqual(bus.emit('plain').payload, { seen: true });
  assert.match(event.id, /^[0-9a-z]+-[0-9a-z]{0,6}$/);
});

test('the history is bounded, and holds only what is to be retained', () => {
  const bus = new BrowserRuntimeEventBus({
    retain: (type) => {
      // A decision that throws counts as a no: the event still reaches its handlers but is not
      // kept.
      if (type === 'undecided') throw new Error('no idea');
      return type !== EVENT_TYPES.CDP_MESSAGE;
    },
  });
  const heard: string[] = [];
  for (const type of ['undecided', EVENT_TYPES.CDP_MESSAGE]) bus.on(type, (event) => heard.push(event.type));
  // Publishes 501 events, 0 to 500. The history holds 500, so the first one falls out and the
  // oldest count left is 1.
  for (let count = 0; count <= 500; count++) bus.emit('counted', { count });
  bus.emit('undecided');
  bus.emit(EVENT_TYPES.CDP_MESSAGE, { id: 'a', method: 'Page.loadEventFired', params: { timestamp: 1 } });
  assert.deepEqual(heard, ['undecided', 'cdp.message']);
  const counts = (limit?: unknown) => bus.getHistory(limit).map(({ payload }) => payload.count);
  assert.equal(counts().length, 100);
  assert.deepEqual(counts(2), [499, 500]);
  // Zero, a negative number, a word and a number above the size all give everything; only a
  // missing limit means 100.
  for (const all of [0, -1, 'many', 1000]) assert.equal(counts(all).length, 500, String(all));
  assert.equal(counts(0)[0], 1);
});

test('handlers run in order, can publish and leave, and can not disturb each other', () => {
  const logged: string[] = [];
  const bus = new BrowserRuntimeEventBus({ log: (line) => logged.push(line) });
  const heard: string[] = [];
  const twice = () => heard.push('twice');
  bus.on('outer', () => {
    // The constant is assigned further down. That works because this handler first runs when the
    // event is emitted, after the assignment.
    stop();
    bus.emit('inner');
    throw new Error('a fault of the observer');
  });
  bus.on('outer', twice);
  const stop = bus.on('outer', twice);
  bus.on('outer', () => heard.push('last'));
  bus.on('inner', () => heard.push('inner'));
  bus.emit('outer');
  // The inner event is delivered in full before the outer delivery goes on. The handler removed
  // meanwhile is still called this once, hence two entries of the same word.
  assert.deepEqual(heard, ['inner', 'twice', 'twice', 'last'], 'the delivery under way keeps its handlers');
  // The outer event stands first, so an event enters the history before its handlers run.
  assert.deepEqual(
    bus.getHistory().map(({ type }) => type),
    ['outer', 'inner'],
  );
  assert.match(
    logged.join(),
    /^\[browser-runtime\] A handler of "outer" failed: Error: a fault of the observer\n {4}at /,
  );
  // Calling it again does no harm, and neither registration of the shared function is left
  // afterwards.
  stop();
  bus.emit('outer');
  assert.deepEqual(heard.slice(4), ['inner', 'last']);
});

test('event names that repeat or hold one another are refused', () => {
  // Adding or removing an event name means changing this number too.
  assert.equal(Object.keys(EVENT_TYPES).length, 49);
  assert.throws(() => _checkEventNamesDontOverlap({ A: 'tab.created', B: 'tab.created' }), {
    message: 'Duplicate event name "tab.created" in EVENT_TYPES',
  });
  assert.throws(() => _checkEventNamesDontOverlap({ ...EVENT_TYPES, MORE: 'my.tab.created.twice' }), {
    message:
      'Event name "tab.created" is a substring of "my.tab.created.twice"; event names must be unique to keep grep/sed refactoring safe',
  });
});
