export * from './resource-governor.js';
export { defaultLiveViewBudget, defaultMemoryBudgetMB } from './resource-policy.js';
export { BrowserSessionController, type TabMetaInput } from './session-controller.js';
export * from './session-projector.js';
export { canHideBrowserSurface } from './surface-policy.js';
export type * from './topology-transition.js';
export type * from './types.js';
