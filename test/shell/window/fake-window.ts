/*
 * Stands in for a platform window and its page, so that window code can be tested without an
 * engine. State is held in plain fields that a test may set or read, and what the code does is
 * noted in lists such as `calls`, `sent` and `scripts`. A test emits events through `raise` and
 * `press`, whose results show whether a listener cancelled them.
 */
import { EventEmitter } from 'node:events';
import type { BrowserWindow, KeyInput, Rectangle } from '../../../src/engine/contract.js';
import { cancellable } from '../fake-engine.js';

/** A window that keeps to its limits, as a platform would, and notes what was done to it. */
export class FakeWindow extends EventEmitter {
  readonly calls: unknown[][] = [];
  readonly webContents = new FakePage();
  readonly contentView = { name: 'content' };
  bounds: Rectangle;
  maximized = false;
  fullScreen = false;
  minimized = false;
  destroyed = false;
  ignoresResizes = false;
  #limits = { minWidth: 0, minHeight: 0, maxWidth: 1e6, maxHeight: 1e6 };
  #resizable = true;

  constructor(bounds: Rectangle) {
    super();
    this.bounds = bounds;
  }

  get asWindow(): BrowserWindow {
    return this as unknown as BrowserWindow;
  }

  raise(name: string) {
    const event = cancellable();
    this.emit(name, event);
    return event;
  }

  isDestroyed = () => this.destroyed;
  isMinimized = () => this.minimized;
  isMaximized = () => this.maximized;
  isFullScreen = () => this.fullScreen;
  /**
   * Maximizing leaves `bounds` alone, so `getNormalBounds` still gives the place to return to
   * while this gives a fixed full area.
   */
  getBounds = () => (this.maximized ? { x: 0, y: 0, width: 1920, height: 1040 } : { ...this.bounds });
  getNormalBounds = () => ({ ...this.bounds });
  /**
   * The call is noted before anything can refuse it, so `calls` shows the attempt even if `bounds`
   * stays. Fields left out of `wanted` keep their value, and the size is then held to the limits:
   * a width of 300 with a minimum of 400 becomes 400. The maximum is applied last and wins if the
   * two conflict.
   */
  setBounds = (wanted: Partial<Rectangle>, animate?: boolean) => {
    this.calls.push(['setBounds', wanted, animate]);
    if (this.ignoresResizes) return;
    const next = { ...this.bounds, ...wanted };
    const { minWidth, minHeight, maxWidth, maxHeight } = this.#limits;
    if (!this.#resizable) return;
    this.bounds = {
      ...next,
      width: Math.min(maxWidth, Math.max(minWidth, next.width)),
      height: Math.min(maxHeight, Math.max(minHeight, next.height)),
    };
  };
  /**
   * Limits do not change while the window is not resizable, and nothing tells the caller so;
   * `setResizable(true)` has to come first.
   */
  setMinimumSize = (minWidth: number, minHeight: number) => {
    if (this.#resizable) Object.assign(this.#limits, { minWidth, minHeight });
  };
  setMaximumSize = (maxWidth: number, maxHeight: number) => {
    if (this.#resizable) Object.assign(this.#limits, { maxWidth, maxHeight });
  };
  setResizable = (on: boolean) => {
    this.#resizable = on;
  };
  maximize = () => {
    this.maximized = true;
  };
  unmaximize = () => {
    this.maximized = false;
  };
  setFullScreen = (on: boolean) => {
    this.fullScreen = on;
  };
  hide = () => this.calls.push(['hide']);
  setBackgroundColor = () => {};
  setHasShadow = () => {};
  setAspectRatio = () => {};
  setFullScreenable = () => {};
}

export class FakePage extends EventEmitter {
  readonly sent: unknown[][] = [];
  readonly scripts: string[] = [];
  readonly calls: string[] = [];
  zoomLevel = 0;

  isDestroyed = () => false;
  send = (...message: unknown[]) => this.sent.push(message);
  getZoomLevel = () => this.zoomLevel;
  setZoomLevel = (level: number) => {
    this.zoomLevel = level;
  };
  executeJavaScript = async (script: string): Promise<unknown> => {
    this.scripts.push(script);
    return null;
  };
  reload = () => this.calls.push('reload');
  /**
   * Only the latest entry counts, so a `reload` after `openDevTools` makes this false.
   */
  isDevToolsOpened = () => this.calls.at(-1) === 'openDevTools';
  openDevTools = () => this.calls.push('openDevTools');
  closeDevTools = () => this.calls.push('closeDevTools');

  /** Answers whether the key was kept from page and menu. */
  press(key: string, modifiers: Partial<KeyInput> = {}): boolean {
    const event = cancellable();
    const plain = { control: false, meta: false, alt: false, shift: false, isAutoRepeat: false };
    this.emit('before-input-event', event, { type: 'keyDown', key, ...plain, ...modifiers });
    return event.defaultPrevented;
  }
}
