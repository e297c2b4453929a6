/*
 * Sends screencast frames through the fake debugger channel of one tab and compares the
 * acknowledgements sent back, the counts in the events and the frames kept in the entry. The
 * screencast record is replaced between the phases, so each starts with an empty list and its own
 * limit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTabs } from '../fake-tabs.js';

test('a screencast keeps its first frames, and the page hears of all', async () => {
  const tabs = startTabs();
  const entry = tabs.open('s');
  const page = tabs.pages.get('s')!.debugger;
  await entry.client.attach();
  const frame = (sessionId: number | undefined, session?: string) =>
    page.say('Page.screencastFrame', { data: 'picture', metadata: { timestamp: 1 }, sessionId }, session);
  const acknowledged = () =>
    page.sent
      .filter(({ method }) => method === 'Page.screencastFrameAck')
      .map(({ params, sessionId }) => [(params as { sessionId: number }).sessionId, sessionId]);
  const counts = () =>
    tabs.events.filter(({ type }) => type === 'screencast.frame').map(({ payload }) => payload.frameCount);

  frame(1);
  assert.deepEqual([acknowledged(), counts()], [[], []], 'before it has begun');
  entry.screencast = { active: true, frames: [], maxFrames: 2, captureFrames: true };
  frame(0);
  // A frame without a number gets no acknowledgement but is kept and counted, while 0 above is
  // acknowledged like any other number.
  frame(undefined);
  frame(7, 'child');
  assert.deepEqual(acknowledged(), [
    [0, undefined],
    [7, 'child'],
  ]);
  // The third frame finds both places taken: it is still told, with the count staying at 2.
  assert.deepEqual(counts(), [1, 2, 2]);
  const { receivedAt, ...first } = entry.screencast.frames[0]!;
  assert.ok(receivedAt <= Date.now());
  assert.deepEqual(first, { frameSessionId: 0, metadata: { timestamp: 1 }, data: 'picture' });

  entry.screencast = { active: true, frames: [], maxFrames: 2000, captureFrames: false };
  for (let number = 0; number < 200; number++) frame(number);
  // The 2000 asked for are not granted.
  assert.equal(entry.screencast.frames.length, 120);
  assert.ok(!('data' in entry.screencast.frames[0]!));
  entry.watchdog.stop();
  assert.deepEqual([entry.screencast.active, entry.screencast.frames], [false, []]);
});
