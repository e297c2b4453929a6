import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import { CrashDumpFolder } from './crash-dumps.js';
import {
  ALLOWED_KINDS,
  type DiagnosticConsent,
  type DiagnosticKind,
  type DiagnosticPayload,
  type DiagnosticRecord,
  diagnosticFingerprint,
  type PublicDiagnosticRecord,
  publicRecord,
  sanitizeDiagnosticDetails,
} from './diagnostic-record.js';
import { DiagnosticStateFile } from './diagnostic-state.js';

export const MAX_PENDING_DIAGNOSTICS = 50;
export const MAINTENANCE_INTERVAL_MS = 3_600_000;
const RAW_DUMP_RETENTION_MS = 30 * 24 * 3_600_000;
const TERMINAL_RECORD_RETENTION_MS = RAW_DUMP_RETENTION_MS;
/** How far a renderer crash and the dump that belongs to it may lie apart. */
const CRASH_DUMP_WINDOW_MS = 30_000;
const EVENT_ID_MAX_CHARS = 128;
const TERMINAL: readonly DiagnosticConsent[] = ['DECLINED', 'SENT', 'CANCELLED'];

export interface DiagnosticsStoreOptions {
  rootDir: string;
  /** Milliseconds since the epoch. */
  now?: () => number;
}

/**
 * Keeps what went wrong, and what the user has decided about it. Consent goes one way: once a diagnostic is declined,
 * sent or cancelled, its stacks and its dump are gone. Every member reads the file afresh and rewrites it whole, which
 * is fine for something this small and rare. Members that change a record answer null when there is none.
 */
export class SupportDiagnosticsStore {
  readonly #now: () => number;
  readonly #state: DiagnosticStateFile;
  readonly #dumps: CrashDumpFolder;
  #lastMaintenanceAt = 0;

  constructor({ rootDir, now = Date.now }: DiagnosticsStoreOptions) {
    this.#now = now;
    this.#state = new DiagnosticStateFile(resolve(rootDir), now);
    this.#dumps = new CrashDumpFolder(rootDir);
  }

  get statePath(): string {
    return this.#state.path;
  }

  record(
    kind: DiagnosticKind,
    payload: DiagnosticPayload = {},
    { dumpPath, sourceKey }: { dumpPath?: string; sourceKey?: string } = {},
  ): PublicDiagnosticRecord {
    if (!ALLOWED_KINDS.includes(kind)) throw new TypeError(`Unsupported diagnostic kind: ${kind}`);
    this.#maybePrune();
    const records = this.#state.read();
    const details = sanitizeDiagnosticDetails(payload);
    const fingerprint = diagnosticFingerprint(kind, details);
    const now = this.#time();

    const earlier = records.find((record) => record.consent === 'PENDING' && record.fingerprint === fingerprint);
    if (earlier && kind !== 'NATIVE_CRASH') {
      earlier.lastCapturedAt = now;
      earlier.occurrenceCount = (earlier.occurrenceCount || 1) + 1;
      earlier.details = details;
      this.#state.write(records);
      return publicRecord(earlier);
    }

    const added: DiagnosticRecord = {
      id: `diag_${randomUUID().replaceAll('-', '')}`,
      kind,
      capturedAt: now,
      lastCapturedAt: now,
      occurrenceCount: 1,
      consent: 'PENDING',
      details,
      fingerprint,
    };
    if (dumpPath) added.dumpPath = this.#dumps.resolveInside(dumpPath);
    if (sourceKey) added.sourceKey = sourceKey;
    this.#state.write(compactRecords([...records, added]));
    return publicRecord(added);
  }

  list(): PublicDiagnosticRecord[] {
    return this.#display().map(publicRecord);
  }

  listPending(): PublicDiagnosticRecord[] {
    return this.list().filter((record) => record.consent === 'PENDING');
  }

  listAccepted(): PublicDiagnosticRecord[] {
    return this.list().filter((record) => record.consent === 'ACCEPTED');
  }

  listCleanupPending(): { id: string }[] {
    return this.#display()
      .filter((record) => record.consent === 'DECLINED' && record.cleanupPending === true)
      .map(({ id }) => ({ id }));
  }

  /** Everything about one diagnostic, for the shell's own consent and delivery code only. */
  getPrivate(id: string): DiagnosticRecord | null {
    const record = this.#state.read().find((candidate) => candidate.id === id);
    if (record?.dumpPath) record.dumpPath = this.#dumps.locate(record.dumpPath);
    return record ?? null;
  }

  setConsent(id: string, accepted: boolean, options: { cleanupPending?: boolean } = {}) {
    const target = accepted ? 'ACCEPTED' : 'DECLINED';
    return this.#update(id, (record) => {
      if (record.consent === target) return record;
      if (record.consent !== 'PENDING') throw badTransition('consent', record);
      if (accepted) return { ...record, consent: target };
      const cleanup = options.cleanupPending === true ? { cleanupPending: true as const } : {};
      return { ...this.#scrub(record), consent: target, ...cleanup };
    });
  }

  setCleanupPending(id: string, pending: boolean) {
    return this.#update(id, (record) => {
      if (record.consent !== 'DECLINED') throw badTransition('cleanup', record);
      const { cleanupPending: _, ...rest } = record;
      return pending ? { ...rest, cleanupPending: true } : rest;
    });
  }

  setAccountBinding(id: string, binding: unknown) {
    const accountBinding = String(binding ?? '')
      .trim()
      .toLowerCase();
    if (!/^[0-9a-f]{64}$/.test(accountBinding)) throw new TypeError('Invalid diagnostic account binding');
    return this.#update(id, (record) => {
      if (record.consent !== 'PENDING' && record.consent !== 'ACCEPTED') throw badTransition('account binding', record);
      if (!record.accountBinding || record.accountBinding === accountBinding) return { ...record, accountBinding };
      if (record.consent !== 'PENDING' || !record.reconfirmationRequired) {
        throw new Error('Diagnostic account binding cannot be changed');
      }
      const { reconfirmationRequired: _, reconfirmationRequestedAt: __, ...rest } = record;
      return { ...rest, accountBinding };
    });
  }

  /** For an accepted diagnostic whose queued copy the backend has lost. */
  requireReconfirmation(id: string) {
    return this.#update(id, (record) => {
      if (record.consent === 'PENDING') return record;
      if (record.consent !== 'ACCEPTED') throw badTransition('reconfirmation', record);
      return {
        ...record,
        consent: 'PENDING',
        reconfirmationRequired: true,
        reconfirmationRequestedAt: this.#time(),
      };
    });
  }

  markSent(id: string, eventId: unknown) {
    const sentEventId = String(eventId ?? '').slice(0, EVENT_ID_MAX_CHARS) || null;
    return this.#update(id, (record) => {
      if (record.consent === 'SENT' && (record.sentEventId ?? null) === sentEventId) return record;
      if (record.consent !== 'ACCEPTED') throw badTransition('send', record);
      return { ...this.#scrub(record), consent: 'SENT', sentEventId, sentAt: this.#time() };
    });
  }

  cancelAccepted(id: string) {
    return this.#update(id, (record) => {
      if (record.consent === 'CANCELLED') return record;
      if (record.consent !== 'ACCEPTED') throw badTransition('cancel', record);
      return { ...this.#scrub(record), consent: 'CANCELLED', cancelledAt: this.#time() };
    });
  }

  /**
   * Makes a diagnostic of each dump that earlier crashes have left, once, and without opening it. A dump that belongs
   * to a renderer crash still waiting for the user goes there, so that nobody is asked twice about one crash.
   */
  importCrashDumps(folder: string, defaults: DiagnosticPayload = {}): PublicDiagnosticRecord[] {
    if (resolve(folder) !== this.#dumps.path) return [];
    const imported: PublicDiagnosticRecord[] = [];
    for (const { path: dumpPath, bytes: dumpBytes, writtenAt, sourceKey } of this.#dumps.list()) {
      const records = this.#state.read();
      if (records.some((record) => record.sourceKey === sourceKey)) continue;
      const crash = records.findLast(
        (record) =>
          record.kind === 'RENDERER_CRASH' &&
          record.consent === 'PENDING' &&
          !record.dumpPath &&
          Math.abs(Date.parse(record.capturedAt) - writtenAt) <= CRASH_DUMP_WINDOW_MS,
      );
      if (crash) {
        Object.assign(crash, { dumpPath, sourceKey, details: { ...crash.details, dumpBytes } });
        this.#state.write(records);
        imported.push(publicRecord(crash));
      } else {
        imported.push(this.record('NATIVE_CRASH', { ...defaults, dumpBytes }, { dumpPath, sourceKey }));
      }
    }
    return imported;
  }

  /** Deletes dumps and their stacks after 30 days, whatever the user decided, and finished diagnostics too. */
  prune(): { retained: number; removed: number; artifactsRemoved: number } {
    const now = this.#now();
    const records = this.#state.read();
    const retained: DiagnosticRecord[] = [];
    let changed = false;
    for (const record of records) {
      const kept = this.#retain(record, now);
      if (kept) retained.push(kept);
      changed ||= kept !== record;
    }
    if (changed) this.#state.write(retained);
    return {
      retained: retained.length,
      removed: records.length - retained.length,
      artifactsRemoved: this.#state.prunePrivateStateArtifacts(now - RAW_DUMP_RETENTION_MS),
    };
  }

  /** The record as it goes on, or null when its time is over. */
  #retain(record: DiagnosticRecord, now: number): DiagnosticRecord | null {
    // A time that can't be read gives NaN, and nothing happens to the record.
    const age = now - Date.parse(record.lastCapturedAt || record.capturedAt);
    let kept = record;
    if (record.dumpPath && age > RAW_DUMP_RETENTION_MS) {
      try {
        kept = this.#scrub(record);
      } catch {
        // The record keeps its hold on the dump, and every later pass tries again.
        const cleanupAttempts = (record.cleanupAttempts ?? 0) + 1;
        return { ...record, cleanupFailedAt: this.#time(), cleanupAttempts };
      }
    }
    const finished = TERMINAL.includes(kept.consent) && !kept.dumpPath;
    return finished && age > TERMINAL_RECORD_RETENTION_MS ? null : kept;
  }

  /** At most once an hour, also when it fails: then neither recording nor listing suffers. */
  #maybePrune(): void {
    const now = this.#now();
    if (now - this.#lastMaintenanceAt < MAINTENANCE_INTERVAL_MS) return;
    this.#lastMaintenanceAt = now;
    try {
      this.prune();
    } catch {
      // The next run tries again.
    }
  }

  #display(): DiagnosticRecord[] {
    this.#maybePrune();
    return this.#state.readForDisplay();
  }

  #update(id: string, transition: (record: DiagnosticRecord) => DiagnosticRecord): PublicDiagnosticRecord | null {
    const records = this.#state.read();
    const index = records.findIndex((record) => record.id === id);
    const record = records[index];
    if (!record) return null;
    const changed = transition(record);
    this.#state.write(records.with(index, changed));
    return publicRecord(changed);
  }

  /** Deletes the dump first: a failure leaves the record as it was, and a dump that is gone counts as deleted. */
  #scrub(record: DiagnosticRecord): DiagnosticRecord {
    const { dumpPath, ...rest } = record;
    if (dumpPath) this.#dumps.remove(dumpPath);
    const { stack: _, componentStack: __, ...details } = record.details;
    return { ...rest, details };
  }

  #time(): string {
    return new Date(this.#now()).toISOString();
  }
}

export function createSupportDiagnosticsStore(options: DiagnosticsStoreOptions): SupportDiagnosticsStore {
  return new SupportDiagnosticsStore(options);
}

/** Keeps the newest, and all that the user or the backend still has to deal with. */
function compactRecords(records: DiagnosticRecord[]): DiagnosticRecord[] {
  if (records.length <= MAX_PENDING_DIAGNOSTICS) return records;
  const isProtected = (record: DiagnosticRecord) =>
    record.consent === 'ACCEPTED' ||
    record.cleanupPending === true ||
    (record.consent === 'PENDING' && record.kind === 'NATIVE_CRASH');
  const ordinary = records.filter((record) => !isProtected(record));
  const slots = Math.max(0, MAX_PENDING_DIAGNOSTICS - (records.length - ordinary.length));
  const dropped = new Set(ordinary.slice(0, ordinary.length - slots));
  return records.filter((record) => !dropped.has(record));
}

function badTransition(what: string, record: DiagnosticRecord): Error {
  return new Error(`Invalid diagnostic ${what} transition: ${record.consent}`);
}
