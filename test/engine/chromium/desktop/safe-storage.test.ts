/*
 * Checks the encryption of texts and where its key comes from. The first test takes keys that
 * depend on a profile's folder and tries round trips, foreign keys and damaged bytes. The second
 * takes the key from the keyring, where a shell script in a temporary folder plays secret-tool,
 * and files beside the script decide how it behaves.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { systemKey, testKey } from '../../../../src/engine/chromium/desktop/key-store.js';
import { createSafeStorage } from '../../../../src/engine/chromium/desktop/safe-storage.js';

function temporaryFolder(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'safe-storage-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

test('texts are encrypted with the key of their profile', (t) => {
  // The storage keeps a reference to these settings. Switching keyStore on further down must take
  // effect in the storage that already refused.
  const settings = { keyStore: false };
  const [folder, other] = [temporaryFolder(t), temporaryFolder(t)];
  const storage = createSafeStorage(testKey({ settings, folder: () => folder }));
  assert.equal(storage.isEncryptionAvailable(), false);
  assert.throws(() => storage.encryptString('a'), /no key store/);

  settings.keyStore = true;
  assert.equal(storage.isEncryptionAvailable(), true);
  for (const text of ['', 'Grüße 👋', 'x'.repeat(10_000)]) {
    const encrypted = storage.encryptString(text);
    // The same text encrypted twice must differ, so that equal texts cannot be recognised.
    assert.notDeepEqual(encrypted, storage.encryptString(text));
    // The empty text is left out because every buffer includes it.
    assert.equal(text !== '' && encrypted.includes(text), false);
    assert.equal(createSafeStorage(testKey({ settings, folder: () => folder })).decryptString(encrypted), text);
    assert.throws(() => createSafeStorage(testKey({ settings, folder: () => other })).decryptString(encrypted));
    // A single flipped bit in the last byte has to make decryption fail rather than give a
    // different text.
    encrypted[encrypted.length - 1]! ^= 1;
    assert.throws(() => storage.decryptString(encrypted));
  }
  assert.throws(() => storage.decryptString(Buffer.from('v1short')), /not encrypted here/);
});

/** Answers as the desktop's program was seen to do. The folder holds the secret, and `locked` while it is locked. */
const SECRET_TOOL = `#!/bin/sh
cd "$(dirname "$0")"
if [ -e broken ]; then echo "secret-tool: no service" >&2; exit 1; fi
case "$1" in
  lookup) if [ -e secret ] && [ ! -e locked ]; then cat secret; else exit 1; fi ;;
  search) if [ -e secret ]; then echo "[/1]"; fi ;;
  store) cat > secret; echo "$@" >> stored ;;
esac
`;

test('the key stays in the keyring, and one that is locked or fails is not replaced', {
  skip: process.platform !== 'linux',
}, (t) => {
  const folder = temporaryFolder(t);
  const path = process.env.PATH;
  t.after(() => {
    process.env.PATH = path;
  });
  // Makes a new key source on each call, so an equal key later on must come from the keyring and
  // not from memory.
  const key = () => systemKey({ application: 'demo', label: 'Demo key' })();
  // The folder is still empty, so no secret-tool can be found at all.
  process.env.PATH = folder;
  assert.equal(key(), null);

  process.env.PATH = `${folder}:${path}`;
  writeFileSync(join(folder, 'secret-tool'), SECRET_TOOL, { mode: 0o755 });
  // The script only asks whether the name exists, so a folder serves as the switch as well as a
  // file would.
  mkdirSync(join(folder, 'broken'));
  assert.equal(key(), null);
  rmSync(join(folder, 'broken'), { recursive: true });
  // Nothing is stored yet: lookup fails and search lists nothing, which is the one case in which a
  // new key is made.
  const first = key();
  assert.equal(first?.length, 32);
  // Now lookup fails just as it does without a secret, but search still lists one. A new key here
  // would make everything encrypted before unreadable, so the answer has to be null.
  mkdirSync(join(folder, 'locked'));
  assert.equal(key(), null);
  rmSync(join(folder, 'locked'), { recursive: true });
  assert.deepEqual(key(), first);
});
