export { setUpDesktopServices } from './desktop/desktop-services.js';
export { setUpFileServices } from './file-services.js';
export { declareMediaProtocol, registerMediaProtocol } from './files/media-protocol.js';
export { sensitiveFileBlockReason } from './files/path-guard.js';
export { shellHandlers, shellMessageHandlers } from './handlers.js';
export { browserProtectedFileRoots } from './quor-home.js';
export { type EarlyShell, startEarlyShell } from './start/early-shell.js';
export {
  LOAD_STEPS,
  type LoadSteps,
  READY_STEPS,
  type ReadySteps,
  type Shell,
  type ShellHooks,
  startShell,
} from './start/start-up.js';
export { Updates } from './updates.js';
export { windowHandlers, windowMessageHandlers } from './window/handlers.js';
export type { BrowserHost, MainWindow } from './window/main-window.js';
export { configureSpellChecker, installMediaPermissions } from './window/permissions.js';
export { installApplicationMenu, setUpMainWindow } from './window/setup.js';
export { getAppIconPath } from './window/window-options.js';
