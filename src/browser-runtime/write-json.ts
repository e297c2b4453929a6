import { type Lines, linesOf } from '../base/long-texts.js';
import type { Pieces } from '../base/turns.js';
import { isRecord } from '../base/values.js';

/** Members of a list that are written at once. */
const AT_ONCE = 16;
/** Units. From about 128 KB on the system gives, and takes back, the memory of each piece anew. */
const PIECE = 32 * 1024;
/** What of a long text is written at once. The two halves of a sign stay together. */
const PART_OF_TEXT = /.{1,16384}/gsu;

/** The UTF-8 text that `JSON.stringify` gives, made in pieces: the elements of a large page come to many megabytes. */
export function* writeJsonInPieces(value: object): Pieces<Buffer[]> {
  const written: Buffer[] = [];
  let open = '';
  for (const text of textsOf(value)) {
    open += text;
    if (open.length >= PIECE) {
      written.push(Buffer.from(open));
      open = '';
    }
    // Also before a long text: to read one that was joined from others takes some milliseconds.
    yield;
  }
  return [...written, Buffer.from(open)];
}

/** Long lists and texts, and records near the top, are taken apart. */
function* textsOf(value: unknown, depth = 0): Generator<string> {
  if (Array.isArray(value) && value.length > AT_ONCE) {
    for (let at = 0; at < value.length; at += AT_ONCE) {
      yield (at ? ',' : '[') + JSON.stringify(value.slice(at, at + AT_ONCE)).slice(1, -1);
    }
    yield ']';
  } else if (
    depth < 3 &&
    isRecord(value) &&
    Object.getPrototypeOf(value) === Object.prototype &&
    !('toJSON' in value)
  ) {
    let start = '{';
    for (const name of Object.keys(value)) {
      const lines = linesOf(value, name);
      const member = lines ?? value[name];
      if (member === undefined || typeof member === 'function' || typeof member === 'symbol') continue;
      yield `${start}${JSON.stringify(name)}:`;
      yield* lines ? writtenLines(lines) : textsOf(member, depth + 1);
      start = ',';
    }
    yield start === '{' ? '{}' : '}';
  } else if (typeof value === 'string' && value.length > PIECE) {
    yield* writtenLines([value]);
  } else {
    yield JSON.stringify(value);
  }
}

function* writtenLines(lines: Lines): Generator<string> {
  for (const [at, piece] of lines.entries()) {
    yield at ? '\\n' : '"';
    for (const [part] of piece.matchAll(PART_OF_TEXT)) yield JSON.stringify(part).slice(1, -1);
  }
  yield lines.length ? '"' : '""';
}
