// Types, lint, format and the imports between rooms.
import { pathToFileURL } from 'node:url';
import { checkRooms } from './rooms.mjs';
import { main, setup, step, toolPath } from './setup.mjs';

/**
 * `step` ends the process when Biome fails, so room problems are reported only once Biome has
 * passed.
 */
export function lint() {
  step(toolPath('biome'), ['ci', `--colors=${process.stdout.isTTY ? 'force' : 'off'}`, '--log-level=warn', '.']);
  const problems = checkRooms();
  if (problems.length) {
    console.error(problems.join('\n'));
    process.exit(1);
  }
}

// True only when Node was started with this file; importing `lint` runs nothing.
if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  main(() => {
    setup();
    step(toolPath('tsc'), ['--noEmit']);
    lint();
  });
}
