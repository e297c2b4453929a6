export { shellRequests } from './requests.js';
export { type Neighbours, READY_STEPS, type ReadySteps, type Shell, startShell } from './start-up.js';
