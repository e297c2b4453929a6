import type { WebContents } from '../engine/contract.js';
import type { NetworkConfig } from './browser-io/network-config.js';
import type { DebuggerClient } from './cdp/debugger-client.js';
import type { TargetManager } from './cdp/target-manager.js';
import type { DomState, SelectorMap } from './dom/index.js';
import type { UrlPolicy } from './policies/url-policy.js';
import type { ElectronWatchdog } from './watchdogs/electron-watchdog.js';
import type { ScreencastFrame } from './watchdogs/watchdog-types.js';

export interface AnsweredDialog extends Pick<PageDialog, 'type' | 'message'> {
  accepted?: boolean;
}

/** Everything by which the runtime drives one native view of a tab. A rebuilt view gets a new record. */
export interface WorkbenchEntry {
  /** The tab's id. */
  readonly id: string;
  readonly sessionId: string;
  readonly webContents: WebContents;
  /** How many native views the tab had when this record was built. */
  readonly viewEpoch: number;
  readonly client: DebuggerClient;
  readonly targetManager: TargetManager;
  readonly watchdog: ElectronWatchdog;
  readonly selectorMap: SelectorMap;
  /** Replaced as a whole at each commit, so that whoever read it holds a consistent one. */
  documentState: DocumentState;
  /** Why the main frame shows no page of its address. Set until the next navigation starts. */
  mainFrameNavigationFailure: NavigationFailure | null;
  urlPolicy: UrlPolicy;
  permissionPolicy: { granted: Set<string> };
  /** Absent until the agent sets something. */
  networkConfig?: NetworkConfig;
  /** The page is told another ratio of pixels than the real one. */
  isScaleEmulated?: boolean;
  /** "manual" leaves dialogs to the agent; anything else answers them at once. */
  dialogPolicy?: string;
  /** What becomes of a window that the page asks for. */
  popupPolicy: 'allow' | 'new-tab' | 'same-workbench';
  downloadsPath: string;
  autoDownloadPdfs?: boolean;
  screencast: { active: boolean; frames: ScreencastFrame[]; maxFrames: number; captureFrames: boolean };
  /** The dialog that is open now. */
  pendingDialog: PageDialog | null;
  /** The last ten, oldest first. */
  recentDialogs: Pick<PageDialog, 'type' | 'message'>[];
  /** Those that no answer to the agent has told of yet. They are answered at once, so that nobody sees them. */
  untoldDialogs: AnsweredDialog[];
  /** How many prints are being saved. They are lost with the page. */
  runningPrints?: number;
  /** The last file chooser that an action of the agent was not shown, until a file is given. */
  fileQuestion?: FileQuestion | null;
  captchaState: CaptchaState;
  /** What was last told of a test, so that nothing is told twice. */
  lastCaptchaSignature?: string | null;
  lastCaptchaDocumentRevision?: number | null;
  captchaWatchActive?: boolean;
  /** Sessions of the frames of other sites that hold the test. */
  captchaFrames?: string[];

  /** What the last observation leaves to the next one of the same document. */
  domState?: DomState | null;
  syntheticSelectorIndexes?: Map<string, number>;
  nextSyntheticSelectorIndex?: number;
  syntheticSelectorDocumentRevision?: number;

  /** The user has pressed the pointer in this page while the agent was at work. */
  interventionPending: boolean;
  /** The target beside the page that the agent last brought forward. */
  focusTargetId?: string;
  /** The tab has let go of this record; nothing may act on it any more. */
  retired: boolean;

  /** Whether the operating frame was last asked for on this page. */
  _operating?: boolean;
  /** The frame's script for new documents, as the protocol names it. */
  _operatingFrameScript?: string | null;
  /** While the page has not answered yet. */
  _operatingFrameRegistration?: Promise<void> | null;
  /** Where the drawn cursor went last. */
  _cursorX?: number;
  _cursorY?: number;
  /** The protocol session of the frame that it is drawn in; none for the tab's own page. */
  _cursorSession?: string | undefined;
  /** Where the real pointer went last. */
  _lastMouseX?: number;
  _lastMouseY?: number;
  /** Documents with numbers on them that no session of their own reaches. */
  _highlightedDocuments?: { objectId: string; sessionId: string | undefined }[];
  /** The takeover watch stands in this page. */
  _interventionArmed?: boolean;
}

/** The main frame's document, as it was committed. */
export interface DocumentState {
  /** Counts the documents of this record, from 0 for none. */
  readonly revision: number;
  readonly frameId: string;
  readonly loaderId: string;
  readonly url: string;
  /** Milliseconds since the epoch. */
  readonly committedAt: number;
}

export interface NavigationFailure {
  readonly errorDescription: string;
  /** The address that failed. */
  readonly validatedUrl: string;
  /** Milliseconds since the epoch. */
  readonly failedAt: number;
  readonly networkErrorCode?: number;
  readonly httpStatusCode?: number;
}

export interface FileQuestion {
  /** The element that was clicked. */
  index: number;
  /** The page's own file input, as an object that its session holds: many are in no document. */
  input: Promise<string | undefined>;
}

export interface PageDialog {
  type: string;
  message: string;
  defaultPrompt: string;
  url: string;
}

/** A text that speaks of such a test. */
export interface CaptchaMatch {
  source: 'url' | 'title' | 'pageText' | 'element';
  pattern: string;
  kind: 'behavioral' | 'transcribable';
  text: string;
  /** Of an element. */
  index?: number;
  tag?: string;
}

/** What the last look at the page found of a test that tells people from machines. */
export interface CaptchaState {
  detected: boolean;
  /** "behavioral" can only be done by a person; a "transcribable" code can be read out. */
  kind?: 'behavioral' | 'transcribable';
  url?: string;
  title?: string;
  challengeId?: string;
  challengeStartedDocumentRevision?: number;
  documentRevision?: number;
  matches?: CaptchaMatch[];
  requiresUserInput?: boolean;
}

/** The record's page while it is there. */
export function livePage(entry: Pick<WorkbenchEntry, 'webContents'> | null | undefined): WebContents | null {
  return entry && !entry.webContents.isDestroyed() ? entry.webContents : null;
}
