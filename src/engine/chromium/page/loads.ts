import type { LoadOptions } from '../../contract.js';
import type { Browser } from '../browser.js';
import { toOuter, withoutFragment } from '../protocol/addresses.js';
import { LARGEST_MESSAGE } from '../protocol/messages.js';
import type { HistoryEntry, PageHistory } from './history.js';
import { endHungScript } from './hung-script.js';
import { loadError } from './navigation.js';
import type { Page } from './page.js';

/** In base64, what Chromium is told takes a third more. */
const LARGEST_BODY = LARGEST_MESSAGE * 0.7;

interface Load {
  url: string;
  options: LoadOptions;
}

/** Takes a page to its next document, also out of one that a dialog or a script holds. */
export class Loads {
  readonly #page: Page;
  readonly #browser: Browser;
  readonly #history: PageHistory;
  /** What is handed to the page's next document request. */
  #next: Load | null = null;
  #latest: Load | null = null;
  /** As long as the page has shown nothing: what it was told to load. */
  #first: Load | null = null;
  /** By entry of the history: what Chromium does not know of the request for its document. */
  readonly #sent = new Map<number, LoadOptions>();

  constructor(page: Page, browser: Browser, history: PageHistory) {
    this.#page = page;
    this.#browser = browser;
    this.#history = history;
    page.on('did-navigate', (_event, url) => this.#arrived(url));
  }

  load(url: string, options: LoadOptions): Promise<void> {
    const body = (options.postData ?? []).reduce((sum, { bytes }) => sum + bytes.length, 0);
    // Its request would wait for ever.
    if (body > LARGEST_BODY) return Promise.reject(loadError('ERR_FILE_TOO_BIG', url));
    this.leave();
    this.expect(url, options);
    this.#first = this.#page.navigation.url ? null : this.#next;
    return this.#page.navigation.load(url, options);
  }

  reload(): void {
    const { id, navigation } = this.#page;
    if (!navigation.url) {
      // Only the empty document is there that every view begins with. Chromium as a whole has crashed at its reload.
      if (!this.#first) return;
      // Of two loads alike Chromium begins only one.
      this.#page.stop();
      void this.#page.loadURL(this.#first.url, this.#first.options);
      return;
    }
    const { host } = this.#browser;
    this.leave();
    navigation.expect();
    this.#again(this.#history.current);
    // On its way through the host page it would be overtaken by a load that comes after it, and break that off.
    this.#page.hold(() => {
      host.order({ order: 'call', view: id, method: 'reload', args: [] });
      return host.ask('attached', id);
    });
  }

  goTo(entry: HistoryEntry): void {
    this.leave();
    this.#page.navigation.expect();
    this.#again(entry);
    this.#page.run((session) => session.post('Page.navigateToHistoryEntry', { entryId: entry.id }));
  }

  /** Names the page's next document, for those that the shell may see but not the page. */
  expect(url: string, options: LoadOptions = {}): void {
    this.#next = { url, options };
    const { requests } = this.#browser;
    this.#page.whenTarget((targetId) => {
      if (/^file:/i.test(url)) requests.answerFiles(targetId);
      requests.addToNext(targetId, Boolean(options.postData ?? options.extraHeaders));
    });
  }

  take(url: string): LoadOptions | undefined {
    const load = this.#next;
    if (!load || !isSameDocument(load.url, toOuter(url))) return undefined;
    this.#next = null;
    this.#latest = load;
    return load.options;
  }

  /**
   * Frees the page from what keeps it in its document; the commands that follow wait until then. Nothing reaches a page
   * any more once it is about to take up the next document, and one that hangs never does.
   */
  leave(): void {
    const { navigation, dialog } = this.#page;
    // Chromium as a whole ends when a popup gets its frame only after it has left its first document.
    const { comingDownloads, host, popups } = this.#browser;
    if (popups.isComing(this.#page)) this.#page.hold(() => host.ask('attached', this.#page.id));
    const downloadsRequested = comingDownloads.settled(this.#page);
    if (downloadsRequested) this.#page.hold(() => downloadsRequested);
    // An error page runs nothing that could hang, and shares its process with others.
    const canHang = navigation.url !== '' && !navigation.hasFailed && !this.#page.isCrashed();
    dialog.answer();
    if (!canHang || navigation.isLeaving) {
      // After what frees it already, which would wait for an answer of the page's next process.
      this.#page.run(() => this.#page.revive());
      return;
    }
    this.#page.hold(async (session) => {
      if (!(await endHungScript(session))) await this.#page.restart(session);
      // It may have crashed just now.
      this.#page.revive();
    });
  }

  /** For loads that the shell starts over the protocol. */
  async whenFree(): Promise<void> {
    this.leave();
    await this.#page.ask(() => Promise.resolve());
  }

  #again(entry: HistoryEntry | undefined): void {
    const options = entry && this.#sent.get(entry.id);
    if (options) this.expect(toOuter(entry.url), options);
  }

  #arrived(url: string): void {
    const { current } = this.#history;
    const load = this.#latest;
    this.#latest = null;
    if (!current || !load || !isSameDocument(load.url, url)) return;
    if (load.options.postData || load.options.extraHeaders) this.#sent.set(current.id, load.options);
  }
}

function isSameDocument(one: string, other: string): boolean {
  return withoutFragment(one) === withoutFragment(other);
}
