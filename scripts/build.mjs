// Compiles to dist/, which mirrors the repository.
import { readdirSync, rmSync, statSync } from 'node:fs';
import { join, relative } from 'node:path';
import { pathToFileURL } from 'node:url';
import { main, root, setup, step, toolPath } from './setup.mjs';

export function build() {
  // The file system's clock may be a little behind.
  const start = Date.now() - 100;
  step(toolPath('tsc'), []);
  // What no longer has a source goes last: a shell that runs from here loads some of its files only when it needs them.
  for (const entry of readdirSync(join(root, 'dist'), { recursive: true, withFileTypes: true })) {
    const file = join(entry.parentPath ?? entry.path, entry.name);
    if (entry.isFile() && statSync(file).mtimeMs < start) rmSync(file);
  }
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
