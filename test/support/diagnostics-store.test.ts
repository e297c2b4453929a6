/*
 * Exercises the store of support diagnostics against real folders under one temporary root. Tests
 * open stores of their own in numbered subfolders, with a clock that they move by hand, so
 * retention and matching by time need no waiting. A diagnostic starts out pending, and the user's
 * consent leads it to being declined, or accepted and then sent or cancelled; the tests follow
 * what happens to its stack and dump on the way. Results are checked through the store's methods
 * and also in its two JSON files, because text that a method leaves out could still lie on disk.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
  symlinkSync,
  unlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { createSupportDiagnosticsStore } from '../../src/support/index.js';

const root = mkdtempSync(join(tmpdir(), 'quor-diagnostics-'));
after(() => rmSync(root, { recursive: true }));

const DAY = 24 * 3_600_000;
const START = Date.parse('2027-01-01T00:00:00.000Z');
/**
 * 64 hex digits in lower case, the form in which the store hands a binding back.
 */
const BINDING = 'ab'.repeat(32);
/**
 * File modes and symbolic links are checked only where this is true.
 */
const posix = process.platform !== 'win32';

let count = 0;
/** A store over a fresh folder, with a clock that the test moves. */
function open() {
  // The folder is only named here, not created, so a test can tell whether the store itself made
  // it.
  const folder = join(root, `${++count}`);
  const clock = { now: START };
  // A second store over the same files and clock knows only what the first one wrote to disk.
  const reopen = () => createSupportDiagnosticsStore({ rootDir: folder, now: () => clock.now });
  const dumps = join(folder, 'crash-dumps');
  const files = { primary: join(folder, 'pending-diagnostics.json'), dumps };
  // The main file comes first, its backup second. This throws if either is missing, so a write
  // must have succeeded before.
  const read = () => [files.primary, `${files.primary}.bak`].map((file) => readFileSync(file, 'utf8'));
  /** Puts a dump where the crash reporter would. */
  const dump = (name: string, time = clock.now, content = 'process memory') => {
    const path = join(dumps, name);
    // Creates the parent of the file, so a name may contain a subfolder such as pending/one.dmp.
    mkdirSync(join(path, '..'), { recursive: true });
    writeFileSync(path, content);
    // utimesSync takes seconds while the clock counts milliseconds. The import compares this file
    // time with the times of recorded crashes.
    utimesSync(path, time / 1000, time / 1000);
    return path;
  };
  return { folder, clock, reopen, store: reopen(), ...files, read, dump };
}

test('records a failure once, redacted, in two private files', () => {
  const { store, primary, read, folder } = open();
  assert.deepEqual(store.list(), []);
  // Listing an empty store must not create its folder.
  assert.ok(!existsSync(folder));
  // The fraction in exitCode and the null reason are dropped from the details; the stack is held
  // back from the public record and comes only from getPrivate.
  const payload = {
    errorName: 'TypeError',
    message: 'token=xyz for ann@mail.example.com',
    stack: 'at /Users/ann/x',
    exitCode: 1.5,
    platform: 'linux',
    reason: null,
  };
  const first = store.record('RENDERER_ERROR', payload);
  assert.match(first.id, /^diag_[0-9a-f]{32}$/);
  // The two messages differ only in their secrets. They are equal once redacted, so this counts as
  // a second occurrence of the first record and adds no new one.
  const again = store.record('RENDERER_ERROR', { ...payload, message: 'token=uvw for bob@mail.example.com' });
  assert.deepEqual(store.listPending(), [{ ...first, occurrenceCount: 2 }]);
  assert.deepEqual(again.details, {
    errorName: 'TypeError',
    message: 'token=[REDACTED] for [REDACTED_EMAIL]',
    platform: 'linux',
  });
  assert.equal(store.getPrivate(first.id)?.details.stack, 'at ~/x');
  const [state, copy] = read();
  // A finished write leaves both files with the same text, so the backup can stand in for the main
  // file at any time.
  assert.equal(state, copy);
  assert.doesNotMatch(state!, /xyz|uvw|ann|bob/);
  if (posix) assert.deepEqual([statSync(primary).mode & 0o777, statSync(folder).mode & 0o777], [0o600, 0o700]);
  store.setConsent(first.id, false);
  // A declined record takes no more occurrences: the same failure starts a new one with its own
  // id.
  assert.notEqual(store.record('RENDERER_ERROR', payload).id, first.id);
  assert.throws(() => store.record('OTHER' as 'MAIN_ERROR'), { message: 'Unsupported diagnostic kind: OTHER' });
});

test('every end of a diagnostic deletes its dump and its stacks from both files', () => {
  // Each key is the consent state that the calls under it must reach. Sending and cancelling are
  // open only to an accepted diagnostic, so both set the consent first.
  const ends = {
    DECLINED: (store: ReturnType<typeof open>['store'], id: string) => store.setConsent(id, false),
    SENT: (store: ReturnType<typeof open>['store'], id: string) => {
      store.setConsent(id, true);
      return store.markSent(id, 'event');
    },
    CANCELLED: (store: ReturnType<typeof open>['store'], id: string) => {
      store.setConsent(id, true);
      return store.cancelAccepted(id);
    },
  };
  for (const [consent, end] of Object.entries(ends)) {
    const { store, read, dump } = open();
    const dumpPath = dump('pending/one.dmp');
    // The notes share the dump's base name and have to go with it.
    const notes = dump('pending/one.meta');
    const { id, hasDump } = store.record('MAIN_ERROR', { stack: 'secret frame' }, { dumpPath, sourceKey: 'one' });
    assert.ok(hasDump);
    // The crash reporter moves a dump that it has looked at.
    mkdirSync(join(dumpPath, '..', '..', 'completed'));
    // The record still holds the path under pending. The store has to find the dump by its file
    // name in the other folder, while the notes stay behind where they were.
    const moved = join(dumpPath, '..', '..', 'completed', 'one.dmp');
    renameSync(dumpPath, moved);
    assert.equal(store.getPrivate(id)?.dumpPath, moved);
    assert.equal(end(store, id)?.consent, consent);
    assert.deepEqual([existsSync(moved), existsSync(notes)], [false, false]);
    // Even the name of the dump must be gone, from the backup as well as from the main file.
    for (const text of read()) assert.doesNotMatch(text, /secret frame|dumpPath|one\.dmp/);
    // The three ends are final, and the error names the state that the record is in.
    assert.throws(() => store.setConsent(id, true), { message: `Invalid diagnostic consent transition: ${consent}` });
    assert.throws(() => store.markSent(id, 'other'), { message: `Invalid diagnostic send transition: ${consent}` });
  }
});

test('a dump that cannot be deleted stops the transition', () => {
  const { store, dumps, read } = open();
  // A folder under a dump's name cannot be deleted as a file, so the failure does not depend on
  // permissions.
  const dumpPath = join(dumps, 'folder.dmp');
  mkdirSync(dumpPath, { recursive: true });
  const { id } = store.record('MAIN_ERROR', { stack: 'x' }, { dumpPath });
  const before = read();
  assert.throws(() => store.setConsent(id, false));
  // Both files stay as they were to the last character. Were the record declined first, a dump
  // could remain that no record points to.
  assert.deepEqual(read(), before);
  // The crash folder itself, a sibling whose name merely begins with the same text, and a path
  // that leads out through its parent. Comparing only the beginnings of the paths would let the
  // second one pass.
  for (const path of [dumps, `${dumps}-other/x.dmp`, join(dumps, '..', 'x.dmp')]) {
    assert.throws(() => store.record('NATIVE_CRASH', {}, { dumpPath: path }), {
      message: 'Diagnostic dump path escaped the private crash directory',
    });
  }
});

test('cleanup, binding and reconfirmation follow the consent', () => {
  const { store, reopen, read } = open();
  const declined = store.record('MAIN_ERROR', { message: 'declined' }).id;
  store.setConsent(declined, false, { cleanupPending: true });
  // Read through a new store, which shows that the mark was written to disk.
  assert.deepEqual(reopen().listCleanupPending(), [{ id: declined }]);
  store.setCleanupPending(declined, false);
  assert.deepEqual(store.listCleanupPending(), []);

  const { id } = store.record('MAIN_ERROR', { message: 'kept', stack: 'x' });
  // 63 digits are one too few. The id is unknown as well, yet the error is about the binding.
  assert.throws(() => store.setAccountBinding('unknown', 'a'.repeat(63)), {
    message: 'Invalid diagnostic account binding',
  });
  // Blanks around the binding and upper case are accepted and normalised, as the comparison with
  // BINDING below shows.
  store.setAccountBinding(id, ` ${BINDING.toUpperCase()} `);
  store.setConsent(id, true);
  const other = 'cd'.repeat(32);
  assert.throws(() => store.setAccountBinding(id, other), { message: 'Diagnostic account binding cannot be changed' });
  // Back in the pending state the record keeps its binding and its stack. Only now may another
  // account be bound, which also clears the mark for reconfirmation.
  assert.equal(store.requireReconfirmation(id)?.consent, 'PENDING');
  const waiting = store.getPrivate(id);
  assert.deepEqual([waiting?.accountBinding, waiting?.details.stack], [BINDING, 'x']);
  store.setAccountBinding(id, other);
  assert.equal(store.getPrivate(id)?.reconfirmationRequired, undefined);

  const before = read();
  // An unknown id gives null, a forbidden transition throws, and neither of them touches the
  // files.
  assert.equal(store.setConsent('unknown', true), null);
  assert.throws(() => store.markSent(id, 'x'), { message: 'Invalid diagnostic send transition: PENDING' });
  assert.deepEqual(read(), before);
});

test('the cap spares what still waits for someone', () => {
  const { store } = open();
  const accepted = store.record('MAIN_ERROR', { message: 'accepted' }).id;
  store.setConsent(accepted, true);
  const declined = store.record('MAIN_ERROR', { message: 'declined' }).id;
  store.setConsent(declined, false, { cleanupPending: true });
  // 62 records meet a cap of 50, so 12 must go. The two oldest are spared, one accepted and one
  // with its cleanup pending, so ordinary 0 to 11 are dropped and ordinary 12 comes third.
  for (let index = 0; index < 60; index++) store.record('MAIN_ERROR', { message: `ordinary ${index}` });
  const kept = store.list();
  assert.equal(kept.length, 50);
  assert.deepEqual([kept[0]?.id, kept[1]?.id, kept[2]?.details.message], [accepted, declined, 'ordinary 12']);
});

test('a damaged file costs nothing; one that cannot be read now is not taken for empty', () => {
  const { store, primary, folder } = open();
  const { id } = store.record('MAIN_ERROR', { message: 'one' });
  // JSON that breaks off, another schema version, valid JSON that is no state, and an empty file.
  // Each time the records come from the backup and the damaged file is moved aside.
  for (const damage of ['{"schemaVersion": 1, "rec', '{"schemaVersion":2,"records":[]}', 'null', '']) {
    writeFileSync(primary, damage);
    assert.deepEqual(
      store.list().map((record) => record.id),
      [id],
    );
    assert.ok(!existsSync(primary));
    // Accepting again is allowed, and its write puts the main file back, which unlinkSync needs
    // after the last round.
    store.setConsent(id, true);
  }
  // One file for each kind of damage: they do not overwrite each other although the clock stands
  // still.
  assert.equal(readdirSync(folder).filter((name) => name.includes('.corrupt-')).length, 4);

  // A folder in the file's place fails to be read as a busy or forbidden file does.
  unlinkSync(primary);
  mkdirSync(primary);
  // Reading falls back to the backup, but recording refuses, since it would otherwise replace a
  // state that it could not read.
  assert.equal(store.list().length, 1);
  assert.throws(() => store.record('MAIN_ERROR', { message: 'two' }));
  rmdirSync(primary);
  assert.deepEqual(
    store.list().map((record) => record.id),
    [id],
  );
  unlinkSync(`${primary}.bak`);
  // With both files truly absent the store counts as empty and can be written again.
  assert.deepEqual(store.list(), []);

  // A write that fails leaves no copy behind, since nothing would scrub it.
  store.record('MAIN_ERROR', { message: 'three' });
  unlinkSync(`${primary}.bak`);
  // A folder at the backup's path makes the next write fail.
  mkdirSync(`${primary}.bak`);
  assert.throws(() => store.record('MAIN_ERROR', { message: 'four', stack: 'secret frame' }));
  assert.deepEqual(
    readdirSync(folder).filter((name) => name.endsWith('.tmp')),
    [],
  );
});

test('imports each dump once, unless a renderer crash takes it', () => {
  const { store, dumps, dump, clock, folder } = open();
  const crash = store.record('RENDERER_CRASH', { message: 'early' });
  clock.now += 40_000;
  const newer = store.record('RENDERER_CRASH', { message: 'late' });
  dump('pending/a.dmp', START + 31_000);
  dump('completed/B.DMP', START + 32_000);
  dump('c.dmp', START + 5_000);
  // This and the next two are passed over: another extension, a dump still under new, and a folder
  // that is merely named like a dump.
  dump('ignore.txt');
  dump('new/unfinished.dmp');
  mkdirSync(join(dumps, 'x.dmp'));
  if (posix) {
    // Links to a folder and to a file outside must not be followed, or the import would take in
    // files from elsewhere.
    mkdirSync(join(folder, 'outside'));
    writeFileSync(join(folder, 'outside', 'y.dmp'), '');
    symlinkSync(join(folder, 'outside'), join(dumps, 'reports'));
    symlinkSync(join(folder, 'outside', 'y.dmp'), join(dumps, 'z.dmp'));
  }
  // The default dumpBytes gives way to the measured size, 14 bytes for 'process memory', while
  // appVersion is taken over.
  const defaults = { appVersion: '1.2.3', dumpBytes: 1 };
  // Only the crash folder itself is accepted as a source; one of its subfolders yields nothing.
  assert.deepEqual(store.importCrashDumps(join(dumps, 'pending'), defaults), []);
  const imported = store.importCrashDumps(dumps, defaults);
  // In the order of their names: the first finds the newer crash, the next has none left in reach, the last the older.
  assert.deepEqual(
    imported.map(({ id, kind, hasDump, details }) => [
      id === newer.id,
      id === crash.id,
      kind,
      hasDump,
      details.dumpBytes,
    ]),
    [
      [true, false, 'RENDERER_CRASH', true, 14],
      [false, false, 'NATIVE_CRASH', true, 14],
      [false, true, 'RENDERER_CRASH', true, 14],
    ],
  );
  assert.equal(imported[1]?.details.appVersion, '1.2.3');
  // A dump that changes folders after its import is still known and must not come in twice.
  renameSync(join(dumps, 'pending/a.dmp'), join(dumps, 'completed/a.dmp'));
  assert.deepEqual(store.importCrashDumps(dumps), []);
  assert.doesNotMatch(JSON.stringify(store.list()), /\.dmp|process memory/i);
});

test('dumps go after 30 days whatever the consent, finished diagnostics too', () => {
  const { store, clock, dump, dumps, folder, primary } = open();
  const accepted = store.record('MAIN_ERROR', { message: 'a', stack: 'x' }, { dumpPath: dump('a.dmp') }).id;
  store.setConsent(accepted, true);
  const stuck = join(dumps, 'stuck.dmp');
  mkdirSync(stuck);
  const failing = store.record('MAIN_ERROR', { message: 'b', stack: 'x' }, { dumpPath: stuck }).id;
  const old = store.record('MAIN_ERROR', { message: 'c' }).id;
  store.setConsent(old, false);
  clock.now += 2 * DAY;
  const recent = store.record('MAIN_ERROR', { message: 'd' }).id;
  store.setConsent(recent, false);
  // It is now day 31. What was recorded at the start is past the 30 days, while the diagnostic
  // declined on day 2 is 29 days old.
  clock.now += 29 * DAY;

  const artifact = (name: string, time: number) => {
    writeFileSync(join(folder, name), '');
    utimesSync(join(folder, name), time / 1000, time / 1000);
  };
  // Of these leftovers the first two are old enough and go. The third is recent, the fourth has a
  // foreign ending and the fifth is a link, so 3 remain, or 2 where no link was made.
  artifact('pending-diagnostics.json.corrupt-1-a-b', START);
  artifact('pending-diagnostics.json.bak.12.a-b.tmp', START);
  artifact('pending-diagnostics.json.corrupt-2-a-b', clock.now);
  artifact('pending-diagnostics.json.corrupt-3-a-b.txt', START);
  if (posix) symlinkSync(primary, join(folder, 'pending-diagnostics.json.corrupt-4-a'));

  // Listing is enough to start the cleanup. The accepted diagnostic outlives it, but without its
  // dump and stack.
  assert.deepEqual(
    store.listAccepted().map((record) => [record.id, record.hasDump]),
    [[accepted, false]],
  );
  assert.equal(existsSync(join(dumps, 'a.dmp')), false);
  assert.equal(store.getPrivate(accepted)?.details.stack, undefined);
  assert.equal(store.getPrivate(old), null);
  assert.ok(store.getPrivate(recent));
  assert.equal(readdirSync(folder).filter((name) => /corrupt|tmp/.test(name)).length, posix ? 3 : 2);
  assert.equal(store.getPrivate(failing)?.cleanupAttempts, 1);
  store.list();
  assert.equal(store.getPrivate(failing)?.cleanupAttempts, 1, 'one pass an hour is enough');
  // prune makes a pass at once, whatever the hour. The accepted, the failing and the recent record
  // remain, and the failing one keeps its path so that a later pass can try again.
  assert.deepEqual(store.prune(), { retained: 3, removed: 0, artifactsRemoved: 0 });
  assert.deepEqual([store.getPrivate(failing)?.cleanupAttempts, store.getPrivate(failing)?.dumpPath], [2, stuck]);
});
