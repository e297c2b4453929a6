/**
 * The engine: the shell's only way to the platform, a Chromium-based desktop web engine.
 *
 * Rules for every member:
 * - Constructors return at once; commands queue until their target exists and then run in the order given.
 * - Reads are answered from a mirror that already shows the change when its event is delivered.
 * - A new page holds an empty document that raises no event and makes no history entry.
 * - `contentView`, `webContents`, `mainFrame` and a partition's session are the same object at each reading.
 * - Of a destroyed object only `isDestroyed()` can be called safely; its promises reject. Promises of a crashed page
 *   may stay open for ever.
 * - Nothing is granted unless a handler decides so.
 *
 * Optional members may be missing or throw. Members marked (record) may do nothing but note the call.
 * Rectangles are in whole device-independent pixels.
 */
export interface Engine {
  readonly versions: { readonly electron: string; readonly chrome: string; readonly node: string };
  readonly app: App;
  readonly BrowserWindow: BrowserWindowConstructor;
  readonly WebContentsView: WebContentsViewConstructor;
  readonly session: Sessions;
  readonly protocol: CustomSchemes;
  readonly ipcMain: IpcMain;
  readonly dialog: Dialogs;
  readonly Menu: MenuConstructor;
  readonly clipboard: Clipboard;
  readonly Notification: NotificationConstructor;
  readonly shell: DesktopShell;
  readonly safeStorage: SafeStorage;
  readonly systemPreferences: { askForMediaAccess?(type: 'microphone' | 'camera'): Promise<boolean> };
  readonly screen: Screen;
  readonly powerMonitor: Emitter<PowerEvents>;
  readonly crashReporter: { start(options: CrashReporterOptions): void };
  /** Only engines that run in tests have it; no page can reach it. */
  readonly test?: EngineTest;
}

/** Listeners get the event object first. `Events` maps a name to the arguments of its listeners. */
export interface Emitter<Events extends object> {
  on<Name extends keyof Events>(name: Name, listener: Listener<Events[Name]>): this;
  once<Name extends keyof Events>(name: Name, listener: Listener<Events[Name]>): this;
  removeListener<Name extends keyof Events>(name: Name, listener: Listener<Events[Name]>): this;
}
export type Listener<Args> = Args extends unknown[] ? (...args: Args) => void : never;

export interface EngineEvent {
  /** Counts only for events that can be cancelled, and only before the listener returns. */
  preventDefault(): void;
  readonly defaultPrevented: boolean;
}

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export type PathName = 'userData' | 'home' | 'downloads' | 'crashDumps';

export interface App extends Emitter<AppEvents> {
  readonly isPackaged: boolean;
  /** True when the engine was started bare and handed the application's folder. */
  readonly defaultApp: boolean;
  readonly resourcesPath: string;
  readonly execPath: string;
  readonly argv: readonly string[];
  /** Synchronous, before ready. Belongs to the user-data folder, so that is set first. */
  requestSingleInstanceLock(): boolean;
  quit(): void;
  whenReady(): Promise<void>;
  isReady(): boolean;
  getAppPath(): string;
  getVersion(): string;
  /** May be empty. */
  getLocale(): string;
  getPath(name: PathName): string;
  setPath(name: PathName, folder: string): void;
  disableHardwareAcceleration(): void;
  readonly commandLine: { appendSwitch(name: string, value?: string): void };
  setName(text: string): void;
  setAppUserModelId(text: string): void;
  setAboutPanelOptions(options: { applicationName: string; copyright: string }): void;
  setAsDefaultProtocolClient(scheme: string, exec?: string, args?: string[]): boolean;
  getAppMetrics(): ProcessMetric[];
  /** Only in packaged builds; loaded at the first call. */
  loadUpdater?(): Promise<Updater>;
}

export interface AppEvents {
  /** In the lock holder, after ready. `argv` is the other process's complete command line. */
  'second-instance': [event: EngineEvent, argv: string[], cwd: string];
  /** Raised at each quit request. Cancelling stops this quit. */
  'before-quit': [event: EngineEvent];
  'will-quit': [event: EngineEvent];
  quit: [event: EngineEvent];
  /** The last window has gone without a quit; the listener decides what follows. */
  'window-all-closed': [event: EngineEvent];
  ready: [event: EngineEvent];
  activate: [event: EngineEvent];
  'open-url': [event: EngineEvent, url: string];
}

export interface ProcessMetric {
  pid: number;
  type: string;
  /** In KB. */
  memory: { workingSetSize: number };
}

export interface UpdateInfo {
  version: string;
  releaseNotes?: unknown;
  releaseDate?: string;
  files?: { url: string }[];
}

/** Verifies digest and publisher before anything runs. */
export interface Updater {
  autoDownload: boolean;
  autoInstallOnAppQuit: boolean;
  logger: unknown;
  /** The feed's base address, which the packaged application was built with. */
  getFeedURL(): string | null | undefined;
  checkForUpdates(): Promise<{ isUpdateAvailable?: boolean; updateInfo: UpdateInfo } | null>;
  downloadUpdate(): Promise<unknown>;
  quitAndInstall(silent: boolean, runAfter: boolean): void;
  on(name: 'download-progress', listener: (progress: { percent: number }) => void): unknown;
  on(name: 'error', listener: (error: Error) => void): unknown;
}

export interface WebPreferences {
  partition?: string;
  session?: Session;
  sandbox?: boolean;
  contextIsolation?: boolean;
  nodeIntegration?: boolean;
  backgroundThrottling?: boolean;
  /** A plain script (CommonJS, no imports) that runs in the main frame at every load, before the page's own scripts. It finds the constant `engineBridge`. */
  preload?: string;
  disableDialogs?: boolean;
  devTools?: boolean;
  webviewTag?: boolean;
}

export interface BrowserWindowOptions {
  show?: boolean;
  useContentSize?: boolean;
  width?: number;
  height?: number;
  x?: number;
  y?: number;
  minWidth?: number;
  minHeight?: number;
  title?: string;
  icon?: string;
  backgroundColor?: string;
  webPreferences?: WebPreferences;
  frame?: boolean;
  titleBarStyle?: string;
  titleBarOverlay?: boolean | Record<string, unknown>;
  trafficLightPosition?: { x: number; y: number };
  transparent?: boolean;
  vibrancy?: string;
  visualEffectState?: string;
  roundedCorners?: boolean;
}

export interface BrowserWindowConstructor {
  new (options: BrowserWindowOptions): BrowserWindow;
  /** All top-level windows, hidden ones too. */
  getAllWindows(): BrowserWindow[];
  /** The window whose own page this is. */
  fromWebContents(page: WebContents): BrowserWindow | null;
}

export interface BrowserWindow extends Emitter<WindowEvents> {
  readonly id: number;
  /** The window's own page; it lies under all child views. */
  readonly webContents: WebContents;
  /** Still usable inside `close` and `closed` when kept from the creation. */
  readonly contentView: ContentView;
  isDestroyed(): boolean;
  isVisible(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  isFullScreen(): boolean;
  isFocused(): boolean;
  show(): void;
  hide(): void;
  focus(): void;
  minimize(): void;
  restore(): void;
  maximize(): void;
  unmaximize(): void;
  setFullScreen(on: boolean): void;
  close(): void;
  destroy(): void;
  loadURL(url: string, options?: LoadOptions): Promise<void>;
  setTitle(title: string): void;
  /** What the platform really applied. */
  getBounds(): Rectangle;
  getNormalBounds(): Rectangle;
  getContentSize(): [width: number, height: number];
  setBounds(bounds: Partial<Rectangle>, animate?: boolean): void;
  setMinimumSize(width: number, height: number): void;
  setMaximumSize(width: number, height: number): void;
  setResizable(on: boolean): void;
  setBackgroundColor(color: string): void;
  setVibrancy?(type: string | null): void;
  setHasShadow(on: boolean): void;
  setFullScreenable(on: boolean): void;
  setAspectRatio(ratio: number): void;
  setWindowButtonVisibility?(on: boolean): void;
  setWindowButtonPosition?(position: { x: number; y: number } | null): void;
  getWindowButtonPosition?(): { x: number; y: number } | null;
  setTitleBarOverlay?(options: Record<string, unknown>): void;
}

export interface WindowEvents {
  /** Once: the page has painted its first frame while the window is hidden. */
  'ready-to-show': [event: EngineEvent];
  /** Can be cancelled. `destroy()` does not raise it. */
  close: [event: EngineEvent];
  closed: [event: EngineEvent];
  show: [event: EngineEvent];
  hide: [event: EngineEvent];
  focus: [event: EngineEvent];
  blur: [event: EngineEvent];
  minimize: [event: EngineEvent];
  restore: [event: EngineEvent];
  maximize: [event: EngineEvent];
  unmaximize: [event: EngineEvent];
  'enter-full-screen': [event: EngineEvent];
  'leave-full-screen': [event: EngineEvent];
  'will-enter-full-screen': [event: EngineEvent];
  'will-leave-full-screen': [event: EngineEvent];
  /** At each step of a size change, from whatever cause. */
  resize: [event: EngineEvent];
  /** Once, at the end of the user's resize or move. */
  resized: [event: EngineEvent];
  moved: [event: EngineEvent];
}

export interface ContentView {
  /** Appends on top; an attached child is raised. */
  addChildView(view: WebContentsView): void;
  /** May throw, or silently leave the child in the list. */
  removeChildView(view: WebContentsView): void;
  /** Bottom to top. */
  readonly children: readonly WebContentsView[];
}

export interface WebContentsViewConstructor {
  /** With `webContents` the view wraps a popup's page; it throws when that page already has a view. */
  new (options?: { webPreferences?: WebPreferences; webContents?: WebContents }): WebContentsView;
}

export interface WebContentsView {
  /** Undefined once the page is destroyed. */
  readonly webContents: WebContents | undefined;
  /** In parent coordinates; `getBounds` gives exactly what was set. */
  setBounds(bounds: Rectangle): void;
  getBounds(): Rectangle;
  setVisible(on: boolean): void;
  getVisible?(): boolean;
  /** "#AARRGGBB"; a transparent view lets those below shine through but still takes the pointer. */
  setBackgroundColor(color: string): void;
  setBorderRadius?(radius: number): void;
}

export interface LoadOptions {
  userAgent?: string;
  httpReferrer?: string | { url: string; policy: string };
  postData?: PostData[];
  extraHeaders?: string;
}
export interface PostData {
  type: 'rawData';
  bytes: Uint8Array;
}

/** How `loadURL` fails. */
export interface LoadError extends Error {
  errno: number;
  code: string;
  url: string;
}

/** Encoded by the engine, outside the shell's process. */
export interface Picture {
  width: number;
  height: number;
  bytes: Buffer;
}
export interface CaptureOptions {
  stayHidden?: boolean;
  /** In pixels; it only ever makes the picture smaller. */
  maxWidth?: number;
  /** PNG by itself. */
  format?: 'png' | 'jpeg';
  /** From 0 to 100, for JPEG. */
  quality?: number;
}

export interface WebContents extends Emitter<WebContentsEvents> {
  /** Never used twice. */
  readonly id: number;
  readonly session: Session;
  readonly mainFrame: WebFrame;
  readonly debugger: Debugger;
  readonly navigationHistory: NavigationHistory;
  isDestroyed(): boolean;
  isCrashed(): boolean;
  /** The last committed address; after a failed load the one that failed. */
  getURL(): string;
  getTitle(): string;
  isLoading(): boolean;
  isLoadingMainFrame?(): boolean;
  getUserAgent(): string;
  setUserAgent(text: string): void;
  /** Resolves at the load event, rejects with a {@link LoadError}; may throw at once. */
  loadURL(url: string, options?: LoadOptions): Promise<void>;
  /** Also revives a crashed page. */
  reload(): void;
  stop(): void;
  close(options?: { waitForBeforeUnload: boolean }): void;
  focus(): void;
  isFocused(): boolean;
  /** Waits until the main frame has stopped loading, so a page that never stops never answers. */
  executeJavaScript(code: string, userGesture?: boolean): Promise<unknown>;
  getZoomFactor(): number;
  setZoomFactor(factor: number): void;
  getZoomLevel(): number;
  setZoomLevel(level: number): void;
  setBackgroundThrottling(on: boolean): void;
  setAudioMuted(on: boolean): void;
  /** Paints the page again, hidden or not, and resolves once its present document has drawn a frame. */
  invalidate(): Promise<void>;
  /** In device pixels; a page of no size gives an empty picture, one that never painted rejects. */
  capturePage(area?: Rectangle, options?: CaptureOptions): Promise<Picture>;
  openDevTools(options?: { mode: 'detach' }): void;
  closeDevTools(): void;
  isDevToolsOpened(): boolean;
  replaceMisspelling(text: string): void;
  setWindowOpenHandler(handler: WindowOpenHandler | null): void;
  /** Throws for a destroyed page and for values that can't be copied. */
  send(channel: string, ...args: unknown[]): void;
  canGoBack?(): boolean;
  canGoForward?(): boolean;
  goBack?(): void;
  goForward?(): void;
}

export interface WebFrame {
  readonly url: string;
}

export interface NavigationHistory {
  canGoBack(): boolean;
  canGoForward(): boolean;
  goBack(): void;
  goForward(): void;
}

export interface NavigationEvent extends EngineEvent {
  readonly url: string;
  readonly isSameDocument: boolean;
  readonly isMainFrame: boolean;
}
type NavigationArguments = [
  event: NavigationEvent,
  url: string,
  isSameDocument: boolean,
  isMainFrame: boolean,
  processId: number,
  routingId: number,
];
type FailureArguments = [
  event: EngineEvent,
  errorCode: number,
  errorDescription: string,
  validatedURL: string,
  isMainFrame: boolean,
];

export type ProcessGoneReason =
  'crashed' | 'oom' | 'killed' | 'clean-exit' | 'abnormal-exit' | 'launch-failed' | 'integrity-failure';

export interface KeyInput {
  type: 'keyDown' | 'keyUp';
  key: string;
  control: boolean;
  meta: boolean;
  alt: boolean;
  shift: boolean;
  isAutoRepeat: boolean;
}

export interface ContextMenuFacts {
  x: number;
  y: number;
  selectionText: string;
  mediaType: string;
  srcURL: string;
  linkURL: string;
  isEditable: boolean;
  editFlags: { canCut: boolean; canCopy: boolean; canPaste: boolean; canSelectAll: boolean };
  misspelledWord: string;
  dictionarySuggestions: string[];
}

export interface ConsoleMessageEvent extends EngineEvent {
  readonly message: string;
  readonly level: 'debug' | 'info' | 'warning' | 'error';
  readonly sourceId: string;
  readonly lineNumber: number;
}

/**
 * A successful load raises did-start-navigation, did-redirect-navigation for each hop, did-navigate, title and icon,
 * dom-ready, did-finish-load, did-stop-loading. A failed one: did-start-navigation, did-fail-provisional-load,
 * did-fail-load, dom-ready, did-stop-loading. An abort before the commit raises only did-stop-loading.
 */
export interface WebContentsEvents {
  'did-start-navigation': NavigationArguments;
  'did-redirect-navigation': NavigationArguments;
  /** The code is -1 when not HTTP; the text may be empty. */
  'did-navigate': [event: EngineEvent, url: string, httpResponseCode: number, httpStatusText: string];
  'did-navigate-in-page': [event: EngineEvent, url: string, isMainFrame: boolean, processId: number, routingId: number];
  'did-fail-provisional-load': FailureArguments;
  'did-fail-load': FailureArguments;
  'did-start-loading': [event: EngineEvent];
  'did-stop-loading': [event: EngineEvent];
  'dom-ready': [event: EngineEvent];
  'did-finish-load': [event: EngineEvent];
  'page-title-updated': [event: EngineEvent, title: string];
  'page-favicon-updated': [event: EngineEvent, urls: string[]];
  /** Main-frame navigations that the page starts. Cancelled: the page stays. */
  'will-navigate': [event: EngineEvent, url: string];
  'render-process-gone': [event: EngineEvent, details: { reason: ProcessGoneReason; exitCode: number }];
  unresponsive: [event: EngineEvent];
  responsive: [event: EngineEvent];
  /** Exactly once. */
  destroyed: [event: EngineEvent];
  focus: [event: EngineEvent];
  blur: [event: EngineEvent];
  /** The facts stand on the event; the later arguments repeat them on some engines. */
  'console-message': [event: ConsoleMessageEvent, ...rest: unknown[]];
  /** Before page and menu. Cancelled: neither sees the key. */
  'before-input-event': [event: EngineEvent, input: KeyInput];
  /**
   * The person has pressed a mouse button, a finger or a key in the page, in any of its frames: raised as the page gets
   * it, and never for what a debugger sends. Shift and its like alone, moves and the wheel don't count, nor do keys that
   * a `before-input-event` listener takes. Cancelled: input that the page's debugger has sent and the page has not got
   * yet is refused, but for the end of a press.
   */
  'user-input': [event: EngineEvent, kind: 'press' | 'key'];
  'context-menu': [event: EngineEvent, facts: ContextMenuFacts];
  'did-create-window': [event: EngineEvent, window: BrowserWindow, details: unknown];
}

export interface WindowOpenDetails {
  url: string;
  frameName: string;
  features: string;
  disposition: 'foreground-tab' | 'background-tab' | 'new-window' | 'other';
  referrer: { url: string; policy: string };
  postBody?: { contentType: string; data: PostData[]; boundary?: string };
}

export interface CreateWindowOptions {
  /** The popup's page; missing for a link without an opener. */
  webContents?: WebContents;
  webPreferences?: WebPreferences;
  show?: boolean;
}

export type WindowOpenResult =
  | { action: 'deny' }
  | {
      action: 'allow';
      /** Follows in the same turn. Null or an exception: no window, and the popup's page is closed. */
      createWindow?: (options: CreateWindowOptions) => WebContents | null;
      outlivesOpener?: boolean;
      overrideBrowserWindowOptions?: { show?: boolean; webPreferences?: WebPreferences };
    };

/** Called once for every request and answers in the same call. */
export type WindowOpenHandler = (details: WindowOpenDetails) => WindowOpenResult;

export interface Debugger extends Emitter<DebuggerEvents> {
  /** Throws; a message with "already attached" means that another debugger holds the page. */
  attach(version?: string): void;
  detach(): void;
  isAttached(): boolean;
  /** The root session is `undefined`; an empty text is refused. */
  sendCommand(method: string, params?: object, sessionId?: string): Promise<unknown>;
}

export interface DebuggerEvents {
  /** An empty session id names the root session. */
  message: [event: EngineEvent, method: string, params: unknown, sessionId: string];
  detach: [event: EngineEvent, reason: string];
}

export interface Sessions {
  readonly defaultSession: Session;
  /** One object per name. Names beginning with "persist:" survive restarts. */
  fromPartition(name: string, options?: { cache?: boolean }): Session;
}

export interface Session extends Emitter<SessionEvents> {
  /** The partition's real folder; null in memory. */
  readonly storagePath: string | null;
  readonly webRequest: WebRequest;
  readonly protocol: CustomSchemes;
  readonly cookies: Cookies;
  clearStorageData(): Promise<void>;
  clearCodeCaches?(options: { urls: string[] }): Promise<void>;
  clearCache(): Promise<void>;
  resolveHost(
    host: string,
    options?: { cacheUsage?: 'allowed' | 'disallowed' | 'staleAllowed' },
  ): Promise<{ endpoints: { address: string }[] }>;
  /** Null brings back "nothing granted". */
  setPermissionRequestHandler(handler: PermissionRequestHandler | null): void;
  setPermissionCheckHandler(handler: PermissionCheckHandler | null): void;
  readonly availableSpellCheckerLanguages?: string[];
  setSpellCheckerLanguages?(languages: string[]): void;
  addWordToSpellCheckerDictionary?(word: string): boolean;
}

export interface SessionEvents {
  /** Before any question to the user. Cancelled: nothing is written. */
  'will-download': [event: EngineEvent, item: DownloadItem, page: WebContents | undefined];
}

export type ResourceType =
  | 'mainFrame'
  | 'subFrame'
  | 'stylesheet'
  | 'script'
  | 'image'
  | 'font'
  | 'object'
  | 'xhr'
  | 'ping'
  | 'cspReport'
  | 'media'
  | 'webSocket'
  | 'other';

export type BeforeRequestListener = (
  details: { url: string; resourceType: ResourceType },
  callback: (answer: { cancel?: boolean }) => void,
) => void;

export interface WebRequest {
  /** One slot per partition. The request waits for the callback, before any byte leaves. */
  onBeforeRequest(listener: BeforeRequestListener | null): void;
}

export interface PermissionDetails {
  mediaTypes?: ('audio' | 'video')[];
  mediaType?: 'audio' | 'video' | 'unknown';
  requestingUrl?: string;
  isMainFrame?: boolean;
}
export type PermissionRequestHandler = (
  page: WebContents,
  permission: string,
  callback: (granted: boolean) => void,
  details: PermissionDetails,
) => void;
/** `page` is null for checks that no view can be named for. */
export type PermissionCheckHandler = (
  page: WebContents | null,
  permission: string,
  origin: string,
  details: PermissionDetails,
) => boolean;

export interface CookieRecord {
  name: string;
  value: string;
  domain?: string;
  hostOnly?: boolean;
  path?: string;
  secure?: boolean;
  httpOnly?: boolean;
  session?: boolean;
  /** Seconds since the epoch. */
  expirationDate?: number;
  sameSite: 'strict' | 'lax' | 'no_restriction' | 'unspecified';
  /** Of a cookie that a site has only inside another one. */
  partitionKey?: { topLevelSite: string; hasCrossSiteAncestor: boolean };
}
export interface Cookies {
  get(filter: { url?: string; name?: string; domain?: string }): Promise<CookieRecord[]>;
  /** A given `domain` makes a domain cookie; without one it is for the host alone. */
  set(details: Partial<CookieRecord> & { url: string }): Promise<void>;
}

export interface DownloadItem extends Emitter<DownloadEvents> {
  /** Counts only before the `will-download` listener returns. */
  setSavePath(path: string): void;
  getSavePath(): string;
  getURL(): string;
  getFilename(): string;
  getReceivedBytes(): number;
  getTotalBytes(): number;
}
export interface DownloadEvents {
  updated: [event: EngineEvent, state: 'progressing' | 'interrupted'];
  /** The file lies at its path. */
  done: [event: EngineEvent, state: 'completed' | 'cancelled' | 'interrupted'];
}

export interface CustomSchemes {
  /** Before ready. */
  registerSchemesAsPrivileged(
    schemes: {
      scheme: string;
      privileges?: { standard?: boolean; secure?: boolean; stream?: boolean; supportFetchAPI?: boolean };
    }[],
  ): void;
  handle(scheme: string, handler: (request: Request) => Response | Promise<Response>): void;
  /** A local file as a response; a `Range` header in `headers` is answered with 206. */
  fileResponse(path: string, headers: Headers): Promise<Response>;
}

export interface IpcMain {
  /** The page sees exactly the message of an error that the handler throws. */
  handle(channel: string, handler: (event: IpcEvent, ...args: unknown[]) => unknown): void;
  on(channel: string, listener: (event: IpcEvent, ...args: unknown[]) => void): this;
  removeListener(channel: string, listener: (event: IpcEvent, ...args: unknown[]) => void): this;
}

export interface IpcEvent {
  /** Found by the engine, never taken from what the page says. */
  readonly sender: WebContents;
  readonly senderFrame: WebFrame | null;
}

/** What a preload script finds as the constant `engineBridge`. The page never sees it. */
export interface EngineBridge {
  /** Puts functions, promises and byte arrays into the page's global `name`. */
  expose(name: string, object: object): void;
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  on(channel: string, listener: (event: object, ...args: unknown[]) => void): void;
  removeListener(channel: string, listener: (event: object, ...args: unknown[]) => void): void;
  /** The empty text when unknown; never throws. */
  getPathForFile(file: File): string;
}

export interface FileDialogOptions {
  title?: string;
  defaultPath?: string;
  buttonLabel?: string;
  properties?: ('openFile' | 'openDirectory' | 'multiSelections' | 'createDirectory' | 'showHiddenFiles')[];
  filters?: { name: string; extensions: string[] }[];
}
export interface MessageBoxOptions {
  type?: 'none' | 'info' | 'error' | 'question' | 'warning';
  title?: string;
  message: string;
  detail?: string;
  buttons?: string[];
  defaultId?: number;
  cancelId?: number;
  noLink?: boolean;
}
export interface Dialogs {
  showOpenDialog(options: FileDialogOptions): Promise<{ canceled: boolean; filePaths: string[] }>;
  showOpenDialog(
    window: BrowserWindow,
    options: FileDialogOptions,
  ): Promise<{ canceled: boolean; filePaths: string[] }>;
  showSaveDialog(options: FileDialogOptions): Promise<{ canceled: boolean; filePath?: string }>;
  showSaveDialog(window: BrowserWindow, options: FileDialogOptions): Promise<{ canceled: boolean; filePath?: string }>;
  /** Modal to the window, whose page can neither answer nor cover it. */
  showMessageBox(window: BrowserWindow, options: MessageBoxOptions): Promise<{ response: number }>;
}

export interface MenuItem {
  label?: string;
  role?: string;
  type?: 'normal' | 'separator' | 'submenu';
  enabled?: boolean;
  accelerator?: string;
  click?: () => void;
  submenu?: MenuItem[];
}
export interface Menu {
  readonly items: readonly MenuItem[];
  popup(options?: { window?: BrowserWindow; x?: number; y?: number }): void;
}
export interface MenuConstructor {
  buildFromTemplate(items: MenuItem[]): Menu;
  /** Null removes the menu bar. */
  setApplicationMenu(menu: Menu | null): void;
}

/** The system's own, which other programs share. */
export interface Clipboard {
  writeText(text: string): Promise<void>;
  readText(): Promise<string>;
  /** In any format that the engine shows; rejects what is none with "Could not read image". */
  writeImage(bytes: Uint8Array): Promise<void>;
  /** A PNG, or null when there is none. */
  readImage(): Promise<Buffer | null>;
}
export interface NotificationOptions {
  title: string;
  body?: string;
  silent?: boolean;
  icon?: string;
}
export interface NotificationConstructor {
  new (options: NotificationOptions): { show(): void };
  isSupported(): boolean;
}
export interface DesktopShell {
  openExternal(url: string): Promise<void>;
  /** An error text, empty when fine. */
  openPath(path: string): Promise<string>;
  showItemInFolder(path: string): void;
}
export interface SafeStorage {
  isEncryptionAvailable(): boolean;
  /** "basic_text" counts as unusable. */
  getSelectedStorageBackend?(): string;
  encryptString(text: string): Buffer;
  decryptString(bytes: Uint8Array): string;
}
export interface Display {
  id: number;
  bounds: Rectangle;
  workArea: Rectangle;
  scaleFactor: number;
}
export interface Screen {
  getAllDisplays(): Display[];
  getPrimaryDisplay(): Display;
  getDisplayMatching(area: Rectangle): Display;
}
export interface PowerEvents {
  resume: [event: EngineEvent];
  'unlock-screen': [event: EngineEvent];
}
export interface CrashReporterOptions {
  companyName: string;
  productName: string;
  submitURL: string;
  uploadToServer: false;
  compress: false;
  /** Notes that reach every process, pages included. */
  globalExtra: Record<string, string>;
}

export interface EngineRecord {
  /** Such as "app.setName", "Notification.show" or "shell.openExternal". */
  name: string;
  args: unknown[];
}
export interface DialogRequest {
  kind: 'open' | 'save' | 'message';
  options: FileDialogOptions | MessageBoxOptions;
}
export interface TestSettings {
  isPackaged: boolean;
  resourcesPath: string;
  displays: Display[];
  ignoreResizes: boolean;
  removeChildView: 'works' | 'throws' | 'leaves the child';
  debuggerTaken: boolean;
  misspelling: { word: string; suggestions: string[] } | null;
  /** A key store with a random key for each profile. */
  keyStore: boolean;
}
export interface EngineTest {
  /** Every (record) call, in order. */
  readonly records: EngineRecord[];
  readonly settings: TestSettings;
  /** Raises events that have no source here; `target` is the object that the listener was given to. */
  raise(target: object, event: string, ...args: unknown[]): void;
  /** Answers dialogs in place of a person; undefined leaves the dialog to the person. */
  answerDialogs(
    answer: ((request: DialogRequest) => { filePaths?: string[]; response?: number } | undefined) | null,
  ): void;
  /** The last menu shown, until something in it is clicked. */
  readonly menu: (Menu & { click(label: string): void }) | null;
  clickAt(
    window: BrowserWindow,
    x: number,
    y: number,
    options?: { button?: 'left' | 'right'; clickCount?: number },
  ): Promise<void>;
  /** One event of the mouse; `held` tells whether the left button is down or what the event is about. */
  point(
    window: BrowserWindow,
    type: 'mouseMoved' | 'mousePressed' | 'mouseReleased',
    x: number,
    y: number,
    held: boolean,
  ): Promise<void>;
  /**
   * A key such as "Enter", "Control+w" or a single character. One that is held until something settles waits for no
   * answers, which a page that gives way to the next doesn't give.
   */
  press(window: BrowserWindow, key: string, held?: Promise<unknown>): Promise<void>;
  /** A PNG of the composed window. */
  picture(window: BrowserWindow): Promise<Buffer>;
  /** The operating system's ids of the processes that the engine started. */
  processIds(): number[];
}
