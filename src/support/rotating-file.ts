import {
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  lstatSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { lstat, mkdir, open, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';

export interface RotationOptions {
  /** Size limit of the live file in bytes. */
  maxBytes?: number;
  /** Numbered copies kept: ".1" is the newest. */
  backups?: number;
}

const DEFAULT_MAX_BYTES = 5_242_880;
const FOLDER_MODE = 0o700;
const FILE_MODE = 0o600;
// A link put in the file's place between the look at it and the opening is refused. Windows has no such flag.
const APPEND = constants.O_WRONLY | constants.O_APPEND | constants.O_CREAT | (constants.O_NOFOLLOW ?? 0);

/**
 * Appends to a private file that never outgrows its limit, and never writes through a link. Calls for one file must not
 * overlap, or their rotations get mixed up.
 */
export async function appendRotatingFile(
  filePath: string,
  chunk: string | Uint8Array,
  options: RotationOptions = {},
): Promise<void> {
  const { data, maxBytes, backups } = plan(chunk, options);
  await mkdir(dirname(filePath), { recursive: true, mode: FOLDER_MODE });
  const found = await lstat(filePath).catch(nullIfMissing);
  if (found) assertRegularFile(found);
  if (found && found.size + data.length > maxBytes) {
    for (const [source, target] of rotation(filePath, backups)) {
      await rm(target, { force: true });
      if (source) await rename(source, target).catch(nullIfMissing);
    }
  }
  const file = await open(filePath, APPEND, FILE_MODE);
  try {
    assertRegularFile(await file.stat());
    await file.writeFile(data);
    await file.chmod(FILE_MODE).catch(ignoreMissingModes);
  } finally {
    await file.close();
  }
}

/** The same steps for the end of the process, when nothing asynchronous runs any more. */
export function appendRotatingFileSync(
  filePath: string,
  chunk: string | Uint8Array,
  options: RotationOptions = {},
): void {
  const { data, maxBytes, backups } = plan(chunk, options);
  mkdirSync(dirname(filePath), { recursive: true, mode: FOLDER_MODE });
  const found = lstatSync(filePath, { throwIfNoEntry: false });
  if (found) assertRegularFile(found);
  if (found && found.size + data.length > maxBytes) {
    for (const [source, target] of rotation(filePath, backups)) {
      rmSync(target, { force: true });
      if (source) attempt(() => renameSync(source, target), nullIfMissing);
    }
  }
  const file = openSync(filePath, APPEND, FILE_MODE);
  try {
    assertRegularFile(fstatSync(file));
    writeFileSync(file, data);
    attempt(() => fchmodSync(file, FILE_MODE), ignoreMissingModes);
  } finally {
    closeSync(file);
  }
}

function plan(chunk: string | Uint8Array, options: RotationOptions) {
  const maxBytes = Math.max(1, Math.floor(Number(options.maxBytes) || DEFAULT_MAX_BYTES));
  const backups = Math.max(0, Math.floor(Number(options.backups) || 0));
  const bytes = typeof chunk === 'string' ? Buffer.from(chunk) : chunk;
  return { data: bytes.length > maxBytes ? bytes.subarray(-maxBytes) : bytes, maxBytes, backups };
}

/** What to clear, and what then moves there: oldest first. Without backups the live file itself goes. */
function rotation(filePath: string, backups: number): [source: string | null, target: string][] {
  if (backups === 0) return [[null, filePath]];
  return Array.from({ length: backups }, (_, index) => {
    const number = backups - index;
    return [number === 1 ? filePath : `${filePath}.${number - 1}`, `${filePath}.${number}`];
  });
}

function assertRegularFile(stats: { isFile(): boolean }): void {
  if (!stats.isFile()) throw new Error('Log target is not a regular file');
}

function attempt(run: () => void, handle: (error: unknown) => unknown): void {
  try {
    run();
  } catch (error) {
    handle(error);
  }
}

function nullIfMissing(error: unknown): null {
  if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
  throw error;
}

/** File systems without POSIX modes refuse the change; the file is as private as its folder there. */
function ignoreMissingModes(): void {}
