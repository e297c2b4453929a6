export { resolveQuorCwd } from './backend/locations.js';
export { setUpDesktopServices } from './desktop-services.js';
export { type FileHandlerOptions, fileHandlers } from './files/handlers.js';
export { declareMediaProtocol, registerMediaProtocol } from './files/media-protocol.js';
export { sensitiveFileBlockReason } from './files/path-guard.js';
export { type PreviewFileChange, PreviewWatchers } from './files/preview-watchers.js';
export { shellHandlers, shellMessageHandlers } from './handlers.js';
export { type ImageHandlerOptions, imageHandlers } from './images/handlers.js';
export { copyImageFromUrl, saveImageFromUrl } from './images/image-actions.js';
export {
  LOAD_STEPS,
  type LoadSteps,
  type Neighbours,
  READY_STEPS,
  type ReadySteps,
  type Shell,
  startShell,
} from './start-up.js';
export { windowHandlers, windowMessageHandlers } from './window/handlers.js';
export { getAppIconPath } from './window/look.js';
export type { BrowserHost, MainWindow } from './window/main-window.js';
export { configureSpellChecker, installMediaPermissions } from './window/permissions.js';
export { installApplicationMenu, setUpMainWindow } from './window/setup.js';
