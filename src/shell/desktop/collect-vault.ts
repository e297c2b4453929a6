import { readFileSync } from 'node:fs';
import { writeFileAtomic } from '../../base/files.js';
import { fieldsOf, type RequestHandlers } from '../../bridge/index.js';
import type { SafeStorage } from '../../engine/contract.js';

export const COLLECT_VAULT_FILE = 'collect-vault.json';

const VAULT_MAX_ENTRIES = 500;
/** Lengths are in UTF-16 code units. */
const VAULT_MAX_NAME_LEN = 200;
const VAULT_MAX_VALUE_LEN = 10_000;
const VAULT_FORBIDDEN_KEYS = ['__proto__', 'constructor', 'prototype'];

interface CollectVaultEntry {
  /** The encrypted value in base64. */
  v: string;
  /** When it was stored, in milliseconds since the epoch. */
  t: number;
}
type Vault = Map<string, CollectVaultEntry>;

export interface CollectVaultOptions {
  path: string;
  safeStorage: SafeStorage;
}

/**
 * Personal details that the user once typed into a card, for the next card that asks. They are kept only where the
 * system's keychain protects them. Every request reads the file afresh and is done in one turn of the event loop.
 */
export function getVaultValues(requested: unknown, { path, safeStorage }: CollectVaultOptions): Record<string, string> {
  if (!isVaultUsable(safeStorage)) return {};
  const names = Array.isArray(requested) ? requested.slice(0, VAULT_MAX_ENTRIES).map(String) : [];
  const vault = readVault(path, 'whatever the error');
  const found: [name: string, value: string][] = [];
  for (const name of names) {
    const encrypted = VAULT_FORBIDDEN_KEYS.includes(name) ? undefined : vault.get(name)?.v;
    if (!encrypted) continue;
    try {
      found.push([name, safeStorage.decryptString(Buffer.from(encrypted, 'base64'))]);
    } catch {
      // The keychain has another key now, so the value is lost until the user types it again.
    }
  }
  return Object.fromEntries(found);
}

/** True when at least one value was stored. */
export function setVaultValues(requested: unknown, { path, safeStorage }: CollectVaultOptions): boolean {
  if (!isVaultUsable(safeStorage)) return false;
  const vault = readVault(path, 'only when there is none');
  let stored = false;
  for (const [name, given] of Object.entries(fieldsOf(requested))) {
    const key = name.slice(0, VAULT_MAX_NAME_LEN);
    const value = String(given ?? '').trim();
    if (!key || !value || value.length > VAULT_MAX_VALUE_LEN || VAULT_FORBIDDEN_KEYS.includes(key)) continue;
    if (!vault.has(key) && vault.size >= VAULT_MAX_ENTRIES) continue;
    vault.set(key, { v: safeStorage.encryptString(value).toString('base64'), t: Date.now() });
    stored = true;
  }
  if (stored) writeFileAtomic(path, JSON.stringify(Object.fromEntries(vault)), { mode: 0o600 });
  return stored;
}

function isVaultUsable(safeStorage: SafeStorage): boolean {
  try {
    // Without a keyring, Linux engines "encrypt" with a key that is built into them.
    return safeStorage.isEncryptionAvailable() && safeStorage.getSelectedStorageBackend?.() !== 'basic_text';
  } catch {
    // A keychain that fails at the question would fail at the answer too.
    return false;
  }
}

/** A passing read error must not look like an empty vault to someone who then writes it back. */
function readVault(path: string, emptyWhen: 'whatever the error' | 'only when there is none'): Vault {
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    if (emptyWhen === 'whatever the error' || (error as NodeJS.ErrnoException).code === 'ENOENT') return new Map();
    throw error;
  }
  try {
    return new Map(Object.entries(fieldsOf(JSON.parse(text)) as Record<string, CollectVaultEntry>));
  } catch {
    // Torn or foreign content is of no use to anybody.
    return new Map();
  }
}

export function vaultHandlers(options: CollectVaultOptions) {
  return {
    'quor:vault:get': (query) => getVaultValues(fieldsOf(query).names, options),
    'quor:vault:set': (change) => setVaultValues(fieldsOf(change).entries, options),
  } satisfies Partial<RequestHandlers>;
}
