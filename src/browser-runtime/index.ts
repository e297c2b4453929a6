export * from './dom/index.js';
export * from './rpc-server.js';
export * from './runtime-stub.js';
