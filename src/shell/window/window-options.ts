import { join } from 'node:path';
import { fileExists } from '../../base/files.js';
import type { WindowState } from '../../bridge/index.js';
import type { BrowserWindow, BrowserWindowOptions } from '../../engine/contract.js';
import { unpackedPathFor } from '../backend/locations.js';
import { APP_NAME } from '../vendor.js';
import { LOGIN_CARD_WINDOW_MIN_SIZE, LOGIN_CARD_WINDOW_SIZE, type Size, WORKSPACE_MIN_SIZE } from './geometry.js';

export const TITLEBAR_HEIGHT = 34;
const MACOS_TRAFFIC_LIGHTS_HEIGHT = 14;
/** Centres the buttons on the page's header row, which starts as far below the top as the buttons are high. */
export const WINDOW_BUTTON_POSITION = {
  x: 24,
  y: MACOS_TRAFFIC_LIGHTS_HEIGHT + (TITLEBAR_HEIGHT - MACOS_TRAFFIC_LIGHTS_HEIGHT) / 2,
};
/** What the page keeps free at the top right for the window buttons that it draws itself. */
const NATIVE_OVERLAY_BUTTON_WIDTH = 128;

export const TRANSPARENT = '#00000000';
export const WINDOW_BACKGROUND = '#e8edf8';
export const UNDER_WINDOW = 'under-window';

/** The first application icon that exists as a file. */
export function getAppIconPath(appRoot: string): string | undefined {
  return [
    join(appRoot, 'public', 'apple-touch-icon.png'),
    join(appRoot, 'dist', 'apple-touch-icon.png'),
    join(unpackedPathFor(appRoot), 'dist', 'apple-touch-icon.png'),
  ].find(fileExists);
}

export interface MainWindowStyle {
  platform: NodeJS.Platform;
  /** Null for the login card. */
  workspace: (Size & { x?: number; y?: number }) | null;
  icon: string | undefined;
  /** The script that publishes the desktop's members in the page. */
  preload: string;
}

export function mainWindowOptions({ platform, workspace, icon, preload }: MainWindowStyle): BrowserWindowOptions {
  const least = workspace ? WORKSPACE_MIN_SIZE : LOGIN_CARD_WINDOW_MIN_SIZE;
  return {
    show: false,
    useContentSize: true,
    ...(workspace ?? LOGIN_CARD_WINDOW_SIZE),
    minWidth: least.width,
    minHeight: least.height,
    title: APP_NAME,
    ...(icon ? { icon } : {}),
    roundedCorners: true,
    ...(platform === 'darwin'
      ? {
          titleBarStyle: 'hidden',
          titleBarOverlay: { height: TITLEBAR_HEIGHT },
          trafficLightPosition: WINDOW_BUTTON_POSITION,
          transparent: true,
          vibrancy: UNDER_WINDOW,
          visualEffectState: 'active',
          backgroundColor: TRANSPARENT,
        }
      : { frame: false, backgroundColor: WINDOW_BACKGROUND }),
    webPreferences: {
      preload,
      contextIsolation: true,
      sandbox: true,
      nodeIntegration: false,
      webviewTag: true,
      devTools: true,
      // An answer streams into the page frame by frame, also while the window is covered.
      backgroundThrottling: false,
    },
  };
}

export function windowStateOf(window: BrowserWindow | null, platform: NodeJS.Platform): WindowState {
  const isMac = platform === 'darwin';
  return {
    isFullscreen: window?.isFullScreen() ?? false,
    nativeOverlayWidth: isMac ? 0 : NATIVE_OVERLAY_BUTTON_WIDTH,
    windowButtonPosition: isMac ? (window?.getWindowButtonPosition?.() ?? WINDOW_BUTTON_POSITION) : null,
  };
}
