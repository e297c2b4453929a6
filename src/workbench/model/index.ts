export { BrowserSessionController, type TabMetaInput } from './session-controller.js';
export type * from './topology-transition.js';
export type * from './types.js';
