import { textOf } from '../base/text.js';
/** Cap of a short diagnostic field, in UTF-16 code units. */
export const MAX_MESSAGE_LENGTH = 2000;

/**
 * Long text is redacted piece by piece, so that a text of many lines is never worked on as a whole. Pieces end at a
 * line end that no rule reaches across: white space between a key, its separator and its value may hold line feeds.
 */
const PIECE_LENGTH = 65_536;
const SAFE_LINE_END = /[^\s:=rR]\r?\n(?=[^\s:=])/g;

const CONTENT_KEY = [
  'prompt',
  'conversation(?:_content)?',
  'messages?',
  'tool[_ -]?(?:args?|arguments?|result|output)',
  '(?:request|response)[_ -]?body',
  '(?:input|output)[_ -]?text',
  '(?:user|assistant)[_ -]?message',
].join('|');

type Rule = (text: string) => string;

const replace =
  (pattern: RegExp, replacement: string): Rule =>
  (text) =>
    text.replace(pattern, replacement);

/**
 * Applied in this order, each to the output of the one before.
 *
 * Each must take linear time on any text: this runs on everything the backend prints. Where a failed match could begin
 * again inside the same run of characters (tokens, web addresses), the pattern takes the whole run and gives it back.
 */
const RULES: readonly Rule[] = [
  replace(/\bgh[pousr]_[a-z0-9]{20,}\b/gi, '[REDACTED_TOKEN]'),
  replace(/\b(?:AKIA|ASIA)[A-Z0-9]{16}\b/g, '[REDACTED_AWS_KEY]'),
  (text) =>
    text.replace(/\beyJ(?:[\w-]{7,}\.[\w-]{10,}\.[\w-]{8,}\b|[\w-]*)/g, (run) =>
      run.includes('.') ? '[REDACTED_JWT]' : run,
    ),
  replace(/\bauthorization\s*:[^\r\n]*/gi, 'Authorization: [REDACTED]'),
  replace(/\b(?:set-)?cookie\s*:[^\r\n]*/gi, 'Cookie: [REDACTED]'),
  replace(/\bbearer\s+[a-z0-9._~+/=-]+/gi, 'Bearer [REDACTED]'),
  replace(/\b[sp]k-[A-Za-z0-9_-]{12,}\b/g, '[REDACTED_KEY]'),
  replace(/\b(api[_-]?key|authorization|cookie|token|password)\s*[:=]\s*[^\s,;]+/gi, '$1=[REDACTED]'),
  (text) =>
    text.replace(/(https?:\/\/[^\s?#]+)(\?[^\s#]+)?/gi, (run, address: string, query: string | undefined) =>
      query ? `${address}?[REDACTED]` : run,
    ),
  replace(new RegExp(`\\b((?:${CONTENT_KEY})\\b\\s*[:=])[^\\r\\n]*`, 'gi'), '$1[CONTENT REDACTED]'),
  redactEmailAddresses,
  replace(/\/Users\/[^/\s]+\//g, '~/'),
  replace(/\/home\/[^/\s]+\//g, '~/'),
  replace(/\\Users\\[^\\\s]+\\/gi, '~\\'),
];

/** Strips credentials, personal data and conversation content from text that is kept for diagnosis. */
export function redactDiagnosticText(value: unknown, maxLength = MAX_MESSAGE_LENGTH): string {
  const steps = redactionSteps(value, maxLength);
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

/**
 * The same work for a caller that must not hold up the event loop: it can pause after each step, and learns how many
 * characters that step went through.
 */
export function* redactionSteps(value: unknown, maxLength = MAX_MESSAGE_LENGTH): Generator<number, string> {
  const text = textOf(value);
  let result = '';
  for (let start = 0; start < text.length && result.length <= maxLength; ) {
    const end = pieceEnd(text, start);
    let piece = text.slice(start, end);
    for (const rule of RULES) {
      const length = piece.length;
      piece = rule(piece);
      yield length;
    }
    result += piece;
    start = end;
  }
  return result.length > maxLength ? `${result.slice(0, maxLength)}…` : result;
}

function pieceEnd(text: string, start: number): number {
  if (text.length - start <= PIECE_LENGTH) return text.length;
  SAFE_LINE_END.lastIndex = start + PIECE_LENGTH;
  return SAFE_LINE_END.test(text) ? SAFE_LINE_END.lastIndex : text.length;
}

const EMAIL_DOMAIN = /@[a-z0-9.-]+\.[a-z]{2,}\b/iy;

/**
 * Equals /\b[a-z0-9._%+-]+@[a-z0-9.-]+\.[a-z]{2,}\b/gi, which takes quadratic time on long runs such as joined UUIDs.
 * Going from "@" to "@" looks at each character once on either side.
 */
function redactEmailAddresses(text: string): string {
  let result = '';
  let done = 0;
  for (let at = text.indexOf('@'); at >= 0; at = text.indexOf('@', at + 1)) {
    const start = localPartStart(text, done, at);
    if (start === at) continue;
    EMAIL_DOMAIN.lastIndex = at;
    if (!EMAIL_DOMAIN.test(text)) continue;
    result += `${text.slice(done, start)}[REDACTED_EMAIL]`;
    done = EMAIL_DOMAIN.lastIndex;
  }
  return result + text.slice(done);
}

/** The first word boundary in the run of local-part characters before `at`, or `at` when there is none. */
function localPartStart(text: string, from: number, at: number): number {
  let start = at;
  while (start > from && isLocalPart(text.charCodeAt(start - 1))) start--;
  while (start < at && isWord(text.charCodeAt(start - 1)) === isWord(text.charCodeAt(start))) start++;
  return start;
}

/** False for NaN too, which is what stands before a text's first character. */
function isWord(code: number): boolean {
  return (code >= 97 && code <= 122) || (code >= 65 && code <= 90) || (code >= 48 && code <= 57) || code === 95;
}

function isLocalPart(code: number): boolean {
  // The characters "%", "+", "-" and "."
  return isWord(code) || code === 37 || code === 43 || code === 45 || code === 46;
}
