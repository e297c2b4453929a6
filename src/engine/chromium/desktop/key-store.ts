import { spawnSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { findProgram } from '../../../base/programs.js';
import type { TestSettings } from '../../contract.js';

const KEY_LENGTH = 32;
/** The user may have to unlock the keyring; meanwhile the whole shell stands still. In milliseconds. */
const TIME_LIMIT = 10_000;

export interface SystemKeyOptions {
  /** Finds the key again in the user's keyring. */
  application: string;
  /** What the user reads there. */
  label: string;
}

/**
 * The application's key in the desktop's keyring (Secret Service, so Linux only), made at the first use. It is asked
 * for once; without an answer there is no key until the next start.
 */
export function systemKey(options: SystemKeyOptions): () => Buffer | null {
  let key: Buffer | null | undefined;
  return () => {
    key ??= key === undefined ? readSystemKey(options) : null;
    return key;
  };
}

function readSystemKey({ application, label }: SystemKeyOptions): Buffer | null {
  const program = process.platform === 'linux' ? findProgram('secret-tool') : null;
  if (!program) return null;
  const attributes = ['application', application, 'type', 'encryption-key'];
  const run = (args: string[], input = '') =>
    spawnSync(program, [...args, ...attributes], { input, encoding: 'utf8', timeout: TIME_LIMIT });
  const lookUp = () => {
    const key = Buffer.from(run(['lookup']).stdout ?? '', 'base64');
    return key.length === KEY_LENGTH ? key : null;
  };
  const found = lookUp();
  if (found) return found;
  // A locked or failing keyring finds no secret either. A new one would replace the key, and all texts would be lost,
  // so first be sure that there is none: the search also names locked secrets.
  const search = run(['search']);
  if (search.status !== 0 || search.stdout || search.stderr) return null;
  // By standard input, because everybody on the machine can read a program's arguments.
  run(['store', `--label=${label}`], randomBytes(KEY_LENGTH).toString('base64'));
  return lookUp();
}

export interface TestKeyOptions {
  settings: Pick<TestSettings, 'keyStore'>;
  /** The user-data folder: each profile has a key of its own, which a restart finds again. */
  folder(): string;
}

/** For tests only: a key beside the texts that it protects keeps nothing secret. */
export function testKey({ settings, folder }: TestKeyOptions): () => Buffer | null {
  return () => {
    if (!settings.keyStore) return null;
    const path = join(folder(), 'test-key');
    try {
      return readFileSync(path);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
      const key = randomBytes(KEY_LENGTH);
      writeFileSync(path, key, { mode: 0o600, flag: 'wx' });
      return key;
    }
  };
}
