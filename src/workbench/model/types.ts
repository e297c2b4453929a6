// Shapes that several modules of this room, or the room and its host, share. Everything native is declared by what is
// used of it, as methods, so that the engine's own wider objects fit without a cast.

/** Page contents. The object outlives its page; after `destroyed` only `isDestroyed` may be asked. */
export interface PageContents {
  isDestroyed(): boolean;
  getURL(): string;
  getTitle(): string;
  loadURL(url: string, options?: PageLoadOptions): Promise<unknown>;
  close(options: { waitForBeforeUnload: boolean }): void;
  setBackgroundThrottling(on: boolean): void;
  setAudioMuted(on: boolean): void;
  once(event: 'destroyed', listener: () => void): unknown;
  removeListener(event: 'destroyed', listener: () => void): unknown;
}

export interface PageReferrer {
  url: string;
  policy: string;
}

/** One piece of a posted body, passed on as the engine gave it. */
export interface PostedPart {
  type: 'rawData';
  bytes: Uint8Array;
}

export interface PageLoadOptions {
  httpReferrer?: PageReferrer;
  postData?: PostedPart[];
  extraHeaders?: string;
}

/** A native page view. `webContents` is absent once the page is destroyed. */
export interface NativeView {
  readonly webContents?: PageContents | undefined;
  setVisible(on: boolean): void;
}

/** The part of a window that holds native views; `children` is the z-order, bottom to top. */
export interface ContentView {
  readonly children: readonly unknown[];
  addChildView(view: NativeView): void;
  removeChildView(view: NativeView): void;
}

/** In window coordinates. */
export interface SurfaceRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** An empty text means none. */
export interface TabMeta {
  url: string;
  title: string;
  favicon: string;
}

export interface TabRecord extends TabMeta {
  id: string;
}

export interface SessionSnapshot {
  sessionId: string;
  /** Index of the active tab in `tabs`. */
  active: number;
  activeTabId: string;
  tabs: TabRecord[];
}

/** A session's topology as the runtime mirrors it. */
export interface SessionTabGroup {
  active: number;
  tabs: string[];
  tabMeta: Record<string, TabMeta>;
}

/** Who asked for a tab operation; the UI is told with every `tabs.state`. */
export type TabOperationSource = 'system' | 'user' | 'agent' | 'page';

/** A user's takeover of a session that the agent operates. */
export interface InterventionMeta {
  kind: 'tab' | 'navigation';
  /** The agent's working tab to return to. */
  anchorTabId: string | null;
  userTabId: string;
}

/** Navigation state of a session's active tab; `ok` is false when that tab has no live view. */
export interface NavState {
  ok: boolean;
  activeTabId?: string;
  documentRevision?: number;
  url?: string;
  title?: string;
  canGoBack?: boolean;
  canGoForward?: boolean;
  loading?: boolean;
}

/** What the controllers need of the browser runtime. */
export interface WorkbenchRuntime {
  /** Throws when the tab can't be registered. The tab's view must already be in the host's registry. */
  registerWorkbench(tabId: string): unknown;
  unregisterWorkbench(tabId: string): Promise<unknown>;
  /** Null says that the session is gone. */
  syncSessionTabs(sessionId: string, group: SessionTabGroup | null): unknown;
}

export interface TabViewOptions {
  /** The caller has already made room for the view. */
  admitted?: boolean;
  /** An "about:blank" document counts as usable. */
  allowBlankReady?: boolean;
  /** False leaves the first load to the caller. */
  loadInitial?: boolean;
  /** Wraps this view in place of building one. */
  view?: NativeView;
}

export type PresentationPhase =
  | 'blank'
  | 'preparing'
  | 'loading'
  | 'ready'
  | 'failed'
  | 'suspended'
  /** Only in the one snapshot that a destroyed session publishes. */
  | 'destroyed';

export interface LoadFailure {
  code: number | null;
  description: string;
  url: string;
}

/** A session's presentation as seen through its active tab. */
export interface PresentationSnapshot {
  activeTabId: string | null;
  committedUrl: string;
  documentRevision: number;
  error: LoadFailure | null;
  id: string;
  navigationEpoch: number;
  nativeVisible: boolean;
  phase: PresentationPhase;
  viewEpoch: number;
  workbenchId: string;
}

export interface TabPresentationSnapshot {
  committedUrl: string;
  documentRevision: number;
  /** The view epoch. */
  epoch: number;
  error: LoadFailure | null;
  hasUsableDocument: boolean;
  loading: boolean;
  navigationEpoch: number;
  phase: PresentationPhase;
  workbenchId: string;
}
