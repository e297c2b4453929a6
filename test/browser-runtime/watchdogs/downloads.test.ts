/*
 * Hands made-up downloads and server answers to the watchdog of a tab and checks the names,
 * records and events that result. No browser runs: a fake item takes the path that the watchdog
 * gives it, and sends its updates and its end when the test says so. What the tabs publish gathers
 * in tabs.events, which is emptied before each test. No download writes a file here, so a name it
 * was given is held only while it runs.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import type { WorkbenchEntry } from '../../../src/browser-runtime/index.js';
import { createEvent, TypedEmitter } from '../../../src/engine/chromium/protocol/emitter.js';
import type { DownloadEvents, DownloadItem } from '../../../src/engine/contract.js';
import { startTabs } from '../fake-tabs.js';

/**
 * A download whose progress is in the test's hands. The getters read the fields at the moment of
 * the call, so a test can change url or received halfway. The total stays 100, whatever is
 * received.
 */
class FakeItem extends TypedEmitter<DownloadEvents> implements DownloadItem {
  received = 0;
  path = '';
  url = 'https://shop.test/file';
  constructor(readonly name: string) {
    super();
  }
  setSavePath(path: string) {
    this.path = path;
  }
  getSavePath = () => this.path;
  getURL = () => this.url;
  getFilename = () => this.name;
  getReceivedBytes = () => this.received;
  getTotalBytes = () => 100;
  update(received: number) {
    // Set before the event, so that a listener that asks the item gets the new count.
    this.received = received;
    this.emit('updated', createEvent(), 'progressing');
  }
  end(state: DownloadEvents['done'][1] = 'completed') {
    this.emit('done', createEvent(), state);
  }
}

const folder = mkdtempSync(join(tmpdir(), 'quor-names-'));
after(() => rmSync(folder, { recursive: true }));

let tabs: ReturnType<typeof startTabs>;
let entry: WorkbenchEntry;
beforeEach(() => {
  tabs = startTabs({ downloadsPath: join(folder, 'made when needed') });
  entry = tabs.open('s');
  tabs.events.length = 0;
});

/**
 * The default is looked up at each call, so it is the tab that beforeEach opened last.
 */
function download(name: string, by = entry): FakeItem {
  const item = new FakeItem(name);
  by.watchdog._handleNativeDownload(item);
  return item;
}

test('a name that is taken, or given to another download, gets a number', () => {
  const { downloadsPath } = entry;
  const other = tabs.open('t');
  const nameOf = (item: FakeItem) => {
    assert.equal(dirname(item.path), downloadsPath);
    return basename(item.path);
  };
  // The number goes before the last ending only, and a leading dot starts no ending.
  const cases = { 'report.csv': 'report (1).csv', 'a.tar.gz': 'a.tar (1).gz', '.env': '.env (1)', '': 'download (1)' };
  for (const [name, numbered] of Object.entries(cases)) {
    const first = download(name);
    assert.equal(nameOf(first), name || 'download');
    assert.equal(nameOf(download(name, other)), numbered);
    // This download ends without a file, which frees its name while the numbered one still runs.
    first.end('interrupted');
    assert.equal(nameOf(download(name)), name || 'download', 'its name is free again');
  }
  writeFileSync(join(downloadsPath, 'kept'), '');
  // The link points at nothing, so a check that follows links would call the name free.
  symlinkSync('nowhere', join(downloadsPath, 'link'));
  // The names . and .. exist in every folder and so get a number; of a longer path only the last
  // part is kept.
  const names = ['kept', 'link', '..', '.', '../../.bashrc'].map((name) => nameOf(download(name)));
  assert.deepEqual(names, ['kept (1)', 'link (1)', '.. (1)', '. (1)', '.bashrc']);
  // This sign takes 3 bytes in UTF-8, so the name asked for has 3 × 110 + 4 = 334 bytes, where
  // common file systems allow 255. The pattern wants the ending and at least 70 of the signs.
  const long = basename(entry.watchdog._uniqueDownloadPath(`${'長'.repeat(110)}.pdf`));
  assert.match(long, /^長{70,}\.pdf$/, 'it fits into a file system');
  entry.watchdog.stop();
  other.watchdog.stop();
});

test('a download is followed and recorded until it ends or its tab does', () => {
  const { watchdog } = entry;
  const item = download('a.zip');
  item.update(45);
  item.received = 100;
  item.end();
  // An item that has ended is no longer listened to, so this adds nothing to the lists below.
  item.update(100);
  const told = tabs.events.map(({ type, payload }) => {
    return [type, payload.state, payload.done, (payload.download as { receivedBytes: number }).receivedBytes];
  });
  assert.deepEqual(told, [
    ['download.started', undefined, undefined, 0],
    ['download.updated', 'progressing', undefined, 45],
    ['download.updated', 'completed', true, 100],
  ]);
  const [record] = watchdog.downloads;
  assert.deepEqual(
    record!.states.map(({ phase, download }) => [phase, download.receivedBytes]),
    [
      ['started', 0],
      ['updated', 45],
      ['done', 100],
    ],
  );
  // A moment in the future leaves nothing, while a value that is no time sets no limit.
  assert.deepEqual(watchdog.downloadsSince(Date.now() + 1000), []);
  assert.equal(watchdog.downloadsSince('x').length, 1);

  // With a.zip that makes 101, one over the limit, so the oldest record goes and '0' becomes the
  // first.
  for (let number = 0; number < 100; number++) download(`${number}`);
  assert.deepEqual([watchdog.downloads.length, watchdog.downloads[0]!.download.filename], [100, '0']);
  const late = download('late');
  // Changed after the start, so the shortened address below must come from an update.
  late.url = `data:text/plain,${'x'.repeat(10_000)}`;
  // One start and 2000 updates make 2001 states. 1000 stay, and the start is among them although
  // it is the oldest.
  for (let received = 0; received < 2000; received++) late.update(received);
  const { states, download: info } = watchdog.downloads.at(-1)!;
  assert.deepEqual(
    [states.length, states[0]!.phase, info.url.length],
    [1000, 'started', 1000],
    'it may go on for ever',
  );
  tabs.events.length = 0;
  // Many downloads are still running. Stopping lets go of them, so the end that follows is not
  // heard, and the records go too.
  watchdog.stop();
  late.end();
  assert.deepEqual([tabs.events, watchdog.downloads, watchdog.downloadItemDisposers.size], [[], [], 0]);
});

test('files are told from the parts of a page by what the server says', () => {
  const nameOf = (path: string, mimeType: string, disposition?: string, type = 'Document') => {
    const headers = disposition ? { 'Content-Disposition': disposition } : {};
    const response = { url: `https://shop.test/${path}`, mimeType, headers };
    return entry.watchdog._downloadCandidate({ type, response } as never)?.fileName ?? null;
  };
  const pdf = 'application/pdf';
  const named = (name: string) => `attachment; filename=${name}`;
  // The expected name comes first, then the arguments of nameOf. A name from the address is
  // decoded; one that can't be, such as a lone percent sign, becomes document.pdf. A name from the
  // header loses its slashes and is cut to 120 signs, but the filename* form is taken as it
  // stands. The same header on plain text gives a file for summary.txt and none for export.
  const cases: [string | null, ...Parameters<typeof nameOf>][] = [
    ['monthly.pdf', 'reports/monthly.pdf', pdf],
    ['Über uns.pdf', '%C3%9Cber%20uns.pdf', pdf],
    ['document.pdf', 'report/', pdf],
    ['document.pdf', '%', pdf],
    ['report.csv', 'export', 'text/csv', named('"report.csv"; size=3')],
    ['f.txt', 'summary.txt', 'text/plain', named('f.txt')],
    ["UTF-8''a%20b.csv", 'export', 'text/csv', "attachment; filename*=UTF-8''a%20b.csv"],
    ['..etcpasswd', 'export', 'text/csv', named('../etc/passwd')],
    ['download', 'export', 'text/csv', named('".."')],
    ['x'.repeat(120), 'export', 'text/csv', named('x'.repeat(130))],
    [null, 'export', 'text/plain', named('f.txt')],
    [null, 'export', 'application/json', named('response.json')],
    [null, 'photo', 'image/png', 'attachment'],
    [null, 'code.js?v=1', pdf],
    [null, 'a.pdf', pdf, undefined, 'XHR'],
    [null, 'a.pdf', 'text/html'],
  ];
  for (const [expected, ...response] of cases) assert.equal(nameOf(...response), expected, response.join(' '));
  entry.autoDownloadPdfs = false;
  assert.equal(nameOf('a.pdf', pdf), null);
});

test('the document of a frame is saved once the frame shows it, in a tab that was open before it was watched too', async () => {
  const { debugger: page } = tabs.pages.get('s')!;
  page.respond = (method) => (method === 'Target.getTargetInfo' ? { targetInfo: { targetId: 'main' } } : {});
  await entry.targetManager.start();
  const response = { url: 'https://shop.test/a', mimeType: 'application/pdf', headers: {} };
  const started = () => tabs.events.filter(({ type }) => type === 'download.started').length;
  // The answer alone starts nothing; the download begins when the same frame arrives at that
  // address.
  page.say('Network.responseReceived', { requestId: '1', type: 'Document', frameId: 'inner', response });
  assert.equal(started(), 0);
  page.say('Page.frameNavigated', { frame: { id: 'inner', parentId: 'main', url: response.url } });
  assert.equal(started(), 1);
});
