/*
 * Fills the text fields of a form and then clicks one submit control, with checks before, between
 * and after these steps. formSubmit first resolves the fields and the control, looks at the
 * control in the live page and starts a mutation watch. Fields are typed in the given order, and
 * the control is pressed only when each of them read back as written. The token, the control lease
 * and the watch are shared by the steps and checked again around them. A failure after typing has
 * begun becomes a Failure record, from which the submit outcome and the final report are built.
 */
import { errorText, textOf } from '../../../base/text.js';
import { isRecord } from '../../../base/values.js';
import type { ActionEffect } from '../../actions/action-effect.js';
import type { ObservedElement } from '../../dom/index.js';
import type { ClickResult } from '../../interaction/click-pipeline.js';
import type { ExpectedElement } from '../../interaction/element-lookup.js';
import type { ObservationResult } from '../../observation/observe.js';
import type { BrowserRuntimeError } from '../../runtime-error.js';
import type { ElectronBrowserRuntime } from '../../runtime-host.js';
import type { BrowserDecisionToken } from '../../session/decision-token.js';
import type { WorkbenchEntry } from '../../workbench-entry.js';
import { type FilledField, MOST_FIELDS, typingParams } from '../fill-form.js';
import { fieldMismatchError, type PinnedSubmitTarget, type SubmitFingerprint } from './submit-target.js';

type Params = Record<string, unknown>;

const CHANGED = 'page-or-submit-state-changed';
const TEXT_TYPES = new Set(['', 'text', 'email', 'password', 'search', 'tel', 'url', 'number']);

/** How far a press came. What is missing is not known. */
interface Provenance {
  beforeDispatch?: unknown;
  dispatchAttempted?: boolean;
  reason?: string;
}

/**
 * The code property is what tells a Failure from a ClickResult after a press, so a ClickResult
 * must not carry a property of that name.
 */
interface Failure extends Provenance {
  code: string;
  message: string;
  index: number;
}

type SubmitOutcome =
  | { index: number; status: 'completed'; result: ClickResult }
  | ({ index: number; status: 'skipped' | 'failed'; reason: string; errorCode: string } & Provenance);

export interface FormSubmitResult extends Provenance {
  status: 'completed' | 'replan-required';
  /** Those that were tried. */
  fields: FilledField[];
  submit: SubmitOutcome;
  completedCount: number;
  replanRequired?: true;
  errorCode?: string;
  error?: string;
  observation?: ObservationResult;
  observationError?: string;
  effect: ActionEffect;
}

interface Field {
  index: number;
  text: string;
  element: ObservedElement;
  params: Params;
}

export const formSubmitOperations = {
  /**
   * Types into the text fields of a form and presses its button, once or not at all. What is wrong before the first key
   * is an error; from then on, the result tells how far it came.
   */
  async formSubmit(id: string, params: Params = {}): Promise<FormSubmitResult> {
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    const required = 'BROWSER_DECISION_TOKEN_REQUIRED';
    if (!isRecord(params._quorDecisionToken)) {
      const message = 'formSubmit requires the decision token from the observation that supplied its indices.';
      throw this._formSubmitError(message, required);
    }
    this._assertEntryDecisionToken(entry, params, 'formSubmit');
    const token = this._browserDecisionToken(this._sessionIdForEntry(entry));
    if (!token) throw this._formSubmitError('No active browser decision is available.', required);
    // The caller's token has just been checked. From here on the one held by the runtime is used,
    // so later checks compare with the decision as it stood at this moment.
    const pinnedParams = { ...params, _quorDecisionToken: token };
    const assertToken = () => this._assertEntryDecisionToken(entry, pinnedParams, 'formSubmit');
    const lease = this._formSubmitControlLease(entry);

    const { fields, pinned } = await resolveForm(this, entry, pinnedParams);
    const { index } = pinned;
    // The token is checked on both sides of the inspection because the decision can go stale while
    // the page is being asked.
    const lookAgain = async () => {
      assertToken();
      const inspection = await this._inspectPinnedFormSubmitTarget(entry, pinned.element);
      assertToken();
      return this._assertPinnedFormSubmitTarget(pinned, inspection);
    };
    // The first look may fail merely because the control's wording differs from the snapshot. If
    // its accessible name still matches, the look is repeated once with a looser fingerprint, and
    // an error from that second look is thrown.
    const live = await lookAgain().catch(async (error) => {
      if (!(await isNamedAsSeen(this, entry, pinned, error))) throw error;
      // What it is called need not stand in it. From here on it is compared with itself.
      const { tag, type, role } = pinned.fingerprint as SubmitFingerprint;
      Object.assign(pinned, { fingerprint: { tag, type, role }, expected: null });
      return lookAgain();
    });
    // From now on the control is compared with its live state instead of the snapshot, so the look
    // just before the press finds what changed during typing.
    pinned.fingerprint = this._formSubmitSemanticFingerprint(live);

    const watched = [...fields.map(({ element }) => element), pinned.element];
    const watch = await this._installFormSubmitMutationWatch(entry, watched);
    const assertPage = () => this._assertFormSubmitMutationWatch(entry, watch);
    const filled: FilledField[] = [];
    // The field is recorded as soon as its value is verified, before the page, lease and token are
    // checked again. A failed check after that leaves a completed field together with a failure.
    const fill = async (field: Field) => {
      this._assertFormSubmitControlLease(entry, lease);
      filled.push(await typeField(this, id, field));
      await assertPage();
      this._assertFormSubmitControlLease(entry, lease);
      assertToken();
    };
    const fillAll = async (): Promise<Failure | null> => {
      for (const field of fields) {
        const count = filled.length;
        try {
          await fill(field);
        } catch (error) {
          const defaults = { beforeDispatch: true, dispatchAttempted: false };
          const failure = failureOf(this, error, 'FORM_FIELD_FAILED', field.index, defaults);
          // If the list has already grown, the error came from a check after a verified value, and
          // the field keeps its completed entry. With fields 3 and 5, a page change found after
          // typing 5 gives two completed entries and a failure at index 5; an error while typing 5
          // gives one completed and one failed.
          if (filled.length === count) filled.push({ index: field.index, status: 'failed', errorCode: failure.code });
          return failure;
        }
      }
      return null;
    };
    const press = async (): Promise<ClickResult | Failure> => {
      let live: Awaited<ReturnType<typeof lookAgain>>;
      try {
        // The page is checked before and after the look, because the look takes time and a change
        // during it would otherwise go unnoticed until the press.
        await assertPage();
        this._assertFormSubmitControlLease(entry, lease);
        live = await lookAgain();
        await assertPage();
      } catch (error) {
        const defaults = { beforeDispatch: true, dispatchAttempted: false, reason: CHANGED };
        return failureOf(this, error, 'FORM_STATE_CHANGED', index, defaults);
      }
      const clickParams = { _quorDecisionToken: token, allowOccluded: false };
      // No defaults are given here: once the click has been started, only the error itself can
      // tell whether anything was dispatched. An error that says nothing of it leads to status
      // failed, not skipped.
      return this._clickPinnedFormSubmit(entry, pinned, live, clickParams, lease, watch, fields).catch((error) =>
        failureOf(this, error, 'FORM_SUBMIT_FAILED', index),
      );
    };

    let failure: Failure | null;
    let submit: SubmitOutcome;
    try {
      // Nothing has been typed yet, so an error from these two checks is thrown to the caller.
      // They stand inside the try so that the watch is still removed.
      await assertPage();
      assertToken();
      failure = await fillAll();
      if (failure) {
        const reason = failure.reason || 'field-or-page-state-changed';
        submit = {
          index,
          status: 'skipped',
          reason,
          beforeDispatch: true,
          dispatchAttempted: false,
          errorCode: failure.code,
        };
      } else {
        const pressed = await press();
        failure = 'code' in pressed ? pressed : null;
        submit = 'code' in pressed ? unsubmitted(pressed) : { index, status: 'completed', result: pressed };
      }
    } finally {
      await this._disposeFormSubmitMutationWatch(entry, watch);
    }
    return report(this, entry, { token, filled, submit, failure });
  },

  // Accepts a textarea or an input of a listed type. Fields that open a list of choices are
  // refused, since typing in them can change the page structure, which the mutation watch would
  // report.
  _assertOrdinaryFormTextField(element: ObservedElement, index: number): void {
    const { attributes = {} } = element;
    const read = (value: unknown) => textOf(value).trim().toLowerCase();
    const tag = read(element.tag);
    const isText = tag === 'textarea' || (tag === 'input' && TEXT_TYPES.has(read(element.type || attributes.type)));
    // Each of these four signs is enough. A list attribute refuses the field whatever its value,
    // while aria-autocomplete with none and aria-haspopup with false let it pass.
    const isCombobox =
      read(element.role || attributes.role) === 'combobox' ||
      !['', 'none'].includes(read(attributes['aria-autocomplete'])) ||
      'list' in attributes ||
      !['', 'false'].includes(read(attributes['aria-haspopup']));
    if (!isText || isCombobox) {
      const message = `Element index ${index} is not an ordinary text field; use separate browser actions for dynamic or non-text controls.`;
      throw this._formSubmitError(message, 'UNSUPPORTED_FORM_FIELD', { index });
    }
    if (element.disabled) {
      throw this._formSubmitError(`Element index ${index} is disabled`, 'ELEMENT_DISABLED', { index });
    }
  },

  /** What an error tells itself comes before the defaults. */
  _formSubmitFailureProvenance(error: unknown, defaults: Provenance = {}): Provenance {
    const details = (error as { details?: unknown } | null)?.details;
    // Later spreads win: defaults of beforeDispatch true and dispatchAttempted false, with details
    // of dispatchAttempted true, give true for both, which unsubmitted reports as failed.
    const { beforeDispatch, dispatchAttempted, reason } = { ...defaults, ...(isRecord(details) && details) } as Params;
    return {
      ...(beforeDispatch !== undefined && { beforeDispatch }),
      ...(dispatchAttempted !== undefined && { dispatchAttempted: Boolean(dispatchAttempted) }),
      ...(textOf(reason) && { reason: textOf(reason) }),
    };
  },

  // Classes what the whole call did by comparing the tokens from before and after it. The checks
  // go from the widest change to the narrowest, and the first that applies wins: tab, document,
  // structure, values.
  _formSubmitEffect(
    initialToken: BrowserDecisionToken,
    finalToken: BrowserDecisionToken | null,
    selectorReason: string,
    submitted: boolean,
    completedCount: number,
    structuralFailure: boolean,
  ): ActionEffect {
    const typed = completedCount > 0 ? 'value-only' : 'none';
    if (!finalToken) return submitted ? 'dom-structure' : typed;
    const differs = (...keys: (keyof BrowserDecisionToken)[]) =>
      keys.some((key) => initialToken[key] !== finalToken[key]);
    if (differs('activeTabId', 'tabListGeneration', 'viewEpoch')) return 'tab-change';
    if (differs('documentRevision', 'pageGeneration')) {
      return selectorReason === 'dom.documentUpdated' ? 'dom-structure' : 'navigation';
    }
    return structuralFailure || submitted || differs('selectorGeneration') ? 'dom-structure' : typed;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type FormSubmitOperations = typeof formSubmitOperations;

/** Checks all that was asked for before anything is typed. */
async function resolveForm(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  params: Params,
): Promise<{ fields: Field[]; pinned: PinnedSubmitTarget }> {
  const given = Array.isArray(params.fields) ? params.fields : [];
  if (!given.length || given.length > MOST_FIELDS) {
    const message = `formSubmit requires between 1 and ${MOST_FIELDS} fields`;
    throw runtime._formSubmitError(message, 'INVALID_FORM_FIELDS');
  }
  const { submit } = params;
  if (!isRecord(submit)) throw runtime._formSubmitError('formSubmit requires one indexed submit target');
  const index = runtime._formSubmitIndex(submit.index, 'formSubmit submit');
  // The submit index goes in first, so a field with the same index is refused as a duplicate:
  // submit 7 with fields 3 and 7 fails at the second field. The report relies on this when it
  // tells a failed press from a failed field by index alone.
  const used = new Set([index]);
  const fields: Field[] = [];
  // One after the other, since the calls share the set of used indices and the first bad field in
  // the given order decides the error.
  for (const field of given) fields.push(await resolveField(runtime, entry, field, params._quorDecisionToken, used));

  const element = entry.selectorMap.get(index);
  if (!element) {
    const message = `Submit element index ${index} is not available in the current browser snapshot.`;
    const details = { retryable: true, replanRequired: true, index };
    throw runtime._formSubmitError(message, 'ELEMENT_NOT_FOUND', details);
  }
  runtime._assertStableFormSubmitElement(element, index);
  const expected = (submit.expected as ExpectedElement | undefined) ?? null;
  runtime._assertExpectedElement(element, expected, 'submit form');
  // The look at the page that follows gives the rest: the snapshot may hold addresses in a shorter form.
  const { tag, type, role, name, text, label } = runtime._formSubmitSemanticFingerprint(element);
  return { fields, pinned: { index, element, expected, fingerprint: { tag, type, role, name, text, label } } };
}

/** Whether only the words differ, and the browser still calls the control what the agent was told. */
async function isNamedAsSeen(
  runtime: ElectronBrowserRuntime,
  { client }: WorkbenchEntry,
  { element }: PinnedSubmitTarget,
  error: BrowserRuntimeError,
): Promise<boolean> {
  // The reason is read as a comma-separated list of the fingerprint keys that differ: "name,text"
  // is only wording, while "text,role" is not and ends in false.
  const changed = textOf(error.details?.reason).split(',');
  const isWording = changed.every((key) => key === 'name' || key === 'text' || key === 'label');
  const seen = runtime._normalizedSemanticText(element.accessibility?.name);
  if (error.code !== 'CLICK_TARGET_MISMATCH' || !isWording || !seen) return false;
  const backendNodeId = Number(element.backendNodeId);
  const request = { backendNodeId, fetchRelatives: false };
  // A failed request becomes null, so it leaves no name to match and doesn't replace the mismatch
  // error with one of its own.
  const tree = await client.send('Accessibility.getPartialAXTree', request, element.sessionId).catch(() => null);
  return runtime._normalizedSemanticText(tree?.nodes?.[0]?.name?.value) === seen;
}

async function resolveField(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  field: unknown,
  _quorDecisionToken: unknown,
  used: Set<number>,
): Promise<Field> {
  const refuse = (message: string, code = 'INVALID_FORM_FIELDS', details = {}) =>
    runtime._formSubmitError(message, code, details);
  if (!isRecord(field)) throw refuse('Each formSubmit field must be an object');
  const index = runtime._formSubmitIndex(field.index, 'Each formSubmit field');
  if (used.has(index)) throw refuse(`formSubmit index ${index} is duplicated`, 'DUPLICATE_FORM_INDEX', { index });
  used.add(index);
  const text = textOf(field.text);
  if (!text) throw refuse(`formSubmit field ${index} requires text`, undefined, { index });
  const element = await runtime._elementForAction(entry, index, _quorDecisionToken, 'formSubmit');
  runtime._assertOrdinaryFormTextField(element, index);
  // The last two keys override what typingParams returned, so the index that was checked is the
  // one typed into.
  const params = { ...typingParams(runtime, field, element, _quorDecisionToken), index, autocompleteWait: false };
  // As a key, a tab leads to the next control, and both can press it or send the form before anything has been checked.
  const isLeaving = text.includes('\t') && runtime._typingMode(params, element) === 'human';
  // A line break is taken only by a textarea, since in a one-line field Enter can send the form. A
  // tab is refused in both kinds of field when the typing mode is human, and passes in other
  // modes.
  if (isLeaving || (element.tag.toLowerCase() !== 'textarea' && /[\r\n]/.test(text))) {
    throw refuse(`formSubmit field ${index} takes no tab or line break`, undefined, { index });
  }
  return { index, text, element, params };
}

async function typeField(runtime: ElectronBrowserRuntime, id: string, { index, params }: Field): Promise<FilledField> {
  const { readback, typingMode = null } = await runtime.type(id, params);
  // Without a readback the value is unknown, and a form with an unknown value is not sent. Keys
  // may already have reached the field, so a failed entry doesn't mean that the field is
  // unchanged.
  if (!readback || readback.skipped) {
    const message = `Could not verify the value written to form field ${index}; the form was not submitted.`;
    const details = { retryable: true, replanRequired: true, index };
    throw runtime._formSubmitError(message, 'FORM_FIELD_READBACK_FAILED', details);
  }
  if (readback.valueMatches !== true) throw fieldMismatchError(runtime, index);
  return { index, status: 'completed', readback, typingMode };
}

function failureOf(
  runtime: ElectronBrowserRuntime,
  error: unknown,
  defaultCode: string,
  index: number,
  defaults?: Provenance,
): Failure {
  const code = textOf((error as { code?: unknown } | null)?.code) || defaultCode;
  return { code, message: errorText(error), index, ...runtime._formSubmitFailureProvenance(error, defaults) };
}

/** Skipped only when it is certain that nothing was pressed. */
function unsubmitted({ index, code, message: _message, reason, ...provenance }: Failure): SubmitOutcome {
  // A Failure that holds neither fact counts as failed, because the click may have landed. The
  // message is dropped here and appears as the error of the report.
  const isSkipped = provenance.beforeDispatch === true && provenance.dispatchAttempted !== true;
  return {
    index,
    status: isSkipped ? 'skipped' : 'failed',
    reason: reason || (isSkipped ? CHANGED : 'submit-failed'),
    errorCode: code,
    ...provenance,
  };
}

async function report(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  facts: { token: BrowserDecisionToken; filled: FilledField[]; submit: SubmitOutcome; failure: Failure | null },
): Promise<FormSubmitResult> {
  const { token, filled, submit, failure } = facts;
  const session = runtime._sessionIdForEntry(entry);
  const current = runtime._browserDecisionToken(session);
  // The press may have moved the session to another tab, so the reason comes from that tab's
  // selector map first and from the form's own tab otherwise.
  const active = runtime.workbenches.get(current?.activeTabId || entry.id);
  const selectorReason = active?.selectorMap?.reason || entry.selectorMap.reason || '';
  // A failed observation is turned into text, so it can't hide the outcome of a form that may
  // already have been sent.
  const observed = await runtime.observe(runtime._activeTabId(session), {}).then(
    (observation) => ({ observation }),
    (error) => ({ observationError: errorText(error) }),
  );
  const submitted = submit.status === 'completed';
  const completedCount = filled.filter(({ status }) => status === 'completed').length;
  const isStructural = submit.status === 'skipped' && failure?.index === submit.index;
  const { code, message, index: _index, ...provenance } = failure ?? ({} as Partial<Failure>);
  // When the second of two fields can't be verified, the status is replan-required, completedCount
  // is 1, submit is skipped and, if the token is unchanged, the effect is value-only.
  return {
    status: submitted ? 'completed' : 'replan-required',
    fields: filled,
    submit,
    completedCount,
    ...((!submitted || 'observationError' in observed) && { replanRequired: true }),
    ...(code && { errorCode: code, error: message ?? '' }),
    ...provenance,
    ...observed,
    effect: runtime._formSubmitEffect(token, current, selectorReason, submitted, completedCount, isStructural),
  };
}
