import { textOf } from '../../base/text.js';
import { isRecord } from '../../base/values.js';
import { numberedTabId, resolveTabReference, tabNumberOf } from './tab-id.js';
import type {
  ActivateTabTransition,
  AppendTabTransition,
  DeleteSessionTransition,
  EnsureSessionTransition,
  PatchTabMetaTransition,
  RemoveTabTransition,
  ReorderTabTransition,
  RestoreSessionTransition,
  Transition,
} from './topology-transition.js';
import type { SessionSnapshot, SessionTabGroup, TabMeta, TabRecord } from './types.js';

const TAB_META_FIELDS = ['url', 'title', 'favicon'] as const;

interface SessionState {
  readonly sessionId: string;
  /** In strip order; never empty. */
  tabIds: string[];
  activeTabId: string;
  /** One entry for each of `tabIds`. */
  readonly tabMeta: Map<string, TabMeta>;
  readonly instanceId: number;
  /** The next number to try for a generated id. It never falls, so a removed tab's id is not given out again. */
  nextTabNumber: number;
}

/** Metadata as it comes from outside: missing and null fields count as empty. */
export type TabMetaInput = { [Field in keyof TabMeta]?: string | null | undefined };

/**
 * The canonical topology of every browser session: ordered tabs, the active one, and each tab's url, title and favicon.
 * It knows no views. Refusals are answered, never thrown; every list and record it hands out is a copy.
 */
export class BrowserSessionController {
  private readonly sessions = new Map<string, SessionState>();
  private lastInstanceId = 0;

  hasSession(sessionId: string): boolean {
    return this.find(sessionId) !== undefined;
  }

  sessionCount(): number {
    return this.sessions.size;
  }

  sessionIds(): string[] {
    return [...this.sessions.keys()];
  }

  /**
   * Differs for a session that was deleted and created again: who awaits between a read and a change compares it to
   * notice that the session was replaced.
   */
  sessionInstanceId(sessionId: string): number | null {
    return this.find(sessionId)?.instanceId ?? null;
  }

  snapshot(sessionId: string): SessionSnapshot | null {
    const state = this.find(sessionId);
    if (!state) return null;
    return {
      sessionId: state.sessionId,
      active: state.tabIds.indexOf(state.activeTabId),
      activeTabId: state.activeTabId,
      tabs: state.tabIds.map((id) => ({ id, ...metaOf(state, id) })),
    };
  }

  runtimeSnapshot(sessionId: string): SessionTabGroup | null {
    const state = this.find(sessionId);
    if (!state) return null;
    return {
      active: state.tabIds.indexOf(state.activeTabId),
      tabs: [...state.tabIds],
      tabMeta: allMetaOf(state),
    };
  }

  activeTabId(sessionId: string): string | null {
    return this.find(sessionId)?.activeTabId ?? null;
  }

  tabIds(sessionId: string): string[] {
    return [...(this.find(sessionId)?.tabIds ?? [])];
  }

  tabMeta(sessionId: string): Record<string, TabMeta>;
  tabMeta(sessionId: string, tabId: string): TabMeta | null;
  tabMeta(sessionId: string, tabId?: string): TabMeta | Record<string, TabMeta> | null {
    const state = this.find(sessionId);
    if (tabId === undefined) return state ? allMetaOf(state) : {};
    const meta = state?.tabMeta.get(textOf(tabId));
    return meta ? { ...meta } : null;
  }

  /** The tab that an agent's free-form reference names, or null. */
  resolveTabRef(sessionId: string, reference: string): string | null {
    const state = this.find(sessionId);
    return state ? resolveTabReference(state.sessionId, state.tabIds, textOf(reference)) : null;
  }

  /** Creates the session with one tab. On a live session nothing changes, whatever the options say. */
  ensureSession(sessionId: string, options: { tabId?: string; url?: string } = {}): EnsureSessionTransition {
    const id = requireId(sessionId, 'session id');
    const live = this.sessions.get(id);
    if (live) return this.done('ensure-session', id, false, { created: false, tabId: live.tabIds[0]! });

    const tabId = options.tabId === undefined ? id : requireId(options.tabId, 'tab id');
    this.create(id, [{ id: tabId, ...normalizedMeta({ url: options.url }) }], 0);
    return this.done('ensure-session', id, true, { created: true, tabId });
  }

  /** Creates the session with the given tabs. `active` is an index or a tab id. */
  restoreSession(
    sessionId: string,
    options: { tabs?: readonly ({ id: string } & TabMetaInput)[]; active?: number | string } = {},
  ): RestoreSessionTransition {
    const id = requireId(sessionId, 'session id');
    if (this.sessions.has(id)) return this.done('restore-session', id, false, { restored: false });
    if (!Array.isArray(options.tabs) || !options.tabs.length) {
      return this.refused('restore-session', id, { reason: 'empty-tabs', restored: false });
    }

    const tabs = options.tabs.map((entry: unknown): TabRecord => {
      if (!isRecord(entry)) throw new TypeError('restore tabs must be objects');
      return { id: requireId(entry.id, 'tab id'), ...normalizedMeta(entry) };
    });
    const ids = tabs.map((tab) => tab.id);
    if (new Set(ids).size !== ids.length) throw new TypeError('restore tabs must have unique ids');
    this.create(id, tabs, restoredActiveIndex(ids, options.active));
    return this.done('restore-session', id, true, { restored: true });
  }

  /**
   * Adds a tab at the end. `activate` false reserves it: whoever must build a view first activates it afterwards, or
   * removes it again.
   */
  appendTab(
    sessionId: string,
    options: { tabId?: string; activate?: boolean } & TabMetaInput = {},
  ): AppendTabTransition {
    const id = requireId(sessionId, 'session id');
    const state = this.sessions.get(id);
    if (!state) return this.refused('append-tab', id, { reason: 'missing-session', tabId: null });

    const tabId = options.tabId === undefined ? generateTabId(state) : requireId(options.tabId, 'tab id');
    if (state.tabMeta.has(tabId)) return this.refused('append-tab', id, { reason: 'duplicate-tab', tabId });

    const previousActiveTabId = state.activeTabId;
    addTab(state, { id: tabId, ...normalizedMeta(options) });
    if (options.activate !== false) state.activeTabId = tabId;
    return this.done('append-tab', id, true, { previousActiveTabId, tabId });
  }

  activateTab(sessionId: string, tabId: string): ActivateTabTransition {
    const target = this.target(sessionId, tabId);
    if (!target.state) return this.refused('activate-tab', target.id, target.refusal);

    const previousActiveTabId = target.state.activeTabId;
    target.state.activeTabId = target.tabId;
    const changed = previousActiveTabId !== target.tabId;
    return this.done('activate-tab', target.id, changed, { previousActiveTabId, tabId: target.tabId });
  }

  /** The last tab can't be removed: a session ends only by deletion. */
  removeTab(sessionId: string, tabId: string): RemoveTabTransition {
    const { id, state, tabId: removedTabId, refusal } = this.target(sessionId, tabId);
    if (!state) {
      return this.refused('remove-tab', id, {
        reason: refusal.reason,
        removed: false,
        removedTabId: refusal.tabId,
      });
    }
    if (state.tabIds.length === 1) {
      return this.refused('remove-tab', id, { reason: 'last-tab', removed: false, removedTabId });
    }

    const previousActiveTabId = state.activeTabId;
    const index = state.tabIds.indexOf(removedTabId);
    state.tabIds.splice(index, 1);
    state.tabMeta.delete(removedTabId);
    if (previousActiveTabId === removedTabId) state.activeTabId = state.tabIds[index] ?? state.tabIds.at(-1)!;
    return this.done('remove-tab', id, true, { previousActiveTabId, removed: true, removedTabId });
  }

  /** A destination outside the list means its nearer end. */
  reorderTab(sessionId: string, tabId: string, toIndex: number): ReorderTabTransition {
    const target = this.target(sessionId, tabId);
    if (!target.state) return this.refused('reorder-tab', target.id, target.refusal);

    const { tabIds } = target.state;
    const fromIndex = tabIds.indexOf(target.tabId);
    const wanted = finiteNumber(toIndex);
    if (wanted === null) {
      return this.refused('reorder-tab', target.id, { reason: 'invalid-index', fromIndex, tabId: target.tabId });
    }
    const destination = clampIndex(wanted, tabIds.length);
    if (destination !== fromIndex) {
      tabIds.splice(fromIndex, 1);
      tabIds.splice(destination, 0, target.tabId);
    }
    return this.done('reorder-tab', target.id, destination !== fromIndex, {
      fromIndex,
      tabId: target.tabId,
      toIndex: destination,
    });
  }

  /** Takes over the fields that the patch holds; null empties a field. */
  patchTabMeta(sessionId: string, tabId: string, patch: TabMetaInput): PatchTabMetaTransition {
    const target = this.target(sessionId, tabId);
    if (!target.state) return this.refused('patch-tab-meta', target.id, target.refusal);

    const meta = target.state.tabMeta.get(target.tabId)!;
    let changed = false;
    for (const field of isRecord(patch) ? TAB_META_FIELDS : []) {
      if (!Object.hasOwn(patch, field) || patch[field] === undefined) continue;
      const value = textOf(patch[field]);
      changed ||= meta[field] !== value;
      meta[field] = value;
    }
    return this.done('patch-tab-meta', target.id, changed, { tabId: target.tabId });
  }

  deleteSession(sessionId: string): DeleteSessionTransition {
    const id = requireId(sessionId, 'session id');
    const previousSnapshot = this.snapshot(id);
    if (!previousSnapshot) return this.refused('delete-session', id, { reason: 'missing-session', deleted: false });

    this.sessions.delete(id);
    return this.done('delete-session', id, true, {
      deleted: true,
      deletedTabIds: previousSnapshot.tabs.map((tab) => tab.id),
      previousActiveTabId: previousSnapshot.activeTabId,
      previousSnapshot,
    });
  }

  private find(sessionId: string): SessionState | undefined {
    return this.sessions.get(textOf(sessionId));
  }

  /** The session and tab that an operation names, or the refusal when there is no such tab. */
  private target(sessionId: string, tabId: string) {
    const id = requireId(sessionId, 'session id');
    const text = textOf(tabId);
    const state = this.sessions.get(id);
    if (state?.tabMeta.has(text)) return { id, tabId: text, state, refusal: null };
    const reason = state ? ('unknown-tab' as const) : ('missing-session' as const);
    return { id, tabId: text, state: null, refusal: { reason, tabId: text || null } };
  }

  private create(sessionId: string, tabs: TabRecord[], active: number): void {
    this.lastInstanceId += 1;
    const state: SessionState = {
      sessionId,
      tabIds: [],
      activeTabId: tabs[active]!.id,
      tabMeta: new Map(),
      instanceId: this.lastInstanceId,
      nextTabNumber: 1,
    };
    for (const tab of tabs) addTab(state, tab);
    this.sessions.set(sessionId, state);
  }

  private done<Operation extends string, Details extends object>(
    operation: Operation,
    sessionId: string,
    changed: boolean,
    details: Details,
  ): Transition<Operation, true, Details> {
    return { operation, sessionId, ok: true, changed, ...details, ...this.after(sessionId) };
  }

  private refused<Operation extends string, Details extends object>(
    operation: Operation,
    sessionId: string,
    details: Details,
  ): Transition<Operation, false, Details> {
    return { operation, sessionId, ok: false, changed: false, ...details, ...this.after(sessionId) };
  }

  private after(sessionId: string) {
    const snapshot = this.snapshot(sessionId);
    return { activeTabId: snapshot?.activeTabId ?? null, snapshot };
  }
}

function addTab(state: SessionState, { id, url, title, favicon }: TabRecord): void {
  state.tabIds.push(id);
  state.tabMeta.set(id, { url, title, favicon });
  const tabNumber = tabNumberOf(state.sessionId, id);
  if (tabNumber !== null) state.nextTabNumber = Math.max(state.nextTabNumber, tabNumber + 1);
}

function generateTabId(state: SessionState): string {
  // Every id of this form raises the counter as it enters, so the number is free.
  if (state.nextTabNumber > Number.MAX_SAFE_INTEGER) {
    throw new RangeError(`No stable tab id remains for session ${state.sessionId}`);
  }
  return numberedTabId(state.sessionId, state.nextTabNumber);
}

function metaOf(state: SessionState, tabId: string): TabMeta {
  return state.tabMeta.get(tabId)!;
}

function allMetaOf(state: SessionState): Record<string, TabMeta> {
  // Not by assignment: an id such as "__proto__" must become a plain entry.
  return Object.fromEntries(state.tabIds.map((tabId) => [tabId, { ...metaOf(state, tabId) }]));
}

function normalizedMeta(input: TabMetaInput): TabMeta {
  return { url: textOf(input.url), title: textOf(input.title), favicon: textOf(input.favicon) };
}

function restoredActiveIndex(ids: string[], active: unknown): number {
  const named = typeof active === 'string' ? ids.indexOf(active) : -1;
  return named >= 0 ? named : clampIndex(finiteNumber(active) ?? 0, ids.length);
}

function finiteNumber(value: unknown): number | null {
  if (value === undefined || value === null || value === '') return null;
  const number = Number(value);
  return Number.isFinite(number) ? number : null;
}

function clampIndex(value: number, length: number): number {
  return Math.min(Math.max(Math.trunc(value), 0), length - 1);
}

function requireId(value: unknown, name: string): string {
  if (typeof value !== 'string' || !value) throw new TypeError(`A ${name} must be a non-empty text`);
  return value;
}
