/** The shell's tab group of a session, as the runtime mirrors it. */
export interface TabGroup {
  /** In display order. */
  tabs: string[];
  /** Position of the active tab. */
  active: number;
  tabMeta?: Record<string, { url?: string; title?: string; favicon?: string }>;
}

/** What the runtime knows of a session beside its tabs. */
export interface BrowserContext {
  sessionId: string;
  /** The mirrored group's active tab before the last change. */
  previousActiveTabId: string | null;
  /** These four repeat the active tab's requirement. */
  needsObserve: boolean;
  observeReason: string | null;
  observeTabId: string | null;
  observeEventId: string | null;
  /** By tab id: the tabs whose element indexes belong to an older page. */
  observeRequirements: Map<string, ObserveRequirement>;
  /** A page of the session has asked for a tab that is not there yet. */
  pendingTabOpen: PendingTabOpen | null;
  lastObservedTabId: string | null;
  lastObservedAt: number | null;
  lastSelectorGeneration: number | null;
  /** Rises with every update. */
  version: number;
  updatedAt: number;
}

/** The context as callers and events get it. */
export interface BrowserContextSnapshot extends Omit<BrowserContext, 'observeRequirements'> {
  tabs: string[];
  activeTabId: string | null;
  pendingObserveTabs: ObserveRequirement[];
}

export interface ObserveRequirement {
  tabId: string;
  reason: string;
  /** The `observe.required` event that set it. */
  eventId: string;
  requiredAt: number;
  /** The event that caused it. */
  sourceEventId: string | null;
  previousTabId: string | null;
}

export interface PendingTabOpen {
  /** The tab whose page asked. */
  sourceTabId?: string;
  /** Milliseconds since the epoch. */
  requestedAt: number;
}

/** One row of a session's tab list. */
export interface TabSummary {
  /** The row's position: the agent's short name for the tab. */
  tabId: string;
  /** The tab's id. */
  targetId: string;
  /** "t0", "t1" and so on; the tab keeps it while it lives. */
  stableId: string;
  url: string;
  title: string;
  /** The session's actions go to this tab. */
  current: boolean;
  loading: boolean;
  crashed: boolean;
}

export interface TabList {
  /** Position of the active tab. */
  active: number;
  tabs: TabSummary[];
}

/** What can be told of a session at any moment, without asking its pages. */
export interface LiveState extends TabList {
  sessionId: string;
  activeTabId: string | null;
  activeGeneration: number;
  viewEpoch: number | null;
  documentRevision: number | null;
  pageGeneration: number | null;
  selectorGeneration: number | null;
  tabListGeneration: number;
  pendingDialog: { type: string; message: string } | null;
  recentDownload: { filename: string; path: string } | null;
  /** Milliseconds since the epoch. */
  lastUserInterventionTs: number | null;
}

/** The user has taken over; until the agent acknowledges it, the session's actions are held back. */
export interface InterventionLatch {
  /** Another tab or another order of the tabs, an address that the user went to, or something in the page. */
  kind: string | null;
  /** The agent's working tab, to which it returns. */
  anchorTabId: string | null;
  userTabId: string | null;
}
