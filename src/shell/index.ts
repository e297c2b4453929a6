export { shellHandlers, shellMessageHandlers } from './handlers.js';
export { type Neighbours, READY_STEPS, type ReadySteps, type Shell, startShell } from './start-up.js';
