/*
 * Checks the functions that decide how a terminal starts: which shell with which arguments, which
 * environment, which folder and which size. The platform is passed in as a value, so the cases for
 * Windows and macOS run on any system. Only the folder test makes files of its own.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  safeTerminalCwd,
  terminalShellCommand,
  terminalShellEnv,
  terminalSize,
} from '../../../src/shell/terminal/shell-command.js';

test("the shell is the user's own, else the first that exists", () => {
  const installed = ['/bin/bash', '/bin/sh', '/opt/bin/fish'];
  // The last three rows end at `/bin/bash`, the first entry of the list: one path is not
  // installed, `fish` has no folder, and one is unset.
  const cases: [shell: string | undefined, file: string, args: string[]][] = [
    ['/opt/bin/fish', '/opt/bin/fish', ['-i']],
    ['/bin/bash', '/bin/bash', ['-il']],
    ['/bin/gone', '/bin/bash', ['-il']],
    ['fish', '/bin/bash', ['-il']],
    [undefined, '/bin/bash', ['-il']],
  ];
  for (const [SHELL, file, args] of cases) {
    const command = terminalShellCommand({ SHELL }, 'linux', (path) => installed.includes(path));
    assert.deepEqual(command, { file, args, shell: file.split('/').at(-1) });
  }
  assert.deepEqual(
    terminalShellCommand({}, 'linux', () => false),
    { file: '/bin/sh', args: ['-i'], shell: 'sh' },
  );
  assert.deepEqual(terminalShellCommand({ SHELL: '/bin/bash' }, 'win32'), { file: 'cmd.exe', args: [] });
});

test('the environment names this terminal and drops what a package script left', () => {
  const env = {
    npm_config_prefix: '/x',
    npm_package_name: 'quor',
    NO_COLOR: '1',
    FORCE_COLOR: '0',
    TERM: 'dumb',
    A: 'b',
  };
  const own = { COLORTERM: 'truecolor', TERM: 'xterm-256color', TERM_PROGRAM: 'Quor', TERM_PROGRAM_VERSION: '1.2.3' };
  assert.deepEqual(terminalShellEnv(env, '1.2.3', 'linux'), { ...own, A: 'b', LC_CTYPE: 'UTF-8' });
  const types = (locale: NodeJS.ProcessEnv, platform: NodeJS.Platform) =>
    terminalShellEnv(locale, '1', platform).LC_CTYPE;
  assert.equal(types({ LC_CTYPE: 'de_DE.UTF-8' }, 'darwin'), 'de_DE.UTF-8');
  // An empty value counts as unset, so it is filled in.
  assert.equal(types({ LC_CTYPE: '', LANG: 'de_DE.UTF-8' }, 'darwin'), 'UTF-8');
  assert.equal(types({ LANG: 'de_DE.UTF-8' }, 'linux'), undefined);
  // `LC_ALL` outranks `LANG`, so `C` hides the UTF-8 locale and the character type is added.
  assert.equal(types({ LANG: 'de_DE.UTF-8', LC_ALL: 'C' }, 'linux'), 'UTF-8');
});

test('a terminal starts in the folder, beside the file, or at home', () => {
  // The real path is taken because the temporary folder may itself be a link and the results are
  // compared as text.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'quor-cwd-')));
  try {
    writeFileSync(join(folder, 'file'), '');
    assert.equal(safeTerminalCwd(folder, '/home/me'), folder);
    assert.equal(safeTerminalCwd(join(folder, 'file'), '/home/me'), folder);
    assert.equal(safeTerminalCwd(join(folder, 'gone'), '/home/me'), '/home/me');
    assert.equal(safeTerminalCwd(undefined, folder), folder);
  } finally {
    rmSync(folder, { recursive: true });
  }
});

test('sizes are read like numbers with a unit', () => {
  assert.deepEqual(terminalSize('120px', 100.9), { cols: 120, rows: 100 });
  // Zero or text without a number falls back to 80 by 24, whereas 1 and -5 are raised to 2.
  assert.deepEqual(terminalSize(0, 'tall'), { cols: 80, rows: 24 });
  assert.deepEqual(terminalSize(1, -5), { cols: 2, rows: 2 });
});
