import { randomUUID } from 'node:crypto';
import { chmodSync, lstatSync, mkdirSync, readdirSync, readFileSync, unlinkSync, writeFileSync } from 'node:fs';
import { lstat, type open } from 'node:fs/promises';
import { basename, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { makeFolder } from '../../base/files.js';
import { errorText, textOf } from '../../base/text.js';
import type { AttachmentMeta } from '../../bridge/index.js';
import type { WarningLog } from '../diagnostic-capture.js';
import { checkSize, classify } from './file-type.js';
import { copyPrivately } from './private-copy.js';

export const CAPABILITY_PATTERN = /^attcap_[0-9a-f]{32}$/;
export const MAX_ATTACHMENTS = 10;
const ORPHAN_RETENTION_MS = 24 * 3_600_000;
const PREVIEW_MAX_BYTES = 2 * 1_048_576;
const SERVER_NAME_MAX_CHARS = 255;
// biome-ignore lint/suspicious/noControlCharactersInRegex: They are what must not get into a name.
const CONTROL_CHARACTER = /[\x00-\x1f\x7f]/g;
const STAGED_FILE = /^(attcap_[0-9a-f]{32})\.(?:blob|json)$/;

/** For the backend alone: the page never learns where the copy lies. */
export interface PrivateAttachment extends AttachmentMeta {
  localPath: string;
}

export interface AttachmentStoreOptions {
  rootDir: string;
  /** The folder that the root lies in. Everything between them is kept private. */
  anchorDir: string;
  /** Milliseconds since the epoch. */
  now?: () => number;
  randomUUID?: () => string;
  /** Opens the files of a copy. */
  openFile?: typeof open;
}

/**
 * Private copies of the files that the user picks for the support team, each under a random name that is all the page
 * gets. A copy and its metadata lie side by side; nothing is held in memory.
 */
export class SupportAttachmentStore {
  readonly #root: string;
  readonly #anchor: string;
  readonly #options: AttachmentStoreOptions;

  constructor(options: AttachmentStoreOptions) {
    this.#root = resolve(options.rootDir);
    this.#anchor = resolve(options.anchorDir);
    this.#options = options;
  }

  /** Copies a file that the user picked, or fails and leaves nothing behind. */
  async stagePathAsync(sourcePath: unknown): Promise<AttachmentMeta> {
    this.#ensureRoot();
    const source = resolve(textOf(sourcePath));
    const seen = await lstat(source, { bigint: true });
    if (!seen.isFile()) throw new Error('只能选择普通文件，不能选择目录或符号链接');
    const type = classify(source);
    checkSize(seen.size, type);
    const capabilityId = `attcap_${(this.#options.randomUUID ?? randomUUID)().replaceAll('-', '').toLowerCase()}`;
    if (!CAPABILITY_PATTERN.test(capabilityId)) throw new Error('Failed to create attachment capability');
    const { blob, metadata } = this.#pathsFor(capabilityId);
    try {
      const { openFile } = this.#options;
      const { size, sha256 } = await copyPrivately({ source, seen, target: blob, type, openFile });
      const staged: AttachmentMeta = {
        schemaVersion: 1,
        capabilityId,
        originalName: safeOriginalName(source),
        contentType: type.contentType,
        kind: type.kind,
        size,
        sha256,
        createdAt: new Date(this.#now()).toISOString(),
      };
      writeFileSync(metadata, `${JSON.stringify(staged)}\n`, { flag: 'wx', mode: 0o600 });
      return staged;
    } catch (error) {
      for (const path of [metadata, blob]) {
        try {
          unlinkSync(path);
        } catch {
          // Not there yet, or left for the next pruning.
        }
      }
      throw error;
    }
  }

  readCapability(id: unknown): PrivateAttachment {
    this.#ensureRoot();
    const { blob, metadata } = this.#pathsFor(id);
    const [metadataStats, blobStats] = [lstatSync(metadata), lstatSync(blob)];
    if (!metadataStats.isFile() || !blobStats.isFile()) throw unsafeCapability();
    const stored = JSON.parse(readFileSync(metadata, 'utf8')) as AttachmentMeta | null;
    const isValid =
      stored?.schemaVersion === 1 &&
      stored.capabilityId === textOf(id) &&
      (stored.kind === 'SCREENSHOT' || stored.kind === 'LOG') &&
      /^[0-9a-f]{64}$/.test(stored.sha256) &&
      Number(stored.size) === blobStats.size;
    if (!isValid) throw new Error('Support attachment capability is invalid');
    return { ...stored, localPath: blob };
  }

  /** The attachments of one message, given as the page sent them. */
  resolveCapabilities(values: unknown): PrivateAttachment[] {
    return normalizeSupportAttachmentCapabilities(values).map((id) => this.readCapability(id));
  }

  /** A small screenshot as a data URL, else null. */
  preview(id: unknown): string | null {
    const { kind, size, contentType, localPath } = this.readCapability(id);
    if (kind !== 'SCREENSHOT' || size > PREVIEW_MAX_BYTES) return null;
    return `data:${contentType};base64,${readFileSync(localPath, 'base64')}`;
  }

  /** What is gone already counts as discarded. */
  discard(id: unknown): true {
    const { blob, metadata } = this.#pathsFor(id);
    for (const path of [metadata, blob]) {
      const stats = lstatSync(path, { throwIfNoEntry: false });
      if (!stats) continue;
      if (!stats.isFile()) throw unsafeCapability();
      unlinkSync(path);
    }
    return true;
  }

  forget(ids: readonly string[]): void {
    for (const id of ids) this.discard(id);
  }

  /**
   * Deletes copies that were not sent within a day, and halves of copies that a crash left. Answers how many files went.
   * Nothing may be staged meanwhile.
   */
  prune(): number {
    this.#ensureRoot();
    const cutoff = this.#now() - ORPHAN_RETENTION_MS;
    const names = new Set(readdirSync(this.#root));
    let removed = 0;
    for (const name of names) {
      const id = STAGED_FILE.exec(name)?.[1];
      if (!id) continue;
      try {
        const path = join(this.#root, name);
        const stats = lstatSync(path);
        const isWhole = names.has(`${id}.json`) && names.has(`${id}.blob`);
        if (!stats.isFile() || (isWhole && stats.mtimeMs > cutoff)) continue;
        unlinkSync(path);
        removed++;
      } catch {
        // The next pruning tries again.
      }
    }
    return removed;
  }

  /** Makes the folders down to the root, and fails where somebody has put a link in their place. */
  #ensureRoot(): void {
    const path = relative(this.#anchor, this.#root);
    if (!path || path.startsWith('..') || isAbsolute(path)) {
      throw new Error('Support attachment staging root escaped its private anchor');
    }
    makeFolder(this.#anchor, 0o700);
    let folder = this.#anchor;
    for (const name of path.split(sep)) {
      folder = join(folder, name);
      if (!lstatSync(folder, { throwIfNoEntry: false })) mkdirSync(folder, { mode: 0o700 });
      if (!lstatSync(folder).isDirectory()) throw new Error('Support attachment staging root is unsafe');
      try {
        chmodSync(folder, 0o700);
      } catch {
        // Not every file system has modes.
      }
    }
  }

  #pathsFor(id: unknown): { blob: string; metadata: string } {
    const name = textOf(id);
    if (!CAPABILITY_PATTERN.test(name)) throw new TypeError('Invalid support attachment capability');
    return { blob: join(this.#root, `${name}.blob`), metadata: join(this.#root, `${name}.json`) };
  }

  #now(): number {
    return (this.#options.now ?? Date.now)();
  }
}

export function createSupportAttachmentStore(options: AttachmentStoreOptions): SupportAttachmentStore {
  return new SupportAttachmentStore(options);
}

/** Opens the store and clears what earlier runs have left. Only for the process that holds the single-instance lock. */
export function openSupportAttachments(
  options: AttachmentStoreOptions,
  logger: WarningLog = console,
): SupportAttachmentStore {
  const store = createSupportAttachmentStore(options);
  try {
    store.prune();
  } catch (error) {
    logger.warn(`[support-attachments] staging maintenance deferred: ${errorText(error)}`);
  }
  return store;
}

function normalizeSupportAttachmentCapabilities(values: unknown): string[] {
  if (!Array.isArray(values) || values.length < 1 || values.length > MAX_ATTACHMENTS) {
    throw new TypeError(`Support message requires between 1 and ${MAX_ATTACHMENTS} attachments`);
  }
  const ids = values.map(textOf);
  if (!ids.every((id) => CAPABILITY_PATTERN.test(id))) throw new TypeError('Invalid support attachment capability');
  if (new Set(ids).size < ids.length) throw new TypeError('Duplicate support attachment capability');
  return ids;
}

function safeOriginalName(path: string): string {
  const name = basename(path).replace(CONTROL_CHARACTER, '_').trim();
  if (!name || name === '.' || name === '..') throw new Error('附件文件名无效');
  return truncateFilenameForServer(name);
}

/** Never splits a character, so the result may be one unit shorter than it could. */
export function truncateFilenameForServer(value: unknown, limit = SERVER_NAME_MAX_CHARS): string {
  let name = '';
  for (const character of textOf(value)) {
    if (name.length + character.length > limit) break;
    name += character;
  }
  return name;
}

function unsafeCapability(): Error {
  return new Error('Support attachment capability is unsafe');
}
