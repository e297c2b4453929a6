/*
 * Checks the relay of a backend's output to the log and the environment a backend starts with. The
 * relay tests write to a PassThrough where a process would have its pipe, and choose when each
 * piece arrives. The environment test compares the whole object, so an extra variable would fail
 * it too.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { PassThrough } from 'node:stream';
import test from 'node:test';
import { backendEnvironment, relayOutput } from '../../../src/shell/backend/child.js';

test('a secret that the pipe cuts in two is still hidden, and the last words need no line end', async () => {
  const stream = new PassThrough();
  const chunks: string[] = [];
  relayOutput(stream, ['s3cr3t-token'], (text) => chunks.push(text));
  const text = 'listening, token s3cr3t-token\nZoë says\nbye';
  const bytes = Buffer.from(text);
  // The first cut falls after `s3` inside the token, the second between the two bytes of `ë`, so
  // neither is whole in one chunk.
  const cuts = [0, bytes.indexOf('cr3t'), bytes.indexOf('ë') + 1, bytes.length];
  for (const [index, end] of cuts.slice(1).entries()) {
    stream.write(bytes.subarray(cuts[index], end));
    await new Promise(setImmediate);
  }
  stream.end();
  await once(stream, 'close');
  assert.equal(chunks.join(''), text.replace('s3cr3t-token', '[REDACTED_TOKEN]'));
});

test('a line that stays unfinished is logged before it ends', async () => {
  const stream = new PassThrough();
  const logged = new Promise<string>((resolve) => relayOutput(stream, [], resolve));
  stream.write('Password? ');
  // The pause does not keep a process alive by itself.
  const alive = setInterval(() => {}, 1000);
  // No line end was written and the stream is still open, so a pause alone must have released the
  // text.
  assert.equal(await logged, 'Password? ');
  clearInterval(alive);
});

test('nothing inherited or brought along by a candidate redirects the backend', () => {
  const own = {
    home: '/home/q',
    cwd: '/work',
    webDist: '/ui',
    token: 't',
    verifyKey: 'k',
    runtime: { url: 'http://127.0.0.1:1/rpc', token: 'r' },
  };
  // The candidate's PYTHONPATH replaces the inherited one and LANG passes through, while the
  // shell's own settings win over both sources, as with QUOR_WEB_DIST.
  const env = backendEnvironment(
    { QUOR_HOME: '/old', TERMINAL_CWD: '/old', PYTHONPATH: '/old', LANG: 'C' },
    { PYTHONPATH: '/src', QUOR_WEB_DIST: '/old' },
    own,
  );
  assert.deepEqual(env, {
    QUOR_HOME: '/home/q',
    TERMINAL_CWD: '/work',
    PYTHONPATH: '/src',
    LANG: 'C',
    QUOR_WEB_DIST: '/ui',
    QUOR_DESKTOP_SESSION_TOKEN: 't',
    QUOR_DESKTOP_DIAGNOSTIC_VERIFY_KEY: 'k',
    QUOR_BROWSER_RUNTIME: 'electron',
    ELECTRON_BROWSER_RUNTIME_URL: 'http://127.0.0.1:1/rpc',
    ELECTRON_BROWSER_RUNTIME_TOKEN: 'r',
  });
});
