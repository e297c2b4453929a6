import { installOperations } from '../install-operations.js';
import { type DropdownOperations, dropdownOperations } from './dropdowns.js';
import { type InputTargetOperations, inputTargetOperations } from './input-target.js';
import { type ScriptActionOperations, scriptActionOperations } from './script-actions.js';
import { type ScrollOperations, scrollOperations } from './scrolling.js';
import { type UploadOperations, uploadOperations } from './uploads.js';

export interface InputOperations
  extends InputTargetOperations,
    ScriptActionOperations,
    DropdownOperations,
    UploadOperations,
    ScrollOperations {}

/** The agent's keyboard, and what it fills in. */
export function installInputOperations(host: { readonly prototype: object }): void {
  installOperations(host, inputTargetOperations);
  installOperations(host, scriptActionOperations);
  installOperations(host, dropdownOperations);
  installOperations(host, uploadOperations);
  installOperations(host, scrollOperations);
}
