/*
 * Checks how TypedEmitter delivers events when listeners change the list, cancel the event or
 * throw. The first two tests run in this thread and compare the order of calls or the state of the
 * events. The last needs a thread of its own, because an uncaught error ends the thread it occurs
 * in.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import { Worker } from 'node:worker_threads';
import { createCancellableEvent, createEvent, TypedEmitter } from '../../../../src/engine/chromium/protocol/emitter.js';
import type { EngineEvent } from '../../../../src/engine/contract.js';

interface Events {
  ping: [event: EngineEvent, text: string];
  close: [event: EngineEvent];
}

test('listeners can come and go during a delivery', () => {
  const source = new TypedEmitter<Events>();
  const calls: string[] = [];
  const removed = () => calls.push('removed');
  const late = () => calls.push('late');
  // For "a" this listener runs first and has already left the list when it emits again, so it does
  // not recur. The nested delivery reaches the text listener and then the new one: "nested",
  // "late". Back in the outer delivery the removed listener is passed over, and the one added
  // meanwhile is not called: just "a" follows.
  source.once('ping', (_event, text) => {
    calls.push(`once ${text}`);
    source.removeListener('ping', removed).on('ping', late);
    if (text === 'a') source.emit('ping', createEvent(), 'nested');
  });
  source.on('ping', removed);
  source.on('ping', (_event, text) => calls.push(text));
  source.emit('ping', createEvent(), 'a');
  assert.deepEqual(calls, ['once a', 'nested', 'late', 'a']);
  // The second removal finds nothing and must leave the other listener in place.
  source.removeListener('ping', late).removeListener('ping', late);
  source.emit('ping', createEvent(), 'b');
  assert.deepEqual(calls.slice(4), ['b']);
  assert.equal(source.listenerCount('ping'), 1);
});

test('only an event that can be cancelled is cancelled', () => {
  const source = new TypedEmitter<Events>();
  source.on('close', (event) => event.preventDefault());
  const [plain, cancellable] = [createEvent({ url: 'a' }), createCancellableEvent({ url: 'b' })];
  source.emit('close', plain);
  source.emit('close', cancellable);
  assert.deepEqual([plain.defaultPrevented, cancellable.defaultPrevented], [false, true]);
  assert.deepEqual([plain.url, cancellable.url], ['a', 'b']);
});

test('an error of a listener is uncaught, but the emitting code and the other listeners go on', async () => {
  const worker = new Worker(
    `(async () => {
      const { TypedEmitter, createEvent } = await import(${JSON.stringify(new URL('../../../../src/engine/chromium/protocol/emitter.js', import.meta.url).href)});
      const source = new TypedEmitter();
      const { parentPort } = require('node:worker_threads');
      source.on('close', () => { throw new Error('from the listener'); });
      source.on('close', () => parentPort.postMessage('second listener'));
      try { source.emit('close', createEvent()); parentPort.postMessage('state whole'); } catch { parentPort.postMessage('caught'); }
      setTimeout(() => parentPort.postMessage('survived'), 5000);
    })()`,
    { eval: true },
  );
  const messages: unknown[] = [];
  worker.on('message', (message) => messages.push(message));
  // Listened for before the error is awaited, so that the exit can't slip by in between.
  const ended = new Promise((resolve) => worker.once('exit', resolve));
  const [error] = await once(worker, 'error');
  await ended;
  assert.equal(error.message, 'from the listener');
  // "survived" is missing because the error ends the thread long before its five seconds are up;
  // "caught" is missing because emit itself does not throw.
  assert.deepEqual(messages, ['second listener', 'state whole']);
});
