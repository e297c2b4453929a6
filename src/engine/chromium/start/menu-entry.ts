import { symlinkSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileExists, makeFolder } from '../../../base/files.js';
import { findProgram } from '../../../base/programs.js';

const MENU_PROGRAMS = ['xdg-desktop-menu', 'xdg-icon-resource'];

/**
 * The search path for a Chromium that leaves the user's menu alone. It would put an entry for its own app there, which
 * opens the window without the shell, and half of the first start goes into that. In place of the programs that do it, it
 * finds one that does nothing.
 */
export function pathWithoutMenu(userData: string, path = ''): string {
  const nothing = process.platform === 'linux' && findProgram('true');
  if (!nothing) return path;
  const folder = join(userData, 'Menu Programs');
  try {
    makeFolder(folder, 0o700);
    for (const name of MENU_PROGRAMS) if (!fileExists(join(folder, name))) symlinkSync(nothing, join(folder, name));
  } catch {
    // An entry too many in the menu stops nobody.
  }
  return folder + delimiter + path;
}
