import { randomUUID } from 'node:crypto';
import {
  chmodSync,
  closeSync,
  copyFileSync,
  fsyncSync,
  lstatSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { makeFolder } from '../base/files.js';
import type { DiagnosticRecord } from './diagnostic-record.js';

export const DIAGNOSTIC_SCHEMA_VERSION = 1;
const PRIMARY = 'pending-diagnostics.json';
const BACKUP = `${PRIMARY}.bak`;
/** What crashes and damage leave behind: quarantined primaries and temporary files. */
const ARTIFACT = /^pending-diagnostics\.json(?:\.corrupt-\d+-[A-Za-z0-9-]+|(?:\.bak)?\.\d+\.[A-Za-z0-9-]+\.tmp)$/;

class MalformedState extends Error {}

/**
 * The diagnostics on disk: one small JSON file and a copy of the same generation, both private. The copy is written
 * first, so once a record has lost a secret, no file holds it any more.
 */
export class DiagnosticStateFile {
  readonly path: string;
  readonly #folder: string;
  readonly #now: () => number;

  constructor(folder: string, now: () => number) {
    this.#folder = folder;
    this.#now = now;
    this.path = join(folder, PRIMARY);
  }

  /**
   * A damaged primary is put aside and the copy is used. Any other failure to read is thrown: taken for an empty state,
   * a passing one would let the next write replace every record.
   */
  read(): DiagnosticRecord[] {
    try {
      return this.#load(PRIMARY) ?? this.#loadBackup();
    } catch (error) {
      if (!(error instanceof MalformedState)) throw error;
      this.#quarantine();
      return this.#loadBackup();
    }
  }

  /** For members that only show records: what can be read, or nothing. */
  readForDisplay(): DiagnosticRecord[] {
    for (const read of [() => this.read(), () => this.#loadBackup()]) {
      try {
        return read();
      } catch {
        // Nothing is written on this road, so the records are still there when the file can be read again.
      }
    }
    return [];
  }

  write(records: readonly DiagnosticRecord[]): void {
    makeFolder(this.#folder, 0o700);
    const text = `${JSON.stringify({ schemaVersion: DIAGNOSTIC_SCHEMA_VERSION, records }, null, 2)}\n`;
    this.#replace(BACKUP, text);
    this.#replace(PRIMARY, text);
  }

  /** Deletes leftovers older than the time given, and answers how many. Never fails. */
  prunePrivateStateArtifacts(cutoff: number): number {
    let removed = 0;
    for (const name of listNames(this.#folder).filter((entry) => ARTIFACT.test(entry))) {
      try {
        const path = join(this.#folder, name);
        const stats = lstatSync(path);
        if (!stats.isFile() || stats.mtimeMs >= cutoff) continue;
        unlinkSync(path);
        removed++;
      } catch {
        // The next pass tries again.
      }
    }
    return removed;
  }

  /** Null when there is no such file. */
  #load(name: string): DiagnosticRecord[] | null {
    let text: string;
    try {
      text = readFileSync(join(this.#folder, name), 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
      throw error;
    }
    return parseState(text);
  }

  #loadBackup(): DiagnosticRecord[] {
    try {
      return this.#load(BACKUP) ?? [];
    } catch (error) {
      if (error instanceof MalformedState) return [];
      throw error;
    }
  }

  #quarantine(): void {
    try {
      renameSync(this.path, `${this.path}.corrupt-${this.#now()}-${randomUUID()}`);
    } catch {
      // Then it stays where it is until the next write replaces it.
    }
  }

  #replace(name: string, text: string): void {
    const target = join(this.#folder, name);
    const temporary = `${target}.${process.pid}.${randomUUID()}.tmp`;
    try {
      writePrivate(temporary, text);
      moveOver(temporary, target);
    } finally {
      // What a full disk lets stand holds stacks, which must not outlive their record.
      rmSync(temporary, { force: true });
    }
    try {
      chmodSync(target, 0o600);
    } catch {
      // Not every file system has modes.
    }
  }
}

function writePrivate(path: string, text: string): void {
  const file = openSync(path, 'wx', 0o600);
  try {
    writeFileSync(file, text);
    // Without this, a power failure can leave the new name with no content behind it.
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

function moveOver(temporary: string, target: string): void {
  try {
    renameSync(temporary, target);
  } catch (error) {
    // Some systems refuse to rename over a file that another program has open.
    try {
      copyFileSync(temporary, target);
    } catch {
      throw error;
    }
  }
}

function parseState(text: string): DiagnosticRecord[] {
  let state: { schemaVersion?: unknown; records?: unknown } | null;
  try {
    state = JSON.parse(text);
  } catch {
    throw new MalformedState('Diagnostic state is not JSON');
  }
  if (state?.schemaVersion !== DIAGNOSTIC_SCHEMA_VERSION || !Array.isArray(state.records)) {
    throw new MalformedState('Unsupported diagnostic state schema');
  }
  return state.records.filter((record) => typeof record?.id === 'string' && record.details);
}

export function listNames(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    // A folder that is not there, or can't be listed, has nothing to show.
    return [];
  }
}
