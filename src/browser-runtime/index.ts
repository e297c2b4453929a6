export type * from './events/event-bus.js';
export { EVENT_TYPES } from './events/event-types.js';
export { installBrowserRequestGuard, type RequestGuardOptions } from './policies/request-guard.js';
export { createBrowserRuntimeRpcServer, startBrowserRuntimeServer } from './rpc-server.js';
export { ElectronBrowserRuntime } from './runtime-host.js';
export type * from './runtime-options.js';
export type * from './session/session-state.js';
export type * from './visual/control-state.js';
export type * from './workbench-entry.js';
