import {
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  lstatSync,
  openSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { open } from 'node:fs/promises';
import { dirname } from 'node:path';
import { makeFolder } from './files.js';

export interface RotationOptions {
  /** Size limit of the live file in bytes. */
  maxBytes?: number;
  /** Numbered copies kept: ".1" is the newest. */
  backups?: number;
  /**
   * Asked right before an asynchronous write, with the size that the file will then have. False drops the write: the
   * caller has put the data elsewhere meanwhile.
   */
  beforeWrite?: (finalSize: number) => boolean;
}

const DEFAULT_MAX_BYTES = 5_242_880;
const FOLDER_MODE = 0o700;
const FILE_MODE = 0o600;
// A link put in the file's place between the look at it and the opening is refused. Windows has no such flag.
const APPEND = constants.O_WRONLY | constants.O_APPEND | constants.O_CREAT | (constants.O_NOFOLLOW ?? 0);

/**
 * Appends to a private file that never outgrows its limit, and never writes through a link. Asynchronous appends to one
 * file must not overlap.
 */
export async function appendRotatingFile(
  filePath: string,
  chunk: string | Uint8Array,
  options: RotationOptions = {},
): Promise<void> {
  const data = prepare(filePath, chunk, options);
  const file = await open(filePath, APPEND, FILE_MODE);
  try {
    const stats = await file.stat();
    assertRegularFile(stats);
    if (options.beforeWrite?.(stats.size + data.length) === false) return;
    // Not `writeFile`, which comes back to this thread after each half megabyte: what has begun must end by itself.
    for (let written = 0; written < data.length; ) {
      written += (await file.write(data, written)).bytesWritten;
    }
    await file.chmod(FILE_MODE).catch(ignoreMissingModes);
  } finally {
    await file.close();
  }
}

/** The same for the end of the process, when nothing asynchronous runs any more. */
export function appendRotatingFileSync(
  filePath: string,
  chunk: string | Uint8Array,
  options: RotationOptions = {},
): void {
  const data = prepare(filePath, chunk, options);
  const file = openSync(filePath, APPEND, FILE_MODE);
  try {
    assertRegularFile(fstatSync(file));
    writeFileSync(file, data);
    try {
      fchmodSync(file, FILE_MODE);
    } catch {
      ignoreMissingModes();
    }
  } finally {
    closeSync(file);
  }
}

/**
 * Makes the folder and the room for the data, and answers what of it fits. In one go, also for an asynchronous append: a
 * synchronous one that came between would see its text rotated away, and the oldest copy lost.
 */
function prepare(filePath: string, chunk: string | Uint8Array, options: RotationOptions): Uint8Array {
  const maxBytes = Math.max(1, Math.floor(Number(options.maxBytes) || DEFAULT_MAX_BYTES));
  const backups = Math.max(0, Math.floor(Number(options.backups) || 0));
  const bytes = typeof chunk === 'string' ? Buffer.from(chunk) : chunk;
  const data = bytes.length > maxBytes ? bytes.subarray(-maxBytes) : bytes;
  makeFolder(dirname(filePath), FOLDER_MODE);
  makeRoom(filePath, data.length, maxBytes, backups);
  return data;
}

/** Rotates when the data would overflow the live file. */
function makeRoom(filePath: string, length: number, maxBytes: number, backups: number): void {
  const live = lstatSync(filePath, { throwIfNoEntry: false });
  if (!live) return;
  assertRegularFile(live);
  if (live.size + length <= maxBytes) return;
  if (backups === 0) rmSync(filePath, { force: true });
  for (let number = backups; number >= 1; number--) {
    const target = `${filePath}.${number}`;
    rmSync(target, { force: true });
    const source = number === 1 ? filePath : `${filePath}.${number - 1}`;
    if (lstatSync(source, { throwIfNoEntry: false })) renameSync(source, target);
  }
}

function assertRegularFile(stats: { isFile(): boolean }): void {
  if (!stats.isFile()) throw new Error('Log target is not a regular file');
}

/** File systems without POSIX modes refuse the change; the file is as private as its folder there. */
function ignoreMissingModes(): void {}
