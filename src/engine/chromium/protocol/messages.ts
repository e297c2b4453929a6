import { constants } from 'node:buffer';

/** In bytes. At one that is longer Chromium closes the connection, without a word and without ending. */
export const LARGEST_MESSAGE = 100 * 2 ** 20 - 1;
/** From here on a message is looked through for bodies before it is read. In bytes. */
const LARGE = 2 ** 20;
/** What holds the body of a page's request. Nobody reads it, and a page can send more than a text can hold. */
const BODIES = ['"postData":"', '"bytes":"'];
const REQUEST = /^\{"method":"(?:Fetch\.requestPaused|Network\.requestWillBeSent)"/;
const QUOTE = 0x22;
const BACKSLASH = 0x5c;

export interface Message {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string; data?: string };
  sessionId?: string;
}

/** Finds the messages in what Chromium writes: JSON texts that end with a zero byte. */
export class MessageReader {
  readonly #use: (message: Message) => void;
  #rest: Buffer[] = [];

  constructor(use: (message: Message) => void) {
    this.#use = use;
  }

  take(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const part = chunk.subarray(start, end);
      const bytes = this.#rest.length ? Buffer.concat([...this.#rest, part]) : part;
      this.#rest = [];
      start = end + 1;
      const message = parse(bytes);
      if (message) this.#use(message);
    }
    if (start < chunk.length) this.#rest.push(chunk.subarray(start));
  }
}

function parse(bytes: Buffer): Message | null {
  const start = bytes.toString('latin1', 0, 100);
  const read = bytes.length > LARGE && REQUEST.test(start) ? BODIES.reduce(withoutBodies, bytes) : bytes;
  if (read.length <= constants.MAX_STRING_LENGTH) return JSON.parse(read.toString('utf8')) as Message;
  const id = /^\{"id":(\d+)/.exec(start);
  return id && { id: Number(id[1]), error: { message: 'The answer is too large' } };
}

/** Empties them. A quote inside a text is escaped, so what is found here is never part of one. */
function withoutBodies(bytes: Buffer, name: string): Buffer {
  const kept: Buffer[] = [];
  let from = 0;
  for (let at = bytes.indexOf(name); at !== -1; at = bytes.indexOf(name, from)) {
    const start = at + name.length;
    kept.push(bytes.subarray(from, start));
    from = endOfText(bytes, start);
  }
  return Buffer.concat([...kept, bytes.subarray(from)]);
}

function endOfText(bytes: Buffer, start: number): number {
  for (let end = bytes.indexOf(QUOTE, start); ; end = bytes.indexOf(QUOTE, end + 1)) {
    let escapes = 0;
    while (bytes[end - 1 - escapes] === BACKSLASH) escapes += 1;
    if (escapes % 2 === 0) return end;
  }
}
