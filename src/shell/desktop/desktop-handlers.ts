/*
 * Answers the page's requests for system notifications, outside links and the default project
 * folder. What the page sends is checked or converted here, then passed to the engine, to the link
 * opener in the options or to the stored setting. Picking a folder only returns the choice;
 * nothing is stored until a set request names it.
 */
import { makeFolder } from '../../base/files.js';
import { errorText } from '../../base/text.js';
import { fieldsOf, type RequestHandlers } from '../../bridge/index.js';
import type { Engine } from '../../engine/contract.js';
import type { Installation } from '../backend/installation.js';
import { readDefaultProjectDir, writeDefaultProjectDir } from '../backend/locations.js';
import { APP_NAME } from '../vendor.js';
import { getAppIconPath } from '../window/window-options.js';

export interface DesktopHandlersOptions {
  engine: Pick<Engine, 'Notification' | 'dialog'>;
  installation: Installation;
  openExternalUrl(url: unknown): boolean;
}

/** Notifications, links to the outside, and the folder in which new sessions start. */
export function desktopHandlers(options: DesktopHandlersOptions) {
  const { engine, installation, openExternalUrl } = options;
  return {
    'quor:openExternal': (url) => {
      // The opener says no by returning false; the throw turns that into a failed request.
      if (!openExternalUrl(url)) throw new Error('Invalid external URL');
    },
    'quor:notify': (notice) => {
      if (!engine.Notification.isSupported()) return false;
      const { title, body, silent } = fieldsOf(notice);
      const icon = getAppIconPath(installation.appRoot);
      new engine.Notification({
        title: String(title || APP_NAME),
        body: String(body ?? ''),
        silent: silent === true,
        ...(icon && { icon }),
      }).show();
      return true;
    },
    'quor:setting:defaultProjectDir:set': (requested) => {
      // Text is trimmed, and blank text or any other type becomes null: `" /work "` gives `/work`,
      // `"  "` gives null. Null skips the creation of a folder but is still written.
      const dir = (typeof requested === 'string' && requested.trim()) || null;
      // The folder comes first: if it can't be made, the throw leaves the stored setting as it
      // was.
      if (dir) createFolder(dir);
      writeDefaultProjectDir(dir, installation);
      return { dir };
    },
    'quor:setting:defaultProjectDir:pick': async () => {
      const { canceled, filePaths } = await engine.dialog.showOpenDialog({
        title: 'Choose default project directory',
        defaultPath: readDefaultProjectDir(installation) ?? installation.homeFolder,
        properties: ['openDirectory', 'createDirectory'],
      });
      // A dialog that ends without a path counts as canceled too.
      const dir = canceled ? undefined : filePaths[0];
      return dir === undefined ? { canceled: true, dir: null } : { canceled: false, dir };
    },
  } satisfies Partial<RequestHandlers>;
}

function createFolder(dir: string): void {
  try {
    makeFolder(dir);
  } catch (error) {
    throw new Error(`Could not create directory: ${errorText(error)}`);
  }
}
