// `npm run bench`: the ratios that the project watches, one line each. Words after the command pick benches by name.
import { join } from 'node:path';
import { build, compiledTests } from './build.mjs';
import { main, root, SHELL_OPTIONS, setup, step } from './setup.mjs';

main(() => {
  // Observations would write into the developer's own Quor home, which takes time too.
  process.env.QUOR_DOM_PIPELINE_LOG ??= 'off';
  setup();
  build();
  const runner = join(root, 'dist', 'test', 'bench', 'main.js');
  // Each in a process of its own, so that none measures what another has left behind.
  for (const bench of compiledTests('.bench.js', process.argv.slice(2))) {
    step(process.execPath, [...SHELL_OPTIONS, '--expose-gc', runner, bench], { shell: false });
  }
});
