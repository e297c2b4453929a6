import { installOperations } from '../install-operations.js';
import { type BrowserContextOperations, browserContextOperations } from './browser-context.js';
import { type DecisionTokenOperations, decisionTokenOperations } from './decision-token.js';
import { type InterventionOperations, interventionOperations } from './intervention.js';
import { type TabActionOperations, tabActionOperations } from './tab-actions.js';
import { type TabMirrorOperations, tabMirrorOperations } from './tab-mirror.js';

export interface SessionOperations
  extends BrowserContextOperations,
    DecisionTokenOperations,
    InterventionOperations,
    TabActionOperations,
    TabMirrorOperations {}

/** A session's tabs, what the agent knows of them, and who is at the wheel. */
export function installSessionOperations(host: { readonly prototype: object }): void {
  installOperations(host, browserContextOperations);
  installOperations(host, decisionTokenOperations);
  installOperations(host, interventionOperations);
  installOperations(host, tabActionOperations);
  installOperations(host, tabMirrorOperations);
}
