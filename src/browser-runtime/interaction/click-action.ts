import { errorText } from '../../base/text.js';
import { PAGE_CHANGED_CLEAR_REASONS } from '../dom/index.js';
import { EVENT_TYPES } from '../events/event-types.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';

type Params = Record<string, unknown>;

const PROBE_MS = 40;

export const clickActionOperations = {
  /** Clicks, and comes back when the page or tab that the click has brought up can be used. */
  async click(id: string, params: Params = {}) {
    const result = await this._clickAction(id, params);
    if (this.postClickSettle) {
      try {
        await this._settleAfterClick(this.getWorkbench(id), params);
      } catch {
        // The click may have closed its own tab.
      }
    }
    return result;
  },

  async _clickAction(id: string, params: Params = {}) {
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    this._assertEntryDecisionToken(entry, params, 'click');
    const { index, _quorDecisionToken: decisionToken } = params;
    const place = await this._placeToClick(entry, params);
    if (place && (index === undefined || index === null)) return this._clickCoordinate(entry, params, place);
    const element = await this._elementForAction(entry, index, decisionToken, 'click');
    this._assertExpectedElement(element, params.expected, 'click');
    this.eventBus.emit(EVENT_TYPES.ACTION_STARTED, { id: entry.id, action: 'click', index });
    try {
      const refusal = this._clickValidationError(element);
      if (refusal) throw new Error(refusal);
      this._assertEntryDecisionToken(entry, params, 'click');
      const { sessionId, text = '', source = '' } = element;
      const printed = await this._handlePrintButtonClick(entry, element, sessionId);
      if (printed) {
        const result = { clicked: element.index, text, source, ...printed };
        this.eventBus.emit(EVENT_TYPES.ACTION_COMPLETED, { id: entry.id, action: 'click', result });
        return result;
      }
      const toggleBefore = await this._readToggleState(entry, element, sessionId).catch(() => null);
      return await this._clickResolvedElement(entry, element, sessionId, params, toggleBefore);
    } catch (error) {
      this.eventBus.emit(EVENT_TYPES.ACTION_FAILED, { id: entry.id, action: 'click', error: errorText(error) });
      throw error;
    }
  },

  /**
   * Waits for what a click has set in motion: another page in its tab, or another tab. What it does begins only after the
   * press, so it is looked for during a short while, in memory. Never fails, since the click has happened.
   */
  async _settleAfterClick(entry: WorkbenchEntry | null, params: Params = {}): Promise<void> {
    if (!entry) return;
    const session = this._sessionIdForEntry(entry);
    const { selectorMap } = entry;
    const startedAt = Date.now();
    const hasPageChanged = () => !selectorMap.size && PAGE_CHANGED_CLEAR_REASONS.has(selectorMap.reason);
    const hasTabChanged = () => this._activeTabId(session) !== entry.id;
    const isTabComing = () => {
      const { pendingTabOpen } = this._contextForSession(session);
      if (!pendingTabOpen) return false;
      const { requestedAt, sourceTabId } = pendingTabOpen;
      const age = Date.now() - (Number(requestedAt) || 0);
      const isFresh = age <= this.postClickTabProbeMs + this.postClickNavProbeMs;
      return isFresh && (!sourceTabId || sourceTabId === entry.id);
    };
    try {
      let isTabExpected = false;
      while (!hasPageChanged() && !hasTabChanged()) {
        isTabExpected ||= isTabComing();
        const budgetMs = isTabExpected ? this.postClickTabProbeMs : this.postClickNavProbeMs;
        if (Date.now() - startedAt >= budgetMs) return;
        await this._sleep(PROBE_MS);
      }
      const changed = hasTabChanged() ? this.workbenches.get(this._activeTabId(session)) : entry;
      const assertAllowed = this._entryActionLease(entry, {}, 'click');
      if (changed) await this._waitForLoad(changed, { waitUntil: 'settle', ...params }, { assertAllowed });
    } catch {
      // The page may load for ever, or not at all, and says so to whoever looks at it.
    }
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type ClickActionOperations = typeof clickActionOperations;
