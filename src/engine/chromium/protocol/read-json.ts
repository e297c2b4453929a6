import type { Pieces } from '../../../base/turns.js';

/** Bytes that are read at once: some tenths of a millisecond, and several times as long while V8 clears memory meanwhile. */
const PIECE = 16 * 1024;

const QUOTE = 0x22;
const BACKSLASH = 0x5c;
const COMMA = 0x2c;
const BRACKET = 0x5b;
const LETTER_U = 0x75;
/** Such as \u0041. */
const LONGEST_ESCAPE = 6;

const isOpening = (byte: number) => byte === BRACKET || byte === 0x7b;
const isClosing = (byte: number) => byte === 0x5d || byte === 0x7d;

function isEscaped(bytes: Buffer, at: number): boolean {
  let first = at;
  while (bytes[first - 1] === BACKSLASH) first -= 1;
  return (at - first) % 2 === 1;
}

/** Where the text that begins at `at` ends: at its closing quote. A quote inside is escaped. -1 when it goes on. */
export function endOfText(bytes: Buffer, at: number): number {
  let end = bytes.indexOf(QUOTE, at);
  while (end >= 0 && isEscaped(bytes, end)) end = bytes.indexOf(QUOTE, end + 1);
  return end;
}

/** Where a text can be cut that goes on after these bytes: not within a letter, nor within an escape. */
function lastCut(bytes: Buffer): number {
  let cut = bytes.length - 1;
  while ((bytes[cut]! & 0xc0) === 0x80) cut -= 1;
  for (let at = cut - 1; at > cut - LONGEST_ESCAPE; at--) {
    if (bytes[at] !== BACKSLASH || isEscaped(bytes, at)) continue;
    const length = bytes[at + 1] === LETTER_U ? LONGEST_ESCAPE : 2;
    return at + length > cut ? at : cut;
  }
  return cut;
}

/** Members of lists that are looked up among those read before. */
const LONGEST_SHARED = 16;
const SHARED_ROWS = 1024;

function isEqual(a: number[], b: number[]): boolean {
  return a.length === b.length && a.every((member, place) => member === b[place]);
}

/**
 * Reads a long JSON text as `JSON.parse` does, in pieces: that reads each piece, and lists and records that are longer than
 * one are put together from them. Takes texts without blanks between their parts, as Chromium writes them. Empties the list
 * of buffers as it goes: to give back the memory of a large answer at once takes long, too.
 */
export function* readJsonInPieces(buffers: Buffer[]): Pieces<unknown> {
  buffers.reverse();
  let bytes: Buffer = Buffer.alloc(0);
  let at = 0;
  const parse = (text: string): unknown => JSON.parse(text);
  const textTo = (length: number) => bytes.toString('utf8', at, at + length);

  /** Whether there is a byte so far ahead. Takes on as much again as is left, so that a long text is copied only a few times. */
  const reaches = (ahead: number): boolean => {
    while (at + ahead >= bytes.length && buffers.length) {
      const open: Buffer[] = [bytes.subarray(at)];
      for (let wanted = Math.max(open[0]!.length, PIECE); wanted > 0 && buffers.length; wanted -= open.at(-1)!.length) {
        open.push(buffers.pop()!);
      }
      bytes = Buffer.concat(open);
      at = 0;
    }
    return at + ahead < bytes.length;
  };

  /** Goes past a quote or a colon. */
  const pass = () => {
    reaches(0);
    at += 1;
  };

  /** How far ahead the text ends whose first letter is so far ahead. Undefined for one that may be longer than a piece. */
  const closingQuote = (ahead: number): number | undefined => {
    let end = endOfText(bytes, at + ahead);
    if (end < 0) {
      reaches(ahead + PIECE);
      end = endOfText(bytes, at + ahead);
    }
    return end < 0 ? undefined : end - at;
  };

  /** How long the members that begin here are, as many as make a piece: up to a comma or a closing bracket. 0 for a longer one. */
  const lengthOfMembers = (isOne: boolean): number => {
    let depth = 0;
    let found = 0;
    let ahead = 0;
    for (; reaches(ahead); ahead++) {
      const byte = bytes[at + ahead]!;
      if (byte === QUOTE) {
        const end = closingQuote(ahead + 1);
        if (end === undefined) return found;
        ahead = end;
      } else if (isOpening(byte)) depth += 1;
      else if (isClosing(byte)) {
        if (!depth) return ahead;
        depth -= 1;
      } else if (byte === COMMA && !depth) {
        found = ahead;
        if (isOne) return found;
      }
      if (ahead > PIECE) return found;
    }
    return ahead;
  };

  /** Goes on to the next member. */
  const isLast = (): boolean => {
    const byte = reaches(0) ? bytes[at]! : 0;
    at += 1;
    if (byte !== COMMA && !isClosing(byte)) throw new SyntaxError('Unexpected end of JSON input');
    return byte !== COMMA;
  };

  const rows = new Array<number[] | undefined>(SHARED_ROWS);
  /** Keeps one list for all short ones that are equal: a capture has one with the styles of each node, and few that differ. */
  const shareRows = (members: unknown[]): unknown[] => {
    for (let at = 0; at < members.length && Array.isArray(members[at]); at++) {
      const row = members[at] as number[];
      if (row.length > LONGEST_SHARED) continue;
      let hash = row.length;
      // No iterator: that would take a quarter of all the memory that a look at a page does.
      for (let index = 0; index < row.length; index++) {
        const member = row[index];
        hash = (Math.imul(hash, 31) + (typeof member === 'number' ? member : 0)) | 0;
      }
      const place = Math.abs(hash % SHARED_ROWS);
      const known = rows[place];
      if (known && isEqual(known, row)) members[at] = known;
      else rows[place] = row;
    }
    return members;
  };

  function* value(): Pieces<unknown> {
    const length = lengthOfMembers(true);
    if (length) {
      const read = parse(textTo(length));
      at += length;
      yield;
      return read;
    }
    if (bytes[at] === QUOTE) return yield* text();
    at += 1;
    yield;
    return bytes[at - 1] === BRACKET ? yield* list() : yield* record();
  }

  /** Of any length. V8 joins the parts once somebody looks into it. */
  function* text(): Pieces<string> {
    let read = '';
    pass();
    for (;;) {
      const goesOn = reaches(PIECE);
      const end = endOfText(bytes, at);
      if (end < 0 && !goesOn) throw new SyntaxError('Unterminated string in JSON');
      const length = (end < 0 ? lastCut(bytes) : end) - at;
      read += parse(`"${textTo(length)}"`);
      at += length;
      yield;
      if (end < 0) continue;
      at += 1;
      return read;
    }
  }

  function* list(): Pieces<unknown[]> {
    // Joined at the end: a list that grows is copied again and again, which stops the process for up to 20 ms.
    const parts: unknown[][] = [];
    for (;;) {
      const length = lengthOfMembers(false);
      if (length) {
        parts.push(shareRows(parse(`[${textTo(length)}]`) as unknown[]));
        at += length;
        yield;
      } else parts.push([yield* value()]);
      if (isLast()) break;
    }
    const members = ([] as unknown[]).concat(...parts);
    yield;
    return members;
  }

  function* record(): Pieces<Record<string, unknown>> {
    const members: [string, unknown][] = [];
    for (;;) {
      const name = yield* text();
      pass();
      members.push([name, yield* value()]);
      // Never sets a prototype, whatever a page calls its members.
      if (isLast()) return Object.fromEntries(members);
    }
  }

  return yield* value();
}
