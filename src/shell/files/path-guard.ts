import { constants, type Stats } from 'node:fs';
import { access, realpath, stat } from 'node:fs/promises';
import { posix, win32 } from 'node:path';
import { fileURLToPath } from 'node:url';

/** The largest file that is read whole as a data URL. */
export const DATA_URL_READ_MAX_BYTES = 16 * 1024 * 1024;
/** The largest file that is accepted for a text preview, of which only the head is read. */
export const TEXT_PREVIEW_SOURCE_MAX_BYTES = 64 * 1024 * 1024;

/** What may follow ".env." in the name of a file that holds no secrets. */
const SAFE_ENV_SUFFIXES = ['dist', 'example', 'sample', 'template'];
const SENSITIVE_EXTENSIONS = ['.kdbx', '.p12', '.pem', '.pfx'];
const PRIVATE_KEY_NAME = /^id_(?:rsa|dsa|ecdsa|ed25519)(?:\..+)?$/s;

/** How every refusal ends: the page sees the message, which begins with the operation's purpose. */
export interface PathError extends Error {
  code: string;
}

function ipcPathError(code: string, message: string): PathError {
  return Object.assign(new Error(message), { code });
}

export function notARegularFile(purpose: string): PathError {
  return ipcPathError('EINVAL', `${purpose} failed: only regular files can be read.`);
}

export function fileTooLarge(purpose: string, size: number, maxBytes: number): PathError {
  return ipcPathError('EFBIG', `${purpose} failed: file is too large (${size} bytes; limit ${maxBytes} bytes).`);
}

function systemPathError(error: unknown, purpose: string): PathError {
  const { code, message } = error as NodeJS.ErrnoException;
  return ipcPathError(code || 'read-error', `${purpose} failed: ${message || error}`);
}

/** The trimmed path. */
function rejectUnsafePathSyntax(filePath: unknown, purpose: string): string {
  const path = typeof filePath === 'string' ? filePath.trim() : '';
  if (!path) throw ipcPathError('invalid-path', `${purpose} failed: file path is required.`);
  if (path.includes('\0')) throw ipcPathError('invalid-path', `${purpose} failed: file path is invalid.`);
  const normalised = normalise(path);
  if (/^\/\/[?.]\/|(?:^|\/)globalroot\/device\//.test(normalised)) {
    throw ipcPathError('device-path', `${purpose} blocked: Windows device paths are not allowed.`);
  }
  return path;
}

/** For comparisons only: the file system may tell letter cases apart. */
function normalise(path: string): string {
  return path.replaceAll('\\', '/').toLowerCase();
}

/**
 * The absolute path for a path or `file:` URL that the page names. Checks its form alone, so whoever reads the file for
 * the page wants {@link resolveReadableFileForIpc}.
 */
export function resolveRequestedPathForIpc(
  filePath: unknown,
  purpose = 'File read',
  platform: NodeJS.Platform = process.platform,
): string {
  const windows = platform === 'win32';
  const { isAbsolute, resolve } = windows ? win32 : posix;
  const requested = rejectUnsafePathSyntax(filePath, purpose);
  if (!/^file:/i.test(requested)) {
    if (!isAbsolute(requested)) rejectUnsafePathSyntax(process.cwd(), purpose);
    const path = resolve(requested);
    rejectUnsafePathSyntax(path, purpose);
    return path;
  }
  let path: string;
  try {
    path = fileURLToPath(new URL(requested), { windows });
  } catch {
    // Whatever the platform dislikes about the URL, the page can only name another one.
    throw ipcPathError('invalid-path', `${purpose} failed: file URL is invalid.`);
  }
  rejectUnsafePathSyntax(path, purpose);
  return resolve(path);
}

/** Why a file must not be read for a page, or null: its name says that it commonly holds secrets. */
export function sensitiveFileBlockReason(filePath: string): string | null {
  const path = normalise(filePath);
  const name = posix.basename(path);
  const extension = posix.extname(name);
  if (path.includes('/.ssh/')) return 'SSH key/config files are blocked.';
  if (path.includes('/.gnupg/')) return 'GPG key material is blocked.';
  if (path.endsWith('/.aws/credentials')) return 'AWS credential files are blocked.';
  if (name === '.env') return '.env files are blocked because they commonly contain secrets.';
  if (name.startsWith('.env.') && !SAFE_ENV_SUFFIXES.includes(name.slice('.env.'.length))) {
    return `${name} is blocked because it appears to contain environment secrets.`;
  }
  if (PRIVATE_KEY_NAME.test(name) && !name.endsWith('.pub')) return 'SSH private key files are blocked.';
  if (SENSITIVE_EXTENSIONS.includes(extension)) return `${extension} key/certificate files are blocked.`;
  if (['.npmrc', '.netrc', '.pypirc'].includes(name)) {
    return `${name} is blocked because it may include auth credentials.`;
  }
  return null;
}

function rejectSensitiveFilePath(filePath: string, purpose: string): void {
  const reason = sensitiveFileBlockReason(filePath);
  if (reason) throw ipcPathError('sensitive-file', `${purpose} blocked for sensitive file: ${reason}`);
}

async function statForIpc(path: string, purpose: string): Promise<Stats> {
  try {
    return await stat(path);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code !== 'ENOENT' && code !== 'ENOTDIR') throw systemPathError(error, purpose);
    throw ipcPathError(code, `${purpose} failed: file does not exist.`);
  }
}

async function realpathForIpc(path: string, purpose: string): Promise<string> {
  let real: string;
  try {
    // The promise form asks the system itself, which on Windows also expands short names and drops trailing dots.
    real = await realpath(path);
  } catch (error) {
    throw systemPathError(error, purpose);
  }
  rejectUnsafePathSyntax(real, purpose);
  return real;
}

export interface ReadableFile {
  /** Without links: the file that was checked, and so the one to read. */
  realPath: string;
  /** The one to show. */
  resolvedPath: string;
  stat: Stats;
}

/**
 * The file behind a path or `file:` URL that the page names, when the page may have its content. Links can't lead
 * around the list of sensitive names. Without a positive `maxBytes` any size passes.
 */
export async function resolveReadableFileForIpc(
  filePath: unknown,
  purpose = 'File read',
  maxBytes = 0,
): Promise<ReadableFile> {
  const resolvedPath = resolveRequestedPathForIpc(filePath, purpose);
  rejectSensitiveFilePath(resolvedPath, purpose);
  const found = await statForIpc(resolvedPath, purpose);
  if (found.isDirectory()) throw ipcPathError('EISDIR', `${purpose} failed: path points to a directory.`);
  if (!found.isFile()) throw notARegularFile(purpose);
  const realPath = await realpathForIpc(resolvedPath, purpose);
  rejectSensitiveFilePath(realPath, purpose);
  if (Number.isFinite(maxBytes) && maxBytes > 0 && found.size > maxBytes) {
    throw fileTooLarge(purpose, found.size, maxBytes);
  }
  try {
    await access(resolvedPath, constants.R_OK);
  } catch {
    // The reason is always the missing right: the file was there a moment ago.
    throw ipcPathError('EACCES', `${purpose} failed: file is not readable.`);
  }
  return { realPath, resolvedPath, stat: found };
}
