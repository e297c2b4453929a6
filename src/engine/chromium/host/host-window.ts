import type { Protocol } from 'devtools-protocol';
import type { Display, Rectangle } from '../../contract.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { callText } from '../protocol/page-script.js';
import type { Host } from './host.js';
import { watchActivity, watchWindow } from './host-window.page.js';

type Screen = Protocol.Emulation.ScreenInfo;

export const OFF_SCREEN = -4000;
/** A move or a resize has ended when nothing has changed for this long, in milliseconds. */
const QUIET = 250;
/** So many looks at a window that does not change mean that nobody manages windows here. */
const PATIENCE = 4;
/** How often the page looks where its window stands, in milliseconds. */
const LOOK_EVERY = 300;
/** So long after a change it is certain which program the person uses, in milliseconds. */
const SETTLING = 100;
const BINDING = 'quorWindowReport';
/** A page that is zoomed knows its size only so well, in pixels. */
const ROUGH = 2;
/** No window of Chromium's gets narrower, whatever is asked. What was to be narrower lies in the middle of it. */
const LEAST_WIDTH = 500;

export type WindowMode = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

/** Where the window really is; the size is that of the content. */
export interface WindowFacts {
  bounds: Rectangle;
  mode: WindowMode;
  /** False for what came of the shell's own command. */
  byUser: boolean;
}

export interface HostWindowParts {
  root: ProtocolSession;
  host: Host;
  /** Without a screen: the window is where it is told to be, and nobody moves it. */
  isHeadless: boolean;
  /** Called when the screens are first known, and when they may have changed. */
  setDisplays(displays: Display[]): void;
}

/**
 * Chromium's real window. A hidden one stands off the screen, where its pages go on painting. Window managers that keep
 * windows in sight leave no other way than to minimise.
 */
export class HostWindow {
  /** At each step of a change that the user makes. */
  onResize: (size: WindowSize) => void = () => {};
  onSettled: (facts: WindowFacts) => void = () => {};
  onMinimized: (isMinimized: boolean) => void = () => {};
  /** The wheel or Chromium's menu has zoomed the page that holds all views, and the views with it. */
  onZoomed: () => void = () => {};
  isZoomed = false;
  /** Whether it really is an icon, and not off the screen. */
  isMinimized = false;
  /** False while the person uses another program. */
  isActive = true;
  onActivity: () => void = () => {};
  /** The user wants to close the window, which stays until the shell has agreed. */
  onClose: () => void = () => {};
  readonly #parts: HostWindowParts;
  readonly #id: number;
  /** What Chromium's own title bar and borders take. */
  readonly #frame: { width: number; height: number };
  /** Whether a hidden window can stand off the screen. */
  readonly #canLeave: boolean;
  /** Without a window manager nobody maximises or minimises a window; it can only be put in the same place. */
  #hasManager: boolean;
  #mode: WindowMode = 'normal';
  /** What it really was when it last stood still. */
  #lastMode: WindowMode = 'normal';
  #wanted: { bounds: Rectangle; mode: WindowMode; visible: boolean } | null = null;
  #wasShown = false;
  #changes = 0;
  /** False while the shell's own command takes effect. */
  #byUser = true;
  /** How often the window was found not to have become what it was told to. */
  #refusals = 0;
  #timer: NodeJS.Timeout | undefined;

  private constructor(parts: HostWindowParts, id: number, bounds: Protocol.Browser.Bounds, size: WindowSize) {
    this.#parts = parts;
    this.#id = id;
    this.#frame = { width: (bounds.width ?? 0) - size.width, height: (bounds.height ?? 0) - size.height };
    this.#canLeave = parts.isHeadless || (bounds.left ?? 0) <= OFF_SCREEN / 2;
    this.#hasManager = !parts.isHeadless;
  }

  static async open(parts: HostWindowParts): Promise<HostWindow> {
    const { windowId, bounds, size, screens } = await read(parts);
    const window = new HostWindow(parts, windowId, bounds, size);
    window.isZoomed = size.zoom !== 1;
    window.#setDisplays(screens);
    if (!parts.isHeadless) window.#watch();
    return window;
  }

  place(bounds: Rectangle, mode: WindowMode, visible: boolean): void {
    this.#wanted = { bounds, mode, visible };
    // Chromium moves no window that is an icon.
    if (visible && mode === 'minimized' && this.#mode === mode) return;
    this.#byUser = false;
    this.#wasShown ||= visible;
    this.#carryOut();
    this.#changed();
  }

  /** Brings the window before those of other programs. */
  activate(): void {
    if (!this.#parts.isHeadless) this.#parts.host.session.post('Page.bringToFront');
  }

  /** What comes of a change is told once it has settled. */
  #changed(): void {
    if (this.#parts.isHeadless) return;
    this.#changes += 1;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      this.#settle().catch(() => {
        // The window has gone, which its pages tell.
      });
    }, QUIET);
    this.#timer.unref();
  }

  #watch(): void {
    const { session } = this.#parts.host;
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== BINDING) return;
      const { isActive, isHidden, isZoomed, ...size } = JSON.parse(payload) as WindowSize & Record<string, boolean>;
      if (isActive !== undefined) {
        this.isActive = isActive;
        this.onActivity();
        return;
      }
      if (isHidden) this.#minimized(true);
      else if (isZoomed) this.#zoomed();
      else if (this.#byUser && this.#wanted?.visible) this.onResize(size);
      this.#changed();
    });
    session.on('Page.javascriptDialogOpening', () => {
      session.post('Page.handleJavaScriptDialog', { accept: false });
      this.onClose();
    });
    session.post('Runtime.addBinding', { name: BINDING });
    // A page that nobody has used may not ask before it leaves.
    session.post('Runtime.evaluate', {
      expression: callText(watchWindow, BINDING, LOOK_EVERY),
      userGesture: true,
    });
    session.post('Runtime.evaluate', { expression: callText(watchActivity, BINDING, SETTLING) });
  }

  #zoomed(): void {
    this.isZoomed = true;
    this.onZoomed();
    // Whoever asks for the size tells the page its scale.
    read(this.#parts).catch(() => {
      // The window has gone, which its pages tell.
    });
  }

  #minimized(isMinimized: boolean): void {
    if (this.isMinimized === isMinimized) return;
    this.isMinimized = isMinimized;
    this.onMinimized(isMinimized);
  }

  #carryOut(): void {
    const { bounds, mode, visible } = this.#wanted!;
    if (visible && mode !== 'minimized') this.#show(bounds, mode);
    else if (!this.#hasManager || (!visible && this.#canLeave)) {
      this.#setMode('normal');
      this.#setBounds({ ...bounds, x: OFF_SCREEN });
    } else if (this.#wasShown) this.#setMode('minimized');
    // A new window has to paint before it is shown, so here it is seen a moment too early.
    else this.#show(bounds, mode === 'minimized' ? 'normal' : mode);
  }

  #show(bounds: Rectangle, mode: WindowMode): void {
    const { isHeadless } = this.#parts;
    if (mode !== 'normal' && this.#hasManager) {
      this.#setMode(mode);
      return;
    }
    this.#setMode('normal');
    this.#setBounds(bounds, mode === 'normal' || isHeadless);
    if (mode === 'fullscreen' && !isHeadless) this.#setMode(mode);
  }

  #setMode(mode: WindowMode): void {
    // The user may have maximised it a moment ago.
    if (this.#mode === mode && mode !== 'normal') return;
    // From one of the other modes to the next the way leads over this one.
    if (this.#mode !== 'normal' && mode !== 'normal') this.#post({ windowState: 'normal' });
    this.#mode = mode;
    this.#minimized(mode === 'minimized');
    this.#post({ windowState: mode });
  }

  #setBounds(bounds: Rectangle, withFrame = true): void {
    const frame = withFrame ? this.#frame : { width: 0, height: 0 };
    const margin = this.#marginOf(bounds);
    this.#post({
      left: bounds.x - margin,
      top: bounds.y,
      width: bounds.width + 2 * margin + frame.width,
      height: bounds.height + frame.height,
    });
  }

  /** What the window is wider on either side than it was to be. */
  #marginOf({ width }: WindowSize): number {
    return this.#parts.isHeadless ? 0 : Math.max(0, Math.ceil((LEAST_WIDTH - width) / 2));
  }

  #setDisplays(screens: Screen[]): void {
    if (!screens.length) return;
    this.#parts.setDisplays(screens.toSorted(primaryFirst).map((screen) => displayOf(screen, this.#frame)));
  }

  #post(bounds: Protocol.Browser.Bounds): void {
    this.#parts.root.post('Browser.setWindowBounds', { windowId: this.#id, bounds });
  }

  async #settle(): Promise<void> {
    const change = this.#changes;
    const { bounds, size: rough, screens } = await read(this.#parts);
    this.#setDisplays(screens);
    this.isZoomed = rough.zoom !== 1;
    if (change !== this.#changes) return;
    const mode = bounds.windowState ?? 'normal';
    const exact = (whole = 0, frame: number, about: number) =>
      Math.abs(whole - frame - about) <= ROUGH ? whole - frame : about;
    const size = {
      width: exact(bounds.width, this.#frame.width, rough.width),
      height: exact(bounds.height, this.#frame.height, rough.height),
    };
    const wanted = this.#wanted;
    if (!this.#byUser && this.#hasManager && this.#mode !== 'normal' && mode === 'normal') {
      this.#refusals += 1;
      if (this.#refusals === PATIENCE) {
        this.#hasManager = false;
        this.#mode = 'normal';
        this.#carryOut();
      }
      this.#changed();
      return;
    }
    this.#refusals = 0;
    // No window becomes something by itself that it neither was nor was told to be.
    const byUser = this.#byUser || (mode !== this.#mode && mode !== this.#lastMode);
    this.#byUser = true;
    this.#lastMode = mode;
    this.#mode = mode;
    this.#minimized(mode === 'minimized');
    // Pages that go on painting are not told when they can be seen again.
    if (this.isMinimized) this.#changed();
    const isOut = (bounds.left ?? 0) <= OFF_SCREEN / 2;
    // Where a window stands that is not to be seen says nothing.
    if (isOut || !wanted?.visible || !this.#hasManager) return;
    const margin = this.#marginOf(wanted.bounds);
    const isWidened = mode === 'normal' && size.width === wanted.bounds.width + 2 * margin;
    const inner = { x: (bounds.left ?? 0) + (isWidened ? margin : 0), y: bounds.top ?? 0, ...size };
    if (isWidened) inner.width = wanted.bounds.width;
    this.onSettled({ bounds: inner, mode, byUser });
  }
}

export interface WindowSize {
  width: number;
  height: number;
}

async function read({ root, host, isHeadless }: HostWindowParts) {
  const [window, found] = await Promise.all([
    root.send('Browser.getWindowForTarget', { targetId: host.targetId }),
    isHeadless ? null : host.session.send('Emulation.getScreenInfos'),
  ]);
  const screens = found?.screenInfos ?? [];
  const size = (await host.ask('size', screenOf(window.bounds, screens)?.devicePixelRatio)) as WindowSize & {
    zoom: number;
  };
  return { ...window, size, screens };
}

/** Where the middle of a window is; those off every screen go by the first one. */
function screenOf({ left = 0, top = 0, width = 0, height = 0 }: Protocol.Browser.Bounds, screens: Screen[]) {
  const [x, y] = [left + width / 2, top + height / 2];
  const isOn = (screen: Screen) =>
    x >= screen.left && x < screen.left + screen.width && y >= screen.top && y < screen.top + screen.height;
  return screens.find(isOn) ?? screens.toSorted(primaryFirst)[0];
}

function primaryFirst(a: Screen, b: Screen): number {
  return Number(b.isPrimary) - Number(a.isPrimary);
}

/** Bounds are those of a window's content, so the work area has room for its frame. */
function displayOf(screen: Screen, frame: WindowSize): Display {
  return {
    id: Number(screen.id),
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: {
      x: screen.availLeft,
      y: screen.availTop,
      width: screen.availWidth - frame.width,
      height: screen.availHeight - frame.height,
    },
    scaleFactor: screen.devicePixelRatio,
  };
}

/**
 * Pages in a minimised window stop painting, and pictures of them would never come, unless they and the page that holds
 * them all believe to have the focus.
 */
export function paintUnseen(session: ProtocolSession, on: boolean): void {
  session.post('Emulation.setFocusEmulationEnabled', { enabled: on });
}
