import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomic } from '../../../base/files.js';
import { MAIL_SITE } from '../protocol/addresses.js';
import { EngineStartError } from './browser-process.js';

const HANDLER = { protocol: 'mailto', url: `${MAIL_SITE}?%s`, title: '', default: true };

/**
 * Chromium starts the user's mail program for any page that goes to a mail address, without a click, and asks nobody.
 * It doesn't when a site is registered for mail: then it sends the page there, by a request that can be refused. Only for
 * a profile that no Chromium has open.
 */
export function keepPagesFromMailProgram(userData: string): void {
  const file = join(userData, 'Default', 'Preferences');
  const preferences = readPreferences(file);
  if (preferences.custom_handlers?.registered_protocol_handlers?.some(({ url }) => url === HANDLER.url)) return;
  preferences.custom_handlers = { enabled: true, registered_protocol_handlers: [HANDLER] };
  try {
    mkdirSync(join(userData, 'Default'), { recursive: true, mode: 0o700 });
    writeFileAtomic(file, JSON.stringify(preferences), { mode: 0o600 });
  } catch (error) {
    throw new EngineStartError(`Chromium's profile can't be written: ${(error as Error).message}.`);
  }
}

interface Preferences {
  custom_handlers?: { enabled: boolean; registered_protocol_handlers?: { url: string }[] };
}

function readPreferences(file: string): Preferences {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as Preferences;
  } catch (error) {
    // A new profile has none, and Chromium makes nothing of a torn file either.
    if (error instanceof SyntaxError || (error as NodeJS.ErrnoException).code === 'ENOENT') return {};
    throw new EngineStartError(`Chromium's profile can't be read: ${(error as Error).message}.`);
  }
}
