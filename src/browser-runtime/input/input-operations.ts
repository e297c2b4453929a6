import { installOperations } from '../install-operations.js';
import { type ScriptActionOperations, scriptActionOperations } from './script-actions.js';

export interface InputOperations extends ScriptActionOperations {}

/** The agent's keyboard, and what it fills in. */
export function installInputOperations(host: { readonly prototype: object }): void {
  installOperations(host, scriptActionOperations);
}
