/*
 * Turns a handful of callbacks into the template for the menu bar. Entries with a role have no
 * click handler and leave their behaviour to the engine, while the remaining ones call into
 * MenuActions. It only builds data: installing the menu is up to the caller.
 */
import type { MenuItem } from '../../engine/contract.js';
import { APP_NAME } from '../vendor.js';
import { ZOOM_STEP } from './zoom.js';

/**
 * The first three are passed on as bare functions, without their object, so an implementation must
 * not rely on `this`.
 */
export interface MenuActions {
  openSettings(): void;
  openUpdates(): void;
  /** Closes the preview that the page shows, else the window. */
  closeFrontmost(): void;
  /** Null for the actual size, else the change of the level. */
  zoom(change: number | null): void;
}

const separator: MenuItem = { type: 'separator' };
/**
 * The name 'separator' stands for a dividing line, so a whole group fits in one call: 'hide',
 * 'separator', 'quit' gives two role entries with the shared line between them.
 */
const roles = (...names: string[]): MenuItem[] => names.map((role) => (role === 'separator' ? separator : { role }));

/** The menu bar of macOS. Elsewhere the window has none: the page draws its own controls. */
export function buildApplicationMenu(actions: MenuActions): MenuItem[] {
  // One entry used twice, in the application menu and under Help, so both behave alike.
  const checkForUpdates: MenuItem = { label: 'Check for Updates…', click: actions.openUpdates };
  return [
    {
      label: APP_NAME,
      submenu: [
        { role: 'about', label: `About ${APP_NAME}` },
        checkForUpdates,
        separator,
        { label: 'Settings…', accelerator: 'Command+,', click: actions.openSettings },
        separator,
        ...roles('services', 'separator', 'hide', 'hideOthers', 'unhide', 'separator', 'quit'),
      ],
    },
    { label: 'File', submenu: [{ label: 'Close', accelerator: 'Command+W', click: actions.closeFrontmost }] },
    {
      label: 'Edit',
      submenu: roles('undo', 'redo', 'separator', 'cut', 'copy', 'paste', 'delete', 'selectAll'),
    },
    {
      label: 'View',
      submenu: [
        ...roles('reload', 'forceReload', 'toggleDevTools', 'separator'),
        { label: 'Actual Size', accelerator: 'Command+0', click: () => actions.zoom(null) },
        { label: 'Zoom In', accelerator: 'Command+Plus', click: () => actions.zoom(ZOOM_STEP) },
        { label: 'Zoom Out', accelerator: 'Command+-', click: () => actions.zoom(-ZOOM_STEP) },
        ...roles('separator', 'togglefullscreen'),
      ],
    },
    { label: 'Window', submenu: roles('minimize', 'zoom', 'front') },
    { role: 'help', submenu: [checkForUpdates] },
  ];
}
