/*
 * Checks the handler of the `quor-media` scheme without a running browser. `registerMediaProtocol`
 * gets a `handle` that keeps the handler, and `load` then calls it with ordinary requests. The
 * engine's own `fileResponse` is passed in, so types and ranges are worked out on real files.
 * Registration happens while the module loads, before a test can use the handler.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { fileResponse } from '../../../src/engine/chromium/partition/file-response.js';
import { registerMediaProtocol } from '../../../src/shell/files/media-protocol.js';

const root = realpathSync(mkdtempSync(join(tmpdir(), 'quor-media-')));
after(() => rmSync(root, { recursive: true }));

let handler: (request: Request) => Response | Promise<Response>;
registerMediaProtocol({
  fileResponse,
  handle: (scheme, handle) => {
    assert.equal(scheme, 'quor-media');
    handler = handle;
  },
});

async function load(address: string, headers: Record<string, string> = {}) {
  const response = await handler(new Request(address, { headers }));
  return { status: response.status, headers: response.headers, body: await response.text() };
}
/**
 * Slashes are encoded too, so the whole path is a single segment after the host: `/a b` becomes
 * `%2Fa%20b`.
 */
const urlOf = (path: string) => `quor-media://local/${encodeURIComponent(path)}`;

test('streams local media in parts', async () => {
  // The name holds a literal `%20`, which is sent as `%2520`. Decoding twice would turn it into a
  // space and miss the file.
  const path = join(root, 'a #1 ü%20.MP4');
  writeFileSync(path, '0123456789');
  const whole = await load(urlOf(path));
  assert.deepEqual([whole.status, whole.headers.get('content-type'), whole.body], [200, 'video/mp4', '0123456789']);
  // Both ends of a range count, so 4 to 6 is three bytes.
  const part = await load(urlOf(path), { range: 'bytes=4-6' });
  assert.deepEqual([part.status, part.headers.get('content-range'), part.body], [206, 'bytes 4-6/10', '456']);
});

test('refuses everything else alike', async () => {
  const at = (name: string) => join(root, name);
  mkdirSync(at('.ssh'));
  mkdirSync(at('folder.mp4'));
  for (const name of ['.ssh/a.mp4', 'a.png', 'b.txt']) writeFileSync(at(name), 'x');
  symlinkSync(at('b.txt'), at('a.mp4'));
  symlinkSync(at('.ssh/a.mp4'), at('secret.mp4'));
  // A folder, a file in `.ssh` and a link to that file answer just like a missing one, so the page
  // cannot tell that they exist.
  const missing = [urlOf(at('gone.mp4')), urlOf(at('folder.mp4')), urlOf(at('.ssh/a.mp4')), urlOf(at('secret.mp4'))];
  for (const address of [...missing, 'quor-media://local/%', 'quor-media://local/']) {
    const { status, body } = await load(address);
    assert.deepEqual([status, body], [404, 'Media not found'], address);
  }
  // `a.mp4` is a link to a text file; the type of its target decides, not the name of the link.
  for (const name of ['a.png', 'a.mp4']) {
    const { status, body } = await load(urlOf(at(name)));
    assert.deepEqual([status, body], [415, 'Unsupported media type'], name);
  }
});
