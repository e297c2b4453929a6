import { setTimeout as pause } from 'node:timers/promises';
import type { BrowserWindow, WebContents, WebContentsView } from '../../../src/engine/contract.js';
import type { TestEngine } from '../../harness/engine.js';
import type { Random } from '../../harness/random.js';
import { until } from '../../harness/until.js';

export const PARTITIONS = ['mean', 'persist:mean'];
const MOST_PAGES = 6;

/** How a link can be clicked that opens a window or not. */
const CLICKS = [
  { button: 'left' },
  { button: 'middle' },
  { button: 'left', modifiers: 2 },
  { button: 'left', modifiers: 8 },
];

export interface VisitOptions {
  engine: TestEngine;
  window: BrowserWindow;
  random: Random;
  /** Only these steps; else any. */
  only: string[];
  /** Takes down what is done. */
  steps: string[];
}

/** Goes to a mean page and does something to it, or to one that it opens, while it is busy. */
export class Visit {
  readonly #options: VisitOptions;
  readonly #partition: string;
  readonly #pages: WebContents[] = [];
  readonly #ways: Record<string, (page: WebContents) => void> = {
    reload: (page) => page.reload(),
    back: (page) => page.navigationHistory.goBack(),
    stop: (page) => page.stop(),
    close: (page) => page.close(),
    click: (page) => this.#click(page),
    crash: (page) => {
      this.#send(page, 'Page.crash');
    },
  };

  constructor(options: VisitOptions) {
    this.#options = options;
    this.#partition = this.#pick(PARTITIONS);
  }

  async make(url: string): Promise<void> {
    const { engine, random, only, steps } = this.#options;
    const first = this.#add(new engine.WebContentsView({ webPreferences: { partition: this.#partition } }));
    let hasBegun = false;
    first.once('did-navigate', () => {
      hasBegun = true;
    });
    first.loadURL(url).catch(() => {
      // It may go elsewhere at once.
    });
    await until(
      `${url} begins`,
      () => hasBegun || first.isDestroyed(),
      () => this.#seen(first),
    );
    const names = Object.keys(this.#ways).filter((name) => !only.length || only.includes(name));
    for (let left = 3 + random() * 5; left > 0 && this.#pages.length; left -= 1) {
      // In the middle of whatever is under way.
      await pause(random() * 300);
      const page = this.#pick(this.#pages);
      const name = this.#pick(names);
      if (!page || !name) continue;
      steps.push(`${name} ${page.id}`);
      this.#ways[name]!(page);
    }
    if (this.#pages.length) await this.#leave(this.#pick(this.#pages));
    steps.push('the end');
    for (const page of [...this.#pages]) page.close();
  }

  #pick<Item>(items: readonly Item[]): Item {
    return items[Math.floor(this.#options.random() * items.length)]!;
  }

  #add(view: WebContentsView): WebContents {
    const { engine, window, random } = this.#options;
    const page = view.webContents!;
    view.setBounds({ x: 0, y: 0, width: 400, height: 300 });
    window.contentView.addChildView(view);
    this.#pages.push(page);
    page.on('destroyed', () => {
      this.#pages.splice(this.#pages.indexOf(page), 1);
      window.contentView.removeChildView(view);
    });
    page.setWindowOpenHandler(() => {
      if (random() < 0.2 || this.#pages.length >= MOST_PAGES) return { action: 'deny' };
      return {
        action: 'allow',
        createWindow: ({ webContents }) => {
          if (random() < 0.1) return null;
          const options = webContents ? { webContents } : { webPreferences: { partition: this.#partition } };
          return this.#add(new engine.WebContentsView(options));
        },
      };
    });
    return page;
  }

  /** Any page can be left for another one. */
  async #leave(page: WebContents): Promise<void> {
    const failures: string[] = [];
    let isLoading = false;
    const load = async () => {
      isLoading = true;
      await page.loadURL('data:text/html,<title>left</title>').catch(({ code }) => failures.push(code));
      isLoading = false;
    };
    const isLeft = () => {
      if (page.isDestroyed() || page.getTitle() === 'left') return true;
      // It may have been told to crash or to go elsewhere just before.
      if (!isLoading) load();
      return false;
    };
    await until('a page can be left', isLeft, () => [...this.#seen(page), failures]);
  }

  #seen(page: WebContents): unknown[] {
    return [page.id, page.getURL(), page.isLoading(), page.isCrashed(), ...this.#options.steps];
  }

  /** Its link covers the whole page. */
  #click(page: WebContents): void {
    const event = { x: 100, y: 100, clickCount: 1, ...this.#pick(CLICKS) };
    for (const type of ['mousePressed', 'mouseReleased'])
      this.#send(page, 'Input.dispatchMouseEvent', { ...event, type });
  }

  #send(page: WebContents, method: string, params = {}): void {
    if (!page.debugger.isAttached()) page.debugger.attach('1.3');
    page.debugger.sendCommand(method, params).catch(() => {
      // A page that has crashed or gone doesn't answer.
    });
  }
}
