import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { type Site, startSite } from '../../harness/site.js';
import { until } from '../../harness/until.js';
import { type Agent, startAgent } from '../agent.js';

let agent: Agent;
let site: Site;
/** The last request for each path, with what it said of its sender. */
const asked = new Map<string, { agent: string | undefined; header: unknown }>();
const folder = mkdtempSync(join(tmpdir(), 'quor-io-'));

before(async () => {
  site = await startSite({
    '/page': (request, response) => {
      const url = new URL(request.url!, 'http://site');
      asked.set(url.search, { agent: request.headers['user-agent'], header: request.headers['x-agent'] });
      const inner = site.url('/page?inner', 'b.localhost');
      response
        .writeHead(200, { 'Content-Type': 'text/html' })
        .end(url.search === '?inner' ? `<script>fetch('/page?more')</script>` : `<iframe src="${inner}">`);
    },
    '/moving': `<title>Invoice: June/2026</title><p></p><script>
      let count = 0;
      setInterval(() => { document.querySelector('p').textContent = count++ }, 20);
    </script>`,
  });
  agent = await startAgent();
  Object.assign(agent.runtime, { downloadsPath: folder });
  for (const session of ['one', 'two']) {
    await agent.run('newTab', session, { url: site.url('/page') });
    await agent.run('settle', session);
  }
});
after(async () => {
  await agent.stop();
  await site.close();
  rmSync(folder, { recursive: true });
});

const read = async (session: string, expression: string) => {
  const params = { expression, returnByValue: true, awaitPromise: true };
  return (await agent.run('cdp', session, { method: 'Runtime.evaluate', params })).result.value;
};

test('what one tab tells of itself, shows and may do is its own affair', async () => {
  const { run } = agent;
  const usual = await read('two', 'navigator.userAgent');
  const config = await run('setNetworkConfig', 'one', {
    user_agent: ' Robot/1 ',
    headers: { ' X-Agent ': 7, Empty: null },
  });
  assert.deepEqual([config.userAgent, config.extraHTTPHeaders], ['Robot/1', { 'X-Agent': '7' }]);
  await run('setViewport', 'one', { width: 500.6, height: 400, deviceScaleFactor: 2, mobile: false });
  await run('grantPermissions', 'one', { permissions: 'Notifications, geolocation midi' });
  // The shell shows pages smaller than they are.
  const zoom = agent.runtime.workbenches.get('one')!.webContents.getZoomFactor();
  const facts = `JSON.stringify([navigator.userAgent, Math.round(innerWidth * ${zoom}), devicePixelRatio / ${zoom}])`;
  const before = await read('two', facts);
  for (const session of ['one', 'two']) await run('reload', session);
  assert.equal(await read('one', facts), JSON.stringify(['Robot/1', 501, 2]));
  assert.equal(await read('two', facts), before);
  assert.deepEqual(asked.get(''), { agent: usual, header: undefined });

  await run('reload', 'one');
  await until('the frame has asked for more', () => asked.get('?more')?.header);
  for (const search of ['', '?inner', '?more'])
    assert.deepEqual(asked.get(search), { agent: 'Robot/1', header: '7' }, search);
  await run('setNetworkConfig', 'one', { clear: true });
  await run('reload', 'one');
  assert.deepEqual(asked.get(''), { agent: usual, header: undefined });
});

test('a film of a tab, and its printed page', async () => {
  const { run, runtime } = agent;
  await run('navigate', 'two', { url: site.url('/moving') });
  await run('startScreencast', 'two', { captureFrames: true, maxFrames: 3, format: 'jpeg' });
  const tabId = [...runtime.workbenches.keys()].find((id) => id.startsWith('two'))!;
  const entry = runtime.workbenches.get(tabId)!;
  await until('there are pictures', () => entry.screencast.frames.length === 3);
  const { frameCount, frames } = await run('stopScreencast', 'two', { includeFrames: true });
  assert.equal(frameCount, 3);
  for (const { data } of frames) assert.equal(Buffer.from(data, 'base64').toString('latin1', 0, 3), 'ÿØÿ');

  assert.equal(await runtime._handlePrintButtonClick(entry, { attributes: { onclick: 'go()' } }), null);
  const printed = await runtime._handlePrintButtonClick(entry, { attributes: { onclick: 'window.print()' } });
  assert.equal(printed?.path, join(folder, 'Invoice June2026.pdf'));
  assert.match(readFileSync(printed.path, 'latin1'), /^%PDF-/);
  assert.equal(entry.watchdog.downloads.at(-1)?.state, 'completed');
});
