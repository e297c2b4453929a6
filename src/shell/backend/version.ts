import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { VersionInfo } from '../../bridge/index.js';
import type { Engine } from '../../engine/contract.js';
import { resolveDisplayRoot } from './locations.js';
import type { Places } from './places.js';

/** The backend package's version, else the application's own. */
export function resolveQuorVersion(places: Places, appVersion: string): string {
  try {
    const source = readFileSync(join(resolveDisplayRoot(places), 'quor_cli', '__init__.py'), 'utf8');
    return /__version__\s*=\s*["']([^"']+)["']/.exec(source)?.[1] ?? appVersion;
  } catch {
    // No backend source here, as in a run whose backend is missing.
    return appVersion;
  }
}

export function versionInfo({ app, versions }: Pick<Engine, 'app' | 'versions'>, places: Places): VersionInfo {
  return {
    appVersion: resolveQuorVersion(places, app.getVersion()),
    electronVersion: versions.electron,
    nodeVersion: versions.node,
    platform: places.machine.platform,
    quorRoot: resolveDisplayRoot(places),
  };
}
