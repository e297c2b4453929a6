/*
 * Checks the lookup of a user variable through the reg command and the option that hides a child's
 * console. Platform, environment and exec are passed in, so the tests run on any system and never
 * touch a real registry.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { hiddenWindowsChildOptions } from '../../src/shell/windows-child.js';
import { readWindowsUserEnvVar } from '../../src/shell/windows-registry.js';

test('a stored user variable is read from the registry and expanded', () => {
  const env = { UserProfile: 'C:\\Users\\Ada' };
  // Value names and variable names match in any case, so %USERPROFILE% finds UserProfile. An
  // unknown variable stays as written, while an empty value, another name or another type gives
  // null.
  const cases: [stored: string, expected: string | null][] = [
    ['    QUOR_HOME    REG_EXPAND_SZ    %USERPROFILE%\\My Quor', 'C:\\Users\\Ada\\My Quor'],
    ['    quor_home    REG_SZ    D:\\q', 'D:\\q'],
    ['    QUOR_HOME    REG_SZ    %NOWHERE%\\q', '%NOWHERE%\\q'],
    ['    QUOR_HOME    REG_SZ    ', null],
    ['    OTHER    REG_SZ    D:\\q', null],
    ['    QUOR_HOME    REG_LINK    D:\\q', null],
  ];
  for (const [stored, expected] of cases) {
    // Checks the exact command line, then wraps the stored line in a key header and blank lines
    // that the parser must pass over.
    const exec = (command: string, args: string[]) => {
      assert.deepEqual([command, ...args], ['reg', 'query', 'HKCU\\Environment', '/v', 'QUOR_HOME']);
      return `\r\nHKEY_CURRENT_USER\\Environment\r\n${stored}\r\n\r\n`;
    };
    assert.equal(readWindowsUserEnvVar('QUOR_HOME', { platform: 'win32', env, exec }), expected, stored);
  }
});

test('nothing runs off Windows or without a name, and a failed query means no value', () => {
  // Fails the test if a process would be started at all.
  const never = () => assert.fail('must not run');
  assert.equal(readWindowsUserEnvVar('QUOR_HOME', { platform: 'darwin', exec: never }), null);
  assert.equal(readWindowsUserEnvVar('', { platform: 'win32', exec: never }), null);
  const failing = () => {
    throw new Error('exit status 1');
  };
  assert.equal(readWindowsUserEnvVar('QUOR_HOME', { platform: 'win32', exec: failing }), null);
});

test('the console of a child is hidden on Windows unless its options decide', () => {
  assert.deepEqual(hiddenWindowsChildOptions({}, 'win32'), { windowsHide: true });
  // An explicit false wins over the default.
  assert.deepEqual(hiddenWindowsChildOptions({ windowsHide: false }, 'win32'), { windowsHide: false });
  assert.deepEqual(hiddenWindowsChildOptions({}, 'linux'), {});
});
