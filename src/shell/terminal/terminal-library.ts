import { createRequire } from 'node:module';
import { join } from 'node:path';

const NAME = 'node-pty';

/** The pseudo-terminal library, or null: everything but terminals works without it. */
export function loadTerminalLibrary(resourcesPath: string | null): unknown {
  const require = createRequire(import.meta.url);
  const installation = [NAME, ...(resourcesPath ? [join(resourcesPath, 'native-deps', NAME)] : [])];
  for (const place of installation) {
    try {
      return require(place);
    } catch {
      // Not installed here, or built for another system.
    }
  }
  return null;
}
