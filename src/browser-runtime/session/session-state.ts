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

/** The user has taken over; until the agent acknowledges it, the session's actions are held back. */
export interface InterventionLatch {
  /** Another tab or another order of the tabs, an address that the user went to, or something in the page. */
  kind: string | null;
  /** The agent's working tab, to which it returns. */
  anchorTabId: string | null;
  userTabId: string | null;
}
