// `npm run bench`: the ratios that the project watches, one line each. Words after the command pick benches by name.
import { join } from 'node:path';
import { build } from './build.mjs';
import { main, root, setup, step } from './setup.mjs';

main(() => {
  setup();
  build();
  const bench = join(root, 'dist', 'test', 'bench', 'main.js');
  step(process.execPath, ['--enable-source-maps', '--expose-gc', bench, ...process.argv.slice(2)], { shell: false });
});
