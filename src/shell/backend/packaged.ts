import { existsSync, readdirSync } from 'node:fs';
import { join, delimiter as platformDelimiter, relative } from 'node:path';

/** Optional feature groups of the backend that a release carries installed; "vision" shrinks large attachments. */
export const PACKAGED_REQUIRED_EXTRAS: readonly string[] = Object.freeze(['vision']);
/** Folders of the repository that must not reach a release. */
export const PACKAGED_FORBIDDEN_SOURCE_ROOTS: readonly string[] = Object.freeze(['tests']);

const SAMPLE_SIZE = 5;

/** Keeps the release unchanged while it runs: no bytecode is written into it and nothing is installed into it. */
export function createPackagedBackendEnv(
  srcRoot: string,
  inheritedPythonPath = '',
  delimiter = platformDelimiter,
): Record<string, string> {
  if (typeof srcRoot !== 'string' || !srcRoot) throw new TypeError('srcRoot is required for the packaged backend');
  return {
    PYTHONPATH: inheritedPythonPath ? srcRoot + delimiter + inheritedPythonPath : srcRoot,
    QUOR_INSTALL_METHOD: 'packaged',
    PYTHONDONTWRITEBYTECODE: '1',
    QUOR_DISABLE_LAZY_INSTALLS: '1',
  };
}

export function findPythonBytecode(root: string): string[] {
  return readdirSync(root, { withFileTypes: true }).flatMap((entry) => {
    const path = join(root, entry.name);
    if (entry.isDirectory()) return findPythonBytecode(path);
    return entry.isFile() && /\.py[co]$/.test(entry.name) ? [path] : [];
  });
}

export function assertNoPythonBytecode(root: string): void {
  const found = findPythonBytecode(root);
  if (!found.length) return;
  const sample = found.slice(0, SAMPLE_SIZE).map((path) => relative(root, path));
  throw new Error(`bundled source contains generated Python bytecode: ${sample.join(', ')}`);
}

export function assertNoForbiddenSourceRoots(root: string): void {
  const found = PACKAGED_FORBIDDEN_SOURCE_ROOTS.filter((name) => existsSync(join(root, name)));
  if (found.length) throw new Error(`bundled source contains repository-only roots: ${found.join(', ')}`);
}
