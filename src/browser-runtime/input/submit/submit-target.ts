/*
 * Makes sure that a submit control is still the one the agent observed, and builds the errors for
 * when it isn't. A pinned target carries the observed element and a fingerprint. A fresh
 * inspection from the page is laid over that element, fingerprinted in the same way and compared
 * key by key, after which the control must also be available. The errors say whether a retry or
 * another look makes sense.
 */
import { textOf } from '../../../base/text.js';
import type { ObservedElement } from '../../dom/index.js';
import type { ExpectedElement } from '../../interaction/element-lookup.js';
import { BrowserRuntimeError } from '../../runtime-error.js';
import type { ElectronBrowserRuntime } from '../../runtime-host.js';
import type { ControlState } from '../../visual/control-state.js';
import type { WorkbenchEntry } from '../../workbench-entry.js';
import { inspectSubmitTarget, type SubmitInspection } from './submit-target.page.js';

type Details = Record<string, unknown>;
type Entry = Pick<WorkbenchEntry, 'client'> & { id: string; sessionId?: string };

/** What tells one control from another. */
export interface SubmitFingerprint {
  tag: string;
  type: string;
  role: string;
  name: string;
  text: string;
  label: string;
  formAction: string;
  formMethod: string;
  formTarget: string;
  href: string;
  value: string;
  inert: boolean;
}

/** An observed element, with what the page says of it now. */
export type LiveSubmitElement = ObservedElement & { inert: boolean };

export interface PinnedSubmitTarget {
  index: number;
  /** As the agent saw it. Its node is the one that will be pressed. */
  element: ObservedElement;
  expected: ExpectedElement | null;
  /**
   * Partial, because only the keys present here are compared later; one left out may change
   * unnoticed.
   */
  fingerprint: Partial<SubmitFingerprint>;
}

/**
 * Asked only of input elements. A button element counts whatever its type, while an input of type
 * reset or text does not.
 */
const NATIVE_BUTTONS = new Set(['submit', 'button', 'image']);
/** A role makes no button of what takes text or a choice. */
const NO_BUTTONS = new Set(['input', 'textarea', 'select', 'option']);
/**
 * Goes into errors raised ahead of the click, to state that nothing has reached the page.
 */
const NOT_PRESSED = { beforeDispatch: true, dispatchAttempted: false };

/** Holds the control that sends a form to the very one that the agent saw. */
export const submitTargetOperations = {
  // The caller's details are spread last and override the defaults, which is how
  // _formSubmitMutationError turns both flags to true.
  _formSubmitError(message: string, code = 'INVALID_FORM_SUBMIT', details: Details = {}): BrowserRuntimeError {
    return new BrowserRuntimeError(code, message, {
      details: { retryable: false, replanRequired: false, action: 'formSubmit', ...details },
    });
  },

  /** For what the agent may try again after another look. */
  _formSubmitMutationError(message: string, code: string, details: Details = {}): BrowserRuntimeError {
    return this._formSubmitError(message, code, { retryable: true, replanRequired: true, ...NOT_PRESSED, ...details });
  },

  _formSubmitIndex(value: unknown, label: string): number {
    // Text that reads as a number is accepted: '3' gives 3, while 0, 2.5 and 'a' are refused.
    const index = Number(value);
    if (Number.isSafeInteger(index) && index > 0) return index;
    throw this._formSubmitError(`${label} requires a positive integer index`, 'INVALID_FORM_SUBMIT_INDEX');
  },

  /** The agent's turn, when there is one. Any change of it puts another record in its place. */
  _formSubmitControlLease(entry: { id: string; sessionId?: string }): ControlState | null {
    // Returns the stored record itself and no copy, since _assertFormSubmitControlLease compares
    // by identity. An inactive turn gives null, which that check lets pass.
    const state = this._controlStates?.get(this._sessionIdForEntry(entry));
    return state?.active ? state : null;
  },

  _assertStableFormSubmitElement(element: ObservedElement, index: number): void {
    const read = (value: unknown) => textOf(value).trim().toLowerCase();
    const tag = read(element.tag);
    const isNative =
      tag === 'button' || (tag === 'input' && NATIVE_BUTTONS.has(read(element.type || element.attributes?.type)));
    // A div with role button passes here; a textarea with the same role doesn't.
    const isButton = read(element.role || element.attributes?.role) === 'button' && !NO_BUTTONS.has(tag);
    if (!isNative && !isButton) {
      const message = `Element index ${index} is not a native button or a semantic role=button control.`;
      throw this._formSubmitError(message, 'UNSUPPORTED_FORM_SUBMIT_TARGET', { index });
    }
    // A missing id becomes NaN and a null one 0, and both fail the test below.
    const backendNodeId = Number(element.backendNodeId);
    if (Number.isSafeInteger(backendNodeId) && backendNodeId > 0) return;
    const message = `Element index ${index} cannot be pinned to its original DOM node; observe again before submitting.`;
    // Overrides the defaults, because another observation may supply a usable node.
    const details = { retryable: true, replanRequired: true, index };
    throw this._formSubmitError(message, 'UNSTABLE_FORM_SUBMIT_TARGET', details);
  },

  _formSubmitElementType({ tag, type, attributes }: Partial<ObservedElement>): string {
    const own = textOf(type || attributes?.type)
      .trim()
      .toLowerCase();
    // A button without a type submits, and the page's property says so too. With the same default
    // here, an observed button lacking a type and its live reading of 'submit' don't look
    // different.
    return own || (textOf(tag).toLowerCase() === 'button' ? 'submit' : '');
  },

  // Both sides of a comparison have to come through here. Names, text and label are normalized, so
  // that differences removed by this don't count, while addresses, target and value are compared
  // as they stand.
  _formSubmitSemanticFingerprint(element: Partial<ObservedElement> & { inert?: boolean }): SubmitFingerprint {
    const { attributes = {} } = element;
    const semantics = this._elementSemantics(element);
    const plain = (value: unknown) => this._normalizedSemanticText(value);
    const tag = plain(semantics.tag);
    const type = this._formSubmitElementType(element);
    // The same default role as in inspectSubmitTarget, so a native button without a role attribute
    // gets 'button' whether observed or read live.
    const isButton = tag === 'button' || (tag === 'input' && NATIVE_BUTTONS.has(type));
    return {
      tag,
      type: plain(type),
      role: plain(semantics.role || (isButton ? 'button' : '')),
      name: plain(semantics.name),
      text: plain(semantics.text),
      label: plain(semantics.label),
      formAction: textOf(attributes.formaction),
      formMethod: plain(attributes.formmethod),
      formTarget: textOf(attributes.formtarget),
      href: textOf(attributes.href),
      value: textOf(attributes.value),
      inert: Boolean(element.inert),
    };
  },

  async _inspectPinnedFormSubmitTarget(
    entry: Entry,
    element: Partial<ObservedElement>,
  ): Promise<SubmitInspection | null> {
    const options = { isDetachedToo: true };
    // No answer becomes null, which _assertPinnedFormSubmitTarget treats like a detached control.
    return (await this._callOnElement(entry, element, inspectSubmitTarget, [], options)) ?? null;
  },

  _liveFormSubmitElement({ element }: PinnedSubmitTarget, inspection: SubmitInspection): LiveSubmitElement {
    const { tag = '', type = '', role = '', text = '', attributes = {}, disabled, inert } = inspection;
    // The observed record comes first, so index and node id stay those of the pinned element. The
    // attributes are replaced as a whole, not merged, so an old one can't linger.
    return { ...element, tag, type, role, text, attributes, disabled: Boolean(disabled), inert: Boolean(inert) };
  },

  /** Gives the control as it is now, once it is still the same and can be pressed. */
  _assertPinnedFormSubmitTarget(pinned: PinnedSubmitTarget, inspection: SubmitInspection | null): LiveSubmitElement {
    // The order decides which error is reported: detached, then not as expected, then changed,
    // then unavailable.
    const { index, expected, fingerprint } = pinned;
    if (inspection?.connected !== true) {
      const message = `Submit element index ${index} is detached; the form was not submitted.`;
      throw this._staleElementError(index, message, 'formSubmit', NOT_PRESSED);
    }
    const live = this._liveFormSubmitElement(pinned, inspection);
    this._assertExpectedElement(live, expected, 'submit form');
    const actual = this._formSubmitSemanticFingerprint(live);
    // Inert is part of the fingerprint too. Pinned with inert false and now true, the control
    // fails here as a mismatch and never gets to the availability test below.
    const changed = (Object.keys(fingerprint) as (keyof SubmitFingerprint)[]).filter(
      (key) => fingerprint[key] !== actual[key],
    );
    if (changed.length) {
      const message = `Refusing to submit: the pinned submit target semantics changed (${changed.join(', ')}).`;
      const details = { reason: changed.join(','), index, expected: fingerprint, actual };
      throw this._formSubmitMutationError(message, 'CLICK_TARGET_MISMATCH', details);
    }
    // The first match in this order names the reason: a control both disabled and hidden is
    // reported as disabled, with the code ELEMENT_DISABLED.
    const reason = (['disabled', 'inert', 'hidden'] as const).find((state) => inspection[state]);
    if (!reason) return live;
    const message = `Submit element index ${index} is not currently available; the form was not submitted.`;
    const code = reason === 'disabled' ? 'ELEMENT_DISABLED' : 'ELEMENT_NOT_ACTIONABLE';
    throw this._formSubmitMutationError(message, code, { reason, index });
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type SubmitTargetOperations = typeof submitTargetOperations;

/** The field holds something else than what was asked for. */
export function fieldMismatchError(runtime: ElectronBrowserRuntime, index: number): BrowserRuntimeError {
  // Names the field by its index alone, so the typed text doesn't get into the error.
  const message = `The value written to form field ${index} did not match the requested text; the form was not submitted.`;
  // Says nothing about the press. When guardAll throws this during the check before the click,
  // asUnpressed adds those facts.
  const details = { retryable: true, replanRequired: true, index };
  return runtime._formSubmitError(message, 'FORM_FIELD_READBACK_MISMATCH', details);
}
