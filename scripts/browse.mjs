// Long random runs on the real engine. `npm run browse -- SEED STEPS`: steps over many pages, each checked against what it must
// lead to. `npm run breach -- SEED REQUESTS`: pages that try to get past the request hook or to bring the engine down. Without
// words after the command each takes a new seed, which it prints.
import { join } from 'node:path';
import { build } from './build.mjs';
import { main, root, setup, step } from './setup.mjs';

main(() => {
  setup();
  build();
  const [folder, ...words] = process.argv.slice(2);
  const run = join(root, 'dist', 'test', 'engine', folder, 'main.js');
  step(process.execPath, ['--enable-source-maps', run, ...words], { shell: false });
});
