import { MUTATING_ACTIONS } from '../rpc-actions.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { BrowserDecisionToken } from '../session/decision-token.js';

/** What an action did to the page, as far as the agent has to know to go on. */
export type ActionEffect = 'none' | 'value-only' | 'dom-structure' | 'navigation' | 'tab-change';

const VALUE_ACTIONS = new Set(['type', 'fillForm', 'select', 'focus']);
const NAVIGATING_ACTIONS = new Set(['navigate', 'back', 'forward', 'reload', 'search']);

/** Tells from the session's state before and after; where nothing moved, from what the action is for. */
export function classifyActionEffect(
  this: ElectronBrowserRuntime,
  action: string,
  before: BrowserDecisionToken | null,
  after: BrowserDecisionToken | null,
  sessionId: string,
): ActionEffect {
  const differs = (...fields: (keyof BrowserDecisionToken)[]) =>
    before && after && fields.some((field) => before[field] !== after[field]);
  if (differs('activeTabId', 'tabListGeneration', 'viewEpoch')) return 'tab-change';
  // A new document also reports an update in place once it has loaded.
  if (differs('documentRevision')) return 'navigation';
  if (differs('pageGeneration')) {
    const entry = this.workbenches.get(this._activeTabId(sessionId));
    return entry?.selectorMap.reason === 'dom.documentUpdated' ? 'dom-structure' : 'navigation';
  }
  if (!MUTATING_ACTIONS.has(action)) return 'none';
  if (VALUE_ACTIONS.has(action)) return 'value-only';
  return NAVIGATING_ACTIONS.has(action) ? 'navigation' : 'dom-structure';
}
