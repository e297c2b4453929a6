// `npm test`: set-up, types, lint and every test. `--unit` leaves out the tests that start Chromium or a backend
// (`*.live.test.ts`); file names or parts of them after the options pick single tests.
import { availableParallelism } from 'node:os';
import { build, compiledTests } from './build.mjs';
import { lint } from './check.mjs';
import { main, setup, step } from './setup.mjs';

main(() => {
  // Observations would write into the developer's own Quor home.
  process.env.QUOR_DOM_PIPELINE_LOG ??= 'off';
  const args = process.argv.slice(2);
  const unit = args.includes('--unit');
  const picked = args.filter((arg) => !arg.startsWith('--'));
  setup();
  build();
  if (!unit && !picked.length) lint();
  const all = compiledTests('.test.js', picked);
  const isLive = (file) => file.endsWith('.live.test.js');
  const run = (files, ...options) => {
    if (files.length)
      step(process.execPath, ['--enable-source-maps', '--test', ...options, ...files], { shell: false });
  };
  run(
    all.filter((file) => !isLive(file)),
    '--test-timeout=300000',
  );
  // Each of these starts browsers and backends of its own; more at once only make each other slow. The limit is for a whole
  // file on a machine that is busy with other work too.
  if (!unit)
    run(
      all.filter(isLive),
      `--test-concurrency=${Math.min(process.env.CI ? 2 : 4, availableParallelism())}`,
      `--test-timeout=${process.env.TEST_TIMEOUT ?? 600_000}`,
    );
});
