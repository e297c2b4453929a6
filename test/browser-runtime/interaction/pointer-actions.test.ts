/*
 * Checks the order in which the runtime tries its ways to scroll when the browser refuses a
 * command. A fake debugger channel answers and records the commands, so the last one sent shows
 * the way taken.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTabs } from '../fake-tabs.js';

test('a scroll takes the next way when one fails, each in its own measure', async () => {
  const { runtime, pages, open } = startTabs();
  const { selectorMap } = open('s');
  const { debugger: channel } = pages.get('s')!;
  const refused = new Set<string>();
  channel.respond = (method) => {
    if (method === 'Page.getLayoutMetrics') return { cssLayoutViewport: { clientWidth: 1000, clientHeight: 700 } };
    if (!refused.has(method)) return {};
    // The refusal waits for a microtask so that the command can be listed in sent first.
    queueMicrotask(() => channel.sent.at(-1)!.refuse('refused'));
    return undefined;
  };
  // All three aim at the middle of the 1000 by 700 viewport. A gesture's distance has the opposite
  // sign of a wheel's delta: -240 becomes 240.
  const expected = [
    ['mouseWheel', 'Input.dispatchMouseEvent', { type: 'mouseWheel', x: 500, y: 350, deltaX: 12, deltaY: -240 }],
    ['synthesizeScrollGesture', 'Input.synthesizeScrollGesture', { x: 500, y: 350, xDistance: -12, yDistance: 240 }],
    ['javascript', 'Runtime.evaluate', { expression: 'window.scrollBy(12, -240)', returnByValue: true }],
  ] as const;
  // Each round refuses its command from then on, which pushes the next round one way further.
  for (const [method, command, params] of expected) {
    const result = await runtime.mouse('s', { operation: 'wheel', deltaX: 12, deltaY: -240 });
    assert.deepEqual(result, { method });
    const last = channel.sent.at(-1)!;
    const { timeout: _limit, ...sent } = last.params as Record<string, unknown>;
    assert.deepEqual([last.method, sent, selectorMap.reason], [command, params, 'scroll']);
    refused.add(command);
  }
});
