/*
 * Tells a fake page's debugger the protocol events of made-up requests and compares the watchdog's
 * HAR log with values worked out by hand. With no browser involved, times, sizes and ids are
 * exact. The helpers request, respond and finish say the three events in the life of a request, at
 * 10, 10.25 and 10.5 seconds unless told otherwise. Bodies are the exception to this direct path:
 * they are asked for by a command, so a test that looks at a fetched one awaits settled first. The
 * tab, its page and the body to answer with are set up anew before each test.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { WorkbenchEntry } from '../../../src/browser-runtime/index.js';
import type { FakeDebugger } from '../cdp/fake-page.js';
import { startTabs } from '../fake-tabs.js';

const PAGE = 'https://shop.test/';
/**
 * Seconds since 1970, which make 2023-11-14T22:13:20Z, the start expected in the first test.
 */
const WALL_TIME = 1_700_000_000;

let entry: WorkbenchEntry;
let page: FakeDebugger;
let body: object;

beforeEach(async () => {
  const tabs = startTabs();
  entry = tabs.open('s');
  page = tabs.pages.get('s')!.debugger;
  body = { body: 'fifteen letters', base64Encoded: false };
  // The variable is read when the command comes in, so a test can put another body in place before
  // it finishes a request. Other commands get an empty answer, which is enough for attach below.
  page.respond = (method) => (method === 'Network.getResponseBody' ? body : {});
  await entry.client.attach();
});

const log = (mode?: string) => entry.watchdog.harSnapshot({ mode }).log;
const bodiesAskedFor = () => page.sent.filter(({ method }) => method === 'Network.getResponseBody').length;
/** The answers to commands have arrived. */
const settled = () => new Promise(setImmediate);

/**
 * The facts replace the defaults, except that those under request are merged one level deeper: a
 * test can give headers alone and keep the url and the method. For this, request has to stand
 * after the spread of facts.
 */
function request(
  requestId: string,
  url: string,
  facts: { type?: string; request?: object; [name: string]: unknown } = {},
) {
  page.say('Network.requestWillBeSent', {
    requestId,
    frameId: 'f1',
    type: 'Fetch',
    timestamp: 10,
    wallTime: WALL_TIME,
    ...facts,
    request: { url, method: 'GET', headers: {}, ...facts.request },
  });
}

function respond(requestId: string, response: object = {}) {
  page.say('Network.responseReceived', {
    requestId,
    timestamp: 10.25,
    response: { status: 200, headers: {}, mimeType: 'text/plain', ...response },
  });
}

const finish = (requestId: string, encodedDataLength = 5) =>
  page.say('Network.loadingFinished', { requestId, encodedDataLength, timestamp: 10.5 });

test('a request is written with its page, its times, its sizes and its body', async () => {
  request('1', PAGE, { type: 'Document', request: { headers: { Accept: '*/*' } } });
  const securityDetails = { protocol: 'TLS 1.3', subjectName: 'shop.test', issuer: 'CA', validFrom: 1, validTo: 2 };
  respond('1', {
    url: PAGE,
    protocol: 'h2',
    headers: { 'Content-Length': '200' },
    remoteIPAddress: '[2001:db8::1]',
    remotePort: 443,
    securityDetails: { ...securityDetails, sanList: ['shop.test'] },
  });
  // The loader bears the id of the document's request, and the frame is the one which that request
  // named. The lifecycle times are on the clock of the requests: 10.12 - 10 gives 120 ms and 10.45
  // - 10 gives 450 ms.
  page.say('Page.frameNavigated', { frame: { id: 'f1', loaderId: '1', url: PAGE, name: 'shop' } });
  page.say('Page.lifecycleEvent', { frameId: 'f1', name: 'DOMContentLoaded', timestamp: 10.12 });
  page.say('Page.lifecycleEvent', { frameId: 'f1', name: 'load', timestamp: 10.45 });
  finish('1', 123);
  await settled();
  const startedDateTime = '2023-11-14T22:13:20.000Z';
  // The numbers follow from the events: 10.5 - 10 is a time of 500 ms, split at 10.25 into 250 of
  // waiting and 250 of receiving. The compression of 77 is the declared length of 200 less the 123
  // bytes transferred. The address loses its brackets and the certificate its sanList.
  assert.deepEqual(log(), {
    version: '1.2',
    creator: { name: 'electron-browser-runtime', version: '0.1' },
    pages: [{ id: 'page@f1', title: 'shop', startedDateTime, pageTimings: { onContentLoad: 120, onLoad: 450 } }],
    entries: [
      {
        startedDateTime,
        time: 500,
        request: {
          method: 'GET',
          url: PAGE,
          httpVersion: 'HTTP/2.0',
          headers: [{ name: 'Accept', value: '*/*' }],
          queryString: [],
          cookies: [],
          headersSize: `GET ${PAGE} HTTP/1.1\r\nAccept: */*\r\n\r\n`.length,
          bodySize: 0,
          postData: null,
        },
        response: {
          status: 200,
          statusText: '',
          httpVersion: 'HTTP/2.0',
          headers: [{ name: 'Content-Length', value: '200' }],
          cookies: [],
          content: { size: 15, mimeType: 'text/plain', text: 'fifteen letters', compression: 77 },
          redirectURL: '',
          headersSize: 'Content-Length: 200\r\n\r\n'.length,
          bodySize: 123,
          _transferSize: 123,
        },
        cache: {},
        timings: { send: 0, wait: 250, receive: 250 },
        pageref: 'page@f1',
        _failed: false,
        _resourceType: 'Document',
        serverIPAddress: '2001:db8::1',
        _serverPort: 443,
        _securityDetails: securityDetails,
      },
    ],
  });
});

test('each hop of a redirected request has an entry of its own, and a failed one keeps what had come', () => {
  request('1', PAGE, { type: 'Document' });
  const redirectResponse = { status: 302, headers: { Location: '/new' }, encodedDataLength: 96 };
  // The same id with a redirectResponse ends the first hop and begins the second. The first took
  // 10.2 - 10, so 200 ms, and its size is the 96 of the redirect.
  request('1', `${PAGE}new`, { type: 'Document', redirectResponse, timestamp: 10.2 });
  respond('1');
  const hops = log().entries.map(({ time, request, response, _redirected }) => {
    return [request.url, response.status, response.redirectURL, response.bodySize, _redirected && time];
  });
  // The second hop has been answered but not finished, so its size is still -1, which in HAR
  // stands for unknown. The time is shown for a redirected hop alone.
  assert.deepEqual(hops, [
    [PAGE, 302, `${PAGE}new`, 96, 200],
    [`${PAGE}new`, 200, '', -1, undefined],
  ]);
  // The protocol gives both hops one request id, so a suffix keeps their keys apart.
  assert.deepEqual([...entry.watchdog.harEntries.keys()], ['1', '1:redirect-1']);
  // A frame of another site: nobody waits for its document any more, which ends all the same.
  page.say('Target.attachedToTarget', { sessionId: 'frame', targetInfo: { type: 'iframe', targetId: 'f1' } });
  // The end is told by the page although the frame now has a session, and it must still reach the
  // open entry: -1 becomes 300.
  finish('1', 300);
  assert.deepEqual(
    log().entries.map(({ response }) => response.bodySize),
    [96, 300],
  );

  // The body has 7 characters but 8 bytes, as ü takes two in UTF-8. The expected bodySize below is
  // 8.
  request('2', `${PAGE}api`, {
    request: { method: 'POST', headers: { 'content-type': 'application/json' }, postData: '{"ü":1}' },
  });
  respond('2', { status: 206, statusText: 'Partial Content' });
  page.say('Network.dataReceived', { requestId: '2', encodedDataLength: 16, data: 'sixteen letters!' });
  const facts = { errorText: 'net::ERR_FAILED', blockedReason: 'csp', canceled: true };
  // Ends the request at 10.4, hence 400 ms. The 16 bytes that came before stay, both as size and
  // as text.
  page.say('Network.loadingFailed', { requestId: '2', ...facts, timestamp: 10.4 });
  // The engine's error page.
  page.say('Network.dataReceived', { requestId: '2', dataLength: 1000, encodedDataLength: 0 });
  // Comes after the failure and must change nothing: taken at its word, it would make the time 500
  // and the size 1000.
  finish('2', 1000);
  const failed = log().entries[2]!;
  assert.deepEqual(failed.request.postData, { mimeType: 'application/json', text: '{"ü":1}' });
  assert.deepEqual(
    [failed.request.bodySize, failed.time, failed.response.status, failed.response.bodySize],
    [8, 400, 206, 16],
  );
  assert.equal(failed.response.content.text, 'sixteen letters!');
  assert.deepEqual(
    [failed._failed, failed._errorText, failed._blockedReason, failed._canceled],
    [true, 'net::ERR_FAILED', 'csp', true],
  );
});

test('only what travelled encrypted is written, and in the minimal mode only what comes from the site of its page', () => {
  request('1', PAGE, { type: 'Document' });
  request('2', `${PAGE}api`);
  request('3', 'https://cdn.test/script.js');
  request('4', `${PAGE}favicon.ico`);
  request('5', 'http://shop.test/');
  const urls = (mode?: string) => log(mode).entries.map(({ request }) => request.url);
  // The favicon is left out although it is encrypted and from the same host, and the last address
  // because it is plain http. The script from the other host is missing in the minimal mode alone.
  assert.deepEqual(urls(), [PAGE, `${PAGE}api`, 'https://cdn.test/script.js']);
  assert.deepEqual(urls('MINIMAL'), [PAGE, `${PAGE}api`]);
});

test('a page without end fills neither the memory nor the connection', async () => {
  const cap = entry.watchdog.maxHarBodyBytes;
  // Three bodies are over the limit in three ways: by the declared length, by the bytes
  // transferred, and by the unpacked size while just 5 bytes travelled. In each case this is known
  // before the body is asked for, so no command may go out.
  request('large', PAGE);
  respond('large', { headers: { 'content-length': String(cap + 1) } });
  finish('large');
  request('larger', PAGE);
  finish('larger', cap + 1);
  request('packed', PAGE);
  page.say('Network.dataReceived', { requestId: 'packed', dataLength: cap + 1, encodedDataLength: 5 });
  finish('packed');
  assert.equal(bodiesAskedFor(), 0);
  request('unpacked', PAGE);
  // Nothing announces this one, so it is fetched and measured afterwards. It has about half as
  // many characters as the limit, but at two bytes each it comes to cap + 2 bytes.
  body = { body: 'ü'.repeat(cap / 2 + 1), base64Encoded: false };
  finish('unpacked');
  await settled();
  const contents = log().entries.map(({ response }) => [response.content._truncated, response.content.text]);
  assert.deepEqual(contents, Array(4).fill([true, undefined]));

  for (let number = 0; number < 150; number++) request(`${number}`, PAGE);
  // This request has already been pushed out by later ones, so its answer and its end must not
  // fetch a body. The one command counted is that for 'unpacked'.
  respond('0', { status: 404 });
  finish('0');
  assert.equal(bodiesAskedFor(), 1);
  // Of the 150 the last hundred remain, 50 to 149, and the four requests from before are gone as
  // well.
  assert.deepEqual(
    [...entry.watchdog.harEntries.keys()],
    Array.from({ length: 100 }, (_, index) => `${index + 50}`),
  );
});
