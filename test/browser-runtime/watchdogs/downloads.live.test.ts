/*
 * Downloads real files through a running browser and checks what lands on the disk. One browser,
 * one local site and one tab serve all the tests; each test begins with an empty folder and an
 * empty list of events. A test loads a page, waits until as many downloads have ended as it
 * expects, and then compares the folder with what the site served. As the tab is shared, a test
 * that changes its settings has to put them back.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import type { WorkbenchEntry } from '../../../src/browser-runtime/index.js';
import { ensureBrowserRuntime } from '../../../src/workbench/host/runtime.js';
import { load } from '../../harness/engine.js';
import { type Site, startSite } from '../../harness/site.js';
import { until } from '../../harness/until.js';
import { type RunningBrowser, startBrowser } from '../../workbench/host/running-browser.js';

/** One empty sheet. */
const PDF = `%PDF-1.1
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]>>endobj
trailer<</Root 1 0 R>>
%%EOF`;
/** In an old character set. */
const TABLE = Buffer.from('Größe;Maß', 'latin1');
/**
 * The 8 million signs follow a percent sign, which starts a comment in a PDF, so only the size
 * grows.
 */
const LARGE_PDF = `${PDF}\n%${'x'.repeat(8_000_000)}`;

let browser: RunningBrowser;
let site: Site;
let folder: string;
let entry: WorkbenchEntry;
/** What was told of downloads in any tab since the test began. */
let told: { state: unknown; done: unknown; filename: string }[];

const answer =
  (type: string, body: string | Buffer, disposition?: string) => (_request: unknown, response: ServerResponse) => {
    const headers = { 'Content-Type': type, ...(disposition && { 'Content-Disposition': disposition }) };
    response.writeHead(200, headers).end(body);
  };
/**
 * The port is known only once the site runs, so the page takes it from its own address. The script
 * must follow the iframe directly: a space between them would make previousSibling a text node.
 */
const frame = (host: string, path: string) => `<iframe></iframe><script>
  document.currentScript.previousSibling.src = 'http://${host}:' + location.port + '${path}';
</script>`;

before(async () => {
  const pdf = answer('application/pdf', PDF);
  // In /embedding the page's own fetch never settles, so a save that waited for it would never
  // end.
  site = await startSite({
    '/ways': `
      <a download href="/linked.bin"></a><a download href="/same.bin?1"></a><a download href="/same.bin?2"></a>
      <a href="/sent"></a><a target="_blank" href="/popup"></a>
      <a download="data.txt" href="data:text/plain,data"></a><a download="blob.txt"></a>
      <a download="../../outside.txt" href="data:text/plain,outside"></a>${frame('b.localhost', '/framed')}
      <script>document.querySelector('[download="blob.txt"]').href = URL.createObjectURL(new Blob(['blob']))</script>`,
    '/linked.bin': answer('application/octet-stream', 'linked'),
    '/same.bin': answer('application/octet-stream', 'same'),
    '/sent': answer('application/zip', 'sent', 'attachment; filename="sent.zip"'),
    '/popup': answer('application/zip', 'popup', 'attachment; filename="popup.zip"'),
    '/framed': answer('application/zip', 'framed', 'attachment; filename="framed.zip"'),
    '/kept': answer('application/pdf', 'kept', 'download; filename="kept.pdf"'),
    '/broken': (_request, response) => {
      // 100 bytes are promised, but the connection is cut after 4.
      const headers = { 'Content-Type': 'application/zip', 'Content-Length': '100', 'Accept-Ranges': 'none' };
      response.writeHead(200, headers).write('half', () => response.destroy());
    },
    '/embedding': `<script>fetch = () => new Promise(() => {})</script><embed type="application/pdf" src="/embedded.pdf">
      ${frame('b.localhost', '/other-site.pdf')}${frame('inner.a.localhost', '/other-origin')}<img src="/table.csv">`,
    '/table.csv': answer('text/csv', TABLE, 'attachment'),
    '/embedded.pdf': pdf,
    '/other-site.pdf': pdf,
    '/other-origin': pdf,
    '/large.pdf': answer('application/pdf', LARGE_PDF),
    '/linking': '<a href="/large.pdf#page=1">here</a>',
    '/about.pdf': '<title>A page about a PDF</title>',
  });
  browser = await startBrowser();
  folder = mkdtempSync(join(tmpdir(), 'quor-downloads-'));
  browser.engine.app.setPath('downloads', folder);
  const runtime = ensureBrowserRuntime(browser.host);
  for (const type of ['download.started', 'download.updated']) {
    runtime.eventBus.on(type, ({ payload: { state, done, download } }) => {
      told.push({ state, done, filename: (download as { filename: string }).filename });
    });
  }
  await browser.ask('quor:browser:newTab', { id: 's', url: site.url('/start') });
  entry = runtime.getWorkbench('s');
  await runtime._prepare(entry);
});
after(async () => {
  await browser.stop();
  await site.close();
  rmSync(folder, { recursive: true });
});
beforeEach(() => {
  // The listeners look the variable up at each event, so a new array is enough.
  told = [];
  for (const name of readdirSync(folder)) rmSync(join(folder, name), { recursive: true });
});

const ended = () => told.filter(({ done }) => done).map(({ filename, state }) => `${filename} ${state}`);
/**
 * The count must match exactly and runs from the last reset of told, not from the previous call:
 * after 9 ends, waiting for one more means end(10).
 */
const end = (count: number) =>
  until(
    `${count} downloads have ended`,
    () => ended().length === count,
    () => told,
  );
const files = () => readdirSync(folder).sort();

test('every way of downloading leaves one whole file in the folder, and none outside', async () => {
  await load(entry.webContents, site.url('/ways'));
  // The second argument makes the clicks count as a user's gesture.
  await entry.webContents.executeJavaScript('document.querySelectorAll("a").forEach((link) => link.click())', true);
  const names = [
    'blob.txt',
    'data.txt',
    'framed.zip',
    'linked.bin',
    'popup.zip',
    'same (1).bin',
    'same.bin',
    'sent.zip',
  ];
  // Nine ends: the eight names, and the file that asked to be put two folders up.
  await end(names.length + 1);
  // Of that file's name only one word is relied on, so it is moved to the front by it. The sort is
  // stable and leaves the others in order.
  const [outside, ...others] = files().toSorted(
    (a, b) => Number(b.includes('outside')) - Number(a.includes('outside')),
  );
  assert.equal(readFileSync(join(folder, outside!), 'utf8'), 'outside');
  assert.deepEqual(others, names);
  // What stands before the first space or dot is the content that was served: 'same (1).bin' must
  // hold 'same'.
  for (const name of others) assert.equal(readFileSync(join(folder, name), 'utf8'), name.split(/[ .]/, 1)[0]);

  await entry.webContents.loadURL(site.url('/kept')).catch(() => {}); // The engine doesn't show this PDF.
  await end(names.length + 2);
  await until('nothing is on its way', () => !entry.watchdog.detectedDownloadUrls.size);
  assert.deepEqual(
    files().filter((name) => name.startsWith('kept')),
    ['kept.pdf'],
  );
});

test('what does not arrive whole is reported, and no part of it bears its name', async () => {
  await entry.webContents.loadURL(site.url('/broken')).catch(() => {}); // A download is no page.
  await end(1);
  assert.deepEqual(ended(), ['broken.zip interrupted']);
  // Nobody can make a folder in a file, so the user is asked, and refuses.
  const file = join(folder, 'file');
  writeFileSync(file, '');
  entry.downloadsPath = join(file, 'folder');
  browser.engine.test.answerDialogs(() => ({ response: 0 }));
  // The broken download is forgotten here, so the next wait counts from one again.
  told = [];
  await entry.webContents.loadURL(site.url('/sent')).catch(() => {});
  await end(1);
  // Later tests use the same tab, so the path goes back before the assertion can throw.
  entry.downloadsPath = folder;
  // The folder was not emptied after the broken download, so this list shows that neither attempt
  // left a part behind.
  assert.deepEqual([ended(), files()], [['sent.zip cancelled'], ['file']]);
});

test('a PDF or attachment in a page is saved once, and a page about a PDF is not', async () => {
  const { webContents, watchdog } = entry;
  await load(webContents, site.url('/embedding'));
  // The embedded PDF, one PDF from each frame, and the table.
  await end(4);
  await load(webContents, site.url('/linking'));
  await webContents.executeJavaScript('document.links[0].click()', true);
  await end(5);
  await load(webContents, site.url('/about.pdf'));
  // Neither this second visit nor the large PDF with another fragment may add a file.
  await load(webContents, site.url('/embedding'));
  await load(webContents, site.url('/large.pdf#page=2'));
  await until('nothing is on its way', () => !watchdog.detectedDownloadUrls.size);
  assert.deepEqual(files(), ['document.pdf', 'embedded.pdf', 'large.pdf', 'other-site.pdf', 'table.csv']);
  assert.equal(readFileSync(join(folder, 'large.pdf'), 'utf8'), LARGE_PDF);
  assert.equal(readFileSync(join(folder, 'other-site.pdf'), 'utf8'), PDF);
  // Compared as bytes: ö is one byte in Latin-1 and two in UTF-8, so a detour through text would
  // show.
  assert.deepEqual(readFileSync(join(folder, 'table.csv')), TABLE);
  // Five downloads, each told once when it starts and once when it ends.
  assert.equal(told.length, 10);
  assert.equal(watchdog.pdfViewerCache.get(site.url('/about.pdf')), false);
});
