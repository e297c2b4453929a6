// Compiles to dist/, which mirrors the repository. What no longer has a source is removed first.
import { readdirSync, rmSync } from 'node:fs';
import { join, relative } from 'node:path';
import { pathToFileURL } from 'node:url';
import { main, root, setup, step, toolPath } from './setup.mjs';

export function build() {
  rmSync(join(root, 'dist'), { recursive: true, force: true });
  step(toolPath('tsc'), []);
}

/** Compiled files below test/ with this ending, from the root; `picked` are parts of the wanted names. */
export function compiledTests(ending, picked) {
  const all = readdirSync(join(root, 'dist', 'test'), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name.endsWith(ending))
    .map((entry) => relative(root, join(entry.parentPath ?? entry.path, entry.name)))
    .sort();
  return all.filter((file) => !picked.length || picked.some((part) => file.includes(part)));
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  main(() => {
    setup();
    build();
  });
}
