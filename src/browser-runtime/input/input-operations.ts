/*
 * Joins groups of input methods into one type and puts them on one host. The interface adds up the
 * types of the groups, and the function below hands the matching objects, one by one, to
 * `installOperations` with that same host. Nothing here ties the two lists together, so a new
 * group needs a line in both: named only in the interface, it would compile without being
 * installed here.
 */
import { installOperations } from '../install-operations.js';
import { type ActiveElementOperations, activeElementOperations } from './active-element.js';
import { type DropdownOperations, dropdownOperations } from './controls/dropdowns.js';
import { type ScrollOperations, scrollOperations } from './controls/scrolling.js';
import { type UploadOperations, uploadOperations } from './controls/uploads.js';
import { type FieldClearingOperations, fieldClearingOperations } from './field-clearing.js';
import { type FillFormOperations, fillFormOperations } from './fill-form.js';
import { type FocusOperations, focusOperations } from './focus.js';
import { type InputTargetOperations, inputTargetOperations } from './input-target.js';
import { type ReadbackOperations, readbackOperations } from './readback.js';
import { type ScriptActionOperations, scriptActionOperations } from './scripts/script-actions.js';
import { type SendKeysOperations, sendKeysOperations } from './send-keys.js';
import { type FormSubmitOperations, formSubmitOperations } from './submit/form-submit.js';
import { type MutationWatchOperations, mutationWatchOperations } from './submit/mutation-watch.js';
import { type SubmitClickOperations, submitClickOperations } from './submit/submit-click.js';
import { type SubmitTargetOperations, submitTargetOperations } from './submit/submit-target.js';
import { type TypeOperations, typeOperations } from './type.js';
import { type TypingOperations, typingOperations } from './typing.js';

/**
 * The body is empty because every member comes from a group. Two groups may share a member name
 * only if its types are identical; otherwise this declaration doesn't compile.
 */
export interface InputOperations
  extends ActiveElementOperations,
    TypingOperations,
    FieldClearingOperations,
    ReadbackOperations,
    TypeOperations,
    FillFormOperations,
    SendKeysOperations,
    FocusOperations,
    InputTargetOperations,
    ScriptActionOperations,
    DropdownOperations,
    UploadOperations,
    ScrollOperations,
    SubmitTargetOperations,
    MutationWatchOperations,
    SubmitClickOperations,
    FormSubmitOperations {}

/** The agent's keyboard, and what it fills in. */
export function installInputOperations(host: { readonly prototype: object }): void {
  installOperations(host, activeElementOperations);
  installOperations(host, typingOperations);
  installOperations(host, fieldClearingOperations);
  installOperations(host, readbackOperations);
  installOperations(host, typeOperations);
  installOperations(host, fillFormOperations);
  installOperations(host, sendKeysOperations);
  installOperations(host, focusOperations);
  installOperations(host, inputTargetOperations);
  // The `element` method of this group starts with `_elementForInput` from the group above. It
  // finds it through `this` when it is called, so both must end up on the same host.
  installOperations(host, scriptActionOperations);
  installOperations(host, dropdownOperations);
  installOperations(host, uploadOperations);
  installOperations(host, scrollOperations);
  installOperations(host, submitTargetOperations);
  installOperations(host, mutationWatchOperations);
  installOperations(host, submitClickOperations);
  installOperations(host, formSubmitOperations);
}
