/*
 * Connects the file and image modules with the engine, the installation and the main window. One
 * set of preview watchers serves both the page's requests and `closePreviewWatchers`, so that
 * closing ends the watches the page started. Changes they notice are sent to the page.
 */
import type { BrowserWindow } from '../engine/contract.js';
import { resolveQuorCwd } from './backend/locations.js';
import { fileHandlers } from './files/handlers.js';
import { PreviewWatchers } from './files/preview-watchers.js';
import { imageHandlers } from './images/handlers.js';
import { copyImageFromUrl, saveImageFromUrl } from './images/image-actions.js';
import type { Shell } from './start/start-up.js';

/** What the page gets of the user's files and images, and what its context menu does with images. */
export function setUpFileServices(
  { engine, installation, isWsl, send }: Shell,
  getMainWindow: () => BrowserWindow | null,
) {
  const watchers = new PreviewWatchers((change) => send('quor:preview-file-changed', change));
  return {
    closePreviewWatchers: () => watchers.closeAll(),
    copyImageFromUrl: (url: string) => copyImageFromUrl(url, engine),
    // The window is asked for at each call, since it may be null or another one by then.
    saveImageFromUrl: (url: string) => saveImageFromUrl(url, engine.dialog, getMainWindow()),
    handlers: {
      ...fileHandlers({
        dialog: engine.dialog,
        getMainWindow,
        watchers,
        homeFolder: installation.homeFolder,
        workingFolder: () => resolveQuorCwd(installation),
      }),
      ...imageHandlers({ engine, getMainWindow, isWsl, userDataFolder: installation.userData }),
    },
  };
}
