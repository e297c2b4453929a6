/*
 * Drives Workers with a fake connection, a mocked clock and KnownFrames holding one page, and
 * notes the targets for which a command is posted. The steps move that page between two sites
 * while the worker's own site stays the same. The list grows over the whole test, so the expected
 * value of a step is everything posted since the start.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { KnownFrames, type RequestingPage } from '../../../../src/engine/chromium/partition/known-frames.js';
import { Workers } from '../../../../src/engine/chromium/partition/workers.js';
import type { Connection } from '../../../../src/engine/chromium/protocol/connection.js';

test('a service worker is ended once no page shows its site and none is on its way', async (context) => {
  // Enabled before Workers is made, so that a timer it sets runs on the mocked clock.
  mock.timers.enable({ apis: ['setInterval', 'Date'] });
  context.after(() => mock.timers.reset());
  const ended: string[] = [];
  const root = {
    on: () => {},
    send: async () => {},
    post: (_method: string, { targetId }: { targetId: string }) => void ended.push(targetId),
  };
  const frames = new KnownFrames();
  const page = { partition: {}, isLeaving: false };
  const workers = new Workers({ root } as unknown as Connection, frames, () => {});
  await workers.attach();
  workers.add({ targetId: 'worker', type: 'service_worker', url: 'https://site.test/worker.js' } as never);

  const [site, other] = ['https://site.test/', 'https://other.test/'];
  const steps: [because: string, shown: string, next: string, isLeaving: boolean, ended: string[]][] = [
    ['the site is shown', site, '', false, []],
    ['the page was told to go', other, '', true, []],
    ['the page is on its way', other, site, false, []],
    ['a document has just asked for another', other, '', false, []],
    ['the other site is in place', other, '', false, ['worker']],
  ];
  for (const [because, shown, next, isLeaving, expected] of steps) {
    frames.add('page', Object.assign(page, { isLeaving }) as unknown as RequestingPage, shown);
    frames.leaves('page', next);
    // A step lasts 30 seconds. The request to leave comes after 29 of them, so it is one second
    // old when the fourth step ends and 31 when the fifth does.
    mock.timers.tick(29_000);
    if (/asked/.test(because)) frames.asksToLeave();
    mock.timers.tick(1000);
    assert.deepEqual(ended, expected, because);
  }
});
