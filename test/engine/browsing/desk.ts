/*
 * Drives the tabs of one desk through random loads, crashes, hangs, dialogs, downloads and popups,
 * and asserts the outcome of each. A step opens a tab if there is none, weighs the actions that
 * the picked tab's state allows, notes the choice, runs it and then checks the desk's tabs. A load
 * or a move in history first updates what the tab expects, then waits for the page to arrive
 * there. The list of notes serves twice: it is the account given in a failure, and its length
 * makes document numbers unique.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { WebContents, WebContentsView } from '../../../src/engine/contract.js';
import { colorsAt, next } from '../../harness/engine.js';
import type { Random } from '../../harness/random.js';
import type { DayPlace } from './day.js';
import { colorOf, type Kind } from './day-site.js';
import { Tab } from './tab.js';

const HOSTS = ['a.localhost', 'b.localhost', 'c.localhost'];
const SIZE = { width: 300, height: 200 };

type Step = [weight: number, name: string, run: () => Promise<unknown>];

/** Takes one random step after the other in a tab or two, and knows what each must lead to. */
export class Desk {
  readonly #index: number;
  readonly #place: DayPlace;
  /**
   * Every choice draws from this one source, so one more draw anywhere shifts all choices after it
   * for the same seed.
   */
  readonly #random: Random;
  readonly #steps: string[] = [];
  #tabs: Tab[] = [];

  constructor(index: number, place: DayPlace, random: Random) {
    this.#index = index;
    this.#place = place;
    this.#random = random;
  }

  toString(): string {
    return `desk ${this.#index} after\n  ${this.#steps.slice(-30).join('\n  ')}`;
  }

  get views(): WebContentsView[] {
    return this.#tabs.map(({ view }) => view);
  }

  /** The least that the pages here need: a popup can share that of its opener while both are at one site. */
  get processes(): number {
    // Counts the different hosts of living tabs: two tabs at a.localhost need one process, one at
    // a.localhost and one at b.localhost need two.
    return new Set(this.#tabs.filter(({ isAlive }) => isAlive).map(({ host }) => host)).size;
  }

  async check(): Promise<void> {
    for (const tab of this.#tabs) await tab.check();
  }

  async clear(): Promise<void> {
    for (const tab of [...this.#tabs]) await this.#close(tab);
  }

  async step(): Promise<void> {
    if (!this.#tabs.length) this.#open();
    const tab = this.#pick(this.#tabs);
    const steps = this.#stepsOf(tab);
    // Picks by weight. A new tab offers 10, 3 and 3, in all 16: a draw of 0.7 gives 11.2, load
    // leaves 1.2, close takes it below zero and is chosen.
    let choice = this.#random() * steps.reduce((total, [weight]) => total + weight, 0);
    const [, name, run] = steps.find(([weight]) => {
      choice -= weight;
      return choice < 0;
    })!;
    // Noted before it runs, so that a step that fails is itself in the list that the error shows.
    this.#note(tab, name);
    await run();
    // Looks at the other tab too, which the step should have left as it was.
    await this.check();
  }

  #note(tab: Tab, what: string): void {
    this.#steps.push(`${this.#steps.length + 1}. tab ${tab.page.id}: ${what}`);
  }

  #pick<Item>(items: readonly Item[]): Item {
    return items[Math.floor(this.#random() * items.length)]!;
  }

  #stepsOf(tab: Tab): Step[] {
    const always: Step[] = [
      [10, 'load', () => this.#load(tab)],
      [3, 'close', () => this.#close(tab)],
      [3, 'hide or show', async () => this.#hide(tab)],
    ];
    // Without an entry there is nothing to reload or to go back to, and no document to run a
    // script in.
    if (!tab.entry) return always;
    always.push([3, 'reload', () => this.#reload(tab)]);
    if (tab.at > 0) always.push([6, 'back', () => this.#move(tab, -1)]);
    if (tab.at < tab.history.length - 1) always.push([3, 'forward', () => this.#move(tab, 1)]);
    if (!tab.isAlive) return always;
    const inPage: Step[] = [
      [3, 'crash', () => this.#crash(tab)],
      [3, 'hang', () => this.#hang(tab)],
      [4, 'dialog', () => this.#ask(tab)],
      [4, 'download', () => this.#download(tab)],
      [6, 'capture', () => this.#capture(tab)],
    ];
    // Keeps a desk at two tabs at most, since popups are the only way to a second one.
    if (this.#tabs.length < 2) inPage.push([6, 'popup', () => this.#popUp(tab)]);
    return [...always, ...inPage];
  }

  #add(view: WebContentsView): Tab {
    const { window } = this.#place;
    // Three columns and four rows that overlap by 50: desk 5 sits at x 600, y 150. Twelve desks
    // pass before a place is used again.
    view.setBounds({ x: (this.#index % 3) * SIZE.width, y: (this.#index % 4) * 150, ...SIZE });
    window.contentView.addChildView(view);
    const tab = new Tab(view);
    this.#tabs.push(tab);
    return tab;
  }

  #open(): void {
    const { engine } = this.#place;
    const partition = this.#index % 2 ? 'persist:day' : 'day';
    this.#add(new engine.WebContentsView({ webPreferences: { partition } }));
  }

  /** No other document of the day has this number. */
  get #number(): number {
    // The notes only grow, and whoever takes a number has a note added before the next is taken.
    // Desk 3 with 12 notes gives 30012; ten thousand notes would run into the next desk's numbers.
    return this.#index * 10_000 + this.#steps.length;
  }

  async #load(tab: Tab): Promise<void> {
    const kinds: Kind[] = ['page', 'page', 'page', 'frames', 'moved', 'refused'];
    // An answer of 204 keeps the current document, so there has to be one that hasn't crashed.
    if (tab.entry && !tab.isCrashed) kinds.push('empty');
    const kind = this.#pick(kinds);
    const [number, host] = [this.#number, this.#pick(HOSTS)];
    const url = this.#place.site.url(kind, number, host);
    this.#note(tab, url);
    // Both outcomes become a string at once, so a load that fails while the tab is still being
    // awaited is no unhandled rejection.
    const loaded = tab.page.loadURL(url).then(
      () => 'loaded',
      (error) => error.code ?? error.message,
    );
    if (kind === 'empty') {
      await tab.tells(`starts ${url}`, 'stops');
      assert.equal(await loaded, 'ERR_FAILED');
      return;
    }
    // The redirect keeps host and number, so history must hold the address of the page and not the
    // one that was asked for. A refused load gets an entry as well.
    const end = kind === 'moved' ? this.#place.site.url('page', number, host) : url;
    tab.push({ url: end, number, isRefused: kind === 'refused' });
    await tab.arrives(kind === 'moved' ? url : undefined);
    assert.equal(await loaded, kind === 'refused' ? 'ERR_EMPTY_RESPONSE' : 'loaded');
  }

  async #reload(tab: Tab): Promise<void> {
    tab.page.reload();
    await tab.arrives();
  }

  async #move(tab: Tab, offset: 1 | -1): Promise<void> {
    if (offset < 0) tab.page.navigationHistory.goBack();
    else tab.page.navigationHistory.goForward();
    tab.at += offset;
    await tab.arrives();
  }

  async #close(tab: Tab): Promise<void> {
    // Leaves the list first, so that neither views nor a later check counts a tab that is going.
    this.#tabs = this.#tabs.filter((other) => other !== tab);
    tab.page.close();
    this.#place.window.contentView.removeChildView(tab.view);
    await tab.tells('has gone');
    assert.equal(tab.view.webContents, undefined);
  }

  #hide(tab: Tab): void {
    tab.isHidden = !tab.isHidden;
    tab.view.setVisible(!tab.isHidden);
  }

  /** Out of a page that answers nobody. */
  async #leave(tab: Tab): Promise<void> {
    const ways: [name: string, go: () => Promise<void>][] = [
      ['load', () => this.#load(tab)],
      ['reload', () => this.#reload(tab)],
      ['close', () => this.#close(tab)],
    ];
    if (tab.at > 0) ways.push(['back', () => this.#move(tab, -1)]);
    const [name, go] = this.#pick(ways);
    this.#note(tab, `${name} out of it`);
    await go();
  }

  async #crash(tab: Tab): Promise<void> {
    tab.page.debugger.attach('1.3');
    // A dead page never answers.
    tab.page.debugger.sendCommand('Page.crash').catch(() => {});
    await tab.crashes();
    tab.page.debugger.detach();
    // A tab at the same host may have shared the process. One that still answers had its own; one
    // that doesn't must be seen to crash as well.
    for (const other of this.#tabs) {
      if (other.isAlive && other.host === tab.host && !(await other.answers())) await other.crashes();
    }
  }

  async #hang(tab: Tab): Promise<void> {
    // Listens before the script runs. The message proves that the script has reached its endless
    // loop, whose own promise can't be awaited.
    const hangs = next(tab.page, 'console-message');
    tab.page.executeJavaScript(`console.log('hangs'); while (true);`).catch(() => {});
    await hangs;
    await this.#leave(tab);
  }

  async #ask(tab: Tab): Promise<void> {
    const { page } = tab;
    if (this.#random() < 0.3) {
      // The page isn't left to anybody who could answer.
      assert.equal(await page.executeJavaScript(`confirm('?')`), false);
      return;
    }
    const client = page.debugger;
    client.attach('1.3');
    const asks = new Promise((resolve) => {
      client.on('message', (_event, method) => method === 'Page.javascriptDialogOpening' && resolve(true));
    });
    // The dialog is only reported once this is enabled, so it comes before the script that asks.
    await client.sendCommand('Page.enable');
    // Stays pending while the dialog is open, so the event is awaited first. If the page is left
    // instead, a rejection here is expected.
    const answer = client.sendCommand('Runtime.evaluate', { expression: `confirm('?')` });
    answer.catch(() => {});
    await asks;
    if (this.#random() < 0.5) {
      await client.sendCommand('Page.handleJavaScriptDialog', { accept: true });
      const { result } = (await answer) as { result: { value: boolean } };
      assert.equal(result.value, true);
    } else await this.#leave(tab);
    // Leaving may have closed the tab, and then there is nothing to detach from.
    if (!page.isDestroyed()) client.detach();
  }

  async #download(tab: Tab): Promise<void> {
    const number = this.#number;
    const url = this.#place.site.url('file', number, new URL(tab.entry!.url).hostname);
    const path = join(this.#place.engine.userData, `${number}.csv`);
    const { session } = tab.page;
    const state = new Promise<string>((resolve) => {
      // Desks with the same partition share a session, so downloads of others turn up here too.
      // Only the one with this number counts, and the listener stays until it comes.
      session.on('will-download', function listen(_event, item, page) {
        if (item.getURL() !== url) return;
        session.removeListener('will-download', listen);
        assert.equal(page, tab.page);
        item.setSavePath(path);
        item.once('done', (_done, how) => resolve(how));
      });
    });
    const link = `Object.assign(document.createElement('a'), { href: '${url}', download: '' })`;
    await tab.page.executeJavaScript(`${link}.click()`);
    assert.equal(await state, 'completed');
    assert.equal(readFileSync(path, 'utf8'), String(number));
  }

  async #capture(tab: Tab): Promise<void> {
    const { width, height, bytes } = await tab.page.capturePage(undefined, { stayHidden: true });
    assert.deepEqual({ width, height }, SIZE);
    // Near the bottom right corner, at 295, 195, the bare background shows even on a page with
    // frames, which sit at the top left.
    const [color] = await colorsAt(this.#place.window.webContents, bytes, [[SIZE.width - 5, SIZE.height - 5]]);
    assert.equal(color, colorOf(tab.entry!.number));
  }

  async #popUp(tab: Tab): Promise<void> {
    const { engine, site } = this.#place;
    const [number, host] = [this.#number, this.#pick(HOSTS)];
    const url = site.url('page', number, host);
    this.#note(tab, url);
    const opened = new Promise<Tab>((resolve) => {
      // Set before the script calls open, since the new tab is made inside this handler, around
      // the contents that the engine hands over. That keeps the link to the opener, which the last
      // assertion looks for.
      tab.page.setWindowOpenHandler(() => ({
        action: 'allow',
        createWindow: ({ webContents }) => {
          resolve(this.#add(new engine.WebContentsView({ webContents: webContents as WebContents })));
          return webContents!;
        },
      }));
    });
    // The trailing 1 makes the script's result a plain number instead of a window object.
    await tab.page.executeJavaScript(`open('${url}'); 1`);
    const popup = await opened;
    popup.push({ url, number, isRefused: false });
    await popup.arrives();
    assert.equal(await popup.page.executeJavaScript('!!opener'), true);
  }
}
