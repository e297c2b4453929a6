/*
 * Finds the build's stamp, checks it and prints it. The loader tries its folders in order and
 * takes the first record that passes; a missing or broken file counts as no record, so the search
 * goes on. The reporter takes that result, null included.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

const INSTALL_STAMP_SCHEMA_VERSION = 1;
const COMMIT_MIN_CHARS = 7;

/** The build's own record of the source that it was made from. */
export interface InstallStamp {
  readonly schemaVersion: number;
  readonly commit: string;
  readonly branch: string | null;
  readonly builtAt: string | null;
  readonly dirty: boolean;
  readonly source: string | null;
  /** The file that it was read from. */
  readonly path: string;
}

export interface InstallStampOptions {
  resourcesPath?: string;
  appRoot: string;
  /** The desktop log is not there yet when this runs. */
  warn?: (line: string) => void;
}

export function loadInstallStamp({ resourcesPath, appRoot, warn = console.error }: InstallStampOptions) {
  // The resources folder wins over the `build` folder. An empty path is left out, since joining it
  // would give a file relative to the working directory.
  const folders = [...(resourcesPath ? [resourcesPath] : []), join(appRoot, 'build')];
  for (const folder of folders) {
    const path = join(folder, 'install-stamp.json');
    const stamp = readRecord(path);
    // This check comes first, so a record without a usable commit is passed over silently,
    // whatever its schema. "abc123" has six characters and fails.
    if (typeof stamp?.commit !== 'string' || stamp.commit.length < COMMIT_MIN_CHARS) continue;
    if (stamp.schemaVersion !== INSTALL_STAMP_SCHEMA_VERSION) {
      const found = `schemaVersion ${String(stamp.schemaVersion)} != expected ${INSTALL_STAMP_SCHEMA_VERSION}`;
      warn(`[quor] install-stamp.json ${found}; ignoring`);
      continue;
    }
    const loaded: InstallStamp = {
      schemaVersion: stamp.schemaVersion,
      commit: stamp.commit,
      branch: textOrNull(stamp.branch),
      builtAt: textOrNull(stamp.builtAt),
      dirty: Boolean(stamp.dirty),
      source: textOrNull(stamp.source),
      path,
    };
    // Freezing is shallow, which is enough because the fields hold only plain values.
    return Object.freeze(loaded);
  }
  return null;
}

/** Says at start-up what build this is, on the standard streams. */
export function reportInstallStamp(
  stamp: InstallStamp | null,
  isPackaged: boolean,
  { print = console.log, warn = console.error }: { print?: (line: string) => void; warn?: (line: string) => void } = {},
): void {
  if (stamp) {
    const branch = stamp.branch ? ` (${stamp.branch})` : '';
    const dirty = stamp.dirty ? ' [DIRTY]' : '';
    // Commit "0123456789abcdef" on branch "main", dirty and without a source, ends as
    // "0123456789ab (main) [DIRTY] from unknown".
    print(`[quor] install stamp: ${stamp.commit.slice(0, 12)}${branch}${dirty} from ${stamp.source ?? 'unknown'}`);
  } else if (isPackaged) {
    warn(
      '[quor] WARNING: no install-stamp.json found in packaged build. First-launch bootstrap will not have a pinned ref to install.',
    );
  }
}

function readRecord(path: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(readFileSync(path, 'utf8'));
    // Valid JSON can still be null or a bare number. An array gets through here, but has no
    // `commit` and is skipped by the loader.
    return value && typeof value === 'object' ? (value as Record<string, unknown>) : null;
  } catch {
    // Development builds have no stamp, and a broken one says nothing.
    return null;
  }
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' && value ? value : null;
}
