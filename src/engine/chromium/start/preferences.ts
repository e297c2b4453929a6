import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { makeFolder, writeFileAtomic } from '../../../base/files.js';
import { MAIL_SITE } from '../protocol/addresses.js';
import { EngineStartError } from './browser-process.js';

const MAIL_HANDLER = { protocol: 'mailto', url: `${MAIL_SITE}?%s`, title: '', default: true };

/** What the user or Chromium may have left there; every part can be missing or something else. */
interface Preferences {
  custom_handlers?: { enabled: boolean; registered_protocol_handlers?: unknown };
  storage_partitions?: { should_garbage_collect?: unknown } | null;
}

/** Settles what Chromium has no switch for. Only for a profile that no Chromium has open. */
export function preparePreferences(userData: string): void {
  const file = join(userData, 'Default', 'Preferences');
  const preferences = readPreferences(file);
  const changes = [keepPagesFromMailProgram(preferences), skipStorageSearch(preferences)];
  if (!changes.includes(true)) return;
  try {
    makeFolder(dirname(file), 0o700);
    writeFileAtomic(file, JSON.stringify(preferences), { mode: 0o600 });
  } catch (error) {
    throw new EngineStartError(`Chromium's profile can't be written: ${(error as Error).message}.`);
  }
}

/**
 * Chromium starts the user's mail program for any page that goes to a mail address, without a click, and asks nobody.
 * It doesn't when a site is registered for mail: then it sends the page there, by a request that can be refused.
 */
function keepPagesFromMailProgram(preferences: Preferences): boolean {
  const handlers = preferences.custom_handlers?.registered_protocol_handlers;
  if (Array.isArray(handlers) && handlers.some((handler) => handler?.url === MAIL_HANDLER.url)) return false;
  preferences.custom_handlers = { enabled: true, registered_protocol_handlers: [MAIL_HANDLER] };
  return true;
}

/**
 * Once the user has uninstalled the app, Chromium looks for storage that nobody needs any more at its next start, never
 * gets done, and opens no app before.
 */
function skipStorageSearch(preferences: Preferences): boolean {
  if (!preferences.storage_partitions?.should_garbage_collect) return false;
  delete preferences.storage_partitions;
  return true;
}

function readPreferences(file: string): Preferences {
  try {
    const preferences: unknown = JSON.parse(readFileSync(file, 'utf8'));
    const isRecord = typeof preferences === 'object' && preferences !== null && !Array.isArray(preferences);
    return isRecord ? preferences : {};
  } catch (error) {
    // A new profile has none, and Chromium makes nothing of a torn file either.
    if (error instanceof SyntaxError || (error as NodeJS.ErrnoException).code === 'ENOENT') return {};
    throw new EngineStartError(`Chromium's profile can't be read: ${(error as Error).message}.`);
  }
}
