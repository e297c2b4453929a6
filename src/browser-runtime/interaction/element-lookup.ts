import { textOf } from '../../base/text.js';
import { isRecord } from '../../base/values.js';
import { type ObservedElement, PAGE_CHANGED_CLEAR_REASONS } from '../dom/index.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';

const SEMANTIC_KEYS = ['role', 'name', 'text', 'tag', 'label'] as const;
type SemanticKey = (typeof SEMANTIC_KEYS)[number];

/** What the agent believes its target to be. Fields that are missing or blank are not compared. */
export type ExpectedElement = { readonly [Key in SemanticKey]?: unknown };
/** The same of the element itself; empty texts for what it hasn't got. */
export type ElementSemantics = Record<SemanticKey, string>;

/** What the checks read: also of a thing that was found at a place and has no index. */
export type ActionTarget = Partial<Pick<ObservedElement, 'index' | 'tag' | 'type' | 'role' | 'text' | 'attributes'>> & {
  capabilities?: Partial<ObservedElement['capabilities']>;
  coordinate?: { x: number; y: number };
};

/** The agent must look again before it acts. */
const REPLAN_CODES = new Set<unknown>([
  'STALE_ELEMENT_REFERENCE',
  'ELEMENT_NOT_FOUND',
  'BROWSER_STATE_CHANGED',
  'BROWSER_SESSION_MISMATCH',
]);
const STALE_MESSAGES = [
  'element not found',
  'element is detached',
  'failed to resolve element',
  'failed to resolve backend node',
  'no node with given id',
  'could not find node',
  'cannot find context',
  'execution context was destroyed',
];

/** From the number that the agent gives to the element that it means, or a refusal. */
export const elementLookupOperations = {
  /**
   * The element that stands under the index. Looks at the page again only when that can't change what the index means:
   * never for a decision that was made on an earlier look, nor once the page has changed.
   */
  async _elementForAction(
    entry: WorkbenchEntry,
    index: unknown,
    decisionToken: unknown = null,
    action = 'element',
  ): Promise<ObservedElement> {
    const isMissing = index === undefined || index === null || (typeof index === 'string' && !index.trim());
    const number = isMissing ? Number.NaN : Number(index);
    if (!Number.isFinite(number)) throw new Error('index is required');
    const { selectorMap } = entry;
    const details = { retryable: true, replanRequired: true, action, index: number };
    const isBound = isRecord(decisionToken);
    if (isBound) {
      const params = { _quorDecisionToken: decisionToken, index: number };
      this._assertDecisionToken(this._sessionIdForEntry(entry), params, action);
    }
    if (!selectorMap.get(number)) {
      if (isBound) {
        const message =
          `Element index ${number} does not exist in the browser snapshot used for this decision. ` +
          'The action was not executed; observe again and choose a fresh index.';
        const current = this._browserDecisionToken(this._sessionIdForEntry(entry));
        throw new BrowserRuntimeError('ELEMENT_NOT_FOUND', message, { details: { ...details, current } });
      }
      const { reason } = selectorMap;
      if (!selectorMap.size && PAGE_CHANGED_CLEAR_REASONS.has(reason)) {
        const message =
          `Element index ${number} is stale: the page changed since the last observation (${reason}). ` +
          'Observe again and use fresh element indices.';
        throw this._staleElementError(number, message, action, { reason });
      }
      await this.observe(entry.id, {});
    }
    const element = selectorMap.get(number);
    if (!element) {
      throw new BrowserRuntimeError('ELEMENT_NOT_FOUND', `Element index ${number} is not available`, { details });
    }
    this._assertElementDocument(entry, element, action);
    if (element.disabled) throw this._disabledElementError(number, action);
    return element;
  },

  _disabledElementError(index: unknown, action: string): BrowserRuntimeError {
    return new BrowserRuntimeError('ELEMENT_DISABLED', `Element index ${index} is disabled`, {
      details: { retryable: false, action, index: Number(index) },
    });
  },

  /** Throws when the element's frame shows another document by now, in which its id may mean another element. */
  _assertElementDocument(entry: WorkbenchEntry, element: Partial<ObservedElement>, action = 'element'): void {
    const { index, sessionId, frameLoaderId } = element;
    if (!sessionId || !frameLoaderId || entry.targetManager.hasDocument(sessionId, frameLoaderId)) return;
    const message =
      `Element index ${index} is stale: its frame has gone to another page. ` +
      'Observe again and use fresh element indices.';
    throw this._staleElementError(index, message, action);
  },

  _staleElementError(index: unknown, message = '', action = 'element', details: object = {}): BrowserRuntimeError {
    return new BrowserRuntimeError('STALE_ELEMENT_REFERENCE', message || `Element index ${index} is stale`, {
      details: { retryable: true, replanRequired: true, action, index: Number(index), ...details },
    });
  },

  _isBrowserReplanError(error: unknown): boolean {
    const { code, details } = (error ?? {}) as { code?: unknown; details?: { replanRequired?: unknown } };
    return details?.replanRequired === true || REPLAN_CODES.has(code);
  },

  /** Whether a failure of the page or the protocol means that the element is no longer there. */
  _elementFailureLooksStale(error: unknown): boolean {
    const message = textOf(typeof error === 'string' ? error : (error as Error | null)?.message).toLowerCase();
    return STALE_MESSAGES.some((part) => message.includes(part));
  },

  /** Why the element may not be clicked; empty when it may. */
  _clickValidationError(element: ActionTarget): string {
    const { index, coordinate, capabilities } = element;
    const tag = textOf(element.tag).toLowerCase();
    const type = textOf(element.type || element.attributes?.type).toLowerCase();
    let label = 'target element';
    if (index !== undefined && index !== null) label = `element index ${index}`;
    else if (coordinate) label = `coordinates (${coordinate.x}, ${coordinate.y})`;
    if (tag === 'select' || capabilities?.selectable) {
      return `Cannot click on <select> elements. Use dropdownOptions/select for ${label}.`;
    }
    if (tag === 'input' && (type === 'file' || capabilities?.upload)) {
      return `Cannot click on file input ${label}. Use upload for file inputs.`;
    }
    return '';
  },

  _normalizedSemanticText(value: unknown): string {
    return textOf(value).replace(/\s+/g, ' ').trim().toLowerCase();
  },

  _elementSemantics({ role, text, tag, attributes = {} }: ActionTarget): ElementSemantics {
    const first = (...values: unknown[]) => values.map(textOf).find(Boolean) ?? '';
    const { 'aria-label': label, name, title, placeholder } = attributes;
    return {
      role: first(role, attributes.role),
      name: first(label, name, title, text),
      text: first(text, label, title),
      tag: first(tag),
      label: first(label, placeholder, name, text),
    };
  },

  /** Throws when the element no longer is what the agent takes it for. */
  _assertExpectedElement(element: ActionTarget, expected: unknown, action = 'browser action'): void {
    if (!isRecord(expected)) return;
    const actual = this._elementSemantics(element);
    const changed = SEMANTIC_KEYS.filter((key) => {
      const wanted = this._normalizedSemanticText(expected[key]);
      const found = this._normalizedSemanticText(actual[key]);
      return wanted && (key === 'text' || key === 'label' ? !found.includes(wanted) : found !== wanted);
    });
    if (!changed.length) return;
    const message = `Refusing to ${action}: target semantics changed (${changed.join(', ')}). Observe again before acting.`;
    throw new BrowserRuntimeError('CLICK_TARGET_MISMATCH', message, {
      details: {
        retryable: true,
        replanRequired: true,
        action,
        reason: changed.join(','),
        expected,
        actual,
        index: element.index,
      },
    });
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type ElementLookupOperations = typeof elementLookupOperations;
