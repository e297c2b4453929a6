/*
 * Checks with a mocked clock how granted downloads are tracked per page: settled() gives a promise
 * while some are outstanding and undefined when there are none.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ComingDownloads } from '../../../../src/engine/chromium/partition/coming-downloads.js';

test('a page waits for each of its own granted downloads until that is requested or has taken too long', async ({
  mock,
}) => {
  mock.timers.enable({ apis: ['setTimeout'] });
  const downloads = new ComingDownloads();
  const [page, other] = [{}, {}];
  const settled: string[] = [];
  downloads.granted(page, 'http://a/1#part');
  downloads.granted(page, 'http://a/2');
  downloads.granted(other, 'http://a/3');
  assert.equal(downloads.settled({}), undefined);
  downloads.settled(page)?.then(() => settled.push('page'));
  downloads.settled(other)?.then(() => settled.push('other'));
  downloads.requested('http://a/1');
  await Promise.resolve();
  assert.deepEqual(settled, []);
  downloads.requested('http://a/2');
  await Promise.resolve();
  assert.deepEqual(settled, ['page']);
  // The other page's download is never requested, so only the time limit can settle it.
  mock.timers.tick(10_000);
  await Promise.resolve();
  assert.deepEqual(settled, ['page', 'other']);
  assert.equal(downloads.settled(page), undefined);
});
