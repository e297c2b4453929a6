import { constants } from 'node:buffer';
import { clearMemoryOften, inTurns } from '../../../base/turns.js';
import { EventOrder } from './event-order.js';
import { endOfText, readJsonInPieces } from './read-json.js';

/** In bytes. At one that is longer Chromium closes the connection, without a word and without ending. */
export const LARGEST_MESSAGE = 100 * 2 ** 20 - 1;
/** From here on a message is looked through for bodies before it is read. In bytes. */
const LARGE = 2 ** 20;
/** From here on answers, and what a page says, are read in pieces. In bytes. */
const READ_IN_PIECES = 2 ** 18;
/** Of a message that takes much memory to read, in bytes. */
const HUGE = 8 * 2 ** 20;
/** What holds the body of a page's request. Nobody reads it, and a page can send more than a text can hold. */
const BODIES = ['"postData":"', '"bytes":"'];
const ANSWER = /^\{"id":(\d+)/;
const SESSION = /"sessionId":"(\w+)"\}$/;
/** Whatever a page says there, as long as it likes. One of 360 MB holds up the shell for six seconds. */
const SAID =
  /^\{"method":"(?:Runtime\.(?:consoleAPICalled|exceptionThrown)|Log\.entryAdded|Network\.(?:webSocketFrame|eventSource))/;
/** Longer ones are not read, in bytes. */
const LONGEST_SAID = 16 * 2 ** 20;
const REQUEST = /^\{"method":"(?:Fetch\.requestPaused|Network\.requestWillBeSent)"/;
/** An address longer than 2 MB exists only within its page: Chromium itself goes nowhere, and stays with the one before. */
const LONGEST_MOVE = 3 * 2 ** 20;
const PLAN = /^\{"method":"Page\.frame(?:Scheduled|Requested)Navigation"/;
const MOVE = /^\{"method":"Page\.navigatedWithinDocument"/;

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
  /** Of the sessions that have a large message to read. */
  readonly #orders = new Map<string, EventOrder>();

  constructor(use: (message: Message) => void) {
    this.#use = use;
  }

  take(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const parts = [...this.#rest, chunk.subarray(start, end)];
      this.#rest = [];
      start = end + 1;
      const size = sizeOf(parts);
      const head = size > READ_IN_PIECES ? Buffer.concat(parts, 100).toString('latin1') : '';
      if ((size > LONGEST_SAID && SAID.test(head)) || (size > LONGEST_MOVE && PLAN.test(head))) continue;
      const id = ANSWER.exec(head)?.[1];
      if (id || SAID.test(head)) this.#takeLarge(parts, id);
      else {
        const message = parse(parts.length > 1 ? Buffer.concat(parts) : parts[0]!);
        if (message) this.#inOrder(message);
      }
    }
    if (start < chunk.length) this.#rest.push(chunk.subarray(start));
  }

  #inOrder(message: Message): void {
    const order = this.#orders.get(message.sessionId ?? '');
    if (order) order.add(() => this.#use(message));
    else this.#use(message);
  }

  /** Its own session waits until it is read, or a page could seem to be older than what it has told. No other does. */
  #takeLarge(parts: Buffer[], id?: string): void {
    if (sizeOf(parts) > HUGE) clearMemoryOften();
    const end = parts.findLastIndex((_, at) => sizeOf(parts.slice(at)) >= 100);
    const session = SESSION.exec(Buffer.concat(parts.slice(end)).toString('latin1'))?.[1] ?? '';
    const order = this.#orders.get(session) ?? new EventOrder();
    this.#orders.set(session, order);
    let message: Message;
    const read = inTurns(readJsonInPieces(parts)).then(
      (answer) => {
        message = answer as Message;
      },
      (error: Error) => {
        message = id ? { id: Number(id), error: { message: `The answer can't be read: ${error.message}` } } : {};
      },
    );
    order.addAfter(read, () => this.#use(message));
    read.then(() => {
      if (order.isEmpty) this.#orders.delete(session);
    });
  }
}

function sizeOf(parts: Buffer[]): number {
  return parts.reduce((size, { length }) => size + length, 0);
}

function parse(bytes: Buffer): Message | null {
  const read = unreadIn(bytes).reduce(without, bytes);
  return read.length <= constants.MAX_STRING_LENGTH ? (JSON.parse(read.toString('utf8')) as Message) : null;
}

/** The texts in a large message that nobody needs. */
function unreadIn(bytes: Buffer): string[] {
  const head = bytes.length > LARGE ? bytes.toString('latin1', 0, 100) : '';
  if (REQUEST.test(head)) return BODIES;
  return bytes.length > LONGEST_MOVE && MOVE.test(head) ? ['"url":"'] : [];
}

/** Empties them. A quote inside a text is escaped, so what is found here is never part of one. */
function without(bytes: Buffer, name: string): Buffer {
  const kept: Buffer[] = [];
  let from = 0;
  for (let at = bytes.indexOf(name); at !== -1; at = bytes.indexOf(name, from)) {
    const start = at + name.length;
    kept.push(bytes.subarray(from, start));
    from = endOfText(bytes, start);
  }
  return Buffer.concat([...kept, bytes.subarray(from)]);
}
