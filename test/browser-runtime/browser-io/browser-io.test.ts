import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { after, test } from 'node:test';
import { EVENT_TYPES } from '../../../src/browser-runtime/events/event-types.js';
import { startTabs } from '../fake-tabs.js';

const folder = mkdtempSync(join(tmpdir(), 'quor-io-'));
after(() => rmSync(folder, { recursive: true }));
const { runtime, open } = startTabs({ downloadsPath: folder });
const entry = open('s');

test('a file gets a harmless name, and never the place of another', async () => {
  const cases: [value: unknown, extension: string, fallback: string, name: string][] = [
    [' report:/2026 ', 'pdf', 'file', 'report2026.pdf'],
    ['already.PDF', '.pdf', 'file', 'already.PDF'],
    ['..', 'txt', 'fallback', 'fallback.txt'],
    ['..／..／etc/passwd', 'png', 'file', '....etcpasswd.png'],
    ['a\tb\u2028 c', '', 'file', 'ab c.bin'],
    [`${'x'.repeat(49)}😀`, 'pdf', 'file', `${'x'.repeat(49)}.pdf`],
    [undefined, 'pdf', 'print', 'print.pdf'],
  ];
  for (const [value, extension, fallback, name] of cases) {
    assert.equal(runtime._safeDownloadFilename(value, extension, fallback), name);
  }
  await assert.rejects(runtime._uniqueDownloadFilePath('../../x'), /^Error: Refusing to write file outside/);

  writeFileSync(join(folder, 'Shot.png'), 'theirs');
  symlinkSync(join(folder, 'nowhere'), join(folder, 'Shot (1).png'));
  const save = (text: string) => runtime._saveDownload(Buffer.from(text), 'Shot', 'png', 'file');
  const paths = await Promise.all([save('2'), save('3')]);
  assert.deepEqual(paths.map((path) => basename(path)).sort(), ['Shot (2).png', 'Shot (3).png']);
  for (const [at, path] of paths.entries()) assert.equal(readFileSync(path, 'utf8'), String(at + 2));
  assert.equal(readFileSync(join(folder, 'Shot.png'), 'utf8'), 'theirs');
  assert.equal(readdirSync(folder).length, 4);
});

test('the traffic is saved with its bodies inside, beside it, or without them', async () => {
  const log = {
    log: {
      version: '1.2',
      entries: [
        {
          request: { headers: [{ name: 'Content-Type', value: 'application/json' }], postData: { text: '{}' } },
          response: { content: { mimeType: 'text/html; charset=utf-8', text: 'aGk=', encoding: 'base64', size: 2 } },
        },
      ],
    },
  };
  entry.watchdog.harSnapshot = () => log as never;
  const path = join(folder, 'network.har');
  const save = async (contentMode: string) => {
    assert.deepEqual(await runtime.saveHar('s', { path, contentMode }), { path, entryCount: 1 });
    return JSON.parse(readFileSync(path, 'utf8')).log.entries[0];
  };
  assert.deepEqual(await save('embed'), log.log.entries[0]);
  const bare = await save('OMIT');
  assert.deepEqual(bare.response.content, { mimeType: 'text/html; charset=utf-8', size: 2 });
  assert.equal(bare.request.postData, null);
  const { request, response } = await save('attach');
  const read = (name: string) => readFileSync(join(folder, 'network_har_parts', name), 'utf8');
  assert.match(response.content._file, /^[0-9a-f]{40}\.html$/);
  assert.deepEqual([read(response.content._file), read(request.postData._file)], ['hi', '{}']);
  assert.equal(request.postData.mimeType, 'application/json');
  assert.equal(statSync(path).mode & 0o777, 0o600);
  await assert.rejects(runtime.saveHar('s', {}), /^Error: path is required$/);
});

test('a click tells what became of the download that it began', async () => {
  const { DOWNLOAD_STARTED: started, DOWNLOAD_UPDATED: updated } = EVENT_TYPES;
  const download = { url: 'http://site/a', filename: 'a', savePath: '/a', receivedBytes: 50, totalBytes: 100 };
  const own = { ...download, autoDownload: true };
  const cases: [events: [type: string, payload: object][], field: string, facts: object][] = [
    [[], '', {}],
    [[[started, { id: 'other', download }]], '', {}],
    [
      [
        [started, { download: own }],
        [updated, { download: own, done: true, state: 'completed' }],
      ],
      '',
      {},
    ],
    [
      [
        [started, { download }],
        [updated, { download, done: true, state: 'completed' }],
      ],
      'download',
      { completed: true, events: 2 },
    ],
    [[[updated, { download, done: true, state: 'interrupted' }]], 'download', { completed: false }],
    [
      [
        [started, { download }],
        [updated, { download, state: 'progressing' }],
      ],
      'downloadInProgress',
      { progressPercent: 50, stalled: false },
    ],
    [[[started, { download: { ...download, receivedBytes: 0 } }]], 'downloadTimeout', { stalled: true, state: '' }],
  ];
  for (const [events, field, facts] of cases) {
    const watcher = runtime._createDownloadWatcher(entry, { downloadStartTimeoutMs: 1, downloadCompleteTimeoutMs: 1 });
    for (const [type, payload] of events) runtime.eventBus.emit(type, { id: 's', ...payload });
    const result = (await runtime._applyClickDownloadMetadata({}, watcher)) as Record<string, object>;
    assert.deepEqual(Object.keys(result), field ? [field] : []);
    if (field) assert.deepEqual(result[field], { ...result[field], ...facts });
  }
});
