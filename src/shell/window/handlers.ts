/*
 * Maps the page's channels to the window code: requests, whose results are answers, and messages,
 * which expect none. Most entries pass straight to the main window, but zoom is read and set on
 * the window that the sender belongs to.
 */
import type { MessageHandlers, RequestHandlers } from '../../bridge/index.js';
import { fieldsOf } from '../../bridge/index.js';
import type { Engine } from '../../engine/contract.js';
import type { MainWindow } from './main-window.js';
import { requestMicrophoneAccess } from './permissions.js';
import { percentToZoomLevel, setAndPersistZoomLevel, zoomStateOf } from './zoom.js';

/** The window's part of what the UI page may ask. The controls act on the main window, whichever page sent them. */
export function windowHandlers(engine: Engine, mainWindow: MainWindow) {
  // With no window open, minimize and close do nothing and is-maximized answers false. `satisfies`
  // checks the channel names and signatures while keeping the exact type of this object.
  return {
    'quor:window:minimize': () => mainWindow.current?.minimize(),
    'quor:window:toggle-maximize': () => mainWindow.toggleMaximize(),
    'quor:window:close': () => mainWindow.current?.close(),
    'quor:window:is-maximized': () => mainWindow.current?.isMaximized() ?? false,
    'quor:window:set-profile': (_event, profile) => mainWindow.profiles.setProfile(profile),
    'quor:zoom:get': ({ sender }) => zoomStateOf(engine.BrowserWindow.fromWebContents(sender)),
    'quor:requestMicrophoneAccess': () => requestMicrophoneAccess(engine),
  } satisfies Partial<RequestHandlers>;
}

/**
 * Values from the page are converted before they go further: the theme through fieldsOf, the flag
 * with Boolean, and the percent with Number, so '125' counts as 125.
 */
export function windowMessageHandlers(engine: Engine, mainWindow: MainWindow, log: (text: string) => void) {
  return {
    'quor:titlebar-theme': (theme) => mainWindow.setTitleBarTheme(fieldsOf(theme)),
    'quor:previewShortcutActive': (active) => mainWindow.setPreviewShortcutActive(Boolean(active)),
    'quor:zoom:set-percent': ({ sender }, percent) =>
      setAndPersistZoomLevel(engine.BrowserWindow.fromWebContents(sender), percentToZoomLevel(Number(percent)), log),
  } satisfies Partial<MessageHandlers>;
}
