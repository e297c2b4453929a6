/*
 * Opens a window against a made-up Chromium that refuses to be narrower than 508 pixels, and asks
 * it for less. The object real holds the bounds that the pretended window has; orders to it change
 * them and are counted. With timers under the test's control, the window must settle on what was
 * asked for, without repeating the order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  HostWindow,
  type HostWindowParts,
  type WindowFacts,
} from '../../../../src/engine/chromium/host/host-window.js';
import type { Display } from '../../../../src/engine/contract.js';

test('a window that Chromium makes wider counts as what was asked for, and nobody asks again', async (t) => {
  // Only setTimeout is mocked; setImmediate stays real and lets pending promises go on between the
  // ticks.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const real = { left: 0, top: 0, width: 1008, height: 732, windowState: 'normal' };
  const screen = { left: 0, top: 0, width: 1280, height: 800, availLeft: 0, availTop: 0, availWidth: 1280 };
  const displays: Display[] = [];
  const facts: WindowFacts[] = [];
  let orders = 0;
  const session = {
    on: () => {},
    post: () => {},
    send: async () => ({ screenInfos: [{ ...screen, availHeight: 800, id: '1', isPrimary: true }] }),
  };
  const window = await HostWindow.open({
    root: {
      send: async () => ({ windowId: 1, bounds: { ...real } }),
      post: (_method: string, { bounds }: { bounds: object }) => {
        orders += 1;
        Object.assign(real, bounds);
        real.width = Math.max(real.width, 508);
      },
    },
    host: { session, targetId: '', ask: async () => ({ width: real.width - 8, height: real.height - 32 }) },
    isHeadless: false,
    setDisplays: (found: Display[]) => void displays.splice(0, 1, ...found),
  } as unknown as HostWindowParts);
  window.onSettled = (found) => void facts.push(found);
  // The window measures 1008 by 732 outside and 1000 by 700 inside, so its frame takes 8 and 32.
  // From a screen of 1280 by 800 that leaves 1272 by 768.
  assert.deepEqual(displays[0]?.workArea, { x: 0, y: 0, width: 1272, height: 768 }, 'the frame needs its room');

  const bounds = { x: 436, y: 72, width: 400, height: 624 };
  window.place(bounds, 'normal', true);
  // Counted right after placing, so any order given while the window settles makes the numbers
  // differ.
  const asked = orders;
  for (let turn = 0; turn < 20; turn++) {
    t.mock.timers.tick(250);
    await nextTurn();
  }
  assert.deepEqual(facts, [{ bounds, mode: 'normal', byUser: false }]);
  // 400 plus the frame is 408, and the window takes 508. Half of the extra 100 goes to the left,
  // 436 - 50 = 386, so the middle stays at 640.
  assert.deepEqual([real.left, real.width, orders], [386, 508, asked]);
});
