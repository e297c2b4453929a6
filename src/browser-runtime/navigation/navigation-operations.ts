/*
 * Gathers the groups of navigation methods into one type and hands them all to the same host. They
 * need each other there: search, for one, runs through this.navigate.
 */
import { installOperations } from '../install-operations.js';
import { type NavigationCommandOperations, navigationCommandOperations } from './commands.js';
import { type HistoryOperations, historyOperations } from './history.js';
import { type LoadWaitOperations, loadWaitOperations } from './load-wait.js';
import { type NavigateOperations, navigateOperations } from './navigate.js';
import { type SearchOperations, searchOperations } from './search.js';

/**
 * A new group belongs here for its types and in the function below for its code; the type alone
 * installs nothing.
 */
export interface NavigationOperations
  extends NavigationCommandOperations,
    NavigateOperations,
    LoadWaitOperations,
    HistoryOperations,
    SearchOperations {}

/** How the agent moves a tab from page to page. */
export function installNavigationOperations(host: { readonly prototype: object }): void {
  installOperations(host, navigationCommandOperations);
  installOperations(host, navigateOperations);
  installOperations(host, loadWaitOperations);
  installOperations(host, historyOperations);
  installOperations(host, searchOperations);
}
