import { realpathSync } from 'node:fs';
import { basename, isAbsolute, normalize, relative, resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { normalizeMetadataHost } from './metadata-hosts.js';

/** What holds secrets inside a protected root. */
export const QUOR_PROTECTED_RELATIVE_FILES: ReadonlySet<string> = new Set([
  'auth.json',
  'auth.lock',
  'config.yaml',
  'config.validated.yaml',
  'client_config_cache.json',
  '.anthropic_oauth.json',
  '.env',
  'auth/google_oauth.json',
  'cache/bws_cache.json',
]);
const PROTECTED_RELATIVE_FOLDERS = ['mcp-tokens', 'pairing', 'skills/.hub'];

/** Files that hold secrets wherever they lie. */
export const SECRET_ENV_BASENAMES: ReadonlySet<string> = new Set([
  '.env',
  '.env.local',
  '.env.development',
  '.env.production',
  '.env.test',
  '.env.staging',
  '.envrc',
]);

export interface ProtectedFileOptions {
  /** Folders of which the files above are protected. */
  protectedFileRoots?: readonly string[];
  /** The shell's own test for paths that name keys or credentials. */
  sensitiveFileBlockReason: (path: string) => string | null | undefined;
  /** Whether the usual volumes open a file under any spelling of its case; true on Windows and macOS. */
  ignoresCase?: boolean;
}

/** `path` is relative to a protected root, with "/" between its parts. */
export function isProtectedRelativeQuorPath(path: string): boolean {
  return (
    QUOR_PROTECTED_RELATIVE_FILES.has(path) ||
    PROTECTED_RELATIVE_FOLDERS.some((folder) => path === folder || path.startsWith(`${folder}/`))
  );
}

/**
 * Whether a `file:` URL would read a protected file, however it is written and whatever links lead there. What can't be
 * read as a path of this machine is protected too, so that an odd spelling is no way around.
 */
export function isProtectedLocalFileUrl(url: string, options: ProtectedFileOptions): boolean {
  const text = url.trim();
  if (!URL.canParse(text)) return false;
  const parsed = new URL(text);
  if (parsed.protocol !== 'file:') return false;
  const host = normalizeMetadataHost(parsed.hostname);
  if (host && host !== 'localhost') return true;
  const written = localPath(parsed);
  if (written === null) return true;

  const { ignoresCase = process.platform === 'win32' || process.platform === 'darwin' } = options;
  const comparable = (path: string) => (ignoresCase ? normalize(path).toLowerCase() : normalize(path));
  const canonical = canonicalPath(written);
  if (SECRET_ENV_BASENAMES.has(basename(comparable(canonical)))) return true;
  if (options.sensitiveFileBlockReason(written) || options.sensitiveFileBlockReason(canonical)) return true;
  const targets = [written, canonical].map(comparable);
  return (options.protectedFileRoots ?? [])
    .filter(Boolean)
    .flatMap((root) => [resolve(root), canonicalPath(resolve(root))])
    .some((root) => targets.some((target) => isProtectedBelow(comparable(root), target)));
}

function isProtectedBelow(root: string, target: string): boolean {
  const path = relative(root, target);
  if (!path || path === '..' || path.startsWith(`..${sep}`) || isAbsolute(path)) return false;
  return isProtectedRelativeQuorPath(path.split(sep).join('/'));
}

function localPath(url: URL): string | null {
  try {
    // The host can only be "localhost" in some spelling, which not every platform takes.
    const path = fileURLToPath(`file://${url.pathname}`);
    return path.includes('\0') ? null : resolve(path); // A browser may read the path only up to there.
  } catch {
    return null; // Such as an escaped "/" or a broken escape.
  }
}

function canonicalPath(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return path; // Nothing there to read, or nothing that this user may read.
  }
}
