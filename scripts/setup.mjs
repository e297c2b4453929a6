// Brings in what the project needs and does nothing when all is there: npm packages, Chromium and Python.
// Plain JavaScript over Node alone, because it runs before anything is installed.
import { spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';

export const root = dirname(dirname(fileURLToPath(import.meta.url)));

/**
 * For Node when it runs the shell. New objects get little room, in megabytes: the whole shell stands still while it is
 * cleared, some milliseconds instead of twenty and more. One thread does that quicker than several that wait for each other.
 */
export const SHELL_OPTIONS = ['--enable-source-maps', '--max-semi-space-size=2', '--no-parallel-scavenge'];

const CHROMIUM_NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome'];
const PYTHON_NAMES = ['python3', 'python3.13', 'python3.12', 'python3.11', 'python'];

class SetupError extends Error {}

function findOnPath(names) {
  for (const name of names) {
    for (const folder of (process.env.PATH ?? '').split(delimiter)) {
      const file = join(folder, name);
      try {
        accessSync(file, constants.X_OK);
        if (statSync(file).isFile()) return file;
      } catch {
        // Not in this folder.
      }
    }
  }
  return null;
}

function findPython() {
  for (const name of PYTHON_NAMES) {
    const file = findOnPath([name]);
    if (!file) continue;
    const probe = spawnSync(file, ['-c', 'import sys; sys.exit(0 if sys.version_info >= (3, 11) else 1)']);
    if (probe.status === 0) return file;
  }
  return null;
}

function findChromium() {
  const chosen = process.env.QUOR_CHROMIUM;
  if (chosen) return existsSync(chosen) ? chosen : null;
  return findOnPath(CHROMIUM_NAMES);
}

function npm(args) {
  const command = process.platform === 'win32' ? 'npm.cmd' : 'npm';
  return spawnSync(command, args, {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: process.platform === 'win32',
  });
}

/** Changes whenever the wanted packages change, so that one comparison tells whether an install is due. */
function wantedPackages() {
  const lock = join(root, 'package-lock.json');
  return readFileSync(join(root, 'package.json'), 'utf8') + (existsSync(lock) ? readFileSync(lock, 'utf8') : '');
}

function installPackages() {
  const stamp = join(root, 'node_modules', '.quor-setup');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === wantedPackages()) return;
  console.log('Installing npm packages …');
  // A registry may no longer serve every optional build that the lock file names; then the lock is of no use.
  if (npm(['ci', '--no-audit', '--no-fund']).status !== 0) {
    console.log('The lock file could not be installed as it stands; installing afresh …');
    if (npm(['install', '--no-audit', '--no-fund', '--no-package-lock']).status !== 0) {
      throw new SetupError('npm could not install the packages; see its messages above, then run this command again.');
    }
  }
  writeFileSync(stamp, wantedPackages());
}

function installFromSystem(what, packages) {
  const manual = `${what} is missing: install it (on Debian: sudo apt-get install ${packages.join(' ')}) and run this command again.`;
  const apt = findOnPath(['apt-get']);
  if (!apt || process.getuid?.() !== 0) throw new SetupError(manual);
  console.log(`Installing ${what} from the system's packages …`);
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  const run = (...args) => spawnSync(apt, args, { env, stdio: ['ignore', 'ignore', 'inherit'] }).status === 0;
  run('update', '-qq');
  if (!run('install', '-y', '-qq', '--no-install-recommends', ...packages)) throw new SetupError(manual);
}

export function setup() {
  if (Number(process.versions.node.split('.')[0]) < 20) {
    throw new SetupError(`Node 20 or later is needed; this is ${process.version}.`);
  }
  installPackages();
  if (!findChromium()) {
    if (process.env.QUOR_CHROMIUM) throw new SetupError('QUOR_CHROMIUM names a file that does not exist.');
    // The desktop's own dialogs are in Chinese.
    installFromSystem('Chromium', ['chromium', 'fonts-wqy-microhei']);
  }
  if (!findPython()) {
    installFromSystem('Python 3.11 or later', ['python3']);
    if (!findPython()) throw new SetupError('Python 3.11 or later is missing: install it and run this command again.');
  }
}

export function toolPath(name) {
  return join(root, 'node_modules', '.bin', process.platform === 'win32' ? `${name}.cmd` : name);
}

/** Runs one step with its output shown; ends the process with the step's own code when it fails. */
export function step(command, args, options = {}) {
  const result = spawnSync(command, args, {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
    ...options,
  });
  if (result.status !== 0) process.exit(result.status ?? 1);
}

/** Runs a command's main function; a failure that the user can mend is one sentence. */
export function main(run) {
  try {
    run();
  } catch (error) {
    if (!(error instanceof SetupError)) throw error;
    console.error(error.message);
    process.exit(1);
  }
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) main(setup);
