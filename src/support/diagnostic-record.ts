import { createHash } from 'node:crypto';
import { textOf } from '../base/text.js';
import { MAX_MESSAGE_LENGTH, redactDiagnosticText } from './redact.js';

export const MAX_STACK_LENGTH = 32_000;
const SYSTEM_NAME_MAX_CHARS = 32;
const FINGERPRINT_STACK_LINES = 5;

export const ALLOWED_KINDS = [
  'MAIN_ERROR',
  'RENDERER_ERROR',
  'RENDERER_CRASH',
  'BACKEND_EXIT',
  'NATIVE_CRASH',
  'MANUAL_REPORT',
] as const;
export type DiagnosticKind = (typeof ALLOWED_KINDS)[number];

export type DiagnosticConsent = 'PENDING' | 'ACCEPTED' | 'DECLINED' | 'SENT' | 'CANCELLED';

/** What a diagnostic says, redacted and capped. The stacks never leave the shell without the user's consent. */
export interface DiagnosticDetails {
  errorName?: string;
  message?: string;
  reason?: string;
  processType?: string;
  signal?: string;
  appVersion?: string;
  buildCommit?: string;
  stack?: string;
  componentStack?: string;
  exitCode?: number;
  dumpBytes?: number;
  platform?: string;
  arch?: string;
}
export type DiagnosticPayload = { readonly [Field in keyof DiagnosticDetails]?: unknown };

/** One diagnostic with its private parts. Times are ISO texts in UTC. */
export interface DiagnosticRecord {
  id: string;
  kind: DiagnosticKind;
  capturedAt: string;
  lastCapturedAt: string;
  /** Repeats of the same failure are counted here while the user has not decided. */
  occurrenceCount: number;
  consent: DiagnosticConsent;
  details: DiagnosticDetails;
  fingerprint: string;
  /** Present only while the raw dump is kept. */
  dumpPath?: string;
  /** Outlives the dump, so that the same file is never imported twice. */
  sourceKey?: string;
  /** The backend's opaque name of the account that the diagnostic is queued for. */
  accountBinding?: string;
  /** The backend lost its queued copy, and the user is asked anew. */
  reconfirmationRequired?: true;
  reconfirmationRequestedAt?: string;
  /** The backend still has to discard its paused copy. */
  cleanupPending?: true;
  sentEventId?: string | null;
  sentAt?: string;
  cancelledAt?: string;
  cleanupFailedAt?: string;
  cleanupAttempts?: number;
}

/** What the UI may see of a diagnostic. */
export interface PublicDiagnosticRecord
  extends Pick<DiagnosticRecord, 'id' | 'kind' | 'capturedAt' | 'lastCapturedAt' | 'occurrenceCount' | 'consent'> {
  details: Omit<DiagnosticDetails, 'stack' | 'componentStack'>;
  hasDump: boolean;
  sentEventId: string | null;
}

const MESSAGE_FIELDS = [
  'errorName',
  'message',
  'reason',
  'processType',
  'signal',
  'appVersion',
  'buildCommit',
] as const;
const STACK_FIELDS = ['stack', 'componentStack'] as const;
const SYSTEM_FIELDS = ['platform', 'arch'] as const;
const PUBLIC_FIELDS = [...MESSAGE_FIELDS, ...SYSTEM_FIELDS, 'exitCode', 'dumpBytes'] as const;

export function sanitizeDiagnosticDetails(payload: DiagnosticPayload): DiagnosticDetails {
  const details: DiagnosticDetails = {};
  for (const field of MESSAGE_FIELDS) {
    const value = payload[field] ?? '';
    if (value !== '') details[field] = redactDiagnosticText(value, MAX_MESSAGE_LENGTH);
  }
  for (const field of STACK_FIELDS) {
    if (payload[field]) details[field] = redactDiagnosticText(payload[field], MAX_STACK_LENGTH);
  }
  const { exitCode, dumpBytes } = payload;
  if (isWholeNumber(exitCode)) details.exitCode = exitCode;
  if (isWholeNumber(dumpBytes) && dumpBytes >= 0) details.dumpBytes = dumpBytes;
  for (const field of SYSTEM_FIELDS) {
    if (payload[field]) details[field] = textOf(payload[field]).slice(0, SYSTEM_NAME_MAX_CHARS);
  }
  return details;
}

function isWholeNumber(value: unknown): value is number {
  return Number.isSafeInteger(value);
}

/** Equal for repeats of one failure. Made after the redaction, so it says nothing about what was hidden. */
export function diagnosticFingerprint(kind: DiagnosticKind, details: DiagnosticDetails): string {
  const { errorName = '', reason = '', processType = '', message = '', stack = '' } = details;
  const lines = stack.split('\n').slice(0, FINGERPRINT_STACK_LINES);
  const identity = JSON.stringify([kind, errorName, reason, processType, message, lines]);
  return createHash('sha256').update(identity).digest('hex');
}

export function publicRecord(record: DiagnosticRecord): PublicDiagnosticRecord {
  const shown = PUBLIC_FIELDS.map((field) => [field, record.details[field] ?? null]);
  return {
    id: record.id,
    kind: record.kind,
    capturedAt: record.capturedAt,
    lastCapturedAt: record.lastCapturedAt || record.capturedAt,
    occurrenceCount: record.occurrenceCount || 1,
    consent: record.consent,
    details: Object.fromEntries(shown.filter(([, value]) => value !== null)),
    hasDump: Boolean(record.dumpPath),
    sentEventId: record.sentEventId || null,
  };
}
