import { installOperations } from '../install-operations.js';

export type InputOperations = object;

/** The agent's keyboard, and what it fills in. */
export function installInputOperations(host: { readonly prototype: object }): void {
  installOperations(host, {});
}
