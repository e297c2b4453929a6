import { fileURLToPath } from 'node:url';
import type { SendToPage, WindowState } from '../../bridge/index.js';
import type { BrowserWindow, ContentView, Engine, EngineEvent, ProcessGoneReason } from '../../engine/contract.js';
import { type ContextMenuActions, installContextMenu } from './context-menu.js';
import { restoredWorkspaceBounds, WORKSPACE_WINDOW_SIZE } from './geometry.js';
import { keepAtHome, logPageTrouble, type UiAddress } from './page-guard.js';
import { PageLifeline } from './page-lifeline.js';
import { ProfileStore } from './profile-store.js';
import { WindowProfiles } from './profiles.js';
import { installShortcuts } from './shortcuts.js';
import {
  getAppIconPath,
  mainWindowOptions,
  TITLEBAR_HEIGHT,
  WINDOW_BUTTON_POSITION,
  windowStateOf,
} from './window-options.js';
import { restorePersistedZoomLevel, setAndPersistZoomLevel } from './zoom.js';

const UI_PRELOAD = fileURLToPath(new URL('../../bridge/quor-desktop.preload.cjs', import.meta.url));

/** What the window needs of the browser workbench whose pages lie in it. */
export interface BrowserHost {
  hideAllBrowserViews(reason: 'lifecycle'): unknown;
  hideBrowserScrim(): unknown;
  syncAllSessionBackgroundThrottling(): void;
  hasOperatingBrowserSessions(): boolean;
  releaseBrowserViewsForClosedWindow(contentView: ContentView): void;
  /** Harmless for a window that has been released already. */
  releaseHost(contentView: ContentView): void;
}

export interface MainWindowOptions
  extends Pick<ContextMenuActions, 'openExternalUrl' | 'copyImageFromUrl' | 'saveImageFromUrl' | 'log'> {
  engine: Engine;
  /** The Quor home, which remembers the window's profile and place. */
  home: string;
  /** Where the UI page is, asked for each new window. */
  getUiAddress(): UiAddress;
  host: BrowserHost;
  isAppQuitting(): boolean;
  /** Cancels a close when the page must save first; answers whether it did. */
  holdClose(event: EngineEvent): boolean;
  recordCrash(reason: ProcessGoneReason, exitCode: number): void;
  broadcastBootProgress(): void;
  /** Once for each window, when its page can listen. Answers for its own failures. */
  startBackend(): void;
  platform?: NodeJS.Platform;
}

/** The one window: built hidden, shown at its first frame, and built anew when it is wanted again after a close. */
export class MainWindow {
  readonly profiles: WindowProfiles;
  readonly #options: MainWindowOptions;
  readonly #platform: NodeJS.Platform;
  readonly #store: ProfileStore;
  readonly #lifeline: PageLifeline;
  #window: BrowserWindow | null = null;
  #previewShortcutActive = false;

  constructor(options: MainWindowOptions) {
    const { engine, home, host, log, recordCrash } = options;
    const hideBrowser = () => this.#hideBrowser();
    this.#options = options;
    this.#platform = options.platform ?? process.platform;
    this.#store = new ProfileStore(home);
    this.profiles = new WindowProfiles({
      getWindow: () => this.current,
      screen: engine.screen,
      store: this.#store,
      hideBrowser,
      platform: this.#platform,
    });
    this.#lifeline = new PageLifeline({
      log,
      recordCrash,
      onGone: () => {
        hideBrowser();
        host.syncAllSessionBackgroundThrottling();
      },
    });
  }

  /** Null before the first one and between two; a destroyed window is none. */
  get current(): BrowserWindow | null {
    return this.#window && !this.#window.isDestroyed() ? this.#window : null;
  }

  get state(): WindowState {
    return windowStateOf(this.current, this.#platform);
  }

  readonly send: SendToPage = (channel, ...payload) => {
    const page = this.current?.webContents;
    if (page && !page.isDestroyed()) page.send(channel, ...payload);
  };

  createWindow(): void {
    const { engine, log, openExternalUrl, getUiAddress } = this.#options;
    const isWorkspace = this.#store.readPersistedWindowProfile() === 'workspace';
    const saved = isWorkspace ? this.#store.readWorkspaceWindowState() : null;
    const restored = restoredWorkspaceBounds(saved, engine.screen.getAllDisplays());
    const window = new engine.BrowserWindow(
      mainWindowOptions({
        platform: this.#platform,
        workspace: isWorkspace ? (restored ?? WORKSPACE_WINDOW_SIZE) : null,
        icon: getAppIconPath(engine.app.getAppPath()),
        preload: UI_PRELOAD,
      }),
    );
    this.#window = window;
    if (this.#platform === 'darwin') window.setWindowButtonPosition?.(WINDOW_BUTTON_POSITION);
    // Before the window is ever seen: no jump from one size to another.
    this.profiles.reset();
    if (!isWorkspace) this.profiles.setLoginCardWindowMode(true);
    else if (saved?.isMaximized) window.maximize();

    const home = getUiAddress();
    this.#watchWindow(window);
    installShortcuts(window, {
      isPreviewActive: () => this.#previewShortcutActive,
      closePreview: () => this.send('quor:close-preview-requested'),
      log,
      platform: this.#platform,
    });
    installContextMenu(window, engine, this.#options);
    keepAtHome(window, home, openExternalUrl);
    this.#lifeline.watch(window);
    // A page that was loaded anew knows nothing of what the one before had shown.
    window.webContents.on('did-navigate', () => this.#hideBrowser());
    logPageTrouble(window, log);
    window.once('ready-to-show', () => {
      if (!window.isDestroyed()) window.show();
    });
    window.webContents.once('did-finish-load', () => this.#greet(window));
    window.loadURL(home.url).catch((error) => log(`[renderer] load failed: ${error.message}`));
  }

  sendWindowStateChanged(nextIsFullscreen?: boolean): void {
    const { state } = this;
    // Full-screen events can come before the window's own flag changes.
    this.send('quor:window-state-changed', { ...state, isFullscreen: nextIsFullscreen ?? state.isFullscreen });
  }

  setPreviewShortcutActive(active: boolean): void {
    this.#previewShortcutActive = active;
  }

  /** The title bar has no colours of its own anywhere; macOS only gets its height again. */
  setTitleBarTheme(theme: { background?: unknown; foreground?: unknown }): void {
    const isColor = (value: unknown) => typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value);
    if (this.#platform !== 'darwin' || !isColor(theme.background) || !isColor(theme.foreground)) return;
    this.current?.setTitleBarOverlay?.({ height: TITLEBAR_HEIGHT });
  }

  toggleMaximize(): boolean {
    const window = this.current;
    if (!window) return false;
    if (window.isMaximized()) window.unmaximize();
    else window.maximize();
    return window.isMaximized();
  }

  /** Closes the preview that the page shows, else the window. */
  closeFrontmost(): void {
    if (this.#previewShortcutActive) this.send('quor:close-preview-requested');
    else this.current?.close();
  }

  /** Null for the actual size, else the change of the level. */
  zoom(change: number | null): void {
    const window = this.current;
    if (!window) return;
    const level = change === null ? 0 : window.webContents.getZoomLevel() + change;
    setAndPersistZoomLevel(window, level, this.#options.log);
  }

  /** For a wish that the menu sends to the page. */
  ask(channel: 'quor:open-settings' | 'quor:open-updates'): void {
    const window = this.current;
    if (!window) return;
    this.send(channel);
    if (!window.isVisible()) window.show();
    window.focus();
  }

  #hideBrowser(): void {
    const { host } = this.#options;
    host.hideAllBrowserViews('lifecycle');
    host.hideBrowserScrim();
  }

  #watchWindow(window: BrowserWindow): void {
    const { host } = this.#options;
    const { scheduleWorkspaceWindowStatePersist: remember } = this.profiles;
    // The window has none to give any more once it has closed.
    const { contentView } = window;
    const maximizedChanged = () => {
      if (!window.isDestroyed()) this.send('quor:window:maximized', window.isMaximized());
      remember();
    };
    window.on('maximize', maximizedChanged);
    window.on('unmaximize', maximizedChanged);
    window.on('resized', remember);
    window.on('moved', remember);
    window.on('will-enter-full-screen', () => this.sendWindowStateChanged(true));
    window.on('enter-full-screen', () => this.sendWindowStateChanged(true));
    window.on('will-leave-full-screen', () => this.sendWindowStateChanged(false));
    window.on('leave-full-screen', () => this.sendWindowStateChanged(false));
    window.on('close', (event) => this.#onClose(window, contentView, event));
    window.on('closed', () => {
      host.releaseHost(contentView);
      if (this.#window === window) this.#window = null;
    });
  }

  #onClose(window: BrowserWindow, contentView: ContentView, event: EngineEvent): void {
    const { host, isAppQuitting, holdClose } = this.#options;
    this.profiles.flushWorkspaceWindowState();
    if (this.#platform === 'darwin' && !isAppQuitting() && host.hasOperatingBrowserSessions()) {
      // The agent works on in its pages; activating the application shows the window again.
      event.preventDefault();
      window.hide();
      host.syncAllSessionBackgroundThrottling();
      return;
    }
    if (!holdClose(event)) host.releaseBrowserViewsForClosedWindow(contentView);
  }

  #greet(window: BrowserWindow): void {
    const { log, broadcastBootProgress, startBackend } = this.#options;
    // Logs its own failures.
    void restorePersistedZoomLevel(window, log);
    broadcastBootProgress();
    this.sendWindowStateChanged();
    startBackend();
  }
}
