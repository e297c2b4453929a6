/*
 * Checks how fileResponse answers a path and a set of request headers: status, Content-Range,
 * length, type and body for whole and partial reads, then the streaming of a large file. Both
 * tests get their files from one helper that also registers the removal, so they share no state.
 * The second test looks through the descriptors of its own process in /proc, so those checks are
 * limited to Linux.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readlinkSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { fileResponse } from '../../../../src/engine/chromium/partition/file-response.js';

/**
 * The folder is new at each call, so files of the same name don't meet, and the hook on the test's
 * context removes it also after a failed assertion.
 */
function file(t: TestContext, name: string, content: string | Uint8Array): string {
  const folder = mkdtempSync(join(tmpdir(), 'file-response-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  writeFileSync(join(folder, name), content);
  return join(folder, name);
}

test('a file is answered whole or in the range that is asked for', async (t) => {
  const path = file(t, 'song.MP3', '0123456789');
  // Both ends are inclusive. Of ten bytes, 8-99 is cut to 8-9, and -3 counts from the end: 10 - 3
  // = 7. A start at the end gives 416, but a reversed, multiple or numberless range is ignored and
  // the whole file comes with 200.
  const cases: [range: string | null, status: number, body: string, contentRange: string | null][] = [
    [null, 200, '0123456789', null],
    ['bytes=0-', 206, '0123456789', 'bytes 0-9/10'],
    ['bytes=2-4', 206, '234', 'bytes 2-4/10'],
    ['bytes=8-99', 206, '89', 'bytes 8-9/10'],
    ['bytes=-3', 206, '789', 'bytes 7-9/10'],
    ['bytes=-99', 206, '0123456789', 'bytes 0-9/10'],
    ['bytes=10-', 416, 'Nothing in this range', 'bytes */10'],
    ['bytes=-0', 416, 'Nothing in this range', 'bytes */10'],
    ['bytes=4-2', 200, '0123456789', null],
    ['bytes=0-1,4-5', 200, '0123456789', null],
    ['bytes=-', 200, '0123456789', null],
  ];
  for (const [range, status, body, contentRange] of cases) {
    const response = await fileResponse(path, new Headers(range === null ? {} : { range }));
    assert.deepEqual([response.status, response.headers.get('content-range')], [status, contentRange], `${range}`);
    if (status !== 416) {
      assert.equal(response.headers.get('content-length'), String(body.length));
      assert.equal(response.headers.get('content-type'), 'audio/mpeg');
    }
    assert.equal(await response.text(), body);
  }
  const empty = await fileResponse(file(t, 'empty', ''), new Headers());
  assert.deepEqual([empty.status, await empty.text()], [200, '']);
  // Neither a path below a regular file nor a folder can be read as a file.
  for (const missing of [join(path, 'missing'), tmpdir()]) {
    assert.equal((await fileResponse(missing, new Headers())).status, 404);
  }
});

test('a large file is streamed, and closed when its reader stops or it is cut short', async (t) => {
  // 251 is prime, so the pattern doesn't line up with chunks whose size is a power of two, and a
  // lost or doubled chunk shows.
  const content = Uint8Array.from({ length: 1_000_000 }, (_, i) => i % 251);
  const path = file(t, 'film.mp4', content);
  const isOpen = () =>
    readdirSync('/proc/self/fd').some((fd) => {
      try {
        return readlinkSync(`/proc/self/fd/${fd}`) === path;
      } catch {
        // The listing's own descriptor has gone.
        return false;
      }
    });
  const whole = await fileResponse(path, new Headers({ range: 'bytes=5-' }));
  assert.deepEqual(new Uint8Array(await whole.arrayBuffer()), content.subarray(5));

  const reader = (await fileResponse(path, new Headers())).body!.getReader();
  // A first chunk shorter than the file proves that it isn't read in one go.
  assert.ok((await reader.read()).value!.length < content.length);
  if (process.platform === 'linux') assert.equal(isOpen(), true);
  await reader.cancel();
  if (process.platform === 'linux') assert.equal(isOpen(), false);

  const cut = (await fileResponse(path, new Headers())).body!.getReader();
  await cut.read();
  truncateSync(path, 10);
  // The bytes that the response counted on are gone, so the reader gets an error rather than an
  // early end that looks complete.
  await assert.rejects(cut.read(), /shorter/);
  if (process.platform === 'linux') assert.equal(isOpen(), false);
});
