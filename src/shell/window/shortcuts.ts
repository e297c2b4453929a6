/*
 * Catches key presses before the page gets them and turns some into actions on the window. Each
 * shortcut only decides: it returns the action or null, and the listener in installShortcuts runs
 * it. No key matches two of the three shortcuts, so their order doesn't matter.
 */
import type { BrowserWindow, KeyInput } from '../../engine/contract.js';
import { setAndPersistZoomLevel, ZOOM_STEP } from './zoom.js';

export interface ShortcutOptions {
  /** Whether the page shows a preview that the close shortcut should close. */
  isPreviewActive(): boolean;
  closePreview(): void;
  log(text: string): void;
  platform: NodeJS.Platform;
}

/** What a key does to the window; null leaves it to the page and the menu. */
export type Shortcut = (key: KeyInput) => (() => void) | null;

export function installShortcuts(window: BrowserWindow, options: ShortcutOptions): void {
  for (const shortcut of [
    previewShortcut(options),
    devToolsShortcut(window, options),
    zoomShortcuts(window, options),
  ]) {
    window.webContents.on('before-input-event', (event, key) => {
      if (key.type !== 'keyDown') return;
      const act = shortcut(key);
      if (!act) return;
      // Comes before the test for repeats, so a repeat that still matches is swallowed too instead
      // of reaching the page or the menu.
      event.preventDefault();
      // A key that is held down repeats itself; it was pressed once.
      if (!key.isAutoRepeat) act();
    });
  }
}

export function previewShortcut({ isPreviewActive, closePreview, platform }: ShortcutOptions): Shortcut {
  // Without an open preview the key goes on, so the menu or the page can still use it.
  return (key) =>
    isPreviewActive() && hasOnlyPlatformModifier(key, platform) && key.key.toLowerCase() === 'w' ? closePreview : null;
}

function devToolsShortcut(window: BrowserWindow, { platform }: ShortcutOptions): Shortcut {
  return (key) => {
    const modifiers = platform === 'darwin' ? key.meta && key.alt : key.control && key.shift;
    // With Shift held the letter arrives as 'I', hence the lower case. F12 counts with or without
    // modifiers.
    const wanted = key.key === 'F12' || (modifiers && key.key.toLowerCase() === 'i');
    return wanted ? () => toggleDevTools(window) : null;
  };
}

export function zoomShortcuts(window: BrowserWindow, { platform, log }: ShortcutOptions): Shortcut {
  return (key) => {
    if (!hasOnlyPlatformModifier(key, platform)) return null;
    // The level comes as a function, so the current zoom is read when the action runs, not when
    // the key is matched.
    const set = (level: () => number) => () => setAndPersistZoomLevel(window, level(), log);
    const current = () => window.webContents.getZoomLevel();
    if (key.key === '0') return set(() => 0);
    // Shift is already ruled out, so '+' counts only where it is typed without Shift, as on a
    // number pad; '=' serves layouts that have both on one key.
    if (key.key === '=' || key.key === '+') return set(() => current() + ZOOM_STEP);
    if (key.key === '-') return set(() => current() - ZOOM_STEP);
    return null;
  };
}

export function toggleDevTools({ webContents }: BrowserWindow): void {
  if (webContents.isDevToolsOpened()) webContents.closeDevTools();
  else webContents.openDevTools({ mode: 'detach' });
}

function hasOnlyPlatformModifier(key: KeyInput, platform: NodeJS.Platform): boolean {
  // AltGr on Windows reports Control and Alt together; ruling out Alt keeps typed characters from
  // acting as shortcuts.
  return (platform === 'darwin' ? key.meta : key.control) && !key.alt && !key.shift;
}
