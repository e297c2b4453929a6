/*
 * Tests the check and apply handlers of `Updates` against a made-up engine, with no network and no
 * real installer. `setUp` builds a fresh set for each case: the feed it is given is what the
 * updater answers or throws, and the arrays collect progress records, log lines, opened addresses
 * and updater calls. A test calls a handler, in places emits updater events itself, and compares
 * what was collected, so a record too many fails as well as one missing.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { mock, test } from 'node:test';
import type { UpdateProgress } from '../../src/bridge/index.js';
import type { Engine, UpdateInfo, Updater } from '../../src/engine/contract.js';
import { Updates } from '../../src/shell/updates.js';

type Feed = Awaited<ReturnType<Updater['checkForUpdates']>>;

function setUp({ platform = 'linux' as NodeJS.Platform, isPackaged = true, feed = null as Feed | Error } = {}) {
  const progress: Omit<UpdateProgress, 'at'>[] = [];
  const log: string[] = [];
  const opened: string[] = [];
  const calls: string[] = [];
  // Both flags begin as true so that a test can see them switched off once the updater has been
  // loaded.
  const updater = Object.assign(new EventEmitter(), {
    autoDownload: true,
    autoInstallOnAppQuit: true,
    logger: null as unknown,
    // The macOS test expects the two slashes at the end to become one in the address of the disk
    // image.
    getFeedURL: () => 'https://feed.example/quor//',
    checkForUpdates: async () => {
      if (feed instanceof Error) throw feed;
      return feed;
    },
    downloadUpdate: async () => void calls.push('download'),
    quitAndInstall: (...how: boolean[]) => void calls.push(`install ${how}`),
  });
  const loader = { loaded: 0, failure: null as Error | null };
  // `at` depends on the clock, so it is only checked to be above zero and kept out of the records
  // that are compared.
  const send = (_channel: string, { at, ...record }: UpdateProgress) => {
    assert.ok(at > 0);
    progress.push(record);
  };
  // Both windows record into the same `progress`. A record sent to the destroyed one as well would
  // appear twice and break the comparisons.
  const window = (isDestroyed: boolean) => ({
    isDestroyed: () => isDestroyed,
    webContents: { isDestroyed: () => isDestroyed, send },
  });
  const engine = {
    app: {
      getVersion: () => '1.0.0',
      loadUpdater: async () => {
        loader.loaded++;
        if (loader.failure) throw loader.failure;
        return updater;
      },
    },
    shell: { openExternal: async (url: string) => void opened.push(url) },
    BrowserWindow: { getAllWindows: () => [window(false), window(true)] },
  } as unknown as Engine;
  const updates = new Updates({ engine, isPackaged: () => isPackaged, log: (line) => log.push(line), platform });
  const { 'quor:updates:check': check, 'quor:updates:apply': apply } = updates.handlers;
  return { check, apply, updater, loader, progress, log, opened, calls };
}

const release = (info: Partial<UpdateInfo>): Feed => ({ updateInfo: { version: '2.0.0', ...info } });

test('tells whether a newer version is there', async () => {
  // A feed that names the running version, one that says `isUpdateAvailable: false` despite 2.0.0,
  // and an empty one all give `behind: 0`. Notes are passed on as text; the list `['x']` leaves no
  // `releaseNotes` in the answer.
  const cases: [feed: Feed | Error, answer: object][] = [
    [
      release({ releaseNotes: 'Faster', releaseDate: '2027-01-01' }),
      { behind: 1, targetVersion: '2.0.0', targetSha: '2.0.0', releaseNotes: 'Faster', releaseDate: '2027-01-01' },
    ],
    [release({ version: '1.0.0', releaseNotes: ['x'] }), { behind: 0, targetVersion: '1.0.0' }],
    [
      { ...release({})!, isUpdateAvailable: false },
      { behind: 0, targetVersion: '2.0.0' },
    ],
    [null, { behind: 0 }],
  ];
  for (const [feed, answer] of cases) {
    const { fetchedAt, ...status } = (await setUp({ feed }).check()) as { fetchedAt: number };
    assert.ok(fetchedAt > 0);
    assert.deepEqual(status, { supported: true, currentVersion: '1.0.0', commits: [], ...answer });
  }
  const failed = await setUp({ feed: new Error('no network') }).check();
  assert.deepEqual([failed.supported, failed.error, failed.message], [true, 'check-failed', 'no network']);
});

test('a development build is left to its developer, and a missing updater is looked for again', async () => {
  const dev = setUp({ isPackaged: false });
  const command = 'git pull（开发构建不使用应用内更新）';
  assert.equal((await dev.check()).reason, 'dev-build');
  assert.deepEqual(await dev.apply(), { ok: true, manual: true, command });
  assert.deepEqual(dev.progress, [{ stage: 'manual', message: command, percent: null, error: null }]);
  assert.equal(dev.loader.loaded, 0);

  const { check, loader, log, updater } = setUp();
  loader.failure = new Error('not staged');
  assert.equal((await check()).reason, 'updater-unavailable');
  assert.deepEqual(log, ['[updates] updater unavailable: not staged']);
  loader.failure = null;
  await Promise.all([check(), check()]);
  // The failed load made the count 1. The two checks at once share a second load and this one uses
  // it again, so a failure is not kept but a loaded updater is.
  assert.deepEqual([(await check()).supported, loader.loaded], [true, 2]);
  assert.deepEqual([updater.autoDownload, updater.autoInstallOnAppQuit], [false, false]);
  (updater.logger as { warn(line: string): void }).warn('slow feed');
  assert.equal(log.at(-1), '[updates] slow feed');
});

test('downloads once, says how far it is, and installs after the answer', async (t) => {
  // The install comes 400 ms after the answer; the mocked timer lets the test look at `calls`
  // before and after that moment without waiting.
  mock.timers.enable({ apis: ['setTimeout'] });
  t.after(() => mock.timers.reset());
  const { apply, updater, progress, calls } = setUp({ feed: release({}) });
  const [first, second] = await Promise.all([apply(), apply()]);
  assert.deepEqual(first, { ok: true, handedOff: true });
  assert.deepEqual(second, { ok: false, error: 'apply-failed', message: '已有更新正在进行。' });
  updater.emit('download-progress', { percent: 42.6 });
  // An `EventEmitter` throws when an `error` event has no listener, so this line passes only if
  // `Updates` listens. The error adds no record at this point, as the three records below show.
  updater.emit('error', new Error('heard by nobody else'));
  assert.deepEqual(
    progress.map(({ stage, message, percent }) => [stage, message, percent]),
    [
      ['prepare', '正在获取最新版本信息…', 0],
      ['restart', '正在安装新版本并重启…', 100],
      ['fetch', '正在下载更新… 43%', 43],
    ],
  );
  assert.deepEqual(calls, ['download']);
  mock.timers.tick(400);
  assert.deepEqual(calls, ['download', 'install false,true']);
  updater.emit('error', new Error('The installer does not start'));
  updater.emit('error', new Error('told by the next check'));
  assert.deepEqual(progress.slice(3), [
    { stage: 'error', message: 'The installer does not start', percent: null, error: 'apply-failed' },
  ]);
});

test('an update that is not there or fails is told, and can be tried again', async () => {
  const none = setUp({ feed: release({ version: '1.0.0' }) });
  assert.deepEqual(await none.apply(), { ok: false, error: 'no-update', message: '当前已是最新版本。' });
  const broken = setUp({ feed: new Error('no network') });
  // The second round would answer that an update is already running if the failure had left the
  // first one open.
  for (let time = 0; time < 2; time++) {
    assert.deepEqual(await broken.apply(), { ok: false, error: 'apply-failed', message: 'no network' });
  }
  assert.deepEqual(broken.progress.at(-1), {
    stage: 'error',
    message: 'no network',
    percent: null,
    error: 'apply-failed',
  });
});

test('macOS gets the disk image to install by hand', async () => {
  // The image is picked by its ending, and capital letters do not hide it.
  const files = [{ url: 'quor.zip' }, { url: 'Quor-2.0.0.DMG' }];
  const cases: [UpdateInfo['files'], string][] = [
    [files, 'https://feed.example/quor/Quor-2.0.0.DMG'],
    [undefined, 'https://quor.example/#download'],
  ];
  for (const [offered, command] of cases) {
    const feed = release(offered ? { files: offered } : {});
    const { apply, opened, calls } = setUp({ platform: 'darwin', feed });
    assert.deepEqual(await apply(), { ok: true, manual: true, command });
    assert.deepEqual([opened, calls], [[command], []]);
  }
});
