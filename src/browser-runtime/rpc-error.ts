/*
 * Turns whatever was thrown into a plain reply body that holds only listed fields. Each rule
 * returns a checked, bounded copy or undefined, and records left with no field vanish as a whole,
 * from the innermost outwards. A new detail therefore stays inside the process until a rule names
 * it.
 */
import { errorText, textOf } from '../base/text.js';
/** The facets by which a page can differ from the one that the agent decided on. */
export const BROWSER_STATE_CHANGE_KEYS = [
  'session',
  'active-browser',
  'active-tab',
  'view-epoch',
  'document-revision',
  'page-generation',
  'selector-generation',
  'tab-list-generation',
] as const;

type Fields = Record<string, unknown>;

/**
 * The optional fields are absent, not undefined or empty, when there is nothing to tell.
 */
export interface RpcFailure {
  ok: false;
  error: string;
  errorCode?: string;
  errorDetails?: Fields;
}

const MAX_TEXT = 500;
const MAX_URL = 2048;
const MAX_ID = 200;
const MAX_CODE = 80;

/** Lengths count UTF-16 code units. */
function boundedText(value: unknown, length = MAX_TEXT): string | undefined {
  // Null counts as absent, so that it is not sent as a text.
  return value === undefined || value === null ? undefined : textOf(value).slice(0, length);
}

const boundedUrl = (value: unknown) => boundedText(value, MAX_URL);
const boundedId = (value: unknown) => boundedText(value, MAX_ID);
const boolean = (value: unknown) => (typeof value === 'boolean' ? value : undefined);
const safeInteger = (value: unknown) => (Number.isSafeInteger(value) ? value : undefined);
/**
 * Nothing is converted: '3', 1.5 and -1 are dropped, 0 stays. `safeInteger` differs only in
 * letting negatives through, as a network error code of -105 needs.
 */
const count = (value: unknown) => (Number.isSafeInteger(value) && (value as number) >= 0 ? value : undefined);

function asFields(value: unknown): Fields | undefined {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Fields) : undefined;
}

/**
 * Drops only undefined, so false and 0 survive. Returning undefined for an empty result lets
 * callers fall back with `??` or leave the field out.
 */
function withoutGaps(fields: Fields): Fields | undefined {
  const present = Object.entries(fields).filter(([, value]) => value !== undefined);
  return present.length ? Object.fromEntries(present) : undefined;
}

/** Copies the listed fields of a record, each through its rule; nothing when none is left. */
function copyFields(value: unknown, rules: Record<string, (value: unknown) => unknown>): Fields | undefined {
  // The rules drive the loop, not the source: unlisted fields are never read, and the copy has the
  // order of the rules.
  const source = asFields(value);
  return (
    source && withoutGaps(Object.fromEntries(Object.entries(rules).map(([key, rule]) => [key, rule(source[key])])))
  );
}

function copyOption(option: unknown): unknown {
  // Null has the type 'object' too, and `copyFields` turns it into undefined.
  if (typeof option !== 'object')
    return ['string', 'number', 'boolean'].includes(typeof option) ? boundedText(option) : undefined;
  return copyFields(option, {
    text: boundedText,
    value: boundedText,
    tag: boundedText,
    role: boundedText,
    index: count,
    disabled: boolean,
    selected: boolean,
  });
}

function copyOptions(options: unknown): unknown[] | undefined {
  if (!Array.isArray(options)) return undefined;
  // The cut comes before the filter, which bounds the work: if 10 of the first 100 are unusable,
  // 90 are sent and none from further back moves up.
  const copies = options
    .slice(0, 100)
    .map(copyOption)
    .filter((option) => option !== undefined);
  return copies.length ? copies : undefined;
}

function copyStateChanges(changes: unknown): string[] | undefined {
  if (!Array.isArray(changes)) return undefined;
  // Duplicates merge after trimming: ' session ', 'session' and 'other' leave just 'session'.
  // Entries past the 16th are not looked at.
  const named = new Set(changes.slice(0, 16).map((change) => textOf(change || '').trim()));
  const known = [...named].filter((change) => (BROWSER_STATE_CHANGE_KEYS as readonly string[]).includes(change));
  return known.length ? known : undefined;
}

/**
 * One usable field is enough for a token; the others may be missing.
 */
function copyDecisionToken(token: unknown): Fields | undefined {
  return copyFields(token, {
    version: count,
    sessionId: boundedId,
    activeTabId: boundedId,
    pageGeneration: count,
    selectorGeneration: count,
    tabListGeneration: count,
  });
}

function copyElement(element: unknown): Fields | undefined {
  return copyFields(element, {
    role: boundedText,
    name: boundedText,
    text: boundedText,
    tag: boundedText,
    label: boundedText,
    index: count,
  });
}

/** All of an error's details that may leave the process, in the order in which they are sent. */
const DETAIL_RULES: Record<string, (value: unknown) => unknown> = {
  options: copyOptions,
  stateChanges: copyStateChanges,
  retryable: boolean,
  retried: boolean,
  replanRequired: boolean,
  userRetryable: boolean,
  beforeDispatch: boolean,
  dispatchAttempted: boolean,
  value: boundedText,
  expectedValue: boundedText,
  text: boundedText,
  type: boundedText,
  source: boundedText,
  action: boundedText,
  reason: boundedText,
  errorDescription: boundedText,
  requestedUrl: boundedUrl,
  validatedUrl: boundedUrl,
  networkErrorCode: safeInteger,
  index: count,
  // Can be either kind of record. `{ role: 'button', index: 2 }` has no token field, so it is
  // copied as an element; a record with fields of both kinds keeps only those of the token.
  expected: (value) => copyDecisionToken(value) ?? copyElement(value),
  current: copyDecisionToken,
  actual: copyElement,
};

/** The body of a failed request, for anything that was thrown. */
export function serializeRpcError(error: unknown): RpcFailure {
  // Anything can be thrown, even null, whose fields could not be read.
  const thrown = (error ?? {}) as Fields;
  const failure: RpcFailure = { ok: false, error: errorText(error) };
  const code = textOf(thrown.code).slice(0, MAX_CODE);
  // A code with a space or other unlisted character is left out, and the failure is still sent
  // without it.
  if (/^[\w.-]+$/.test(code)) failure.errorCode = code;
  const urlPolicy = copyFields(thrown.decision, {
    allowed: boolean,
    reason: boundedText,
    host: boundedText,
    url: boundedUrl,
  });
  // `urlPolicy` comes from the error's `decision` alone, since no detail rule has that name.
  const details = withoutGaps({ ...copyFields(thrown.details, DETAIL_RULES), urlPolicy });
  if (details) failure.errorDetails = details;
  return failure;
}
