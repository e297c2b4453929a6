import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, posix, resolve, win32 } from 'node:path';
import { directoryExists } from '../base/files.js';

export interface QuorHomeOptions {
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  userHome?: string;
  /**
   * Reads a variable of the user from the Windows registry. A program started from the desktop has the environment of
   * the login, so a value set later is found only there.
   */
  readUserVariable?: (name: string) => string | null;
  folderExists?: (path: string) => boolean;
}

/** The folder of the user's data, for the shell and its backend alike. Creates nothing. */
export function resolveQuorHome(options: QuorHomeOptions = {}): string {
  const { env = process.env, platform = process.platform, userHome = homedir() } = options;
  const path = platform === 'win32' ? win32 : posix;
  if (env.QUOR_HOME) return path.resolve(env.QUOR_HOME);
  // A throw-away user-data folder never touches the user's real home.
  if (env.QUOR_DESKTOP_USER_DATA_DIR) return path.join(path.resolve(env.QUOR_DESKTOP_USER_DATA_DIR), 'quor-home');
  const legacy = path.join(userHome, '.quor');
  if (platform !== 'win32') return legacy;
  const stored = options.readUserVariable?.('QUOR_HOME');
  if (stored) return path.resolve(stored);
  if (!env.LOCALAPPDATA) return legacy;
  const folderExists = options.folderExists ?? directoryExists;
  const native = path.join(env.LOCALAPPDATA, 'quor');
  return !folderExists(native) && folderExists(legacy) ? legacy : native;
}

/** The platform's default product folder, whatever the Quor home is. */
export function nativeQuorRoot(options: Pick<QuorHomeOptions, 'env' | 'platform' | 'userHome'> = {}): string {
  const { env = process.env, platform = process.platform, userHome = homedir() } = options;
  if (platform !== 'win32') return posix.join(userHome, '.quor');
  return win32.join(env.LOCALAPPDATA || win32.join(userHome, 'AppData', 'Local'), 'quor');
}

/** The fixed installation in the Quor home. */
export function quorPaths(home: string) {
  return {
    desktopLog: join(home, 'logs', 'desktop.log'),
    activeQuorRoot: join(home, 'quor-agent'),
    supportDiagnosticsRoot: join(home, 'support', 'diagnostics'),
    supportAttachmentsStagingRoot: join(home, 'support', 'attachments', 'staging'),
    analyticsIdentity: join(home, 'analytics', 'identity.json'),
  };
}

/** Folders that no web page may read files from. */
export function browserProtectedFileRoots(home: string, nativeRoot: string = nativeQuorRoot()): string[] {
  return [...new Set([resolve(home), resolve(nativeRoot)])];
}

export interface AnalyticsIdentity {
  anonymousId?: string;
  deviceId?: string;
  installId?: string;
}

/** The anonymous identity that the backend keeps in the Quor home; empty when there is none. */
export function readAnalyticsIdentity(home: string): AnalyticsIdentity {
  let stored: Record<string, unknown> | null;
  try {
    stored = JSON.parse(readFileSync(quorPaths(home).analyticsIdentity, 'utf8'));
  } catch {
    // Before the backend's first start there is no file.
    return {};
  }
  const identity: AnalyticsIdentity = {};
  for (const field of ['anonymousId', 'deviceId', 'installId'] as const) {
    const value = stored?.[field];
    if (typeof value === 'string' && value) identity[field] = value;
  }
  return identity;
}
