import { dirname, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { BrowserWindow, ConsoleMessageEvent } from '../../engine/contract.js';

/** What the main window shows: a development server's page, or a file of the UI bundle. */
export interface UiAddress {
  url: string;
  isDevServer: boolean;
}

/** Keeps the UI page where it is: whatever it wants to open elsewhere goes to the system's own applications. */
export function keepAtHome(window: BrowserWindow, home: UiAddress, openExternalUrl: (url: string) => void): void {
  const page = window.webContents;
  page.setWindowOpenHandler(({ url }) => {
    openExternalUrl(url);
    return { action: 'deny' };
  });
  page.on('will-navigate', (event, url) => {
    if (isInside(url, home)) return;
    event.preventDefault();
    openExternalUrl(url);
  });
}

export function isInside(target: string, home: UiAddress): boolean {
  if (!URL.canParse(target)) return false;
  const url = new URL(target);
  // Two opaque origins are equal as texts ("null") and say nothing.
  if (home.isDevServer) return url.origin === new URL(home.url).origin && url.origin !== 'null';
  if (url.protocol !== 'file:') return false;
  try {
    const path = relative(dirname(fileURLToPath(home.url)), fileURLToPath(url));
    return path !== '..' && !path.startsWith(`..${sep}`) && !/^([a-z]:|[\\/])/i.test(path);
  } catch {
    // An address that names no local path.
    return false;
  }
}

export function logPageTrouble(window: BrowserWindow, log: (text: string) => void): void {
  const page = window.webContents;
  page.on('unresponsive', () => log('[renderer] webContents became unresponsive'));
  page.on('console-message', (event, ...rest) => {
    const error = consoleErrorOf(event, rest);
    if (error) log(`[renderer console] ${error}`);
  });
}

/** The facts stand on the event or, with some engines, only in the arguments, where the level is a number. */
export function consoleErrorOf(event: Partial<ConsoleMessageEvent>, rest: readonly unknown[]): string | null {
  const [level, message, line, source] =
    event?.message === undefined
      ? rest.map((value, index) => (index === 0 && value === 3 ? 'error' : value))
      : [event.level, event.message, event.lineNumber, event.sourceId];
  return level === 'error' ? `${message} (${source}:${line})` : null;
}
