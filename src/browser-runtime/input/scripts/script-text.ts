import { textOf } from '../../../base/text.js';

const MOST_CHARACTERS = 20_000;
const LEAST_LIMIT = 1000;
/** Makes room for the note that something is missing. */
const CUT_FOR_NOTE = 50;
const INLINE_IMAGE = /data:image\/[^;]+;base64,[A-Za-z0-9+/=]+/g;

/** What a script gave, as the agent reads it. */
export interface FormattedEvaluation {
  /** Absent when the script gave none. */
  value?: unknown;
  text: string;
  /** The addresses of pictures that stood in the text. */
  images: string[];
  truncated: boolean;
}

export function stringifyEvaluateValue(value: unknown): string {
  if (typeof value !== 'object' || value === null) return textOf(value);
  try {
    return JSON.stringify(value);
  } catch {
    return textOf(value);
  }
}

/** Takes off the quotes that agents like to put around a whole function. */
export function fixJavascriptString(jsCode: unknown): string {
  const text = textOf(jsCode).trim();
  const isQuoted = /^(["'])(?:.*\1)?$/s.test(text);
  const inner = text.slice(1, -1);
  const fixed = isQuoted && (!/["']/.test(inner) || inner.includes('() =>')) ? inner.trim() : text;
  if (!fixed) throw new Error('JavaScript code is empty after cleaning');
  return fixed;
}

/** Undoes the doubled escapes of a script that was written as a JSON text, and quotes that would clash. */
export function validateAndFixJavaScript(code: unknown): string {
  return textOf(code)
    .replace(/\\"/g, '"')
    .replace(/\\\\([dDsSwWbBnrtfv])/g, '\\$1')
    .replace(/\\\\([.*+?^${}()|[\]\\])/g, '\\$1')
    .replace(/document\.evaluate\s*\(\s*"([^"]*)"\s*,/g, 'document.evaluate(`$1`,')
    .replace(/(querySelector(?:All)?)\s*\(\s*"([^"]*)"\s*\)/g, '$1(`$2`)')
    .replace(/(\.(?:closest|matches))\s*\(\s*"([^"]*)"\s*\)/g, '$1(`$2`)');
}

/** `resultData` is what the protocol tells of the value. */
export function formatJavaScriptEvaluationResult(
  resultData: { value?: unknown } = {},
  maxChars: unknown = MOST_CHARACTERS,
): FormattedEvaluation {
  const hasValue = 'value' in resultData;
  const { value } = resultData;
  const whole = value === null ? 'null' : value === undefined ? 'undefined' : stringifyEvaluateValue(value);
  const images: string[] = [];
  const text = whole.replace(INLINE_IMAGE, (url) => {
    images.push(url);
    return '[Image]';
  });
  const limit = Math.max(Number(maxChars) || MOST_CHARACTERS, LEAST_LIMIT);
  const truncated = text.length > limit;
  const note = `\n... [Truncated after ${limit} characters]`;
  return {
    ...(hasValue && { value }),
    text: truncated ? text.slice(0, limit - CUT_FOR_NOTE) + note : text,
    images,
    truncated,
  };
}

/** An arrow function has no `this`; the function that this gives takes the element that it is called on. */
export function elementFunctionDeclaration(expression: unknown): string {
  const whole = textOf(expression).trim();
  if (!whole.includes('=>') || !/^(?:\(|async)/.test(whole)) {
    throw new Error('expression must start with (...args) => or async (...args) =>');
  }
  const isAsync = whole.startsWith('async');
  const text = isAsync ? whole.slice('async'.length).trim() : whole;
  const [, parameters, body] = /^\(([^)]*)\)\s*=>\s*(.+)$/s.exec(text) ?? [];
  if (parameters === undefined || body === undefined) throw new Error('Could not parse element arrow function');
  const block = body.startsWith('{') ? body.trim() : `{ return ${body.trim()}; }`;
  return `${isAsync ? 'async ' : ''}function(${parameters.trim()}) ${block}`;
}

/** Tells a function from a call of one, which would run before anybody noticed. */
export function isArrowFunction(script: string): boolean {
  const head = script.replace(/(["'`])(?:\\.|(?!\1)[^\\])*\1/gs, '""').replace(/^async\b\s*/, '');
  if (/^[\p{ID_Continue}$]+\s*=>/u.test(head)) return true;
  if (!head.startsWith('(')) return false;
  let depth = 0;
  for (let at = 0; at < head.length; at++) {
    if (head[at] === '(') depth += 1;
    if (head[at] === ')') depth -= 1;
    if (!depth) return /^\s*=>/.test(head.slice(at + 1));
  }
  return false;
}
