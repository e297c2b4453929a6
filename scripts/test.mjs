// `npm test`: set-up, types, lint and every test. `--unit` leaves out the tests that start Chromium or a backend
// (`*.live.test.ts`); file names or parts of them after the options pick single tests.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { build } from './build.mjs';
import { lint } from './check.mjs';
import { main, root, setup, step } from './setup.mjs';

function testFiles(folder) {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return testFiles(path);
    return entry.name.endsWith('.test.js') ? [path] : [];
  });
}

main(() => {
  const args = process.argv.slice(2);
  const unit = args.includes('--unit');
  const picked = args.filter((arg) => !arg.startsWith('--'));
  setup();
  build();
  if (!unit && !picked.length) lint();
  const all = testFiles(join(root, 'dist', 'test'))
    .filter((file) => !(unit && file.endsWith('.live.test.js')))
    .filter((file) => !picked.length || picked.some((part) => file.includes(part)));
  const quick = all.filter((file) => !file.endsWith('.live.test.js'));
  const live = all.filter((file) => file.endsWith('.live.test.js'));
  const run = (files, ...options) => {
    if (files.length)
      step(process.execPath, ['--enable-source-maps', '--test', ...options, ...files], { shell: false });
  };
  run(quick, '--test-timeout=60000');
  // Each of these starts browsers and backends of its own; more at once only make each other slow.
  run(live, '--test-concurrency=4', '--test-timeout=180000');
});
