/*
 * Checks the attachment store against real files: what it accepts, what it writes into its staging
 * folder and how it gives that back or removes it. Each openStore call makes a new home inside one
 * temporary folder, while file puts the sources to be picked beside those homes. The tests stage a
 * path, use the returned capability id for every later step, and list the staging folder to show
 * that a refusal leaves nothing behind. To change a source in the middle of a copy, they pass in
 * their own openFile.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  unlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { after, test } from 'node:test';
import {
  type AttachmentStoreOptions,
  createSupportAttachmentStore,
  truncateFilenameForServer,
} from '../../src/support/attachments/attachment-store.js';

const folder = mkdtempSync(join(tmpdir(), 'quor-attachments-'));
after(() => rmSync(folder, { recursive: true }));

const MIB = 1_048_576;
/**
 * Encoded as latin1 so that \x89 stays one byte; UTF-8 would make two of it and spoil the header.
 * The text behind the header shows that the image itself is not decoded.
 */
const PNG = Buffer.from('\x89PNG\r\n\x1a\n and the rest', 'latin1');
/**
 * File modes, pipes and device files are only checked where the system has them.
 */
const posix = process.platform !== 'win32';

let homes = 0;
function openStore(options: Partial<AttachmentStoreOptions> = {}) {
  const home = join(folder, `home ${++homes}`);
  const staging = join(home, 'support', 'attachments', 'staging');
  // The caller's options come last, so a test can replace the clock or openFile. The staged helper
  // reads the folder itself and throws while it does not exist, so it is called after a first
  // staging attempt.
  const store = createSupportAttachmentStore({ rootDir: staging, anchorDir: home, ...options });
  return { home, staging, store, staged: () => readdirSync(staging).sort() };
}

/**
 * Writing the same name again replaces the content, which lets a loop start from a clean source in
 * each round.
 */
function file(name: string, content: string | Uint8Array): string {
  const path = join(folder, name);
  writeFileSync(path, content);
  return path;
}

test('a picked file becomes a private copy that only its id leads to, until it is discarded', async () => {
  const { home, staging, store, staged } = openStore({ now: () => Date.parse('2027-01-01T00:00:00Z') });
  // More than one chunk, with a character across the border.
  const text = `x${'错误'.repeat(200_000)}`;
  const item = await store.stagePathAsync(file('日志.txt', text));
  // One byte for the x and 400,000 characters of three bytes make the size of 1,200,001. The size
  // therefore counts bytes, not characters.
  const sha256 = createHash('sha256').update(text).digest('hex');
  const { capabilityId } = item;
  assert.match(capabilityId, /^attcap_[0-9a-f]{32}$/);
  assert.deepEqual(item, {
    schemaVersion: 1,
    capabilityId,
    originalName: '日志.txt',
    contentType: 'text/plain',
    kind: 'LOG',
    size: 1_200_001,
    sha256,
    createdAt: '2027-01-01T00:00:00.000Z',
  });
  assert.deepEqual(staged(), [`${capabilityId}.blob`, `${capabilityId}.json`]);
  const [whole] = store.resolveCapabilities([capabilityId]);
  assert.deepEqual(whole, { ...item, localPath: join(staging, `${capabilityId}.blob`) });
  assert.equal(readFileSync(whole!.localPath, 'utf8'), text);
  // Only the owner may read the copies or enter the folders, including the support folder above
  // the staging folder.
  if (posix) {
    for (const name of staged()) assert.equal(statSync(join(staging, name)).mode & 0o777, 0o600);
    for (const name of ['support', 'support/attachments/staging']) {
      assert.equal(statSync(join(home, name)).mode & 0o777, 0o700);
    }
  }

  // Text has no preview and gives null without an error, unlike an id whose files are gone, which
  // throws below.
  assert.equal(store.preview(capabilityId), null);
  const picture = await store.stagePathAsync(file('a.PNG', PNG));
  assert.equal(store.preview(picture.capabilityId), `data:image/png;base64,${PNG.toString('base64')}`);
  store.forget([capabilityId, picture.capabilityId]);
  assert.deepEqual(staged(), []);
  assert.throws(() => store.preview(capabilityId), { code: 'ENOENT' });
  // Discarding what is already gone succeeds, so a second call does no harm.
  assert.equal(store.discard(capabilityId), true);
});

test('refuses what is no ordinary file, too large or not what its name says, and keeps nothing of it', async () => {
  const { store, staged } = openStore();
  const text = file('text.txt', 'text');
  // Stretches a small file with a PNG header to the wanted size without writing the bytes, so even
  // the gigabyte is quick to make.
  const huge = (name: string, bytes: number) => {
    truncateSync(file(name, PNG), bytes);
    return join(folder, name);
  };
  const link = join(folder, 'link.txt');
  symlinkSync(text, link);
  mkdirSync(join(folder, 'folder.txt'));
  const pipe = join(folder, 'pipe.txt');
  // Opening a pipe without a writer can block, and /dev/zero never ends, so both have to be
  // refused before any reading.
  if (posix) execFileSync('mkfifo', [pipe]);
  const dump = Buffer.from([0x4d, 0x44, 0x4d, 0x50, 0x93, 0xa7, 0, 0]);
  const notOrdinary = '只能选择普通文件，不能选择目录或符号链接';
  const isDump = '崩溃转储只能通过知情诊断流程发送';
  // A dump is refused by its extension whatever it holds, and by its first bytes whatever it is
  // called. A name like .png has no extension and is not supported. The limit is 20 MiB in general
  // but 10 MiB for an image, and text may neither contain an invalid byte nor end inside a
  // character.
  const cases: [path: string, message: string | RegExp][] = [
    [link, notOrdinary],
    [join(folder, 'folder.txt'), notOrdinary],
    ...((posix
      ? [
          ['/dev/zero', notOrdinary],
          [pipe, notOrdinary],
        ]
      : []) as [string, string][]),
    [join(folder, 'nowhere.txt'), /^ENOENT/],
    [file('program.exe', 'x'), '仅支持图片、文本、JSON、ZIP 或 GZIP 文件'],
    [file('.png', PNG), '仅支持图片、文本、JSON、ZIP 或 GZIP 文件'],
    [file('a.dmp', 'x'), isDump],
    [file('dump.log', dump), isDump],
    [file('dump.png', dump), isDump],
    [file('empty.txt', ''), '附件必须大于 0 且不超过 20 MiB'],
    [huge('gigabyte.zip', 1024 * MIB), '附件必须大于 0 且不超过 20 MiB'],
    [huge('large.png', 10 * MIB + 1), '附件必须大于 0 且不超过 10 MiB'],
    [file('page.png', '<html>'), 'PNG 文件头无效'],
    [file('short.webp', 'RIFF....WEB'), 'WebP 文件头无效'],
    [file('text.gz', 'text'), 'GZIP 文件头无效'],
    [file('zero.json', '{"a": "\0"}'), '文本附件包含二进制空字节'],
    [file('cut.log', Buffer.from('错').subarray(0, 2)), '文本附件必须是有效 UTF-8'],
    [file('latin.csv', Buffer.from([0x61, 0xe9, 0x62])), '文本附件必须是有效 UTF-8'],
  ];
  for (const [path, message] of cases) {
    await assert.rejects(store.stagePathAsync(path), { message }, basename(path));
    assert.deepEqual(staged(), [], basename(path));
  }
  // Exactly 10 MiB is still accepted; one byte more was refused above.
  assert.equal((await store.stagePathAsync(huge('just.png', 10 * MIB))).size, 10 * MIB);
});

test('a copy that something disturbs leaves nothing, and a file that only vanishes is copied whole', async () => {
  // Five bytes times 2 MiB make 10 MiB, enough for several pieces and below the limit for text.
  const text = 'line\n'.repeat(2 * MIB);
  const other = file('other.log', text);
  const changed = '所选文件在复制时发生变化';
  const diskFull = () => {
    throw new Error('ENOSPC: no space left on device, write');
  };
  // Growth, shrinking and a rewrite of the same length must all be noticed. Removing or replacing
  // the path does not touch the open file, which the handle can still read to its end, so those
  // two succeed with the old text.
  const changes: [change: (path: string) => void, message: string | null][] = [
    [diskFull, 'ENOSPC: no space left on device, write'],
    [(path) => appendFileSync(path, 'more'), changed],
    [(path) => truncateSync(path, 10), '所选文件读取长度与声明不一致'],
    [(path) => writeFileSync(path, text.replaceAll('line', 'LINE')), changed],
    [(path) => unlinkSync(path), null],
    [(path) => renameSync(other, path), null],
  ];
  for (const [change, message] of changes) {
    const path = file('busy.log', text);
    let hasChanged = false;
    const openFile = (async (...args: Parameters<typeof open>) => {
      const handle = await open(...args);
      const { write } = handle;
      // Only handles on other paths are patched, since the source is just read. The change runs
      // once, before the first piece reaches the copy.
      if (args[0] !== path) {
        // The first piece is written: the copy is under way.
        handle.write = async function (this: FileHandle, ...written: never[]) {
          const isFirst = !hasChanged;
          hasChanged = true;
          if (isFirst) change(path);
          return Reflect.apply(write, handle, written);
        } as never;
      }
      return handle;
    }) as typeof open;
    const { store, staged } = openStore({ openFile });
    if (message) {
      await assert.rejects(store.stagePathAsync(path), { message });
      assert.deepEqual(staged(), []);
    } else {
      const { capabilityId } = await store.stagePathAsync(path);
      assert.equal(readFileSync(store.readCapability(capabilityId).localPath, 'utf8'), text);
    }
    // Without this a case could pass although the source was never disturbed.
    assert.ok(hasChanged);
  }
});

test('a file that is swapped or grows before it is opened is not taken for the one that was judged', async () => {
  const path = join(folder, 'swapped.txt');
  // The swap runs after the path was judged and just before it is opened. Another file under the
  // same name is told apart even though it is an ordinary one, and a file that has grown is
  // measured again. The pipe must not block the open, and the link is refused by the open itself
  // with ELOOP.
  const swaps: [swap: () => void, error: object][] = [
    [() => renameSync(file('another.txt', 'secret'), path), { message: '所选文件在打开时发生变化' }],
    [() => truncateSync(path, 1024 * MIB), { message: '附件必须大于 0 且不超过 20 MiB' }],
    ...((posix
      ? [
          [() => execFileSync('sh', ['-c', 'rm "$0"; mkfifo "$0"', path]), { message: '所选文件在打开时发生变化' }],
          [() => execFileSync('ln', ['-sf', '/etc/passwd', path]), { code: 'ELOOP' }],
        ]
      : []) as [() => void, object][]),
  ];
  for (const [swap, error] of swaps) {
    // A pipe left by the previous round would block the write, and a link would send it to its
    // target, so the path is removed first.
    rmSync(path, { force: true });
    writeFileSync(path, 'text');
    const openFile = ((...args: Parameters<typeof open>) => {
      swap();
      return open(...args);
    }) as typeof open;
    const { store, staged } = openStore({ openFile });
    await assert.rejects(store.stagePathAsync(path), error);
    assert.deepEqual(staged(), []);
  }
});

test('prunes what was not sent within a day and halves of copies, and touches nothing else', async () => {
  const clock = { now: Date.now() };
  const { store, staging, staged } = openStore({ now: () => clock.now });
  const old = await store.stagePathAsync(file('old.txt', 'old'));
  // Exactly 24 hours before the store's clock, which already counts as expired.
  const yesterday = clock.now / 1000 - 24 * 3600;
  for (const name of staged()) utimesSync(join(staging, name), yesterday, yesterday);
  const young = await store.stagePathAsync(file('young.txt', 'young'));
  // This blob is new, but it has no JSON beside it and so counts as half a copy. With the two
  // files of the old item that makes the three removals. The notes are old but have a foreign
  // name, and attcap_1 is too short for an id, so both stay.
  const half = `attcap_${'0'.repeat(32)}.blob`;
  for (const name of [half, 'notes.txt', 'attcap_1.blob']) writeFileSync(join(staging, name), '');
  utimesSync(join(staging, 'notes.txt'), yesterday, yesterday);
  assert.equal(store.prune(), 3);
  assert.deepEqual(
    staged(),
    [`${young.capabilityId}.blob`, `${young.capabilityId}.json`, 'attcap_1.blob', 'notes.txt'].sort(),
  );
  assert.throws(() => store.readCapability(old.capabilityId), { code: 'ENOENT' });
});

test('never follows a link that somebody put into the staging folder', async () => {
  const { home, store, staging } = openStore();
  const { capabilityId } = await store.stagePathAsync(file('a.txt', 'text'));
  const blob = join(staging, `${capabilityId}.blob`);
  // Has the same content as the staged text, so size and hash would still match and only the link
  // itself gives it away.
  const victim = file('victim.txt', 'text');
  unlinkSync(blob);
  symlinkSync(victim, blob);
  const unsafe = { message: 'Support attachment capability is unsafe' };
  assert.throws(() => store.readCapability(capabilityId), unsafe);
  assert.throws(() => store.discard(capabilityId), unsafe);
  rmSync(join(home, 'support'), { recursive: true });
  // Now a folder above the staging folder is the link, so checking the last folder alone would not
  // be enough.
  symlinkSync(folder, join(home, 'support'));
  await assert.rejects(store.stagePathAsync(victim), { message: 'Support attachment staging root is unsafe' });
  assert.ok(existsSync(victim));
  // The home lies inside this folder and not the other way round, so the root is outside its
  // anchor.
  const outside = createSupportAttachmentStore({ rootDir: folder, anchorDir: home });
  assert.throws(() => outside.prune(), /escaped its private anchor/);
});

test('takes between one and ten different capabilities for a message', () => {
  const { store } = openStore();
  // Repeats one hex digit 32 times, so 10 gives a row of the letter a. Nothing is staged in this
  // test: the list is refused before any file matters.
  const id = (digit: number) => `attcap_${digit.toString(16).repeat(32)}`;
  const wrongCount = /^TypeError: Support message requires between 1 and 10 attachments/;
  const cases: [unknown, RegExp][] = [
    [undefined, wrongCount],
    [[], wrongCount],
    [Array.from({ length: 11 }, (_, digit) => id(digit)), wrongCount],
    [[id(10).toUpperCase()], /^TypeError: Invalid support attachment capability/],
    [['../../secret'], /^TypeError: Invalid support attachment capability/],
    [[id(1), id(1)], /^TypeError: Duplicate support attachment capability/],
  ];
  for (const [ids, error] of cases) assert.throws(() => store.resolveCapabilities(ids), error);
});

test('shortens a name without splitting a character', () => {
  // Each emoji takes two UTF-16 units, so the 127 kept make 254, and a cut after an odd number
  // would leave half a pair. The extension goes with the rest of the tail.
  assert.equal(truncateFilenameForServer(`${'😀'.repeat(200)}.txt`), '😀'.repeat(127));
});
