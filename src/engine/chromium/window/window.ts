/*
 * Plays the application's windows on Chromium's one real window. The primary window passes its
 * state on to the real one; the others are only pages laid at their own level in the same place.
 * Changes asked for by the shell set the fields first and then go through `#apply`, while reports
 * from the platform come back through `#settled`, which updates the same fields and emits what has
 * changed. `#settledAt` links the two, so that a report that matches the request causes no further
 * move or resize event.
 */
import type {
  BrowserWindow,
  BrowserWindowOptions,
  Display,
  LoadOptions,
  Rectangle,
  TestSettings,
  WindowEvents,
} from '../../contract.js';
import type { Browser } from '../browser.js';
import { displayMatching } from '../desktop/screen.js';
import type { WindowFacts } from '../host/host-window.js';
import { Page } from '../page/page.js';
import { createCancellableEvent, createEvent, TypedEmitter } from '../protocol/emitter.js';
import { Content } from './view.js';

/** Room for a window's views between its own page and the next window's. */
const LEVELS_PER_WINDOW = 1000;
const DEFAULT_SIZE = { width: 800, height: 600 };

export interface WindowParts {
  browser(): Browser;
  settings: TestSettings;
  record(name: string, ...args: unknown[]): void;
  /** All open windows, oldest first. */
  windows: Set<Window>;
  /**
   * Called last in `destroy`, when the window has left the set and its `closed` event is out.
   */
  closed(): void;
}

/**
 * Chromium gets one real window, which the first window of the shell fills. Others lie in the same place: a window that
 * is never shown needs no place of its own, and one that is shown covers those before it.
 */
export class Window extends TypedEmitter<WindowEvents> implements BrowserWindow {
  readonly id: number;
  readonly webContents: Page;
  readonly contentView: Content;
  readonly #parts: WindowParts;
  readonly #isPrimary: boolean;
  #destroyed = false;
  #visible = false;
  #minimized = false;
  #maximized = false;
  #fullScreen = false;
  /** As the last event has told it. */
  #wasFocused = false;
  /**
   * Read only when the user maximizes the window, which is then undone.
   */
  #resizable = true;
  /** What was asked of the window while it was an icon, and is carried out when it comes back. */
  #isDue = false;
  /**
   * The present bounds, whatever the mode.
   */
  #bounds: Rectangle;
  /**
   * The bounds to return to from maximized or full screen; they are left alone in those modes.
   */
  #normal: Rectangle;
  /** Where the window stood when it last stood still. */
  #settledAt: Rectangle;
  #minimum = { width: 0, height: 0 };
  #maximum = { width: Number.POSITIVE_INFINITY, height: Number.POSITIVE_INFINITY };

  constructor(parts: WindowParts, options: BrowserWindowOptions) {
    super();
    this.#parts = parts;
    const browser = parts.browser();
    this.id = browser.nextId();
    // Decided among the open windows, so once the primary is destroyed the next window created
    // takes over the real one.
    this.#isPrimary = ![...parts.windows].some((window) => window.#isPrimary);
    this.#minimum = { width: options.minWidth ?? 0, height: options.minHeight ?? 0 };
    // The limits come after the placing, so a minimum width of 2000 holds even on a display 1920
    // wide. The minimum must be set before this line.
    this.#bounds = this.#clamp(placeOf(options, parts.settings.displays));
    this.#normal = this.#bounds;
    this.#settledAt = this.#bounds;
    this.webContents = new Page(browser, options.webPreferences ?? {});
    // Read anew at each placing, so the views follow their window's page.
    this.contentView = new Content(parts.settings, () => this.webContents.surface.level);
    const { surface } = this.webContents;
    surface.fills = this.#isPrimary;
    surface.bounds = { x: 0, y: 0, width: this.#bounds.width, height: this.#bounds.height };
    // The first window's page is painted while the window is hidden, so that it can be shown complete.
    surface.level = this.#isPrimary ? 0 : null;
    this.webContents.restyle();
    if (options.backgroundColor) this.setBackgroundColor(options.backgroundColor);
    if (options.title) this.setTitle(options.title);
    for (const name of ['frame', 'titleBarStyle', 'titleBarOverlay', 'trafficLightPosition', 'vibrancy'] as const) {
      if (options[name] !== undefined) parts.record(`BrowserWindow.${name}`, options[name]);
    }
    this.webContents.onFirstPaint(() => {
      if (!this.#destroyed) this.emit('ready-to-show', createEvent());
    });
    // The page's end and the window's lead to each other; the check at the top of `destroy` stops
    // the circle.
    this.webContents.once('destroyed', () => this.destroy());
    this.webContents.onClose = () => this.close();
    parts.windows.add(this);
    if (this.#isPrimary) {
      // Reports about the real window concern the primary alone.
      browser.window.onResize = (size) => this.#resizing(size);
      browser.window.onSettled = (facts) => this.#settled(facts);
      browser.window.onActivity = () => this.#tellFocus();
      // `#visible` is still false here, so the real window gets its bounds before it is shown.
      this.#apply();
    }
    if (options.show !== false) this.show();
  }

  isDestroyed(): boolean {
    return this.#destroyed;
  }

  isVisible(): boolean {
    return this.#visible && !this.#minimized;
  }

  isMinimized(): boolean {
    return this.#minimized;
  }

  isMaximized(): boolean {
    return this.#maximized;
  }

  isFullScreen(): boolean {
    return this.#fullScreen;
  }

  isFocused(): boolean {
    return this.isVisible() && this.#parts.browser().window.isActive;
  }

  show(): void {
    // A set keeps the order of insertion, so this makes the window the last one.
    this.#parts.windows.delete(this);
    this.#parts.windows.add(this);
    // The primary's page keeps its level from the constructor; the real window is shown and hidden
    // instead.
    if (!this.#isPrimary) {
      this.webContents.surface.level = this.#parts.windows.size * LEVELS_PER_WINDOW;
      this.webContents.restyle();
      this.contentView.place();
    }
    // Showing a visible window again tells no `show` event, but still brings it the focus.
    const wasVisible = this.#visible;
    this.#visible = true;
    this.#apply();
    if (!wasVisible) this.emit('show', createEvent());
    this.focus();
  }

  hide(): void {
    if (!this.#visible) return;
    this.#visible = false;
    if (!this.#isPrimary) {
      this.webContents.surface.level = null;
      this.webContents.restyle();
      // The page's level is null by now, which takes the views out along with it.
      this.contentView.place();
    }
    this.#apply();
    this.emit('hide', createEvent());
  }

  focus(): void {
    // Only the primary can activate the real window; the page gets its focus in either case.
    if (this.#isPrimary && this.isVisible()) this.#parts.browser().window.activate();
    this.webContents.focus();
  }

  minimize(): void {
    if (this.#minimized) return;
    this.#minimized = true;
    this.#apply();
    this.emit('minimize', createEvent());
  }

  restore(): void {
    if (!this.#minimized) return;
    this.#minimized = false;
    // Restoring also shows a window that was hidden, without a `show` event.
    this.#visible = true;
    this.#apply();
    this.emit('restore', createEvent());
  }

  maximize(): void {
    if (this.#maximized) return;
    this.#maximized = true;
    // `#normal` stays as it was, so that `unmaximize` can go back to it.
    this.#bounds = this.#display.workArea;
    this.#apply();
    this.emit('maximize', createEvent());
  }

  unmaximize(): void {
    if (!this.#maximized) return;
    this.#maximized = false;
    this.#bounds = this.#normal;
    this.#apply();
    this.emit('unmaximize', createEvent());
  }

  setFullScreen(on: boolean): void {
    if (this.#fullScreen === on) return;
    // Sent before anything changes: a listener still sees the old mode here and the new one in the
    // event at the end.
    this.emit(on ? 'will-enter-full-screen' : 'will-leave-full-screen', createEvent());
    const { bounds, workArea } = this.#display;
    this.#fullScreen = on;
    // A window that was maximized before full screen returns to the work area, not to its normal
    // bounds.
    this.#bounds = on ? bounds : this.#maximized ? workArea : this.#normal;
    this.#apply();
    this.emit(on ? 'enter-full-screen' : 'leave-full-screen', createEvent());
  }

  close(): void {
    if (this.#destroyed) return;
    const event = createCancellableEvent();
    this.emit('close', event);
    // A listener can keep the window open by preventing the event; `destroy` asks nobody.
    if (!event.defaultPrevented) this.destroy();
  }

  destroy(): void {
    if (this.#destroyed) return;
    // Set first, since destroying the page calls this method again.
    this.#destroyed = true;
    this.#visible = false;
    this.#parts.windows.delete(this);
    this.webContents.destroy();
    // The real window is not closed, only placed as hidden, because `#visible` is now false.
    if (this.#isPrimary) this.#apply();
    this.emit('closed', createEvent());
    this.#parts.closed();
  }

  loadURL(url: string, options?: LoadOptions): Promise<void> {
    return this.webContents.loadURL(url, options);
  }

  setTitle(title: string): void {
    if (this.#isPrimary) this.#parts.browser().host.order({ order: 'title', title });
  }

  getBounds(): Rectangle {
    return { ...this.#bounds };
  }

  getNormalBounds(): Rectangle {
    return { ...this.#normal };
  }

  getContentSize(): [number, number] {
    return [this.#bounds.width, this.#bounds.height];
  }

  setBounds(bounds: Partial<Rectangle>): void {
    if (this.#parts.settings.ignoreResizes) return;
    // Missing fields keep their present values. With a minimum width of 400, a request for 300
    // gives 400.
    this.#bounds = this.#clamp({ ...this.#bounds, ...bounds });
    if (!this.#maximized && !this.#fullScreen) this.#normal = this.#bounds;
    this.#apply();
    this.emit('resize', createEvent());
  }

  setMinimumSize(width: number, height: number): void {
    // Takes effect the next time bounds are limited; the present size stays.
    this.#minimum = { width, height };
  }

  setMaximumSize(width: number, height: number): void {
    // 0 means no limit.
    this.#maximum = { width: width || Number.POSITIVE_INFINITY, height: height || Number.POSITIVE_INFINITY };
  }

  setBackgroundColor(color: string): void {
    this.webContents.setBackgroundColor(color);
    // Behind the window's page there is nothing that could shine through.
    const opaque = /^#(?:[0-9a-f]{2})?([0-9a-f]{6})$/i.exec(color)?.[1];
    // `#80112233` carries its alpha in front and is ordered as `#112233`. A colour with alpha
    // `00`, or in any other notation, goes to the page only.
    if (this.#isPrimary && opaque && !/^#00[0-9a-f]{6}$/i.test(color)) {
      this.#parts.browser().host.order({ order: 'background', color: `#${opaque}` });
    }
  }

  setResizable(on: boolean): void {
    this.#resizable = on;
    this.#parts.record('BrowserWindow.setResizable', on);
  }

  setVibrancy(type: string | null): void {
    this.#parts.record('BrowserWindow.setVibrancy', type);
  }

  setHasShadow(on: boolean): void {
    this.#parts.record('BrowserWindow.setHasShadow', on);
  }

  setFullScreenable(on: boolean): void {
    this.#parts.record('BrowserWindow.setFullScreenable', on);
  }

  setAspectRatio(ratio: number): void {
    this.#parts.record('BrowserWindow.setAspectRatio', ratio);
  }

  setWindowButtonVisibility(on: boolean): void {
    this.#parts.record('BrowserWindow.setWindowButtonVisibility', on);
  }

  setWindowButtonPosition(position: { x: number; y: number } | null): void {
    this.#parts.record('BrowserWindow.setWindowButtonPosition', position);
  }

  getWindowButtonPosition(): null {
    return null;
  }

  setTitleBarOverlay(options: Record<string, unknown>): void {
    this.#parts.record('BrowserWindow.setTitleBarOverlay', options);
  }

  #clamp({ x, y, width, height }: Rectangle): Rectangle {
    // The maximum is applied last and wins if the two conflict: a least of 500 and a most of 400
    // give 400.
    const limit = (size: number, least: number, most: number) => Math.round(Math.min(Math.max(size, least), most));
    return {
      x: Math.round(x),
      y: Math.round(y),
      width: limit(width, this.#minimum.width, this.#maximum.width),
      height: limit(height, this.#minimum.height, this.#maximum.height),
    };
  }

  get #display(): Display {
    // Looked up by the normal bounds, so the display does not depend on the mode the window is in.
    return displayMatching(this.#parts.settings.displays, this.#normal);
  }

  /** Brings Chromium's real window in line with what is said of this one. */
  #apply(): void {
    // The other windows lie at the corner of the real one, so only their size counts, never their
    // position.
    if (!this.#isPrimary) {
      this.webContents.surface.bounds = { x: 0, y: 0, width: this.#bounds.width, height: this.#bounds.height };
      if (!this.#destroyed) this.webContents.restyle();
      return;
    }
    // What is asked for now is what the next report is compared with.
    this.#settledAt = this.#bounds;
    // Whatever changes while the window is an icon must be placed again once it comes back, which
    // `#settled` does.
    this.#isDue = this.#minimized;
    const mode = this.#fullScreen ? 'fullscreen' : this.#maximized ? 'maximized' : 'normal';
    this.#parts.browser().window.place(this.#bounds, this.#minimized ? 'minimized' : mode, this.#visible);
    // After the event of the change that it comes of.
    queueMicrotask(() => this.#tellFocus());
  }

  #tellFocus(): void {
    // Compares with what was last told, so it can be called after any change without repeating an
    // event.
    if (this.#destroyed || this.isFocused() === this.#wasFocused) return;
    this.#wasFocused = !this.#wasFocused;
    this.emit(this.#wasFocused ? 'focus' : 'blur', createEvent());
  }

  #resizing(size: { width: number; height: number }): void {
    // `#settledAt` is left alone while the size is changing, so that the final report can still
    // see the whole difference.
    this.#bounds = { ...this.#bounds, ...size };
    this.emit('resize', createEvent());
  }

  /** The user has done something to the window, or the platform has not done quite what the shell asked for. */
  #settled({ bounds, mode, byUser }: WindowFacts): void {
    // The old state is kept because the fields are overwritten before the events are chosen.
    const before = this.#settledAt;
    const wasMinimized = this.#minimized;
    const wasMaximized = this.#maximized;
    const wasFullScreen = this.#fullScreen;
    this.#minimized = mode === 'minimized';
    if (wasMinimized !== this.#minimized) {
      this.emit(this.#minimized ? 'minimize' : 'restore', createEvent());
      this.#tellFocus();
    }
    // What it is under the icon shows when it comes back.
    if (this.#minimized) return;
    // Here the shell's state wins over the report: something is still due from the time as an
    // icon, or the user has maximized a window that can't be resized.
    if (this.#isDue || (byUser && mode === 'maximized' && !this.#resizable)) {
      this.#apply();
      return;
    }
    this.#bounds = bounds;
    this.#settledAt = bounds;
    this.#fullScreen = mode === 'fullscreen';
    // In full screen the earlier value is kept, so it is known what to return to.
    if (!this.#fullScreen) this.#maximized = mode === 'maximized';
    if (mode === 'normal') this.#normal = bounds;
    if (wasFullScreen !== this.#fullScreen) {
      this.emit(this.#fullScreen ? 'enter-full-screen' : 'leave-full-screen', createEvent());
    }
    if (wasMaximized !== this.#maximized) this.emit(this.#maximized ? 'maximize' : 'unmaximize', createEvent());
    // A change of mode has had its own event, so moves and resizes are told only from one normal
    // state to another.
    if (mode !== 'normal' || wasMaximized || wasFullScreen) return;
    // Pulling the left edge changes both width and `x`, and so tells both events.
    if (before.width !== bounds.width || before.height !== bounds.height) this.emit('resized', createEvent());
    if (before.x !== bounds.x || before.y !== bounds.y) this.emit('moved', createEvent());
    // What the platform makes of the shell's own wish is its last word.
    if (!byUser) return;
    // A user who drags the window to 300 with a minimum of 400 gets it set back to 400, with one
    // more `resize` event.
    const allowed = this.#clamp(bounds);
    if (allowed.width !== bounds.width || allowed.height !== bounds.height) this.setBounds(allowed);
  }
}

/** A new window lies on one display as a whole, in the middle unless it has a place. */
function placeOf(options: BrowserWindowOptions, displays: readonly Display[]): Rectangle {
  const { x, y, width = DEFAULT_SIZE.width, height = DEFAULT_SIZE.height } = options;
  // A missing coordinate counts as 0 only for finding the display.
  const { workArea } = displayMatching(displays, { x: x ?? 0, y: y ?? 0, width, height });
  const size = { width: Math.min(width, workArea.width), height: Math.min(height, workArea.height) };
  // On a work area of 1920 by 1080 at the origin, the default size lands at 560, 240: half of what
  // 800 and 600 leave over. A given coordinate is used as it is.
  return {
    x: x ?? workArea.x + (workArea.width - size.width) / 2,
    y: y ?? workArea.y + (workArea.height - size.height) / 2,
    ...size,
  };
}
