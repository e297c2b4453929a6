import type { Pieces } from '../../../base/turns.js';

/** Bytes that are read at once: some milliseconds. */
const PIECE = 128 * 1024;

const QUOTE = 0x22;
const BACKSLASH = 0x5c;
const COMMA = 0x2c;
const BRACKET = 0x5b;

const isOpening = (byte: number) => byte === BRACKET || byte === 0x7b;
const isClosing = (byte: number) => byte === 0x5d || byte === 0x7d;

/** Where the text that begins at `at` ends: at its closing quote. A quote inside is escaped. */
export function endOfText(bytes: Buffer, at: number): number {
  for (let end = bytes.indexOf(QUOTE, at); ; end = bytes.indexOf(QUOTE, end + 1)) {
    if (end < 0) throw new SyntaxError('Unterminated string in JSON');
    let escapes = 0;
    while (bytes[end - 1 - escapes] === BACKSLASH) escapes += 1;
    if (escapes % 2 === 0) return end;
  }
}

/**
 * Reads a long JSON text as `JSON.parse` does, in pieces: that reads each piece, and lists and records that are longer than
 * one are put together from them. Takes texts without blanks between their parts, as Chromium writes them.
 */
export function* readJsonInPieces(bytes: Buffer): Pieces<unknown> {
  let at = 0;
  const parse = (text: string): unknown => JSON.parse(text);
  const textTo = (end: number) => bytes.toString('utf8', at, end);

  /** Where the members that begin here end, as many as make a piece: at a comma or a closing bracket. 0 for a longer one. */
  const endOfMembers = (isOne: boolean): number => {
    let depth = 0;
    let found = 0;
    for (let place = at; place < bytes.length; place++) {
      const byte = bytes[place]!;
      if (byte === QUOTE) place = endOfText(bytes, place + 1);
      else if (isOpening(byte)) depth += 1;
      else if (isClosing(byte)) {
        if (!depth) return place;
        depth -= 1;
      } else if (byte === COMMA && !depth) {
        found = place;
        if (isOne) return found;
      }
      if (place - at > PIECE) return found;
    }
    return bytes.length;
  };

  /** Goes on to the next member. */
  const isLast = (): boolean => {
    const byte = bytes[at++]!;
    if (byte !== COMMA && !isClosing(byte)) throw new SyntaxError('Unexpected end of JSON input');
    return byte !== COMMA;
  };

  function* value(): Pieces<unknown> {
    const first = bytes[at]!;
    const end = endOfMembers(true) || (isOpening(first) ? 0 : endOfText(bytes, at + 1) + 1);
    if (end) {
      const read = parse(textTo(end));
      at = end;
      yield;
      return read;
    }
    at += 1;
    return first === BRACKET ? yield* list() : yield* record();
  }

  function* list(): Pieces<unknown[]> {
    const members: unknown[] = [];
    for (;;) {
      const end = endOfMembers(false);
      if (end) {
        for (const member of parse(`[${textTo(end)}]`) as unknown[]) members.push(member);
        at = end;
        yield;
      } else members.push(yield* value());
      if (isLast()) return members;
    }
  }

  function* record(): Pieces<Record<string, unknown>> {
    const members: [string, unknown][] = [];
    for (;;) {
      const end = endOfText(bytes, at + 1) + 1;
      const name = parse(textTo(end)) as string;
      at = end + 1;
      members.push([name, yield* value()]);
      // Never sets a prototype, whatever a page calls its members.
      if (isLast()) return Object.fromEntries(members);
    }
  }

  return yield* value();
}
