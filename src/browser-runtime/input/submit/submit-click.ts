/*
 * Presses a pinned submit control and judges the outcome. The click gets a callback that looks
 * again at the turn, the decision token, the control, the spot under the pointer and the typed
 * fields, and leaves a guard in the page on the control and on each field. Afterwards the guards
 * are released, and what they saw becomes an error, a wrong-field message or nothing. The check
 * and both releases share one list of guards, which a release empties.
 */
import { errorText } from '../../../base/text.js';
import type { ObservedElement } from '../../dom/index.js';
import { EVENT_TYPES } from '../../events/event-types.js';
import type { ClickResult } from '../../interaction/click-pipeline.js';
import { watchForWrongField, wrongFieldMessage } from '../../interaction/wrong-field.page.js';
import type { BrowserRuntimeError } from '../../runtime-error.js';
import type { ElectronBrowserRuntime } from '../../runtime-host.js';
import type { ControlState } from '../../visual/control-state.js';
import type { WorkbenchEntry } from '../../workbench-entry.js';
import type { FormSubmitMutationWatch } from './mutation-watch.js';
import { type Guarded, guardSubmission, releaseSubmission, type Submission } from './submit-guard.page.js';
import { fieldMismatchError, type LiveSubmitElement, type PinnedSubmitTarget } from './submit-target.js';
import { inspectSubmitTarget, type SubmitInspection } from './submit-target.page.js';

type Params = Record<string, unknown>;
type Place = Parameters<typeof guardSubmission>[3];

/**
 * The property under which guardSubmission hangs its guard on an element. releaseSubmission must
 * get the same name, or it finds nothing to remove.
 */
const GUARD = '__quorFormSubmitPressGuard';

export interface TypedField {
  element: ObservedElement;
  text: string;
}

export const submitClickOperations = {
  /** Throws once the agent's turn is another one than at the beginning, or has ended. */
  _assertFormSubmitControlLease(
    entry: { id: string; sessionId?: string },
    lease: ControlState | null | undefined,
    _options?: unknown,
  ): void {
    // No lease means there was no turn to lose, so nothing is checked. Otherwise the map must
    // still hold this very object: an equal record, or a newer active one, counts as another turn.
    if (!lease || (lease.active && this._controlStates.get(this._sessionIdForEntry(entry)) === lease)) return;
    const message = 'Stable form submission was cancelled before the submit click.';
    // These details are spread over the defaults of _formSubmitMutationError, so retryable ends up
    // false here although that method starts from true.
    const details = { retryable: false, reason: 'browser-control-ended' };
    throw this._formSubmitMutationError(message, 'FORM_SUBMIT_CANCELLED', details);
  },

  /**
   * Presses the control once, with the pointer or not at all. Between the pointer's arrival and the press, everything that
   * the transaction relies on is looked at again; what changes after that is stopped in the page itself.
   */
  async _clickPinnedFormSubmit(
    entry: WorkbenchEntry,
    pinned: PinnedSubmitTarget,
    liveElement: LiveSubmitElement,
    params: Params,
    controlLease: ControlState | null,
    mutationWatch: FormSubmitMutationWatch | null,
    typed: readonly TypedField[] = [],
  ): Promise<ClickResult> {
    // Refusals up to the emit below are thrown outside the try, so no failure event appears for an
    // action that was never announced as started.
    const refusal = this._clickValidationError(liveElement);
    if (refusal) throw new Error(refusal);
    this._assertEntryDecisionToken(entry, params, 'formSubmit');
    const { index, element } = pinned;
    const event = { id: entry.id, action: 'click', index, transaction: 'formSubmit' };
    this.eventBus.emit(EVENT_TYPES.ACTION_STARTED, event);

    const guards: ObservedElement[] = [];
    const check = async (place: { x?: number; y?: number; sessionId?: string } = {}) => {
      this._assertFormSubmitControlLease(entry, controlLease);
      this._assertEntryDecisionToken(entry, params, 'formSubmit');
      const inspection = await this._inspectPinnedFormSubmitTarget(entry, element);
      // Asked again because the inspection was awaited, and the token may have lapsed meanwhile.
      this._assertEntryDecisionToken(entry, params, 'formSubmit');
      // Throws for a null inspection too, which is what makes the non-null assertion two lines
      // further down hold.
      this._assertPinnedFormSubmitTarget(pinned, inspection);
      await assertHit(this, entry, pinned, place, liveElement.sessionId);
      await guardAll(this, entry, pinned, inspection!, typed, place as Place, guards);
      await this._assertFormSubmitMutationWatch(entry, mutationWatch);
      // Nothing may wait from here to the press.
      this._assertEntryDecisionToken(entry, params, 'formSubmit');
      this._assertFormSubmitControlLease(entry, controlLease);
    };
    // The caller's params come first, so that none of them can switch off the settings below.
    const clickParams = {
      ...params,
      allowOccluded: false,
      _quorBeforeClick: (place?: object) =>
        check(place).catch((error) => {
          throw asUnpressed(error);
        }),
      _quorFailClosedClick: true,
    };
    try {
      const { sessionId } = liveElement;
      const toggleBefore = await this._readToggleState(entry, liveElement, sessionId).catch(() => null);
      const result = await this._clickResolvedElement(entry, liveElement, sessionId, clickParams, toggleBefore);
      // Released here and not just in the finally block, because the result depends on what the
      // guards saw.
      const ends = await release(this, entry, guards);
      if (ends.some((end) => end?.isStopped)) {
        // The press did go out and the page's guard held it back, so it counts as attempted,
        // unlike errors that pass through asUnpressed.
        const provenance = { dispatchAttempted: true, beforeDispatch: undefined };
        throw this._failClosedClickError(element, 'changed-during-press', undefined, provenance);
      }
      const wrong = ends.find((end) => end?.wrongField);
      if (wrong) result.message = wrongFieldMessage(wrong.wrongField);
      await this._settleAfterClick(entry, clickParams);
      return result;
    } catch (error) {
      this.eventBus.emit(EVENT_TYPES.ACTION_FAILED, { ...event, error: errorText(error) });
      throw error;
    } finally {
      // After a failed click the guards may still be in the page. After a successful one the list
      // is already empty and this does nothing.
      await release(this, entry, guards);
    }
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type SubmitClickOperations = typeof submitClickOperations;

/** Unlike for an ordinary click, not knowing what lies there is a reason to refuse. */
async function assertHit(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  { element }: PinnedSubmitTarget,
  { x, y, sessionId }: { x?: number; y?: number; sessionId?: string },
  ownSession: string | undefined,
): Promise<void> {
  // Without two finite coordinates there is no hit test, hit stays null and the press is refused.
  // Past this function, place therefore has both numbers.
  const isPlace = Number.isFinite(x) && Number.isFinite(y);
  const hit = isPlace ? await runtime._hitTestBackendNode(entry, element, x!, y!, sessionId || ownSession) : null;
  // An uncovered hit must also name its tag: { occluded: false } alone is refused as unavailable,
  // { occluded: false, hitTag: 'button' } passes, and { occluded: true } goes on to the occluded
  // error.
  if (typeof hit?.occluded !== 'boolean' || (!hit.occluded && !hit.hitTag)) {
    throw runtime._failClosedClickError(element, 'hit-test-unavailable');
  }
  if (!hit.occluded) return;
  const error = runtime._failClosedClickError(element, 'occluded');
  if (hit.hitTag) Object.assign(error.details!, { hitTag: hit.hitTag });
  throw error;
}

/** The watch, which is read next, tells when the page can't be reached. */
async function guardAll(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  { element, index }: PinnedSubmitTarget,
  control: SubmitInspection,
  typed: readonly TypedField[],
  place: Place,
  guards: ObservedElement[],
): Promise<void> {
  const guard = async (guarded: ObservedElement, wanted: Guarded) => {
    // Listed before the call, so that a guard is released even when the answer to setting it got
    // lost.
    guards.push(guarded);
    // guardSubmission runs in the page, where this module's imports don't exist, so its helpers
    // travel as arguments.
    const scripts = [inspectSubmitTarget, watchForWrongField] as const;
    return runtime
      ._callOnElement(entry, guarded, guardSubmission, [GUARD, wanted, place, ...scripts])
      .catch(() => null);
  };
  const [isSameControl, ...isSameText] = await Promise.all([
    guard(element, { control }),
    ...typed.map((field) => guard(field.element, { text: field.text })),
  ]);
  // The answers after the first line up with typed: [true, false] picks typed[1]. Without a false,
  // indexOf gives -1 and changed is undefined. A null from a failed call is not a mismatch.
  const changed = typed[isSameText.indexOf(false)];
  if (changed) throw fieldMismatchError(runtime, changed.element.index);
  if (isSameControl !== false) return;
  const message = 'Refusing to submit: the pinned submit target changed before the press.';
  throw runtime._formSubmitMutationError(message, 'CLICK_TARGET_MISMATCH', { reason: 'changed', index });
}

/** What each of them has seen. The click has usually led to another page by then. */
async function release(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  guards: ObservedElement[],
): Promise<(Submission | null)[]> {
  const options = { isDetachedToo: true };
  // splice empties the shared list before anything is awaited, so a later release can't handle the
  // same guards twice.
  const ends = guards
    .splice(0)
    .map((element) => runtime._callOnElement(entry, element, releaseSubmission, [GUARD], options).catch(() => null));
  return Promise.all(ends);
}

/** Nothing has been pressed yet, and the agent has to look again, whatever it was. */
function asUnpressed(error: unknown): Error {
  // Existing details are kept but the fixed facts win. Only retryable keeps its earlier value: a
  // cancelled turn stays false, a plain Error without details gets true.
  const { code, details } = error as BrowserRuntimeError;
  const known = {
    ...details,
    retryable: details?.retryable ?? true,
    replanRequired: true,
    action: 'formSubmit',
    beforeDispatch: true,
    dispatchAttempted: false,
  };
  // Changes the error in place, so its class, message and stack survive; code is written only if
  // there was one.
  return Object.assign(error as Error, { details: known, ...(code && { code }) });
}
