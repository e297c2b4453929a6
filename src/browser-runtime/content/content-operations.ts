/*
 * Hands the operations for page content and those for page queries to the same host, one group
 * after the other; the joint interface describes both as one type.
 */
import { installOperations } from '../install-operations.js';
import { type PageContentOperations, pageContentOperations } from './page-content.js';
import { type PageQueryOperations, pageQueryOperations } from './page-queries.js';

export interface ContentOperations extends PageContentOperations, PageQueryOperations {}

/** What a page says, for an agent that reads it. */
export function installContentOperations(host: { readonly prototype: object }): void {
  installOperations(host, pageContentOperations);
  installOperations(host, pageQueryOperations);
}
