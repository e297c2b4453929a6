import assert from 'node:assert/strict';
import type { WebContents, WebContentsView } from '../../../src/engine/contract.js';
import { until } from '../../harness/until.js';

/** A document in a tab's history, as the list of steps has it. */
export interface Entry {
  url: string;
  number: number;
  isRefused: boolean;
}

/** A view, with what it must be by now and what it has told since the last look. */
export class Tab {
  readonly view: WebContentsView;
  readonly page: WebContents;
  readonly history: Entry[] = [];
  at = -1;
  isCrashed = false;
  isHidden = false;
  #told: string[] = [];

  constructor(view: WebContentsView) {
    this.view = view;
    this.page = view.webContents!;
    const tell = (...words: unknown[]) => this.#told.push(words.join(' '));
    const { page } = this;
    page.on('did-start-navigation', (_event, url, _isSameDocument, isMainFrame) => {
      if (isMainFrame) tell('starts', url);
    });
    page.on('did-redirect-navigation', (_event, url, _isSameDocument, isMainFrame) => {
      if (isMainFrame) tell('is redirected to', url);
    });
    page.on('did-navigate', (_event, url) => tell('is at', url));
    page.on('did-fail-load', (_event, _code, description, url) => tell('fails with', description, url));
    page.on('dom-ready', () => tell('is ready'));
    page.on('did-finish-load', () => tell('has loaded'));
    page.on('did-stop-loading', () => tell('stops'));
    page.on('render-process-gone', (_event, { reason }) => tell(reason));
    page.on('destroyed', () => tell('has gone'));
  }

  get entry(): Entry | undefined {
    return this.history[this.at];
  }

  /** Runs a document of the site, and no error page. */
  get isAlive(): boolean {
    return !this.isCrashed && this.entry !== undefined && !this.entry.isRefused;
  }

  get host(): string {
    return new URL(this.entry!.url).host;
  }

  push(entry: Entry): void {
    this.at += 1;
    this.history.splice(this.at, Infinity, entry);
  }

  /** Waits until the page has told as much as it must, and looks whether it was that. */
  async tells(...expected: string[]): Promise<void> {
    try {
      await until('', () => this.#told.length >= expected.length);
    } catch {
      // What is missing shows below.
    }
    assert.deepEqual(this.#told, expected);
    this.#told = [];
  }

  async crashes(): Promise<void> {
    this.isCrashed = true;
    await this.tells('crashed');
  }

  /** False when it has crashed instead. */
  async answers(): Promise<boolean> {
    let hasAnswered = false;
    this.page.executeJavaScript('1').then(
      () => {
        hasAnswered = true;
      },
      () => {},
    );
    await until('the page answers or has crashed', () => hasAnswered || this.page.isCrashed());
    return hasAnswered;
  }

  /** The events of a load that leads to the document that the tab must be at. */
  arrives(redirectedFrom?: string): Promise<void> {
    this.isCrashed = false;
    const { url, isRefused } = this.entry!;
    const start = redirectedFrom ? [`starts ${redirectedFrom}`, `is redirected to ${url}`] : [`starts ${url}`];
    return isRefused
      ? this.tells(...start, `fails with ERR_EMPTY_RESPONSE ${url}`, 'is ready', 'stops')
      : this.tells(...start, `is at ${url}`, 'is ready', 'has loaded', 'stops');
  }

  /** Between two steps. */
  async check(): Promise<void> {
    const { page, entry, history, at } = this;
    const { navigationHistory: can } = page;
    const shown = [page.getURL(), page.getTitle(), can.canGoBack(), can.canGoForward(), page.isLoading()];
    const title = entry && !entry.isRefused ? String(entry.number) : '';
    assert.deepEqual(shown, [entry?.url ?? '', title, at > 0, at < history.length - 1, false]);
    assert.equal(page.isCrashed(), this.isCrashed);
    if (!this.isCrashed && title) {
      assert.equal(await page.executeJavaScript('location.href'), entry!.url);
      const state = this.isHidden ? 'hidden' : 'visible';
      const seen = () => page.executeJavaScript('document.visibilityState');
      await until(`the page is ${state}`, async () => (await seen()) === state);
    }
    await this.tells();
  }
}
