import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { NavigationHistory } from '../../contract.js';
import { isStart } from '../protocol/addresses.js';
import type { ProtocolSession } from '../protocol/connection.js';

export type HistoryEntry = Protocol.Page.NavigationEntry;

/** Each takes a fraction of a millisecond. */
const QUICK_TRIES = 50;
/** In milliseconds, between those that follow: on a busy machine it can take long. */
const PAUSE = 10;
/** An address that has not shown up by then is one that the history writes otherwise. */
const TRIES = 150;

/** Where a page has been, as far as its events have told. */
export class PageHistory implements NavigationHistory {
  #known: Protocol.Page.GetNavigationHistoryResponse = { currentIndex: -1, entries: [] };
  /** It also holds empty documents of the engine's own. */
  #hasStart = false;
  /** Where steps that are under way lead; further ones go on from there. */
  #aim: number | null = null;
  /** The latest address that it has to show, and what it showed before. */
  #wanted: { url: string; before: number | undefined } = { url: '', before: undefined };
  #reading: Promise<void> | null = null;
  readonly #goTo: (entry: HistoryEntry) => void;

  constructor(goTo: (entry: HistoryEntry) => void) {
    this.#goTo = goTo;
  }

  get current(): HistoryEntry | undefined {
    const { entries, currentIndex } = this.#known;
    return entries[currentIndex];
  }

  canGoBack(): boolean {
    return this.#at(-1) !== undefined;
  }

  canGoForward(): boolean {
    return this.#at(1) !== undefined;
  }

  goBack(): void {
    this.#go(-1);
  }

  goForward(): void {
    this.#go(1);
  }

  /** Resolves once the history shows this address, or a later one. */
  read(session: ProtocolSession, url: string): Promise<void> {
    this.#wanted = { url, before: this.current?.id };
    // A page can make an answer as large as 200 MB, and ask for many at once.
    this.#reading ??= this.#readWanted(session).finally(() => {
      this.#reading = null;
    });
    return this.#reading;
  }

  /** The page tells of a new document a little before the browser has noted it. */
  async #readWanted(session: ProtocolSession): Promise<void> {
    for (let tries = 0; tries < TRIES && !session.ended; tries++) {
      if (tries > QUICK_TRIES) await sleep(PAUSE);
      const wanted = this.#wanted;
      // While the page moves to another process it answers that there is no active one.
      const found = await session.send('Page.getNavigationHistory').catch(() => null);
      if (!found) continue;
      this.#known = withoutStart(found);
      this.#hasStart = found.entries.length > this.#known.entries.length;
      if (wanted !== this.#wanted) tries = 0;
      else if (this.#shows(wanted)) return;
    }
  }

  #shows({ url, before }: { url: string; before: number | undefined }): boolean {
    const { current } = this;
    if (!current) return false;
    // What a page has before its first document bears no address.
    return (current.url || 'about:blank') === url || (current.url !== '' && current.id !== before);
  }

  /** The page goes nowhere any more. */
  settled(): void {
    this.#aim = null;
  }

  /** With the empty document in its history a page could go back to it, and could not close itself. */
  dropStart(run: (command: (session: ProtocolSession) => void) => void): void {
    if (!this.#hasStart || this.#known.entries.length > 1) return;
    this.#hasStart = false;
    run((session) => session.post('Page.resetNavigationHistory'));
  }

  #go(offset: number): void {
    const entry = this.#at(offset);
    if (!entry) return;
    this.#aim = (this.#aim ?? this.#known.currentIndex) + offset;
    this.#goTo(entry);
  }

  #at(offset: number): HistoryEntry | undefined {
    return this.#known.entries[(this.#aim ?? this.#known.currentIndex) + offset];
  }
}

/** Leaves out the empty document that every view begins with, or the two of one that was kept ready. */
export function withoutStart(
  history: Protocol.Page.GetNavigationHistoryResponse,
): Protocol.Page.GetNavigationHistoryResponse {
  const entries = history.entries.filter(({ url }) => !isStart(url));
  return { currentIndex: history.currentIndex - (history.entries.length - entries.length), entries };
}
