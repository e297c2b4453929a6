import { readFileSync } from 'node:fs';
import { makeFolder, writeFileAtomic } from '../../base/files.js';
import { errorText } from '../../base/text.js';
import { type Installation, isQuorSourceRoot, pathFromEnv, sourceRepoRoot } from './installation.js';
import { pathsOf } from './machine.js';

export const DEFAULT_PROJECT_DIR_CONFIG_FILENAME = 'project-dir.json';

const ARCHIVE_SEGMENT = /app\.asar(?=[\\/]|$)/;

/** The backend tree that version information speaks of. */
export function resolveDisplayRoot(installation: Installation): string {
  const { machine, isPackaged, resourcesPath, activeQuorRoot } = installation;
  const checkout = sourceRepoRoot(installation);
  const candidates = [
    pathFromEnv('QUOR_DESKTOP_QUOR_ROOT', machine),
    isPackaged && resourcesPath ? pathsOf(machine.platform).join(resourcesPath, 'quor-src') : null,
    checkout,
    activeQuorRoot,
  ];
  return candidates.find((root) => root && isQuorSourceRoot(root, machine)) || checkout;
}

/** The real folder beside the application archive that holds a path's unpacked copy. */
export function unpackedPathFor(path: string): string {
  return path.replace(ARCHIVE_SEGMENT, 'app.asar.unpacked');
}

/** The folder whose files the backend serves as the UI, so it must exist outside any archive. */
export function resolveWebDist(installation: Installation): string {
  const { machine, appRoot, isPackaged, log } = installation;
  const { join } = pathsOf(machine.platform);
  const chosen = pathFromEnv('QUOR_DESKTOP_WEB_DIST', machine);
  if (chosen && machine.directoryExists(chosen)) return chosen;
  const unpacked = join(unpackedPathFor(appRoot), 'dist');
  if (machine.directoryExists(unpacked)) return unpacked;
  const inside = join(appRoot, 'dist');
  // The engine's file system shows folders inside the archive as existing ones; only the path's text tells.
  if (isPackaged && ARCHIVE_SEGMENT.test(inside)) {
    log(
      `[web-dist] ${inside} lies inside the application archive. Static routes will 404. Keep the UI folder unpacked when packaging, or set QUOR_DESKTOP_WEB_DIST.`,
    );
  }
  return inside;
}

/** The page that the main window loads. */
export function resolveRendererIndex(installation: Installation): string {
  const { machine, appRoot, log } = installation;
  const { join } = pathsOf(machine.platform);
  const own = join(appRoot, 'dist', 'index.html');
  if (machine.fileExists(own)) return own;
  const served = join(resolveWebDist(installation), 'index.html');
  if (machine.fileExists(served)) return served;
  log(
    `[renderer] index.html not found — the desktop app was packaged without a renderer bundle. Tried: ${own}, ${served}. Rebuild with: quor desktop --force-build`,
  );
  return own;
}

/** The working folder of the backend and of new sessions. */
export function resolveQuorCwd(installation: Installation): string {
  const { machine, isPackaged, homeFolder } = installation;
  const { resolve } = pathsOf(machine.platform);
  const candidates = [
    readDefaultProjectDir(installation),
    machine.env.QUOR_DESKTOP_CWD,
    machine.env.INIT_CWD,
    // In a packaged build these are the installation.
    ...(isPackaged ? [] : [currentFolder(), sourceRepoRoot(installation)]),
    homeFolder,
  ];
  const absolute = candidates.filter((candidate) => !!candidate).map((candidate) => resolve(candidate!));
  return absolute.find(machine.directoryExists) ?? homeFolder;
}

function currentFolder(): string | null {
  try {
    return process.cwd();
  } catch {
    // The folder that the shell was started in has been deleted.
    return null;
  }
}

/** Whether a folder belongs to the installed application, where no session may work. */
export function isPackagedInstallPath(dir: string, installation: Installation): boolean {
  if (!installation.isPackaged) return false;
  const { resolve, dirname, sep } = pathsOf(installation.machine.platform);
  const folder = resolve(dir);
  return [installation.appRoot, dirname(installation.execPath)]
    .map((root) => resolve(root))
    .some((root) => folder === root || folder.startsWith(root + sep));
}

/** Where a new session may work, given what the page asked for. */
export function sanitizeWorkspaceCwd(cwd: unknown, installation: Installation): { cwd: string; sanitized: boolean } {
  const requested = typeof cwd === 'string' ? cwd.trim() : '';
  if (!requested) return { cwd: resolveQuorCwd(installation), sanitized: false };
  const folder = pathsOf(installation.machine.platform).resolve(requested);
  if (isPackagedInstallPath(folder, installation) || !installation.machine.directoryExists(folder)) {
    return { cwd: resolveQuorCwd(installation), sanitized: true };
  }
  return { cwd: folder, sanitized: false };
}

export function readDefaultProjectDir({ machine, userData }: Installation): string | null {
  const { join, resolve } = pathsOf(machine.platform);
  let dir: unknown;
  try {
    dir = JSON.parse(readFileSync(join(userData, DEFAULT_PROJECT_DIR_CONFIG_FILENAME), 'utf8'))?.dir;
  } catch {
    // A missing or torn file means no preference.
    return null;
  }
  if (typeof dir !== 'string' || !dir.trim()) return null;
  const folder = resolve(dir);
  return machine.directoryExists(folder) ? folder : null;
}

export function writeDefaultProjectDir(dir: string | null, { machine, userData, log }: Installation): void {
  const { join, resolve } = pathsOf(machine.platform);
  const content = typeof dir === 'string' && dir ? { dir: resolve(dir) } : {};
  try {
    makeFolder(userData);
    writeFileAtomic(join(userData, DEFAULT_PROJECT_DIR_CONFIG_FILENAME), JSON.stringify(content, null, 2));
  } catch (error) {
    log(`[settings] write default project dir failed: ${errorText(error)}`);
  }
}

export function defaultProjectDirSetting(installation: Installation): { dir: string | null; defaultLabel: string } {
  const defaultLabel = pathsOf(installation.machine.platform).join(installation.homeFolder, 'quor-projects');
  return { dir: readDefaultProjectDir(installation), defaultLabel };
}
