import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { TitlePages } from '../../../src/shell/link-titles/page-title.js';
import { startEngine, type TestEngine } from '../../harness/engine.js';
import { type Site, startSite } from '../../harness/site.js';

/** Everything that a page can try on somebody who has not even clicked its link. */
const HOSTILE = `<!doctype html>
<link rel="stylesheet" href="/style.css"><link rel="preload" as="font" href="/font.woff2" crossorigin>
<script src="/script.js"></script><img src="/image.png"><img src="file:///etc/hostname"><audio src="/sound.mp3"></audio>
<iframe srcdoc="<script>alert('frame')</script>"></iframe><iframe src="mailto:me@a.example"></iframe>
<script>
  window.onbeforeunload = () => 'stay';
  window.open('/window');
  const answers = [alert('a'), confirm('b'), prompt('c')];
  navigator.sendBeacon('/beacon', 'x');
  const link = Object.assign(document.createElement('a'), { href: '/download', download: 'virus.exe' });
  link.click();
  Object.assign(document.createElement('a'), { href: '/tab', target: '_blank' }).click();
  const asked = [
    Notification.requestPermission(),
    navigator.mediaDevices.getUserMedia({ audio: true }).then(() => 'media', () => 'denied'),
    new Promise((done) => navigator.geolocation.getCurrentPosition(() => done('found'), () => done('denied'))),
  ];
  Promise.all([...asked, fetch('/data').then((data) => data.text())]).then((results) => {
    document.title = [...answers, ...results].join(' ');
  });
</script>`;

const SLOW_MACHINE_MS = 300_000;

/** Where the system's opener, which starts the mail program, notes that it was called. */
const programs = mkdtempSync(join(tmpdir(), 'quor-title-programs-'));
const opened = join(programs, 'opened');
let engine: TestEngine;
let site: Site;
before(async () => {
  writeFileSync(join(programs, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${opened}'\n`, { mode: 0o755 });
  process.env.PATH = `${programs}:${process.env.PATH}`;
  site = await startSite({
    '/hostile': HOSTILE,
    '/data': 'data',
    // The page has not loaded before it has its title, however long the rest takes.
    '/image.png': () => {},
    '/script.js': (_request, response) => response.end('answers = 0'),
    // A title of its own would count if the next page took longer than titles rest.
    '/moved': `<script>location.replace('/there')</script>`,
    '/there': '<title>There</title>',
    '/download-only': (_request, response) =>
      response.writeHead(200, { 'Content-Disposition': 'attachment; filename=x.exe' }).end('x'),
  });
  engine = await startEngine();
});
after(async () => {
  await engine?.stop();
  await site?.close();
  rmSync(programs, { recursive: true });
});

test('a hostile page gets no window, dialog, permission, download or program, and only the requests for a title', async () => {
  const dialogs: string[] = [];
  engine.test.answerDialogs(({ kind }) => {
    dialogs.push(kind);
    return {};
  });
  const title = await new TitlePages(engine, SLOW_MACHINE_MS).fetchHtmlTitleWithRenderer(site.url('/hostile'));
  assert.equal(title, 'false denied denied denied data');
  const requests = site.requests.filter((request) => !request.endsWith('/favicon.ico'));
  // A download is refused when its answer has come; nothing of it is kept.
  const expected = ['GET /data', 'GET /download', 'GET /hostile', 'GET /image.png', 'GET /script.js'];
  assert.deepEqual(requests.sort(), expected);
  assert.deepEqual(engine.BrowserWindow.getAllWindows(), []);
  assert.deepEqual([dialogs, engine.test.records], [[], []]);
  assert.equal(existsSync(opened), false);
});

test('a page that moves on by itself has the title of where it ends', async () => {
  const pages = new TitlePages(engine, SLOW_MACHINE_MS);
  const titles = ['/moved', '/download-only'].map((path) => pages.fetchHtmlTitleWithRenderer(site.url(path)));
  assert.deepEqual(await Promise.all(titles), ['There', '']);
  assert.equal(await pages.fetchHtmlTitleWithRenderer('http://127.0.0.1:1/'), '');
});
