import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { fetchHtmlTitleWithCurl, TITLE_USER_AGENT } from '../../../src/shell/link-titles/curl-title.js';

const seen: [url: string, agent: string | undefined][] = [];
let server: Server;
let address: string;

before(async () => {
  server = createServer((request, response) => {
    const url = request.url ?? '';
    seen.push([url, request.headers['user-agent']]);
    const hop = /^\/hop\/(\d)$/.exec(url)?.[1];
    if (hop) response.writeHead(302, { location: hop === '0' ? '/plain' : `/hop/${Number(hop) - 1}` }).end();
    else if (url === '/away') response.writeHead(302, { location: 'file:///etc/hostname' }).end();
    else if (url === '/missing') response.writeHead(404).end('<title>Lost &amp; found</title>');
    else if (url === '/late') response.end(`${' '.repeat(98_304)}<title>late</title>`);
    else if (url === '/endless') {
      response.write('<title>Endless</title>');
      const go = () => {
        while (response.write(Buffer.alloc(65_536)));
        response.once('drain', go);
      };
      go();
    } else response.end('<title>Plain</title>');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
after(() => {
  server.close();
  server.closeAllConnections();
});

test('titles are read through redirects and from error pages, up to the limits', async () => {
  const cases: [path: string, title: string][] = [
    ['/hop/2', 'Plain'],
    ['/hop/3', ''],
    ['/away', ''],
    ['/missing', 'Lost & found'],
    ['/late', ''],
    ['/list-[1-9]-{a,b}', 'Plain'],
  ];
  for (const [path, title] of cases) assert.equal(await fetchHtmlTitleWithCurl(address + path), title, path);
  assert.equal(seen.filter(([url]) => url.startsWith('/list')).length, 1);
  assert.ok(seen.every(([, agent]) => agent === TITLE_USER_AGENT));
  assert.equal(await fetchHtmlTitleWithCurl('http://127.0.0.1:1/'), '');
});

test('an endless page ends at the time limit, or with the shell', async () => {
  const endless = fetchHtmlTitleWithCurl(`${address}/endless`);
  const quitting = new AbortController();
  const ended = fetchHtmlTitleWithCurl(`${address}/endless`, quitting.signal);
  while (seen.filter(([url]) => url === '/endless').length < 2) await once(server, 'request');
  quitting.abort();
  assert.equal(await Promise.race([ended, endless]), '');
  assert.equal(await endless, 'Endless');
});
