/*
 * Runs the real set-up script in a throwaway project, with shell scripts standing in for the
 * programs it calls. Each of them notes its call in a shared file, and the tests compare those
 * notes, the exit code and stderr.
 */
import assert from 'node:assert/strict';
import { execFileSync, spawnSync } from 'node:child_process';
import { chmodSync, cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, beforeEach, test } from 'node:test';

const folder = mkdtempSync(join(tmpdir(), 'quor-setup-'));
const project = join(folder, 'project');
const programs = join(folder, 'bin');
const calls = join(folder, 'calls');
const isRoot = process.getuid?.() === 0;

after(() => rmSync(folder, { recursive: true, force: true }));

/** A machine that has nothing but Node and these programs, which are shell scripts. */
beforeEach(() => {
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(programs, { recursive: true });
  mkdirSync(join(project, 'node_modules'), { recursive: true });
  cpSync('scripts', join(project, 'scripts'), { recursive: true });
  cpSync('package.json', join(project, 'package.json'));
  program('npm', '');
  program('python3', '');
  program('chromium', '');
});

/**
 * The script's last command sets the exit status; an empty one leaves that of `echo`, a success.
 * Only the first argument is noted, as in "npm ci".
 */
function program(name: string, script: string): void {
  writeFileSync(join(programs, name), `#!/bin/sh\necho "${name} $1" >> "${calls}"\n${script}\n`);
  chmodSync(join(programs, name), 0o755);
}

function setUp() {
  rmSync(calls, { force: true });
  const result = spawnSync(process.execPath, [join(project, 'scripts', 'setup.mjs')], {
    env: { PATH: programs },
    encoding: 'utf8',
  });
  const called = existsSync(calls) ? readFileSync(calls, 'utf8').trim().split('\n') : [];
  return { code: result.status, said: result.stderr, called: called.filter((call) => !call.startsWith('python3')) };
}

test('a second run does no set-up work', () => {
  assert.deepEqual(setUp(), { code: 0, said: '', called: ['npm ci'] });
  assert.deepEqual(setUp(), { code: 0, said: '', called: [] });
});

test('a lock file that the registry no longer serves whole does not stop the installation', () => {
  // Fails for `npm ci` and succeeds for `npm install`.
  program('npm', '[ "$1" != ci ]');
  assert.deepEqual(setUp(), { code: 0, said: '', called: ['npm ci', 'npm install'] });
  program('npm', 'exit 1');
  // An unchanged project that is already set up wouldn't call npm again, as the test above shows.
  writeFileSync(join(project, 'package.json'), '{}');
  const { code, said } = setUp();
  assert.equal(code, 1);
  assert.match(said, /^npm could not install the packages; .*\n$/);
});

test('a missing Chromium comes from the system, or is asked for in one sentence', () => {
  rmSync(join(programs, 'chromium'));
  const { code, said } = setUp();
  assert.equal(code, 1);
  assert.match(said, /^Chromium is missing: install it .*\n$/);
  const ln = execFileSync('sh', ['-c', 'command -v ln'], { encoding: 'utf8' }).trim();
  // `update` only succeeds; another command, here `install`, makes Chromium appear.
  program('apt-get', `[ "$1" = update ] || ${ln} -s /bin/true "${join(programs, 'chromium')}"`);
  const withPackages = setUp();
  // Without root, no package manager is called and Chromium stays missing.
  assert.deepEqual(withPackages.called, isRoot ? ['apt-get update', 'apt-get install'] : []);
  assert.equal(withPackages.code, isRoot ? 0 : 1);
});
