import { existsSync } from 'node:fs';
import { join } from 'node:path';

// What the start of Chromium's process has to know of the host page. The page itself needs much more code.

/** Fixed, so that an installed profile finds the same app again: 32 bytes of the kind for apps under development. */
export const HOST_ORIGIN = 'isolated-app://pdbvoymds75yb7dqkgtjwut7kw4kymyoft7hqtv6zk7xppr34r6qaaac';
/** What Chromium makes of the address above. */
const INSTALLED_ID = 'ceklgiafgihkgikhipkdhknjhmmdenlp';
/** Where the window stands as long as it is not to be seen. */
export const OFF_SCREEN = -4000;

/** Opens the window with Chromium itself, which is quicker, in a profile that knows the app. */
export function openingSwitch(userData: string): string | null {
  const known = join(userData, 'Default', 'Web Applications', 'Manifest Resources', INSTALLED_ID);
  return existsSync(known) ? `--app-id=${INSTALLED_ID}` : null;
}
