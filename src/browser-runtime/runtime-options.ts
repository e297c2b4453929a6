import type { WebContents, WebContentsView, WindowOpenDetails, WindowOpenResult } from '../engine/contract.js';

/** What the shell hands to the runtime. The shell owns the tabs and their views; the runtime only asks for them. */
export interface BrowserRuntimeOptions {
  /** The tab's live native view; null when it has none. */
  getView?: (tabId: string) => Pick<WebContentsView, 'webContents'> | null | undefined;
  /** How many native views the tab has had, its present one included. */
  getViewEpoch?: (tabId: string) => number;
  /** The tab that the session's actions go to. */
  resolveActiveTab?: (sessionId: string) => string | null | undefined;
  createPagePopup?: (request: PagePopupRequest) => WindowOpenResult;
  /** Runs a navigation of the agent, unless the user or a newer one has taken its tab. */
  runNavigationCommand?: (
    command: NavigationCommand,
  ) => Promise<{ result: unknown; transaction: NavigationTransaction }>;
  /** Throws once another navigation or the user has taken the tab. */
  assertNavigationCurrent?: (transaction: NavigationTransaction) => unknown;
  releaseNavigation?: (transaction: NavigationTransaction) => boolean;
  log?: (line: string) => void;
  /** For downloads, screenshots and printed pages. */
  downloadsPath?: string;
  /** Frame, drawn cursor, takeover watch and human typing; on when absent. */
  operatingVisuals?: boolean;
  /** Whether a click waits for the navigation or tab that it caused; on when absent. */
  postClickSettle?: boolean;
  /** At the start and end of every action that the user should know of. */
  onActionActivity?: (sessionId: string, tabId: string, active: boolean) => void;
  /** States the present value at each evaluation, so the same one may come several times. */
  onOperatingStateChange?: (sessionId: string, tabId: string | undefined, active: boolean) => void;
  tabController?: TabController;
}

/** The shell's tab operations. They push the session's new tab group to the runtime before they answer. */
export interface TabController {
  /** Null when the shell opens no tab. */
  openTab?(sessionId: string, url: string): Promise<string | null> | string | null;
  switchTab?(sessionId: string, tabId: string): Promise<boolean> | boolean;
  closeTab?(sessionId: string, tabId: string): Promise<boolean> | boolean;
  /** Whether the tab has a live view, which it may just have got. */
  materializeTab?(sessionId: string, tabId: string): boolean;
  resolveTab?(sessionId: string, reference: unknown): string | null | undefined;
}

/** A page's request for a new window. */
export interface PagePopupRequest {
  details: WindowOpenDetails;
  openerWebContents: WebContents;
  sessionId: string;
  sourceTabId: string;
}

export interface NavigationCommand {
  method: string;
  sessionId: string;
  tabId: string;
  /** The page that the navigation is meant for. */
  webContents: WebContents;
  url: string;
  source: 'agent';
  execute: () => unknown;
}

/** The shell's own record of an accepted navigation, handed back as it came. */
export type NavigationTransaction = object;
