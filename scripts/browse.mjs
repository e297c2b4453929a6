// `npm run browse -- SEED STEPS`: random steps over many pages of the real engine, each checked against what it must lead
// to. Without words after the command it takes a new seed, which it prints, and 2,000 steps.
import { join } from 'node:path';
import { build } from './build.mjs';
import { main, root, setup, step } from './setup.mjs';

main(() => {
  setup();
  build();
  const day = join(root, 'dist', 'test', 'engine', 'browsing', 'main.js');
  step(process.execPath, ['--enable-source-maps', day, ...process.argv.slice(2)], { shell: false });
});
