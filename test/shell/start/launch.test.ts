/*
 * Checks what the shell learns at launch: where the user came from, which build is installed,
 * where the Quor home lies and which anonymous identity it holds. Parsing and path rules run on
 * tables with the environment passed in. The stamp and identity tests write real files below one
 * temporary folder, which is shared by the tests and removed after the last.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import {
  browserProtectedFileRoots,
  nativeQuorRoot,
  type QuorHomeOptions,
  readAnalyticsIdentity,
  resolveQuorHome,
} from '../../../src/shell/quor-home.js';
import { loadInstallStamp, reportInstallStamp } from '../../../src/shell/start/install-stamp.js';
import {
  type LaunchAttribution,
  LaunchAttributionRecord,
  parseLaunchAttribution,
} from '../../../src/shell/start/launch-attribution.js';

const root = mkdtempSync(join(tmpdir(), 'quor-launch-'));
after(() => rmSync(root, { recursive: true }));

test('reads the attribution from flags, links and the environment', () => {
  const downloadId = 'dl_abcd1234';
  // Schemes match whatever their case, flags don't. A malformed id or a blank value is dropped
  // without harm to the others, and a channel of 100 characters is cut to 64. Of repeated flags
  // the last one with a value wins, so a, b and an empty one give b. The environment beats a flag.
  const cases: [values: string[], env: NodeJS.ProcessEnv, expected: LaunchAttribution][] = [
    [
      [`QUOR://install?download_id=${downloadId}&channel=website&campaign=launch+day`],
      {},
      { downloadId, channel: 'website', campaign: 'launch day' },
    ],
    [[], { QUOR_DOWNLOAD_ID: downloadId }, { downloadId }],
    [['--quor-download-id=../../etc', '--quor-channel= '], {}, {}],
    [['--quor-download-id=dl_short', `--quor-channel=${'c'.repeat(100)}`], {}, { channel: 'c'.repeat(64) }],
    [['quor://%', '--QUOR-CHANNEL=x', 'https://a.example/?channel=x'], {}, {}],
    [['--quor-channel=a', '--quor-channel=b', '--quor-channel='], {}, { channel: 'b' }],
    [['--quor-channel=a'], { QUOR_CHANNEL: 'b' }, { channel: 'b' }],
  ];
  for (const [values, env, expected] of cases) assert.deepEqual(parseLaunchAttribution(values, env), expected);
});

test('merges what later links bring and tells the page', () => {
  const updates: LaunchAttribution[] = [];
  const argv = ['quor', '--quor-channel=website'];
  const record = new LaunchAttributionRecord({ argv, env: {}, onUpdate: (update) => updates.push(update) });
  // A link that brings nothing new returns false and reports no update, which is why the list
  // below holds one entry.
  assert.equal(record.updateLaunchAttribution(['quor://open']), false);
  assert.equal(record.updateLaunchAttribution(['quor://open?campaign=launch']), true);
  assert.deepEqual(updates, [{ channel: 'website', campaign: 'launch' }]);
  // The receiver gets a copy, so writing to it must leave the record as it was.
  updates[0]!.channel = 'changed by the receiver';
  assert.deepEqual(record.current, { channel: 'website', campaign: 'launch' });
});

test('takes the first install stamp of a known version', () => {
  const [resourcesPath, appRoot] = [join(root, 'resources'), join(root, 'app')];
  mkdirSync(resourcesPath);
  mkdirSync(join(appRoot, 'build'), { recursive: true });
  const lines: string[] = [];
  const warn = (line: string) => void lines.push(line);
  const load = () => loadInstallStamp({ resourcesPath, appRoot, warn });
  // Neither file exists yet; that gives null without a warning.
  assert.equal(load(), null);
  const commit = '0123456789abcdef';
  // The resources folder is read first. Its stamp has an unknown version, so it costs a warning
  // and the search goes on to the build folder.
  writeFileSync(join(resourcesPath, 'install-stamp.json'), JSON.stringify({ schemaVersion: 2, commit }));
  const path = join(appRoot, 'build', 'install-stamp.json');
  writeFileSync(path, JSON.stringify({ schemaVersion: 1, commit, branch: 'main', dirty: true }));
  const stamp = load();
  assert.deepEqual(stamp, { schemaVersion: 1, commit, branch: 'main', builtAt: null, dirty: true, source: null, path });
  // The stamp prints with its commit cut from 16 to 12 characters, and its null source reads
  // 'unknown'. A missing stamp is worth a warning only in a packaged build, so three reports give
  // two lines.
  for (const [found, isPackaged] of [
    [stamp, true],
    [null, false],
    [null, true],
  ] as const) {
    reportInstallStamp(found, isPackaged, { print: warn, warn });
  }
  assert.deepEqual(lines, [
    '[quor] install-stamp.json schemaVersion 2 != expected 1; ignoring',
    '[quor] install stamp: 0123456789ab (main) [DIRTY] from unknown',
    '[quor] WARNING: no install-stamp.json found in packaged build. First-launch bootstrap will not have a pinned ref to install.',
  ]);
});

test('finds the Quor home', () => {
  const windows = { platform: 'win32', userHome: 'C:\\Users\\Ann' } as const;
  const local = { LOCALAPPDATA: 'C:\\Users\\Ann\\AppData\\Local' };
  const native = 'C:\\Users\\Ann\\AppData\\Local\\quor';
  const legacy = 'C:\\Users\\Ann\\.quor';
  const mac = { platform: 'darwin', userHome: '/Users/ann' } as const;
  // Rows run from strongest to weakest: QUOR_HOME, the desktop data folder, then on Windows the
  // stored user variable. After those an existing native folder beats the legacy one, which is
  // used when it alone exists. With neither, LOCALAPPDATA decides: native if it is set, legacy if
  // not. The mac rows show that Windows sources are ignored there.
  const cases: [options: QuorHomeOptions, folders: string[], expected: string][] = [
    [{ ...mac, env: {} }, [], '/Users/ann/.quor'],
    [{ ...mac, env: { QUOR_HOME: '/data/../quor', QUOR_DESKTOP_USER_DATA_DIR: '/tmp/x' } }, [], '/quor'],
    [{ ...mac, env: { QUOR_HOME: '', QUOR_DESKTOP_USER_DATA_DIR: '/tmp/x' } }, [], '/tmp/x/quor-home'],
    [{ ...mac, env: local, readUserVariable: () => '/elsewhere' }, [], '/Users/ann/.quor'],
    [
      { ...windows, env: { QUOR_DESKTOP_USER_DATA_DIR: 'D:\\x' }, readUserVariable: () => 'E:\\' },
      [],
      'D:\\x\\quor-home',
    ],
    [{ ...windows, env: local, readUserVariable: (name) => `D:\\${name}` }, [native], 'D:\\QUOR_HOME'],
    [{ ...windows, env: local, readUserVariable: () => null }, [native, legacy], native],
    [{ ...windows, env: local }, [legacy], legacy],
    [{ ...windows, env: local }, [], native],
    [{ ...windows, env: {} }, [], legacy],
  ];
  for (const [options, folders, expected] of cases) {
    // The folders of the row answer for the disk, so Windows paths can be tested on any system.
    assert.equal(resolveQuorHome({ ...options, folderExists: (path) => folders.includes(path) }), expected);
  }
  // Without LOCALAPPDATA the native root is still derived from the user's home, though
  // resolveQuorHome picks the legacy folder then.
  assert.equal(nativeQuorRoot({ ...windows, env: {} }), native);
  assert.equal(nativeQuorRoot({ ...windows, env: local }), native);
  // A trailing slash doesn't make a second root.
  assert.deepEqual(browserProtectedFileRoots(root, `${root}/`), [root]);
});

test('reads the anonymous identity as far as it is there', () => {
  // Has to come before the folder is made: a missing file gives an empty identity.
  assert.deepEqual(readAnalyticsIdentity(root), {});
  mkdirSync(join(root, 'analytics'));
  const file = join(root, 'analytics', 'identity.json');
  // The empty deviceId is left out, and so is email, which is not one of the identity's fields.
  writeFileSync(file, JSON.stringify({ anonymousId: 'a', deviceId: '', installId: 'i', email: 'x' }));
  assert.deepEqual(readAnalyticsIdentity(root), { anonymousId: 'a', installId: 'i' });
  // Valid JSON that holds no object must not throw either.
  writeFileSync(file, 'null');
  assert.deepEqual(readAnalyticsIdentity(root), {});
});
