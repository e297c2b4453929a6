import type { ProfileResult } from '../../bridge/index.js';
import type { BrowserWindow, Rectangle, Screen } from '../../engine/contract.js';
import {
  defaultWorkspaceBounds,
  isWorkspaceSize,
  LOGIN_CARD_WINDOW_MIN_SIZE,
  loginCardBounds,
  restoredWorkspaceBounds,
  WORKSPACE_MIN_SIZE,
} from './geometry.js';
import type { ProfileStore } from './profile-store.js';
import { TRANSPARENT, UNDER_WINDOW, WINDOW_BACKGROUND } from './window-options.js';

const GEOMETRY_WRITE_DELAY_MS = 250;
const NO_MAXIMUM = 100_000;

export interface WindowProfilesOptions {
  getWindow(): BrowserWindow | null;
  screen: Screen;
  store: ProfileStore;
  /** Takes the visited pages and what lies over them out of the window. */
  hideBrowser(): void;
  platform?: NodeJS.Platform;
}

/** Switches the main window between the small locked login card and the workspace, and remembers the latter's place. */
export class WindowProfiles {
  readonly #options: WindowProfilesOptions;
  readonly #isMac: boolean;
  #loginCardWindowMode = false;
  #previousWorkspace: { bounds: Rectangle; fullscreen: boolean; maximized: boolean } | null = null;
  #writeTimer: NodeJS.Timeout | undefined;

  constructor(options: WindowProfilesOptions) {
    this.#options = options;
    this.#isMac = (options.platform ?? process.platform) === 'darwin';
  }

  /** For each new window: it starts with the mode off, whatever the last one ended with. */
  reset(): void {
    this.#loginCardWindowMode = false;
  }

  setProfile(profile: unknown): ProfileResult {
    if (profile !== 'login' && profile !== 'workspace') return { ok: false, enabled: this.#loginCardWindowMode };
    return this.setLoginCardWindowMode(profile === 'login');
  }

  /**
   * `ok` tells whether the platform really applied the bounds. The mode stays as asked either way, and asking again
   * repeats the whole switch, since a window that ignored a resize does not count as switched.
   */
  setLoginCardWindowMode(enabled: boolean): ProfileResult {
    const window = this.#window();
    if (!window) return { ok: false, enabled: this.#loginCardWindowMode };
    const fits = enabled ? this.#hasCardSize : isWorkspaceSize;
    const bounds = window.getBounds();
    if (enabled !== this.#loginCardWindowMode || !fits(bounds)) {
      if (enabled) this.#enterCard(window);
      else this.#enterWorkspace(window);
    }
    const applied = window.getBounds();
    return { ok: fits(applied), enabled, bounds: applied };
  }

  readonly scheduleWorkspaceWindowStatePersist = (): void => {
    clearTimeout(this.#writeTimer);
    this.#writeTimer = setTimeout(() => this.persistWorkspaceWindowState(), GEOMETRY_WRITE_DELAY_MS);
    this.#writeTimer.unref();
  };

  /** Writes at once, pending or not. */
  flushWorkspaceWindowState(): void {
    clearTimeout(this.#writeTimer);
    this.persistWorkspaceWindowState();
  }

  persistWorkspaceWindowState(): void {
    const window = this.#window();
    if (!window || window.isMinimized() || this.#loginCardWindowMode) return;
    const bounds = window.getNormalBounds();
    if (isWorkspaceSize(bounds)) this.#options.store.writeWorkspaceWindowState(bounds, window.isMaximized());
  }

  #enterCard(window: BrowserWindow): void {
    this.persistWorkspaceWindowState();
    this.#options.store.persistWindowProfile('login');
    const maximized = window.isMaximized();
    const fullscreen = window.isFullScreen();
    this.#previousWorkspace = {
      bounds: maximized || window.isMinimized() ? window.getNormalBounds() : window.getBounds(),
      fullscreen,
      maximized,
    };
    this.#loginCardWindowMode = true;
    this.#options.hideBrowser();
    if (fullscreen) window.setFullScreen(false);
    if (maximized) window.unmaximize();
    this.#lockCard(window);
  }

  #lockCard(window: BrowserWindow): void {
    const bounds = loginCardBounds(this.#workArea(window));
    if (this.#isMac) {
      window.setBackgroundColor(TRANSPARENT);
      window.setVibrancy?.(null);
      window.setHasShadow(false);
      window.setFullScreenable(false);
    }
    window.setResizable(true);
    window.setMinimumSize(LOGIN_CARD_WINDOW_MIN_SIZE.width, LOGIN_CARD_WINDOW_MIN_SIZE.height);
    this.#setBounds(window, bounds);
    window.setMinimumSize(bounds.width, bounds.height);
    window.setMaximumSize(bounds.width, bounds.height);
    window.setResizable(false);
    if (this.#isMac) window.setWindowButtonVisibility?.(false);
  }

  #enterWorkspace(window: BrowserWindow): void {
    const { store, screen } = this.#options;
    this.#loginCardWindowMode = false;
    store.persistWindowProfile('workspace');
    // Windows changes neither limits nor bounds of a window that can't be resized.
    window.setResizable(true);
    window.setMaximumSize(NO_MAXIMUM, NO_MAXIMUM);
    window.setMinimumSize(WORKSPACE_MIN_SIZE.width, WORKSPACE_MIN_SIZE.height);

    const previous = this.#previousWorkspace;
    this.#previousWorkspace = null;
    const saved = store.readWorkspaceWindowState();
    // A window born as the card remembers the card's own bounds.
    const returns = previous !== null && isWorkspaceSize(previous.bounds);
    const bounds = returns ? previous.bounds : restoredWorkspaceBounds(saved, screen.getAllDisplays());
    this.#setBounds(window, bounds ?? defaultWorkspaceBounds(this.#workArea(window)));

    if (this.#isMac) {
      window.setBackgroundColor(TRANSPARENT);
      window.setVibrancy?.(UNDER_WINDOW);
      window.setWindowButtonVisibility?.(true);
      window.setFullScreenable(true);
    } else {
      window.setBackgroundColor(WINDOW_BACKGROUND);
    }
    window.setHasShadow(true);
    window.setAspectRatio(0);
    if (previous?.fullscreen) window.setFullScreen(true);
    else if (previous?.maximized || (!returns && saved?.isMaximized)) window.maximize();
  }

  readonly #hasCardSize = (bounds: Rectangle): boolean => {
    const window = this.#window();
    if (!window) return false;
    const card = loginCardBounds(this.#workArea(window));
    return bounds.width === card.width && bounds.height === card.height;
  };

  /** Only macOS animates; elsewhere the bounds are in place when the call returns. */
  #setBounds(window: BrowserWindow, bounds: Partial<Rectangle>): void {
    window.setBounds(bounds, this.#isMac);
  }

  #workArea(window: BrowserWindow): Rectangle {
    return this.#options.screen.getDisplayMatching(window.getBounds()).workArea;
  }

  #window(): BrowserWindow | null {
    const window = this.#options.getWindow();
    return window && !window.isDestroyed() ? window : null;
  }
}
