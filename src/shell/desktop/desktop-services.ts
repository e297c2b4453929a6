/*
 * Builds the terminals and the link opener once from the parts of the shell, and merges the
 * request handlers of several modules into one object. The caller also gets the opener and a way
 * to end the terminals, both working on what the handlers use. The spreads run in order, so a
 * later handler would replace an earlier one of the same name.
 */
import { join } from 'node:path';
import { folderHandlers } from '../files/folders.js';
import { linkTitleHandlers } from '../link-titles/link-titles.js';
import type { Shell } from '../start/start-up.js';
import type { PseudoTerminals } from '../terminal/pseudo-terminal.js';
import { Terminals, terminalHandlers } from '../terminal/terminals.js';
import { COLLECT_VAULT_FILE, vaultHandlers } from './collect-vault.js';
import { desktopHandlers } from './desktop-handlers.js';
import { openExternalUrl } from './external-url.js';

/** What the page gets from the desktop besides its window, files and images. */
export function setUpDesktopServices({ engine, installation, isWsl, log, terminalLibrary }: Shell) {
  const terminals = new Terminals({
    library: terminalLibrary as PseudoTerminals | null,
    appVersion: engine.app.getVersion(),
    homeFolder: installation.homeFolder,
  });
  // Page requests and the returned `openExternalUrl` share this closure, and so the same scheme
  // checks and log.
  const openOutside = (url: unknown) => openExternalUrl(url, { shell: engine.shell, isWsl, log: log.rememberLog });
  return {
    openExternalUrl: openOutside,
    endTerminals: () => terminals.endAll(),
    handlers: {
      ...terminalHandlers(terminals),
      ...folderHandlers(),
      ...linkTitleHandlers(engine),
      ...vaultHandlers({ path: join(installation.userData, COLLECT_VAULT_FILE), safeStorage: engine.safeStorage }),
      ...desktopHandlers({ engine, installation, openExternalUrl: openOutside }),
    },
  };
}
