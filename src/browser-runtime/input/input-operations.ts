import { installOperations } from '../install-operations.js';
import { type DropdownOperations, dropdownOperations } from './dropdowns.js';
import { type InputTargetOperations, inputTargetOperations } from './input-target.js';
import { type ScriptActionOperations, scriptActionOperations } from './script-actions.js';

export interface InputOperations extends InputTargetOperations, ScriptActionOperations, DropdownOperations {}

/** The agent's keyboard, and what it fills in. */
export function installInputOperations(host: { readonly prototype: object }): void {
  installOperations(host, inputTargetOperations);
  installOperations(host, scriptActionOperations);
  installOperations(host, dropdownOperations);
}
