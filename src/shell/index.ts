export { shellHandlers, shellMessageHandlers } from './handlers.js';
export {
  LOAD_STEPS,
  type LoadSteps,
  type Neighbours,
  READY_STEPS,
  type ReadySteps,
  type Shell,
  startShell,
} from './start-up.js';
