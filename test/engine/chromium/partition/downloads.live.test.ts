/*
 * Downloads one small file again and again through a real engine and checks where it ends up, what
 * the item reports, and what is left behind when it fails or is refused. The site sends five of
 * ten bytes and holds the rest until goOn() is called, which gives each test a moment in the
 * middle of the download. A test therefore starts with download(), attaches its listeners, and
 * only then lets the rest come.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { BrowserWindow, DownloadItem, EngineEvent, WebContents } from '../../../../src/engine/contract.js';
import { addView, load, startEngine, type TestEngine } from '../../../harness/engine.js';
import { type Site, startSite } from '../../../harness/site.js';
import { until } from '../../../harness/until.js';

let engine: TestEngine;
let window: BrowserWindow;
let site: Site;
let folder: string;
let page: WebContents;
/** Lets the second half of a download come. */
let goOn = () => {};

before(async () => {
  folder = mkdtempSync(join(tmpdir(), 'quor-downloads-'));
  site = await startSite({
    '/page': '<a id="link" href="/report.csv" download>report</a>',
    '/report.csv': (_request, response) => {
      const headers = { 'Content-Type': 'text/csv', 'Content-Disposition': 'attachment', 'Content-Length': '10' };
      response.writeHead(200, headers);
      response.write('12345');
      // Replaced with each request, so goOn() finishes the latest download only.
      goOn = () => response.end('67890');
    },
  });
  engine = await startEngine();
  window = new engine.BrowserWindow({ show: false, width: 800, height: 600 });
  page = addView(engine, window, [0, 0, 400, 300], { webPreferences: { partition: 'persist:downloads' } }).page;
  await load(page, site.url('/page'));
});
after(async () => {
  await engine.stop();
  await site.close();
  rmSync(folder, { recursive: true, force: true });
});

const unfinished = () => readdirSync(join(engine.userData, 'Unfinished downloads'));

/** Starts a download and lets `decide` be the listener for it. */
function download(decide: (event: EngineEvent, item: DownloadItem) => void): Promise<DownloadItem> {
  return new Promise((resolve) => {
    // The listener's decision is made synchronously inside the event; the item is handed to the
    // test only after that.
    page.session.once('will-download', (event, item, from) => {
      assert.equal(from, page);
      decide(event, item);
      resolve(item);
    });
    page.executeJavaScript('link.click()').catch(() => {});
  });
}

function done(item: DownloadItem): Promise<string> {
  // Call this before goOn(), or the one 'done' event could pass unheard.
  return new Promise((resolve) => item.once('done', (_event, state) => resolve(state)));
}

test('a download is saved where the listener says, and tells how far it is', async () => {
  const place = join(folder, 'my report.csv');
  const item = await download((_event, started) => started.setSavePath(place));
  assert.deepEqual([item.getURL(), item.getFilename()], [site.url('/report.csv'), 'report.csv']);
  await new Promise<void>((resolve) => {
    item.on('updated', (_event, state) => {
      // Five bytes are the first half, so the download is surely under way and can't finish until
      // goOn().
      if (item.getReceivedBytes() === 5 && state === 'progressing') resolve();
    });
  });
  assert.equal(item.getTotalBytes(), 10);
  // The chosen place stays empty until the download is complete.
  assert.equal(existsSync(place), false);
  const state = done(item);
  goOn();
  assert.equal(await state, 'completed');
  assert.equal(readFileSync(place, 'utf8'), '1234567890');
  assert.equal(item.getReceivedBytes(), 10);
});

test('what came to the place meanwhile is not replaced, and the place may be on another disk', async () => {
  // On Linux '/dev/shm' is a file system in memory, usually apart from the temporary folder, and a
  // plain rename can't cross from one to the other. Elsewhere the test runs without that
  // difference.
  const other = mkdtempSync(join(existsSync('/dev/shm') ? '/dev/shm' : tmpdir(), 'quor-downloads-'));
  const place = join(other, 'report.csv');
  const item = await download((_event, started) => started.setSavePath(place));
  // Written after the place was chosen but before the download ends, so the clash shows up only
  // when the finished file is to be put there.
  writeFileSync(place, 'mine');
  const state = done(item);
  goOn();
  assert.equal(await state, 'completed');
  // The item tells the place really used, not the one it was given.
  assert.equal(item.getSavePath(), join(other, 'report (1).csv'));
  const files = readdirSync(other).map((name) => [name, readFileSync(join(other, name), 'utf8')]);
  rmSync(other, { recursive: true });
  assert.deepEqual(Object.fromEntries(files), { 'report.csv': 'mine', 'report (1).csv': '1234567890' });
});

test('a name that is too long for a file is shortened before its ending', async () => {
  // The character takes three bytes in UTF-8, so the name has 90 × 3 + 4 = 274 bytes, more than
  // the 255 that common file systems allow. At least 70 characters and the whole ending must
  // remain.
  await page.executeJavaScript(`link.download = '${'長'.repeat(90)}.csv'; 1`);
  const item = await download((_event, started) => started.setSavePath(join(folder, started.getFilename())));
  assert.match(item.getFilename(), /^長{70,}\.csv$/);
  const state = done(item);
  goOn();
  assert.equal(await state, 'completed');
  assert.ok(existsSync(item.getSavePath()));
  // The link is shared, and the last test expects the name 'report.csv' again.
  await page.executeJavaScript(`link.download = ''; 1`);
});

test('one that the listener refuses, or that has no place, leaves nothing', async () => {
  const refused = await download((event) => event.preventDefault());
  assert.equal(refused.getSavePath(), '');
  // The folder 'missing' doesn't exist, so the finished file can't be put there and the download
  // ends as interrupted.
  const lost = await download((_event, item) => item.setSavePath(join(folder, 'missing', 'file')));
  const state = done(lost);
  goOn();
  assert.equal(await state, 'interrupted');
  // Polled, because the removal of the unfinished files may come after the 'done' event.
  await until('nothing unfinished is left', () => !unfinished().length, unfinished);
});

test('without a decision the user is asked', async () => {
  const place = join(folder, 'asked.csv');
  const asked: unknown[] = [];
  // Used up in order: the first dialog gets a path, the second an answer without one, which counts
  // as cancelling.
  const answers: ({ filePaths: string[] } | { response: number })[] = [{ filePaths: [place] }, { response: 0 }];
  engine.test.answerDialogs(({ kind, options }) => {
    asked.push([kind, 'defaultPath' in options && options.defaultPath]);
    return answers.shift();
  });
  const saved = done(await download(() => {}));
  goOn();
  assert.equal(await saved, 'completed');
  assert.equal(readFileSync(place, 'utf8'), '1234567890');
  // goOn() isn't called this time: the cancelled dialog ends the download while half of it is
  // still to come.
  assert.equal(await done(await download(() => {})), 'cancelled');
  const suggested = join(engine.app.getPath('downloads'), 'report.csv');
  assert.deepEqual(asked, [
    ['save', suggested],
    ['save', suggested],
  ]);
});
