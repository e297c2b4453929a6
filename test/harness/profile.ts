import { rm } from 'node:fs/promises';

/**
 * Removes a folder with a profile whose browser has ended. Its last processes may still write there, and unlike `rmSync`
 * this looks again for what has come meanwhile.
 */
export function removeProfile(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 20 });
}
