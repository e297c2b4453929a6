import { PAGE_CHANGED_CLEAR_REASONS } from '../dom/index.js';
import { EVENT_TYPES } from '../events/event-types.js';
import { sessionKey } from '../rpc-request.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import type { BrowserContext, BrowserContextSnapshot, ObserveRequirement } from './session-state.js';

type Details = Record<string, unknown>;

/** What the agent must know of a session before it trusts what it saw: above all, which tabs it has to observe again. */
export const browserContextOperations = {
  /** The live record, made on first use. */
  _contextForSession(sessionId: string): BrowserContext {
    const session = sessionKey(sessionId);
    const known = this.sessionContexts.get(session);
    if (known) return known;
    const context: BrowserContext = {
      sessionId: session,
      previousActiveTabId: null,
      needsObserve: false,
      observeReason: null,
      observeTabId: null,
      observeEventId: null,
      observeRequirements: new Map(),
      pendingTabOpen: null,
      lastObservedTabId: null,
      lastObservedAt: null,
      lastSelectorGeneration: null,
      version: 0,
      updatedAt: Date.now(),
    };
    this.sessionContexts.set(session, context);
    return context;
  },

  _contextSnapshot(sessionId: string): BrowserContextSnapshot {
    const session = sessionKey(sessionId);
    const { observeRequirements, pendingTabOpen, ...context } = this._contextForSession(session);
    const tabs = [...(this.sessionTabs.get(session)?.tabs ?? [])];
    return {
      ...context,
      // Without any requirement the record's own fields hold.
      ...(observeRequirements.size && requirementFields(observeRequirements.get(this._activeTabId(session)))),
      tabs,
      activeTabId: tabs.length ? this._activeTabId(session) : null,
      pendingObserveTabs: [...observeRequirements.values()].map((requirement) => ({ ...requirement })),
      pendingTabOpen: pendingTabOpen && { ...pendingTabOpen },
    };
  },

  _updateBrowserContext(sessionId: string, patch: Partial<BrowserContext>, reason = 'updated'): BrowserContextSnapshot {
    const context = this._contextForSession(sessionId);
    Object.assign(context, patch, { version: context.version + 1, updatedAt: Date.now() });
    const snapshot = this._contextSnapshot(sessionId);
    this.eventBus.emit(EVENT_TYPES.BROWSER_CONTEXT_UPDATED, { ...snapshot, reason });
    return snapshot;
  },

  /** The patch that puts these requirements into the context and repeats the active tab's. */
  _observeRequirementAggregatePatch(
    sessionId: string,
    requirements?: Map<string, ObserveRequirement>,
  ): Partial<BrowserContext> {
    const observeRequirements = requirements ?? this._contextForSession(sessionId).observeRequirements;
    return { observeRequirements, ...requirementFields(observeRequirements.get(this._activeTabId(sessionId))) };
  },

  /** The tab's element indexes belong to an older page. Returns the event that says so. */
  _markObserveRequired(sessionId: string, tabId: string | null | undefined, reason: string, details: Details = {}) {
    const session = sessionKey(sessionId);
    const tab = String(tabId || this._activeTabId(session));
    const event = this.eventBus.emit(EVENT_TYPES.OBSERVE_REQUIRED, {
      sessionId: session,
      tabId: tab,
      activeTabId: this._activeTabId(session),
      reason,
      ...details,
    });
    const requirements = new Map(this._contextForSession(session).observeRequirements).set(tab, {
      tabId: tab,
      reason,
      eventId: event.id,
      requiredAt: event.timestamp,
      sourceEventId: (details.sourceEventId as string | undefined) ?? null,
      previousTabId: (details.previousTabId as string | undefined) ?? null,
    });
    const patch = this._observeRequirementAggregatePatch(session, requirements);
    this._updateBrowserContext(session, patch, 'observe.required');
    return event;
  },

  /** After an observation of the tab. */
  _clearObserveRequirement(
    sessionId: string,
    tabId?: string | null,
    reason = 'dom.observed',
    details: { selectorGeneration?: number } = {},
  ): BrowserContextSnapshot {
    const session = sessionKey(sessionId);
    const tab = String(tabId || this._activeTabId(session));
    const context = this._contextForSession(session);
    const requirements = new Map(context.observeRequirements);
    requirements.delete(tab);
    const patch = {
      ...this._observeRequirementAggregatePatch(session, requirements),
      lastObservedTabId: tab,
      lastObservedAt: Date.now(),
      lastSelectorGeneration: details.selectorGeneration ?? context.lastSelectorGeneration,
    };
    return this._updateBrowserContext(session, patch, reason);
  },

  /** Empties a tab's element indexes and tells why; a changed page must then be observed again. */
  _clearSelectorMap(entry: Pick<WorkbenchEntry, 'id' | 'selectorMap'>, reason: string, details: Details = {}) {
    const { id, selectorMap } = entry;
    if (!selectorMap) return null;
    selectorMap.clear(reason);
    const sessionId = this._sessionIdForEntry(entry);
    const pageChanged = PAGE_CHANGED_CLEAR_REASONS.has(reason);
    const event = this.eventBus.emit(EVENT_TYPES.SELECTOR_INVALIDATED, {
      id,
      sessionId,
      tabId: id,
      reason,
      pageChanged,
      generation: selectorMap.generation,
      ...details,
    });
    if (pageChanged) {
      const { previousTabId = null } = details;
      this._markObserveRequired(sessionId, id, reason, { sourceEventId: event.id, previousTabId });
    }
    return event;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type BrowserContextOperations = typeof browserContextOperations;

function requirementFields(requirement: ObserveRequirement | undefined) {
  return {
    needsObserve: Boolean(requirement),
    observeReason: requirement?.reason ?? null,
    observeTabId: requirement?.tabId ?? null,
    observeEventId: requirement?.eventId ?? null,
  };
}
