/*
 * Checks that the vault encrypts its values, limits what it takes and survives damage. The
 * handlers work on one file in a folder that is new for each test, and the test key lies beside
 * it, so a second vault opened on the folder acts like the shell after a restart. What is stored
 * is then read back through the handlers, or looked up in the file itself.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import { testKey } from '../../../src/engine/chromium/desktop/key-store.js';
import { createSafeStorage } from '../../../src/engine/chromium/desktop/safe-storage.js';
import { COLLECT_VAULT_FILE, vaultHandlers } from '../../../src/shell/desktop/collect-vault.js';

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quor-vault-'));
  path = join(folder, COLLECT_VAULT_FILE);
});
afterEach(() => rmSync(folder, { recursive: true }));

/** The vault of a shell that has just started. */
function openVault({ keyStore = true, backend }: { keyStore?: boolean; backend?: string } = {}) {
  const storage = createSafeStorage(testKey({ settings: { keyStore }, folder: () => folder }));
  // Only the name of the backend is replaced; encryption goes on working, so a refusal can come
  // from the name alone.
  const safeStorage = backend ? { ...storage, getSelectedStorageBackend: () => backend } : storage;
  const requests = vaultHandlers({ path, safeStorage });
  return {
    get: (...names: unknown[]) => requests['quor:vault:get']({ names }),
    set: (entries: unknown) => requests['quor:vault:set']({ entries }),
  };
}

test('values come back after a restart, and the file shows none of them', () => {
  assert.equal(
    openVault().set({ phone: ' +49 30 1234567 ', passport: 'C01X00T47', toString: 'plain', blank: ' ' }),
    true,
  );
  const { get, set } = openVault();
  const values = { phone: '+49 30 1234567', passport: 'C01X00T47', toString: 'plain' };
  // `toString` was stored and comes back, while `valueOf` exists only on the prototype and must
  // not. The blank value was dropped, and the 7 is not a name.
  assert.deepEqual(get('phone', 'passport', 'toString', 'valueOf', 'blank', 7), values);
  assert.doesNotMatch(readFileSync(path, 'utf8'), /1234567|C01X00T47|plain/);
  assert.equal(statSync(path).mode & 0o777, 0o600);
  // Nothing here can be stored, so the answer is false and the earlier values stay.
  assert.equal(set({ phone: '  ', passport: null }), false);
  assert.deepEqual(get('phone', 'passport', 'toString'), values);

  // Without its file a new key is made, and the old values can't be decrypted with it.
  rmSync(join(folder, 'test-key'));
  assert.deepEqual(openVault().get('phone'), {}, 'another key reads nothing');
});

test('without a real keychain nothing is stored or answered', () => {
  openVault().set({ phone: '1' });
  const before = readFileSync(path, 'utf8');
  for (const vault of [openVault({ keyStore: false }), openVault({ backend: 'basic_text' })]) {
    assert.deepEqual(vault.get('phone'), {});
    assert.equal(vault.set({ phone: '2' }), false);
  }
  assert.equal(readFileSync(path, 'utf8'), before);
  assert.deepEqual(openVault({ backend: 'gnome_libsecret' }).get('phone'), { phone: '1' });
});

test('names and values are limited, and special names never get in or out', () => {
  const { get, set } = openVault();
  const long = 'n'.repeat(250);
  // The name is cut to 200 characters and 10,001 characters of value are refused, yet the call
  // succeeds because something was stored.
  assert.equal(set({ [long]: 'long name', fits: 'x'.repeat(10_000), tooLong: 'x'.repeat(10_001) }), true);
  // The full name and its first 200 characters lead to the same entry, so it appears once.
  assert.deepEqual(Object.keys(get(long, long.slice(0, 200), 'fits', 'tooLong')), [long.slice(0, 200), 'fits']);
  // `JSON.parse` makes `__proto__` an ordinary property, whereas an object literal would set the
  // prototype and lose the name.
  const special = JSON.parse('{"__proto__": "a", "constructor": "b", "prototype": "c"}');
  assert.equal(set(special), false);
  // Slips the name into the file behind the handler's back, so that reading has to filter as well.
  writeFileSync(path, readFileSync(path, 'utf8').replace('"fits"', '"__proto__"'));
  assert.deepEqual(Object.keys(get('__proto__', 'constructor')), []);
});

test('a full vault takes no new names but still updates its own', () => {
  const { get, set } = openVault();
  const names = Array.from({ length: 600 }, (_, index) => `name ${index}`);
  assert.equal(set(Object.fromEntries(names.map((name) => [name, name]))), true);
  // Names 0 to 499 fit. The second query asks for 200 to 599 and so finds 300 of them.
  assert.equal(Object.keys(get(...names)).length, 500);
  assert.equal(Object.keys(get(...names.slice(200))).length, 300);
  assert.equal(set({ late: 'x' }), false);
  // The new name is left out without a word; the answer is true because the known one was updated.
  assert.equal(set({ late: 'x', 'name 3': 'new' }), true);
  assert.deepEqual(get('late', 'name 3'), { 'name 3': 'new' });
});

test('a broken file is replaced, but one that only fails to be read is left alone', () => {
  const { get, set } = openVault();
  // JSON that breaks off halfway holds nothing to save, so the next `set` may write over it.
  writeFileSync(path, '{"phone": {"v": "to');
  assert.deepEqual(get('phone'), {});
  assert.equal(set({ phone: '1' }), true);
  assert.deepEqual(get('phone'), { phone: '1' });

  // A folder in its place fails every read, for root too.
  rmSync(path);
  mkdirSync(path);
  assert.deepEqual(get('phone'), {});
  // A failed read doesn't prove that the values are lost, so `set` throws instead of replacing
  // them and leaves no temporary file behind.
  assert.throws(() => set({ phone: '2' }), { code: 'EISDIR' });
  assert.equal(existsSync(`${path}.tmp`), false);
});
