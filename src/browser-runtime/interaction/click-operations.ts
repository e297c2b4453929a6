import { installOperations } from '../install-operations.js';
import { type ElementAccessOperations, elementAccessOperations } from './element-access.js';
import { type ElementLookupOperations, elementLookupOperations } from './element-lookup.js';

export interface ClickOperations extends ElementAccessOperations, ElementLookupOperations {}

/** The agent's pointer: from the element that it means to what a click has brought about. */
export function installClickOperations(host: { readonly prototype: object }): void {
  installOperations(host, elementLookupOperations);
  installOperations(host, elementAccessOperations);
}
