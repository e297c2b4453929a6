// Compiles to dist/, which mirrors the repository. What no longer has a source is removed first.
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { main, root, setup, step, toolPath } from './setup.mjs';

export function build() {
  rmSync(join(root, 'dist'), { recursive: true, force: true });
  step(toolPath('tsc'), []);
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  main(() => {
    setup();
    build();
  });
}
