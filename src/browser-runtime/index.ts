export * from './dom/index.js';
export * from './events/event-bus.js';
export * from './events/event-types.js';
export * from './policies/request-guard.js';
export * from './rpc-server.js';
export * from './runtime-stub.js';
