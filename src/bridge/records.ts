/** What travels between the UI page and the shell: plain data, never functions or class instances. */

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

// Backend and the shell itself

export interface BackendConnection extends WindowState {
  baseUrl: string;
  mode: 'local';
  source: 'local';
  authMode: 'token';
  token: string;
  wsUrl: string;
  logs: string[];
}
export interface WindowState {
  isFullscreen: boolean;
  nativeOverlayWidth: 0 | 128;
  windowButtonPosition: { x: number; y: number } | null;
}
export interface ApiRequest {
  path: string;
  method?: string;
  body?: unknown;
  timeoutMs?: number;
}
export interface BackendExit {
  code: number | null;
  signal: string | null;
  error?: string;
}
export interface BootProgressState {
  error: string | null;
  fakeMode: boolean;
  message: string;
  phase: string;
  progress: number;
  running: boolean;
  timestamp: number;
}
export interface BootstrapState {
  active: boolean;
  manifest: unknown;
  stages: Record<string, unknown>;
  error: unknown;
  log: unknown[];
  startedAt: number | null;
  completedAt: number | null;
  unsupportedPlatform: unknown;
}
export interface LaunchAttribution {
  downloadId?: string;
  channel?: string;
  campaign?: string;
}
export interface VersionInfo {
  appVersion: string;
  electronVersion: string;
  nodeVersion: string;
  platform: string;
  quorRoot: string;
}
export interface UpdateStatus {
  supported: boolean;
  reason?: string;
  message?: string;
  behind?: number;
  currentVersion?: string;
  targetVersion?: string;
  targetSha?: string;
  releaseNotes?: unknown;
  releaseDate?: string;
  commits?: unknown[];
  error?: string;
  fetchedAt: number;
}
export interface UpdateProgress {
  stage: string;
  message: string;
  percent: number | null;
  error: string | null;
  at: number;
}
export interface UpdateApplyResult {
  ok: boolean;
  manual?: boolean;
  command?: string;
  handedOff?: boolean;
  error?: string;
  message?: string;
}

// Window

export type WindowProfile = 'login' | 'workspace';
export interface ProfileResult {
  ok: boolean;
  enabled: boolean;
  bounds?: Rect;
}
export interface ZoomState {
  level: number;
  percent: number;
}

// Desktop services

export interface TextPreview {
  binary: boolean;
  byteSize: number;
  language: string;
  mimeType: string;
  path: string;
  text: string;
  truncated: boolean;
}
export interface PathChoice {
  directories?: boolean;
  multiple?: boolean;
  defaultPath?: string;
  title?: string;
  filters?: { name: string; extensions: string[] }[];
}
export interface FilePreviewTarget {
  binary: boolean;
  byteSize: number;
  kind: 'file';
  large: boolean;
  label: string;
  language: string;
  mimeType: string;
  path: string;
  previewKind: 'html' | 'image' | 'binary' | 'text';
  source: string;
  url: string;
}
export interface UrlPreviewTarget {
  kind: 'url';
  label: string;
  source: string;
  url: string;
}
export type PreviewTarget = FilePreviewTarget | UrlPreviewTarget;
export interface FolderListing {
  entries: { name: string; path: string; isDirectory: boolean }[];
  error?: string;
}
export interface TerminalOptions {
  cwd?: string;
  cols?: number;
  rows?: number;
}
export interface TerminalStart {
  cwd: string;
  id: string;
  shell?: string;
}
export interface TerminalExit {
  code: number | null;
  signal: number | null;
}

// Support

export interface PublicDiagnostic {
  id: string;
  kind: string;
  capturedAt: string;
  consent: string;
  lastCapturedAt: string;
  occurrenceCount: number;
  details: unknown;
  hasDump: boolean;
  sentEventId: string | null;
}
export interface QueueItem {
  diagnosticId: string;
  state: string;
  eventId: string | null;
  serverMessageId: string | null;
  requiresOriginalAccount: boolean;
}
export interface RendererError {
  errorName: string;
  message: string;
  stack: string;
  componentStack: string;
}
export interface DiagnosticSubmission {
  id: string;
  includeLogs: boolean;
  includeDump: boolean;
  logNames: string[];
}
export interface AttachmentMeta {
  schemaVersion: 1;
  capabilityId: string;
  originalName: string;
  contentType: string;
  kind: 'SCREENSHOT' | 'LOG';
  size: number;
  sha256: string;
  createdAt: string;
}
export interface SupportMessage {
  clientMessageId: string;
  text: string;
  capabilityIds: string[];
}

// Browser workbench

export interface PresentationSnapshot {
  activeTabId: string | null;
  committedUrl: string;
  documentRevision: number;
  error: { code: number | null; description: string; url: string } | null;
  id: string;
  navigationEpoch: number;
  nativeVisible: boolean;
  phase: 'blank' | 'preparing' | 'loading' | 'ready' | 'failed' | 'suspended' | 'destroyed';
  viewEpoch: number;
  workbenchId: string;
}
/** Only `ok` when the active tab has no live page. */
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
export interface TabsState {
  /** Index of the active tab. */
  active: number;
  tabs: {
    tabId: string;
    title: string;
    url: string;
    favicon: string;
    faviconPending?: true;
    loadFailed?: true;
  }[];
}
/** The tab strip that the page keeps for a session and sends back to have it restored. */
export interface StoredTabs {
  tabs: { url: string; title: string; favicon: string }[];
  active: number;
}
export interface UserNavigation {
  source?: string;
  clientRequestId?: unknown;
  /** The tab that the address bar belonged to; in any other tab nothing is loaded. */
  expectedTabId?: string;
}
export interface UserNavigationResult {
  clientRequestId: unknown;
  ok: boolean;
  tabId?: string;
  documentRevision?: number;
  viewEpoch?: number;
  reason?: string;
}
export interface OverviewTile {
  id: string;
  storageId?: string;
  rect: Rect;
}
export interface BrowserEvent {
  type: string;
  payload: unknown;
}
/** A refusal is an answer. "operating": the agent uses the page that would go away. */
export interface Accepted {
  ok: boolean;
  blocked?: 'operating';
}
