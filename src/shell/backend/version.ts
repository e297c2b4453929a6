/*
 * Gathers version facts about the running application. The backend's version is read from its
 * Python source as text, so no interpreter has to run.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { VersionInfo } from '../../bridge/index.js';
import type { Engine } from '../../engine/contract.js';
import type { Installation } from './installation.js';
import { resolveDisplayRoot } from './locations.js';

/** The backend package's version, else the application's own. */
export function resolveQuorVersion(installation: Installation, appVersion: string): string {
  try {
    const source = readFileSync(join(resolveDisplayRoot(installation), 'quor_cli', '__init__.py'), 'utf8');
    // The first match counts: `__version__ = "1.4.2"` gives `1.4.2`. A file without such a quoted
    // value gives the application's version.
    return /__version__\s*=\s*["']([^"']+)["']/.exec(source)?.[1] ?? appVersion;
  } catch {
    // No backend source here, as in a run whose backend is missing.
    return appVersion;
  }
}

export function versionInfo(
  { app, versions }: Pick<Engine, 'app' | 'versions'>,
  installation: Installation,
): VersionInfo {
  // `appVersion` is the backend package's version whenever that can be read, so it may differ from
  // `app.getVersion()`.
  return {
    appVersion: resolveQuorVersion(installation, app.getVersion()),
    electronVersion: versions.electron,
    nodeVersion: versions.node,
    platform: installation.machine.platform,
    quorRoot: resolveDisplayRoot(installation),
  };
}
