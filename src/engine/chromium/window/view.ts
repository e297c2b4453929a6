/*
 * Wraps pages as views and stacks them above a window's own page. A view keeps no state of its
 * own: bounds, visibility, radius and level lie on the page's surface, and `restyle` follows each
 * change to them. `Content` owns the order of a window's views and turns it into levels, counted
 * from the level of the window's page.
 */
import type {
  ContentView,
  Rectangle,
  TestSettings,
  WebContents,
  WebContentsView,
  WebPreferences,
} from '../../contract.js';
import type { Browser } from '../browser.js';
import { Page } from '../page/page.js';

export class View implements WebContentsView {
  /** Pages that have a view; a page can have only one. */
  static readonly #taken = new WeakSet<WebContents>();
  readonly #page: Page;

  constructor(browser: Browser, options: { webPreferences?: WebPreferences; webContents?: WebContents } = {}) {
    if (options.webContents) {
      // Contents must be a `Page` without a view. The check comes before the page is entered
      // below, so a failed attempt changes nothing.
      if (!(options.webContents instanceof Page) || View.#taken.has(options.webContents)) {
        throw new Error('These page contents already have a view');
      }
      this.#page = options.webContents;
    } else {
      this.#page = new Page(browser, options.webPreferences ?? {});
    }
    // Nothing takes a page out again, so it can't get a second view even after its first has left
    // the window.
    View.#taken.add(this.#page);
  }

  get webContents(): WebContents | undefined {
    return this.#page.isDestroyed() ? undefined : this.#page;
  }

  setBounds({ x, y, width, height }: Rectangle): void {
    // Copied, so that later changes to the caller's object do not move the view.
    this.#page.surface.bounds = { x, y, width, height };
    this.#page.restyle();
  }

  getBounds(): Rectangle {
    return { ...this.#page.surface.bounds };
  }

  setVisible(on: boolean): void {
    if (this.#page.surface.visible === on) return;
    this.#page.surface.visible = on;
    this.#page.restyle();
  }

  getVisible(): boolean {
    return this.#page.surface.visible;
  }

  setBackgroundColor(color: string): void {
    this.#page.setBackgroundColor(color);
  }

  setBorderRadius(radius: number): void {
    this.#page.surface.radius = radius;
    this.#page.restyle();
  }

  /** Null takes the view out of every window. */
  setLevel(level: number | null): void {
    if (this.#page.surface.level === level) return;
    this.#page.surface.level = level;
    this.#page.restyle();
  }
}

/** The views above a window's own page. */
export class Content implements ContentView {
  readonly #settings: TestSettings;
  /**
   * A function, since the level changes whenever the window is shown or hidden.
   */
  readonly #base: () => number | null;
  #children: View[] = [];

  /** `base` is the level of the window's own page, null while the window is not shown at all. */
  constructor(settings: TestSettings, base: () => number | null) {
    this.#settings = settings;
    this.#base = base;
  }

  get children(): readonly View[] {
    return this.#children;
  }

  addChildView(view: WebContentsView): void {
    if (!(view instanceof View)) throw new TypeError('Only views of this engine can be added');
    // Adding a child again moves it to the end, which is the top. A new array leaves lists given
    // out by `children` unchanged.
    this.#children = [...this.#children.filter((child) => child !== view), view];
    this.place();
  }

  removeChildView(view: WebContentsView): void {
    if (!this.#children.includes(view as View)) return;
    // Tests can ask for a removal that fails, either loudly or without a word.
    if (this.#settings.removeChildView === 'throws') throw new Error('The view could not be removed');
    if (this.#settings.removeChildView === 'leaves the child') return;
    this.#children = this.#children.filter((child) => child !== view);
    // Needed here, because `place` reaches only the children still in the list.
    (view as View).setLevel(null);
    this.place();
  }

  place(): void {
    const base = this.#base();
    this.#children.forEach((child, index) => {
      // With a base of 2000 the children get 2001, 2002 and so on; a base of null takes them all
      // out.
      child.setLevel(base === null ? null : base + index + 1);
    });
  }
}
