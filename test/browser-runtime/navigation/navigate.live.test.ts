/*
 * Navigates a real browser through pages that redirect, fail, hang, download or bring their
 * content late, and checks what the actions report about it. The site's handlers decide when and
 * how each request is answered, and its list of requests tells a test when a navigation is really
 * under way. Most outcomes are read from the body of an answer, with either a result or an error
 * code in it. The tests up to the failed navigations share the session s, in which the page left
 * by one navigation is the starting point of the next; later tests mostly open their own.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type Site, startSite } from '../../harness/site.js';
import { until } from '../../harness/until.js';
import { type Agent, startAgent } from '../agent.js';

let agent: Agent;
let site: Site;
let secure: Site;
/** Answers what the server holds back. */
let release = () => {};

const html = { 'Content-Type': 'text/html' };
/**
 * The request for the list starts 100 ms after the script has run and is answered 800 ms later. In
 * the first gap the network is quiet although the page is not finished, so a short idle time could
 * end the wait too soon.
 */
const LATE = `<ul></ul><script>
  setTimeout(() => fetch('/list').then((answer) => answer.text()).then((text) => { document.querySelector('ul').innerHTML = text }), 100);
</script>`;

before(async () => {
  // A handler that never ends its response keeps the request open: /silent sends nothing at all,
  // /endless sends a head and some text. /cut promises 99 bytes and breaks off after a few.
  site = await startSite({
    '/redirect': (_request, response) => response.writeHead(302, { Location: '/target' }).end(),
    '/script': `<script>location.replace('/target')</script>`,
    '/empty': (_request, response) => response.writeHead(204).end(),
    '/file': (_request, response) => response.writeHead(200, { 'Content-Disposition': 'attachment' }).end('file'),
    '/missing': (_request, response) => response.writeHead(404, html).end('<h1>Not here</h1>'),
    '/broken': (_request, response) => response.writeHead(503, html).end('<h1>Broken</h1>'),
    '/missing-empty': (_request, response) => response.writeHead(404).end(),
    '/endless': (_request, response) => void response.writeHead(200, html).write('<p>Here</p>'),
    '/silent': () => {},
    '/late': LATE,
    '/list': (_request, response) => void setTimeout(() => response.end('<li>One</li>'), 800),
    '/poll': `<p>Usable</p><script>fetch('/silent')</script>`,
    '/framed-poll': `<iframe src="/poll"></iframe>`,
    '/leaver': `<script>fetch('/held').then(() => { location.href = '/target' })</script>`,
    '/held': (_request, response) => {
      // The answer to /held is kept here until someone calls release. A request for /held-page
      // does so and gets no answer itself, which lets the waiting page go elsewhere at just that
      // moment.
      release = () => response.writeHead(204).end();
    },
    '/held-page': () => release(),
    '/cut': (_request, response) => {
      response.writeHead(200, { ...html, 'Content-Length': 99 }).write('<p>Half');
      setTimeout(() => response.destroy(), 100);
    },
    '/once': (_request, response) => {
      // Only the first request gets a document. A reload gets 204, which brings none.
      const isFirst = site.requests.filter((request) => request === 'GET /once').length === 1;
      response.writeHead(isFirst ? 200 : 204, html).end();
    },
  });
  secure = await startSite({}, { isSecure: true });
  agent = await startAgent();
  // Nothing waits for this page, so the first case below asks for an address that the tab may
  // still be loading.
  await agent.run('newTab', 's', { url: site.url('/start') });
});
after(async () => {
  await agent.stop();
  await site.close();
  await secure.close();
});

/**
 * Short limits keep the tests fast. They also mean that a page with an open request is given up as
 * unsettled after half a second.
 */
const QUICK = { documentStableMs: 100, networkIdleTimeoutMs: 500 };
const go = (url: string, params: object = {}) => agent.ask('navigate', 's', { url, ...QUICK, ...params });
const read = async (expression: string) =>
  (await agent.run('cdp', 's', { method: 'Runtime.evaluate', params: { expression, returnByValue: true } })).result
    .value;

test('navigate tells where it has led', async () => {
  // The order matters, since each case starts from the page of the one before. The second
  // /start#place asks for the address already shown, and /held-page works only while /leaver is
  // open with its request pending.
  const cases: [path: string, end: string, facts?: { settled?: boolean; networkIdleTimedOut?: boolean }][] = [
    // The tab is on its way there already.
    ['/start', '/start'],
    ['/redirect', '/target'],
    ['/script', '/target'],
    ['/missing', '/missing'],
    ['/start', '/start'],
    ['/start#place', '/start#place'],
    ['/start#place', '/start#place'],
    ['/poll', '/poll', { settled: false, networkIdleTimedOut: true }],
    // What the frames of the page before have left open is none of the next one's business.
    ['/framed-poll', '/framed-poll', { settled: false }],
    ['/start', '/start', { settled: true }],
    // The page sends itself elsewhere while the next one is on its way.
    ['/leaver', '/leaver'],
    ['/held-page', '/target'],
    ['/late', '/late', { settled: true, networkIdleTimedOut: false }],
  ];
  for (const [path, end, facts = {}] of cases) {
    // A slow machine takes its time to ask for the last things, and to bring them.
    const patience = facts.settled ? { networkIdleMs: 1500, networkIdleTimeoutMs: 8000 } : {};
    // The settled cases ask for 1500 ms of quiet, which bridges the 100 ms before /late sends its
    // request. The spaces around the address must be gone from requestedUrl.
    const { status, body } = await go(` ${site.url(path)} `, patience);
    assert.equal(status, 200, `${path}: ${JSON.stringify(body)}`);
    const { navigated, finalUrl, requestedUrl, loadCompleted } = body.result;
    // What was asked for and where it ended are told apart: /held-page is reported as requested,
    // but /target as reached.
    assert.deepEqual([navigated, finalUrl, requestedUrl], [site.url(end), site.url(end), site.url(path)]);
    assert.equal(loadCompleted, true);
    for (const [name, value] of Object.entries(facts)) assert.equal(body.result[name], value, `${path} ${name}`);
  }
  // The last page brought its list only after a while.
  assert.equal(await read('document.querySelectorAll("li").length'), 1);
  // Who doesn't wait is not told of the page before.
  const { navigated, finalUrl } = (await go(site.url('/silent'), { waitUntil: 'none' })).body.result;
  assert.deepEqual([navigated, finalUrl], [site.url('/silent'), site.url('/silent')]);
});

test('a failed navigation says why, with its number, and whether the user may try again', async () => {
  // A 404 with a body counts as a page, as the test above shows, while a 503 fails even with one.
  // The code is undefined where the failure came after the server's head had arrived, as with
  // /broken and /cut.
  const cases: [url: string, code: number | undefined, words: RegExp, userRetryable: boolean][] = [
    [site.url('/broken'), undefined, /HTTP ERROR 503/, false],
    [site.url('/missing-empty'), -379, /ERR_HTTP_RESPONSE_CODE_FAILURE/, false],
    [site.url('/empty'), -2, /ERR_FAILED/, false],
    [site.url('/file'), -2, /ERR_FAILED/, false],
    [site.url('/cut'), undefined, /ERR_CONTENT_LENGTH_MISMATCH/, false],
    ['http://a.localhost:65534/', -102, /ERR_CONNECTION_REFUSED/, true],
    ['http://nobody.invalid/', -105, /ERR_NAME_NOT_RESOLVED/, true],
    [secure.url('/'), -202, /ERR_CERT_AUTHORITY_INVALID/, false],
  ];
  for (const [url, code, words, userRetryable] of cases) {
    const { body } = await go(url);
    assert.equal(body.errorCode, 'NAVIGATION_FAILED', `${url}: ${JSON.stringify(body)}`);
    const { networkErrorCode, errorDescription, ...details } = body.errorDetails;
    assert.equal(networkErrorCode, code, url);
    assert.match(errorDescription, words);
    // Both /empty and /file end with -2, so only the message tells that a file came, and it must
    // say so for no other address.
    assert.equal(/a file, which was downloaded \(.+\)$/.test(body.error), url === site.url('/file'), body.error);
    // The agent is never told to retry by itself. The user may when the server could not be
    // reached or its name was not found, but not when the certificate was refused.
    const expected = { requestedUrl: url, validatedUrl: url, retryable: false, userRetryable, replanRequired: false };
    assert.deepEqual(details, expected);
  }
  // A failure belongs to its own navigation.
  assert.equal((await go(site.url('/start'))).status, 200);
  // No answer and an answer without an end are both cut off by the time limit, here 1000 ms.
  for (const path of ['/silent', '/endless']) {
    assert.equal((await go(site.url(path), { waitTimeoutMs: 1000 })).body.errorCode, 'NAVIGATION_TIMEOUT', path);
  }
  assert.equal((await go('')).body.error, 'url is required');
  // A javascript address is refused by policy and does not count as a failed navigation.
  assert.equal((await go('javascript:alert(1)')).body.errorCode, 'URL_POLICY_BLOCKED');
});

test('a new tab whose address is a file tells of the file', async () => {
  const { run } = agent;
  await run('newTab', 'file', { url: site.url('/start') });
  await run('newTab', 'file', { url: site.url('/file') });
  // A download brings no document, so the new tab stays on its blank page. The observed text names
  // the file, or the agent would see nothing but an empty tab.
  assert.equal((await run('settle', 'file')).url, 'about:blank');
  assert.match((await run('observe', 'file')).text, /No page but a download: .+ \(completed\)/);
});

test('back, forward and reload follow the history to its ends', async () => {
  const { run, runtime } = agent;
  await run('newTab', 'h', { url: site.url('/one') });
  await run('settle', 'h');
  // The history becomes /one, /two, /two#below, and pushState then adds /three. It thus mixes new
  // documents with steps inside one.
  for (const path of ['/two', '/two#below']) await run('navigate', 'h', { url: site.url(path), ...QUICK });
  const { client } = runtime.workbenches.get('h')!;
  await client.send('Runtime.evaluate', { expression: `history.pushState(null, '', '/three')` });
  // Takes one step for each path and then one more. The last finds no entry and must answer false
  // without an error.
  const steps = async (action: string, paths: string[]) => {
    for (const path of paths) {
      const result = await run(action, 'h', QUICK);
      assert.deepEqual([result[action], result.finalUrl], [true, site.url(path)]);
    }
    assert.deepEqual((await run(action, 'h', QUICK))[action], false);
  };
  await steps('back', ['/two#below', '/two', '/one']);
  await steps('forward', ['/two', '/two#below', '/three']);
  // This leads from /three back to /two#below. The fragment is not sent to the server, so the
  // reload shows up as one more GET /two.
  await run('back', 'h', QUICK);
  const loads = () => site.requests.filter((request) => request === 'GET /two').length;
  const before = loads();
  const { reloaded, finalUrl, navigationStarted } = await run('reload', 'h', QUICK);
  assert.deepEqual([reloaded, finalUrl, navigationStarted], [true, site.url('/two#below'), true]);
  assert.equal(loads(), before + 1);
});

test('a document has come also when the protocol has told nothing of it', async () => {
  const { run, runtime } = agent;
  await run('newTab', 'unheard', { url: site.url('/one') });
  await run('settle', 'unheard');
  // Without the Page domain no load events arrive any more. The runtime must learn in some other
  // way that /two has come, and that /empty brings no document.
  await runtime.workbenches.get('unheard')!.client.send('Page.disable');
  assert.equal((await run('navigate', 'unheard', { url: site.url('/two'), ...QUICK })).finalUrl, site.url('/two'));
  assert.equal(
    (await agent.ask('navigate', 'unheard', { url: site.url('/empty') })).body.errorCode,
    'NAVIGATION_FAILED',
  );
});

test('nobody waits for a document that will not come', async () => {
  const { run, ask, runtime } = agent;
  await run('newTab', 'n', { url: site.url('/once') });
  await run('settle', 'n');
  const { errorCode, error } = (await ask('reload', 'n', QUICK)).body;
  // The address is that of the page which stays, since the 204 leaves the old document in place.
  assert.deepEqual([errorCode, error], ['NAVIGATION_FAILED', `ERR_FAILED (-2) while loading ${site.url('/once')}`]);

  const entry = runtime.workbenches.get('n')!;
  // The count is taken before the link is followed. Waiting for a larger one makes sure that the
  // request has reached the site, as release would otherwise still belong to an earlier request.
  const asked = site.requests.length;
  await entry.client.send('Runtime.evaluate', { expression: `location.href = '/held'` });
  await until('the link is followed', () => site.requests.length > asked && entry.webContents.isLoadingMainFrame?.());
  // The wait has to begin before the release, so that it is under way when the 204 ends the load.
  // It then returns with the page that was there.
  const waited = runtime._waitForLoad(entry, QUICK);
  release();
  assert.equal((await waited).finalUrl, site.url('/once'));
});

test('the newer of two navigations wins, and the user before both', async () => {
  const { run, runtime, browser } = agent;
  await run('newTab', 'w', { url: site.url('/one') });
  await run('settle', 'w');
  const tabId = [...runtime.workbenches.keys()].find((id) => id.startsWith('w'))!;
  // The rejection is caught from the start but not awaited yet, since /silent never answers and
  // only the newer navigation can end this one.
  const older = assert.rejects(runtime.navigate(tabId, site.url('/silent')), { code: 'NAVIGATION_SUPERSEDED' });
  const newer = await runtime.navigate(tabId, site.url('/two'), QUICK);
  await older;
  assert.equal(newer.finalUrl, site.url('/two'));

  const asked = site.requests.length;
  const stopped = assert.rejects(runtime.navigate(tabId, site.url('/silent')), { code: 'NAVIGATION_SUPERSEDED' });
  // The user's navigation must meet one that is already running, so the test waits until the site
  // has been asked.
  await until('the page is on its way', () => site.requests.length > asked);
  // This handler stands for the user entering an address. It replaces the agent's navigation in
  // the same tab, which is rejected with the same code as before.
  await browser.handlers['quor:browser:navigate']({ id: 'w', url: site.url('/users') } as never);
  await stopped;
  await run('settle', 'w');
  assert.equal(runtime.workbenches.get(tabId)!.webContents.getURL(), site.url('/users'));
  const ended = runtime.eventBus.history.filter(
    ({ payload }) => payload.id === tabId && payload.requestedUrl === site.url('/silent'),
  );
  // Two navigations to /silent were replaced, and each must leave one start and one failure, not a
  // second failure. Sorting makes the check independent of how they interleave.
  assert.deepEqual(ended.map(({ type }) => type).sort(), [
    'navigation.failed',
    'navigation.failed',
    'navigation.started',
    'navigation.started',
  ]);
});

test('the end of a turn ends its navigation', async () => {
  const { run, ask } = agent;
  await run('newTab', 'e', { url: site.url('/one') });
  await run('beginControl', 'e', { controlId: 'turn' });
  const asked = site.requests.length;
  const stopped = ask('navigate', 'e', { url: site.url('/silent') });
  // The search starts at the old length, because earlier tests have asked for /silent too.
  await until('the page is on its way', () => site.requests.includes('GET /silent', asked));
  await run('endControl', 'e', { controlId: 'turn' });
  // The code differs from the one for a newer navigation: nothing replaced this one, its turn was
  // over.
  assert.equal((await stopped).body.errorCode, 'BROWSER_STATE_CHANGED');
});

test('search leads to the results of an engine', async () => {
  const { runtime, ask } = agent;
  const asked: unknown[] = [];
  const { navigate } = runtime;
  Object.assign(runtime, { navigate: async (_id: string, url: string) => asked.push(url) && { navigated: url } });
  await ask('search', 's', { query: 'nice pen & 笔', engine: 'google' });
  await ask('search', 's', { query: '笔' });
  Object.assign(runtime, { navigate });
  // Spaces become plus signs, the ampersand becomes %26 so that it doesn't start a new parameter,
  // and 笔 becomes its three UTF-8 bytes. The second query names no engine and goes to Baidu.
  assert.deepEqual(asked, [
    'https://www.google.com/search?q=nice+pen+%26+%E7%AC%94&udm=14',
    'https://www.baidu.com/s?wd=%E7%AC%94',
  ]);
  // Every plain object inherits a property named constructor, so a bare lookup by name would find
  // something. It has to count as unknown like any other name.
  assert.match(
    (await ask('search', 's', { query: 'x', engine: 'constructor' })).body.error,
    /^Unsupported search engine/,
  );
});
