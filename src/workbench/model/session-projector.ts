import { errorText, textOf } from '../../base/text.js';
import type { BrowserSessionController } from './session-controller.js';
import type { NativeView, SessionTabGroup, TabOperationSource, WorkbenchRuntime } from './types.js';

/** The UI event that carries a session's tab strip. */
export const TABS_STATE_EVENT = 'tabs.state';

export interface TabsStateEntry {
  tabId: string;
  title: string;
  url: string;
  favicon: string;
  /** Both flags are there only while they hold. */
  faviconPending?: true;
  loadFailed?: true;
}

export interface TabsState {
  /** Index of the active tab. */
  active: number;
  tabs: TabsStateEntry[];
}

/** What the cause of a change adds to its `tabs.state`. */
export interface TabsStateExtra {
  source?: TabOperationSource;
  /** The user's action was reported to the runtime as a takeover of a session that the agent operates. */
  interventionPending?: boolean;
}

export interface TabsStatePayload extends TabsState, TabsStateExtra {
  id: string;
  /** Only in the last `tabs.state` of a destroyed session. */
  destroyed?: true;
}

export interface SessionProjectorOptions {
  sessions: Pick<BrowserSessionController, 'hasSession' | 'runtimeSnapshot'>;
  getView(tabId: string): NativeView | null | undefined;
  /** The favicon that the page last reported; empty for none. */
  getFavicon(tabId: string): string;
  getFaviconPending?(sessionId: string, tabId: string): boolean;
  getLoadFailed?(sessionId: string, tabId: string): boolean;
  getRuntime(): WorkbenchRuntime | null | undefined;
  emit(type: string, payload: TabsStatePayload): void;
  syncThrottling(sessionId: string): void;
  log?(message: string): void;
}

/** Publishes a session's topology to those who keep a copy: the runtime's tab mirror and the UI's tab strip. */
export class BrowserSessionProjector {
  constructor(private readonly options: SessionProjectorOptions) {}

  /** The tab strip: what live pages say of themselves, else the tabs' stored metadata. */
  tabsState(sessionId: string): TabsState {
    const id = textOf(sessionId);
    const group = this.options.sessions.runtimeSnapshot(id);
    if (!group) return { active: 0, tabs: [] };
    return { active: group.active, tabs: group.tabs.map((tabId) => this.entry(id, tabId, group)) };
  }

  emit(sessionId: string, extra: TabsStateExtra = {}): void {
    const id = textOf(sessionId);
    if (!this.options.sessions.hasSession(id)) return;
    this.options.emit(TABS_STATE_EVENT, { id, ...this.tabsState(id), ...extra });
  }

  /** To be called after every change. The runtime learns first; one consumer's failure does not keep the next from it. */
  sync(sessionId: string, extra: TabsStateExtra = {}): SessionTabGroup | null {
    const id = textOf(sessionId);
    const group = this.options.sessions.runtimeSnapshot(id);
    this.shielded(`runtime topology projection failed for ${id}`, () => {
      this.options.getRuntime()?.syncSessionTabs(id, group);
    });
    if (group) this.shielded(`renderer topology projection failed for ${id}`, () => this.emit(id, extra));
    this.shielded(`throttling projection failed for ${id}`, () => this.options.syncThrottling(id));
    return group;
  }

  private entry(sessionId: string, tabId: string, group: SessionTabGroup): TabsStateEntry {
    const meta = group.tabMeta[tabId];
    const page = this.options.getView(tabId)?.webContents;
    const live = page && !page.isDestroyed() ? page : null;
    const entry: TabsStateEntry = {
      tabId,
      title: live?.getTitle() || meta?.title || '',
      url: live?.getURL() || meta?.url || '',
      favicon: this.options.getFavicon(tabId) || meta?.favicon || '',
    };
    if (this.options.getFaviconPending?.(sessionId, tabId) === true) entry.faviconPending = true;
    if (this.options.getLoadFailed?.(sessionId, tabId) === true) entry.loadFailed = true;
    return entry;
  }

  private shielded(failure: string, step: () => void): void {
    try {
      step();
    } catch (error) {
      this.options.log?.(`${failure}: ${errorText(error)}`);
    }
  }
}
