import type { Protocol } from 'devtools-protocol';
import type { NavigationHistory } from '../../contract.js';
import { isStart } from '../protocol/addresses.js';
import type { ProtocolSession } from '../protocol/connection.js';

/** Each takes a fraction of a millisecond; an address that never shows up is one that the history writes otherwise. */
const TRIES = 100;

/** Where a page has been, as far as its events have told. */
export class PageHistory implements NavigationHistory {
  #known: Protocol.Page.GetNavigationHistoryResponse = { currentIndex: -1, entries: [] };
  readonly #goTo: (entryId: number) => void;

  constructor(goTo: (entryId: number) => void) {
    this.#goTo = goTo;
  }

  canGoBack(): boolean {
    return this.#entryAt(-1) !== undefined;
  }

  canGoForward(): boolean {
    return this.#entryAt(1) !== undefined;
  }

  goBack(): void {
    this.#go(-1);
  }

  goForward(): void {
    this.#go(1);
  }

  /** The page tells of a new document a little before the browser has noted it. */
  async read(session: ProtocolSession, url: string): Promise<void> {
    for (let tries = 0; tries < TRIES && !session.ended; tries++) {
      // While the page moves to another process it answers that there is no active one.
      const found = await session.send('Page.getNavigationHistory').catch(() => null);
      if (!found) continue;
      this.#known = found;
      if (found.entries[found.currentIndex]?.url === url) return;
    }
  }

  /** With the empty document in its history a page could go back to it, and could not close itself. */
  dropStart(run: (command: (session: ProtocolSession) => void) => void): void {
    const known = withoutStart(this.#known);
    if (known.entries.length !== 1 || known.entries.length === this.#known.entries.length) return;
    this.#known = known;
    run((session) => session.post('Page.resetNavigationHistory'));
  }

  #go(offset: number): void {
    const entry = this.#entryAt(offset);
    if (entry) this.#goTo(entry.id);
  }

  #entryAt(offset: number): Protocol.Page.NavigationEntry | undefined {
    const { entries, currentIndex } = withoutStart(this.#known);
    return entries[currentIndex + offset];
  }
}

/** Leaves out the empty document that every view begins with, or the two of one that was kept ready. */
export function withoutStart(
  history: Protocol.Page.GetNavigationHistoryResponse,
): Protocol.Page.GetNavigationHistoryResponse {
  const entries = history.entries.filter(({ url }) => !isStart(url));
  return { currentIndex: history.currentIndex - (history.entries.length - entries.length), entries };
}
