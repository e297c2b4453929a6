/*
 * Runs `fetchJson` and the status check against real HTTP servers on the loopback address. `serve`
 * starts one server for a test, records each request once its body has arrived, then lets the
 * test's callback answer. The tests follow a call from the headers it sends, through the reading
 * of the answer, to the limits on time and size. Signed calls and the joining of paths to the
 * backend's address come last.
 */
import assert from 'node:assert/strict';
import { generateKeyPairSync } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import test, { type TestContext } from 'node:test';
import { type FetchJsonOptions, fetchJson } from '../../../src/shell/backend/json-client.js';
import { waitForQuor } from '../../../src/shell/backend/readiness.js';
import { backendUrl } from '../../../src/shell/backend/supervisor.js';
import { resolveTimeoutMs } from '../../../src/shell/backend/timeout.js';

interface Seen {
  method: string | undefined;
  path: string | undefined;
  /**
   * Names and values alternate in one flat list, in the order and spelling in which they were
   * sent.
   */
  headers: string[];
  body: string;
}

async function serve(t: TestContext, answer: (request: IncomingMessage, response: ServerResponse) => void) {
  const seen: Seen[] = [];
  const server = createServer(async (request, response) => {
    let body = '';
    // The body is read to its end before `answer` runs, so the entry in `seen` is complete by the
    // time the client has its reply.
    for await (const chunk of request) body += chunk;
    seen.push({ method: request.method, path: request.url, headers: request.rawHeaders, body });
    answer(request, response);
  });
  // Port 0 lets the system pick a free port, which the returned address then names.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  // Some tests leave a request unanswered or an answer unfinished, and `close` alone would wait
  // for those connections.
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  return { seen, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

test('requests carry the token and exactly the body that was given', async (t) => {
  const { seen, url } = await serve(t, (_request, response) => response.end('{"ok":true}'));
  // A `null` body is still a body and goes out as four bytes, even with GET, while a missing one
  // sends nothing. The length counts bytes: the JSON for `Zoë` has 14 characters but 15 bytes.
  const cases: [options: FetchJsonOptions, method: string, body: string, length: string | undefined][] = [
    [{}, 'GET', '', undefined],
    [{ method: 'post' }, 'POST', '', undefined],
    [{ method: 'GET', body: null }, 'GET', 'null', '4'],
    [{ method: 'PUT', body: { name: 'Zoë' } }, 'PUT', '{"name":"Zoë"}', '15'],
  ];
  for (const [options, method, body, length] of cases) {
    assert.deepEqual(await fetchJson(`${url}/api/x?y=1`, 'secret', options), { ok: true });
    // Taking the entry out leaves the list empty for the next case.
    const request = seen.pop()!;
    const headers = Object.fromEntries(
      request.headers.flatMap((name, index) => (index % 2 ? [] : [[name.toLowerCase(), request.headers[index + 1]]])),
    );
    assert.deepEqual([request.method, request.path, request.body], [method, '/api/x?y=1', body]);
    assert.deepEqual(request.headers.slice(0, 4), [
      'Content-Type',
      'application/json',
      'X-Quor-Session-Token',
      'secret',
    ]);
    // A body must come with its length and never chunked; without a body neither header may
    // appear.
    assert.deepEqual([headers['content-length'], headers['transfer-encoding']], [length, undefined], method);
  }
});

test('every answer is a document, null, or an error that says what came', async (t) => {
  // Several answers contradict themselves on purpose. `/empty` claims HTML but has no body and
  // must give null. `/page` claims JSON but holds a page after a leading space, and `/typed` is
  // valid JSON declared as HTML; both must count as HTML.
  const answers: Record<string, [status: number, type: string, body: string]> = {
    '/empty': [204, 'text/html', ''],
    '/moved': [302, 'application/json', '{"there":1}'],
    '/missing': [404, 'text/plain', 'no such thing'],
    '/silent': [500, 'application/json', ''],
    '/page': [200, 'application/json', ' <!DOCTYPE html><title>x</title>'],
    '/typed': [200, 'text/html; charset=utf-8', '{}'],
    '/broken': [200, 'application/json', `{${'x'.repeat(300)}`],
    '/echo': [400, 'text/plain', 'your token was secret-token'],
  };
  const { url } = await serve(t, (request, response) => {
    const [status, type, body] = answers[request.url ?? '']!;
    // Each answer names `/missing` as its location, so a client that followed the redirect of
    // `/moved` would end in a 404 and not get its document.
    response.writeHead(status, { 'content-type': type, location: '/missing' }).end(body);
  });
  assert.equal(await fetchJson(`${url}/empty`, 't'), null);
  assert.deepEqual(await fetchJson(`${url}/moved`, 't'), { there: 1 });
  const html = (path: string) =>
    `Expected JSON from ${url}${path} but got HTML (status 200). The endpoint is likely missing on the Quor backend.`;
  // An empty error body is replaced by the standard text for the status. Broken JSON is quoted up
  // to 200 characters, here the brace and 199 of the 300 letters. The token is masked even when
  // the server itself sends it back.
  const failures: [path: string, message: string][] = [
    ['/missing', '404: no such thing'],
    ['/silent', '500: Internal Server Error'],
    ['/page', html('/page')],
    ['/typed', html('/typed')],
    ['/broken', `Invalid JSON from ${url}/broken (status 200): {${'x'.repeat(199)}`],
    ['/echo', '400: your token was [REDACTED_TOKEN]'],
  ];
  for (const [path, message] of failures) await assert.rejects(fetchJson(url + path, 'secret-token'), { message });
  await assert.rejects(fetchJson(`${url}/missing`, 't'), { statusCode: 404 });
  await assert.rejects(fetchJson('ftp://127.0.0.1/x', 't'), { message: 'Unsupported Quor backend URL protocol: ftp:' });
  await assert.rejects(fetchJson('nonsense', 't'), { code: 'ERR_INVALID_URL' });
});

test('only silence ends a slow answer', async (t) => {
  // Long beside the pauses, which a busy machine draws out.
  const LIMIT = 1000;
  // `/drip` sends a space about every 20 ms for 1200 ms. The whole answer takes longer than the
  // limit of 1000 ms, but no gap comes near it. JSON allows leading spaces, so the result still
  // parses.
  const { url } = await serve(t, async (request, response) => {
    if (request.url === '/hang') return;
    const started = performance.now();
    while (performance.now() - started < 1.2 * LIMIT) {
      response.write(' ');
      await new Promise((resolve) => setTimeout(resolve, LIMIT / 50));
    }
    response.end('[1,2]');
  });
  assert.deepEqual(await fetchJson(`${url}/drip`, 't', { timeoutMs: LIMIT }), [1, 2]);
  await assert.rejects(fetchJson(`${url}/hang`, 't', { timeoutMs: '100' }), {
    message: 'Timed out connecting to Quor backend after 100ms',
  });
  // Numeric text is accepted and fractions are rounded. Zero, negative, empty and infinite values
  // give the default, because none of them is a usable limit.
  const limits: [asked: unknown, expected: number][] = [
    [undefined, 15_000],
    [0, 15_000],
    [-25, 15_000],
    ['', 15_000],
    ['2750', 2750],
    [2750.4, 2750],
    [Number.POSITIVE_INFINITY, 15_000],
  ];
  for (const [asked, expected] of limits) assert.equal(resolveTimeoutMs(asked), expected);
  // A fallback of 0 is no usable limit either, so the built-in 15 seconds apply.
  assert.equal(resolveTimeoutMs(undefined, 0), 15_000);
});

test('an answer without end is broken off, also that of the status check', async (t) => {
  const { url } = await serve(t, (request, response) => {
    // Declares 600,000,000 bytes but sends a single one, so the refusal can only come from the
    // declared length.
    if (request.url === '/huge') return response.writeHead(200, { 'content-length': 600_000_000 }).write('"');
    // Writes until the buffer is full and goes on when it has drained, so the answer never ends
    // yet does not pile up in memory.
    const go = () => {
      while (response.write(Buffer.alloc(65_536, ' ')));
      response.once('drain', go);
    };
    go();
  });
  const message = 'Quor backend answered with more than 200000 bytes';
  // Three blocks of 65,536 bytes make 196,608, so the fourth crosses the limit of 200,000.
  await assert.rejects(fetchJson(url, 't', { maxBytes: 200_000 }), { message });
  await assert.rejects(fetchJson(`${url}/huge`, 't'), /more than 268435456 bytes/);
  // The signal is never aborted, so the size alone ends the check, at a lower limit than the
  // default for `fetchJson`.
  await assert.rejects(waitForQuor(url, 't', new AbortController().signal, 0), /answered with more than 1048576 bytes/);
});

test('a signed call proves itself, and is refused outside the private paths before anything is sent', async (t) => {
  const { seen, url } = await serve(t, (_request, response) => response.end());
  const diagnosticSigningKey = generateKeyPairSync('ed25519').privateKey;
  const path = '/api/support/diagnostics/internal/x';
  await fetchJson(url + path, 't', { diagnosticSigningKey, method: 'POST', body: {} });
  // The proof has to be the first header of the request.
  assert.equal(seen[0]?.headers[0], 'X-Quor-Diagnostic-Request-Proof');
  assert.match(seen[0]?.headers[1] ?? '', /^v2\./);
  await assert.rejects(fetchJson(`${url}/api/x`, 't', { diagnosticSigningKey }), /target is invalid/);
  // The count is still one, so the refused call never reached the server.
  assert.equal(seen.length, 1);
});

test('the page cannot lead a call away from the backend', () => {
  const base = 'http://127.0.0.1:9120';
  assert.equal(backendUrl(base, '/api/x?y=//z'), `${base}/api/x?y=//z`);
  assert.equal(new URL(backendUrl(base, '\\@evil/x')).host, '127.0.0.1:9120');
  for (const path of ['@evil/x', ':pw@evil/x', '1/x', '.evil.example/x', 0]) {
    assert.throws(() => backendUrl(base, path), /^Error: Not a path on the Quor backend$/, String(path));
  }
});
