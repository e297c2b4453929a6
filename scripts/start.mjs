// `npm start`: sets up, builds, and opens the shell with the plain page in dev/ui and the stand-in backend in dev/backend.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { build } from './build.mjs';
import { main, root, SHELL_OPTIONS, setup } from './setup.mjs';

main(() => {
  setup();
  build();
  const env = {
    QUOR_DESKTOP_QUOR_ROOT: join(root, 'dev', 'backend'),
    QUOR_DESKTOP_WEB_DIST: join(root, 'dev', 'ui'),
    ...process.env,
  };
  const shell = spawn(
    process.execPath,
    [...SHELL_OPTIONS, join(root, 'dist', 'src', 'main.js'), ...process.argv.slice(2)],
    {
      env,
      stdio: 'inherit',
    },
  );
  // The terminal sends Ctrl+C to both; the shell decides when it ends.
  process.on('SIGINT', () => {});
  process.on('SIGTERM', () => shell.kill('SIGTERM'));
  shell.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
});
