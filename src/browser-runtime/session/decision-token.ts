import { MUTATING_ACTIONS } from '../rpc-actions.js';
import { BROWSER_STATE_CHANGE_KEYS } from '../rpc-error.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';

type Facet = (typeof BROWSER_STATE_CHANGE_KEYS)[number];
type Params = Record<string, unknown>;

/**
 * The state of the browser that the agent decided on. It goes out with every result and comes back with the next action,
 * which is refused when what it relies on has changed meanwhile.
 */
export interface BrowserDecisionToken {
  version: 1;
  sessionId: string;
  activeTabId: string;
  /** Moves with each native view of the tab. */
  viewEpoch: number;
  /** Moves with each document of the tab. */
  documentRevision: number;
  /** Moves when the page itself changed. */
  pageGeneration: number;
  /** Moves whenever an element index may mean another element. */
  selectorGeneration: number;
  /** Moves when a tab came, went or changed its place. */
  tabListGeneration: number;
}

/** What the token's fields are called where changes are reported. */
const FACET_FIELDS: Partial<Record<Facet, keyof BrowserDecisionToken>> = {
  'active-tab': 'activeTabId',
  'view-epoch': 'viewEpoch',
  'document-revision': 'documentRevision',
  'page-generation': 'pageGeneration',
  'selector-generation': 'selectorGeneration',
  'tab-list-generation': 'tabListGeneration',
};

const SAME_VIEW: readonly Facet[] = ['session', 'active-browser', 'active-tab', 'view-epoch'];
/** An address is as good in a rebuilt view or another document. */
const SAME_BROWSER: readonly Facet[] = ['session', 'active-browser'];
/** These may name a tab by its position. */
const SAME_TABS: readonly Facet[] = [...SAME_VIEW, 'tab-list-generation'];

/** They tell of the user's takeover, which itself has changed what the agent decided on. */
const TAKEOVER_REPORTS = new Set(['acknowledgeIntervention', 'flagIntervention']);

/** Reads that are checked. Any other read is how the agent gets to know the new state. */
const CHECKED_READS = new Set(['wait', 'settle', 'har', 'storageState', 'networkConfig']);

export const decisionTokenOperations = {
  /** Null while the session's active tab has no record. Reads memory only: it is asked before every typed character. */
  _browserDecisionToken(sessionId: string): BrowserDecisionToken | null {
    const activeTabId = this._activeTabId(sessionId);
    const entry = this.workbenches.get(activeTabId);
    if (!entry) return null;
    return {
      version: 1,
      sessionId,
      activeTabId,
      viewEpoch: entry.viewEpoch ?? 0,
      documentRevision: entry.documentState?.revision ?? 0,
      pageGeneration: entry.selectorMap?.pageGeneration ?? 0,
      selectorGeneration: entry.selectorMap?.generation ?? 0,
      tabListGeneration: this._tabListGeneration.get(sessionId) ?? 0,
    };
  },

  /** Throws when the action relies on something that has changed since its token. Does nothing without one. */
  _assertDecisionToken(sessionId: string, params: Params, action: string): void {
    const expected = params._quorDecisionToken;
    if (expected === undefined || expected === null) return;
    const isElementDecision = action === 'formSubmit' || namesElement(params, action);
    const relevant = isElementDecision ? BROWSER_STATE_CHANGE_KEYS : facetsFor(action);
    if (!relevant.length) return;
    const current = this._browserDecisionToken(sessionId);
    const stateChanges = changedFacets(expected, current, sessionId).filter((facet) => relevant.includes(facet));
    if (!stateChanges.length) return;
    const reason = stateChanges.join(',');
    throw new BrowserRuntimeError(
      isElementDecision ? 'STALE_ELEMENT_REFERENCE' : 'BROWSER_STATE_CHANGED',
      `${action} was not executed: the browser has changed since this decision (${reason}). Observe again.`,
      {
        details: {
          retryable: true,
          replanRequired: true,
          beforeDispatch: true,
          dispatchAttempted: false,
          action,
          reason,
          stateChanges,
          ...(isElementDecision && Number.isFinite(params.index) && { index: params.index }),
          expected,
          current,
        },
      },
    );
  },

  _assertEntryDecisionToken(entry: { id: string; sessionId?: string }, params: Params, action: string): void {
    this._assertDecisionToken(this._sessionIdForEntry(entry), params, action);
  },

  /**
   * A guard for a long action, to be called right before each of its inputs. It throws once the user has taken over, the
   * agent's turn has ended, or the decision no longer holds.
   */
  _entryActionLease(entry: { id: string; sessionId?: string }, params: Params, action: string): () => void {
    const session = this._sessionIdForEntry(entry);
    const turn = this._turnOfAction(session);
    return () => {
      this._assertNoSessionIntervention(session, action);
      // Ending a turn also ends the takeover that may have caused it, so the check above no longer sees that one.
      this._assertTurnLasts(session, turn, action);
      this._assertDecisionToken(session, params, action);
    };
  },

  /** An action may only come to this after steps during which its turn has ended. */
  _turnOfAction(sessionId: string): string | null {
    return this._actionTurn.getStore() ?? this.activeTurn(sessionId);
  },

  /** Throws once the turn to which an action belongs has ended. */
  _assertTurnLasts(sessionId: string, turn: string | null, action: string): void {
    if (!turn || this.activeTurn(sessionId) === turn) return;
    throw new BrowserRuntimeError('BROWSER_STATE_CHANGED', `${action} was stopped: the agent's turn has ended.`, {
      details: { retryable: true, replanRequired: true, action },
    });
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type DecisionTokenOperations = typeof decisionTokenOperations;

function facetsFor(action: string): readonly Facet[] {
  if (action === 'navigate' || action === 'search') return SAME_BROWSER;
  if (action === 'switchTab' || action === 'closeTab') return SAME_TABS;
  if (TAKEOVER_REPORTS.has(action)) return [];
  return MUTATING_ACTIONS.has(action) || CHECKED_READS.has(action) ? SAME_VIEW : [];
}

/** Whether the action is aimed at an element that an observation numbered. The `index` of a tab action is a tab's. */
function namesElement(params: Params, action: string): boolean {
  if (action === 'switchTab' || action === 'closeTab') return false;
  const { index, sourceIndex, targetIndex, fields, submit } = params;
  const hasIndex = (item: unknown) => isGiven((item as Params | null | undefined)?.index);
  return [index, sourceIndex, targetIndex].some(isGiven) || hasIndex(submit) || [fields].flat().some(hasIndex);
}

function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null;
}

/** In the order of the facets. Anything but a token of this version differs in all of them. */
function changedFacets(expected: unknown, current: BrowserDecisionToken | null, sessionId: string): Facet[] {
  const sent = (expected as BrowserDecisionToken).version === 1 ? (expected as BrowserDecisionToken) : null;
  return BROWSER_STATE_CHANGE_KEYS.filter((facet) => {
    if (facet === 'session') return sent?.sessionId !== sessionId;
    if (facet === 'active-browser') return !current;
    const field = FACET_FIELDS[facet]!;
    return current !== null && sent?.[field] !== current[field];
  });
}
