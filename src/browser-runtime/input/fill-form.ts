/*
 * Fills several form fields in one action by handing each to the type action. All fields are
 * looked up and checked first, then typed in the given order until one fails or the page
 * generation changes. A last observation gives the caller a new view of the page, and the result
 * combines the fields tried, the reason for stopping and the effect on the page.
 */
import { errorText, textOf } from '../../base/text.js';
import { isRecord } from '../../base/values.js';
import type { ActionEffect } from '../actions/action-effect.js';
import type { ObservedElement } from '../dom/index.js';
import type { ObservationResult } from '../observation/observe.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import type { TypingReadback } from './readback.js';

type Params = Record<string, unknown>;

export type FilledField =
  | { index: number; status: 'completed'; readback: TypingReadback | null; typingMode: string | null }
  | { index: number; status: 'failed'; errorCode: string };

/**
 * After a stop, fields ends with the field that was tried last; the ones behind it don't appear.
 */
export interface FillFormResult {
  status: 'completed' | 'partial' | 'failed';
  completedCount: number;
  /** Those that were tried. */
  fields: FilledField[];
  failedIndex?: number;
  errorCode?: string;
  error?: string;
  observation?: ObservationResult;
  observationError?: string;
  effect: ActionEffect;
}

/**
 * Its names match those of FillFormResult, because it is spread into the result as it is.
 */
interface Failure {
  failedIndex: number;
  errorCode: string;
  error: string;
}

/** What the type action gets for a field, apart from where it belongs to. */
type FieldParams = Params & { index: unknown; _resolvedElement: ObservedElement };

export const MOST_FIELDS = 50;

export const fillFormOperations = {
  /** Types into several fields, one after the other, once all of them have been found. Submits nothing. */
  async fillForm(id: string, params: Params = {}): Promise<FillFormResult> {
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    this._assertEntryDecisionToken(entry, params, 'fillForm');
    const given = Array.isArray(params.fields) ? params.fields : [];
    if (!given.length || given.length > MOST_FIELDS) {
      throw invalid(`fillForm requires between 1 and ${MOST_FIELDS} fields`);
    }
    const found: FieldParams[] = [];
    // One bad field rejects the whole call here, before anything has been typed.
    for (const field of given) found.push(await findField(this, entry, field, params._quorDecisionToken));

    // The same map object is read again after typing, so a change shows as a generation that
    // differs from the number kept here.
    const { selectorMap } = entry;
    const generation = selectorMap.pageGeneration;
    const { revision } = entry.documentState;
    const fields: FilledField[] = [];
    let failure: Failure | null = null;
    for (const field of found) {
      const index = Number(field.index);
      try {
        // The element found earlier goes along in the parameters.
        const { readback = null, typingMode } = await this.type(id, field);
        fields.push({ index, status: 'completed', readback, typingMode });
      } catch (error) {
        // Even a thrown null or plain string gets a code.
        const errorCode = textOf((error as { code?: unknown } | null)?.code) || 'FORM_FIELD_FAILED';
        fields.push({ index, status: 'failed', errorCode });
        failure = { failedIndex: index, errorCode, error: errorText(error) };
        break;
      }
      // The remaining elements were looked up in the earlier generation. The field just typed
      // stays completed, though failedIndex names it as the place of the stop.
      if (selectorMap.pageGeneration !== generation) {
        const error = 'The page changed while filling the form; remaining fields were not executed.';
        failure = { failedIndex: index, errorCode: 'FORM_PAGE_CHANGED', error };
        break;
      }
    }

    // Taken before the observation, so that it tells of the typing and not of the new look.
    const { reason } = selectorMap;
    // A failed look becomes part of the result, so the caller still learns what was typed.
    const observed = await this.observe(id, {}).then(
      (observation) => ({ observation }),
      (error) => ({ observationError: errorText(error) }),
    );
    const completedCount = fields.filter(({ status }) => status === 'completed').length;
    // Compared once more, as the generation may also have moved after the last field or during the
    // observation.
    const isSamePage = selectorMap.pageGeneration === generation;
    let effect: ActionEffect = isSamePage ? 'value-only' : 'navigation';
    // A new document also reports an update in place once it has loaded.
    const isRewritten = !isSamePage && reason === 'dom.documentUpdated' && entry.documentState.revision === revision;
    // Without a look the agent's indexes are no longer good.
    if ('observationError' in observed || isRewritten) effect = 'dom-structure';
    // If the third of four fields throws, fields has three entries, completedCount is 2 and the
    // status is partial. If the first throws, nothing was completed and it is failed.
    const stopped = completedCount ? 'partial' : 'failed';
    return { status: failure ? stopped : 'completed', completedCount, fields, ...failure, ...observed, effect };
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type FillFormOperations = typeof fillFormOperations;

function invalid(message: string): BrowserRuntimeError {
  return new BrowserRuntimeError('INVALID_FORM_FIELDS', message);
}

async function findField(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  field: unknown,
  _quorDecisionToken: unknown,
): Promise<FieldParams> {
  // Compared with undefined and null one by one, because 0 must pass as an index.
  if (!isRecord(field) || field.index === undefined || field.index === null) {
    throw invalid('Each fillForm field requires an index');
  }
  const { index } = field;
  const text = textOf(field.text);
  // Empty text is refused, so this action can't be used just to empty a field.
  if (!text) throw invalid(`fillForm field ${index} requires text`);
  const element = await runtime._elementForAction(entry, index, _quorDecisionToken, 'fillForm');
  return typingParams(runtime, field, element, _quorDecisionToken);
}

/** What the type action gets for a field that was looked up, once it is what the agent expects. */
export function typingParams(
  runtime: ElectronBrowserRuntime,
  field: Params,
  _resolvedElement: ObservedElement,
  _quorDecisionToken: unknown,
): FieldParams {
  // Both spellings of an option are accepted. An explicit expected wins over the label, and an
  // empty label sets no expectation.
  const expectedLabel = field.expectedLabel || field.expected_label;
  const expected = field.expected ?? (expectedLabel ? { label: expectedLabel } : null);
  runtime._assertExpectedElement(_resolvedElement, expected, 'fill form field');
  // Clearing is on unless clear is exactly false. The delays and waits use ??, so a 0 or false in
  // the first spelling is kept, while an empty typingMode gives way to the second.
  return {
    index: field.index,
    text: textOf(field.text),
    clear: field.clear !== false,
    typingMode: field.typingMode || field.typing_mode,
    delayMs: field.delayMs ?? field.delay_ms,
    autocompleteWait: field.autocompleteWait ?? field.autocomplete_wait,
    autocompleteWaitMs: field.autocompleteWaitMs ?? field.autocomplete_wait_ms,
    expected: field.expected,
    expectedLabel,
    _quorDecisionToken,
    _resolvedElement,
    preserveSelectorMap: true,
  };
}
