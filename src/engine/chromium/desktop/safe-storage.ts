/*
 * Encrypts texts with AES-256-GCM and decrypts them again. The result is the version, the nonce,
 * the tag and the encrypted text in a row, which `decryptString` cuts at the same places. The key
 * is requested anew for each call.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { SafeStorage } from '../../contract.js';

const CIPHER = 'aes-256-gcm';
/** Begins each encrypted text, so that another form can follow. */
const VERSION = Buffer.from('v1');
const NONCE_LENGTH = 12;
const TAG_LENGTH = 16;

/** Encrypts with a key of 32 bytes that a key store keeps; null means that there is none to use. */
export function createSafeStorage(key: () => Buffer | null): SafeStorage {
  const neededKey = () => {
    const found = key();
    if (!found) throw new Error('There is no key store to encrypt with');
    return found;
  };
  return {
    isEncryptionAvailable: () => key() !== null,
    encryptString(text) {
      // New for each text, because GCM loses its protection when a nonce is used twice with one
      // key.
      const nonce = randomBytes(NONCE_LENGTH);
      const cipher = createCipheriv(CIPHER, neededKey(), nonce);
      const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([VERSION, nonce, cipher.getAuthTag(), encrypted]);
    },
    decryptString(bytes) {
      const buffer = Buffer.from(bytes);
      // The nonce starts at 2, the tag at 14 and the text at 30. An empty text gives exactly 30
      // bytes, which is still accepted.
      const [nonceAt, tagAt] = [VERSION.length, VERSION.length + NONCE_LENGTH];
      const textAt = tagAt + TAG_LENGTH;
      if (buffer.length < textAt || !buffer.subarray(0, nonceAt).equals(VERSION)) {
        throw new Error('The text was not encrypted here');
      }
      const options = { authTagLength: TAG_LENGTH };
      const decipher = createDecipheriv(CIPHER, neededKey(), buffer.subarray(nonceAt, tagAt), options);
      decipher.setAuthTag(buffer.subarray(tagAt, textAt));
      // `final` throws when the tag doesn't match, so changed bytes or another key give an error
      // and no text.
      return decipher.update(buffer.subarray(textAt), undefined, 'utf8') + decipher.final('utf8');
    },
  };
}
