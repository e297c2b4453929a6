/*
 * Checks the order in which interpreters and commands are searched for on each platform. Each case
 * describes a machine by its files, environment and command outputs, often with several candidates
 * at once, so the expected path shows which rule comes first. Nothing on the host is looked at.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { findOnPath, findPythonForRoot, findSystemPython } from '../../../src/shell/backend/python.js';
import { type FakeMachineOptions, fakeMachine } from './fake-machine.js';

/**
 * Makes one entry for the fake machine's outputs, laid out like a reply of `reg`. The key must
 * equal the whole command line; with any other argument the query fails as if nothing were
 * registered.
 */
const registered = (hive: string, version: string, folder: string) => ({
  [`reg query ${hive}\\SOFTWARE\\Python\\PythonCore\\${version}\\InstallPath /ve /reg:64`]: `\r\n${hive}\\…\r\n    (Default)    REG_SZ    ${folder}\r\n\r\n`,
});

test('a system interpreter is found by the rules of each platform', () => {
  // On linux `/b/python3` beats `/a/python`: the name counts before the order of folders, and the
  // empty entry in PATH is skipped. On Windows a registration is used only if its program exists.
  // The usual folders follow, where the user's 3.11 comes before the machine's 3.12, then the
  // launcher's answer. In the last case the launcher exists but its call fails, and the
  // `python.exe` beside it is not taken instead.
  const cases: [what: string, machine: FakeMachineOptions, expected: string | null][] = [
    ['linux', { env: { PATH: '/a::/b' }, files: ['/b/python3', '/a/python'] }, '/b/python3'],
    ['macOS, no python3', { platform: 'darwin', env: { PATH: '/a' }, files: ['/a/python'] }, '/a/python'],
    ['nothing', { env: {} }, null],
    [
      'Windows: the whole machine before the user, whatever the version',
      {
        platform: 'win32',
        outputs: { ...registered('HKLM', '3.12', 'C:\\Py 312\\'), ...registered('HKCU', '3.11', 'C:\\U\\311') },
        files: ['C:\\Py 312\\python.exe', 'C:\\U\\311\\python.exe'],
      },
      'C:\\Py 312\\python.exe',
    ],
    [
      'Windows: a registration whose program is gone, then the usual folders',
      {
        platform: 'win32',
        env: { LOCALAPPDATA: 'C:\\L' },
        outputs: registered('HKLM', '3.11', 'C:\\gone'),
        files: ['C:\\L\\Programs\\Python\\Python311\\python.exe', 'C:\\Program Files\\Python312\\python.exe'],
      },
      'C:\\L\\Programs\\Python\\Python311\\python.exe',
    ],
    [
      'Windows: the launcher comes last',
      {
        platform: 'win32',
        env: { PATH: 'C:\\Windows' },
        outputs: { 'C:\\Windows\\py.exe -3.13 -c import sys; print(sys.executable)': 'D:\\p\\python.exe\r\n' },
        files: ['C:\\Windows\\py.exe', 'D:\\p\\python.exe'],
      },
      'D:\\p\\python.exe',
    ],
    [
      'Windows: a python.exe on the search path may be the store’s redirector',
      { platform: 'win32', env: { PATH: 'C:\\W' }, files: ['C:\\W\\python.exe', 'C:\\W\\py.exe'] },
      null,
    ],
  ];
  for (const [what, machine, expected] of cases) assert.equal(findSystemPython(fakeMachine(machine)), expected, what);
});

test('a source root prefers the chosen interpreter, then its own environment', () => {
  const files = ['/chosen', '/root/venv/bin/python', '/bin/python3'];
  // `/bin/python3` is among the files throughout, but is found only when PATH names its folder.
  const find = (env: NodeJS.ProcessEnv, have = files) => findPythonForRoot('/root', fakeMachine({ env, files: have }));
  assert.equal(find({ QUOR_DESKTOP_PYTHON: '/chosen' }), '/chosen');
  // A chosen interpreter that does not exist is passed over without an error.
  assert.equal(find({ QUOR_DESKTOP_PYTHON: '/missing' }), '/root/venv/bin/python');
  // With both environments present, `.venv` comes before `venv`.
  assert.equal(find({}, [...files, '/root/.venv/bin/python']), '/root/.venv/bin/python');
  // A root without an environment falls back to the system's interpreter.
  assert.equal(find({ PATH: '/bin' }, ['/bin/python3']), '/bin/python3');
  const windows = fakeMachine({ platform: 'win32', files: ['C:\\r\\venv\\Scripts\\python.exe'] });
  assert.equal(findPythonForRoot('C:\\r', windows), 'C:\\r\\venv\\Scripts\\python.exe');
});

test('commands are looked up as the platform does', () => {
  const wsl = fakeMachine({ isWsl: true, files: ['/mnt/c/py.EXE', '/usr/bin/py'], env: { PATH: '/usr/bin' } });
  // Under WSL this Windows program is refused although the file exists.
  assert.equal(findOnPath('/mnt/c/py.EXE', wsl), null);
  assert.equal(findOnPath('/usr/bin/py', wsl), '/usr/bin/py');
  assert.equal(findOnPath('', wsl), null);
  const windows = fakeMachine({
    platform: 'win32',
    env: { PATH: 'C:\\a;C:\\b' },
    files: ['C:\\a\\py.CMD', 'C:\\b\\py'],
  });
  // The extension is added although the environment has no PATHEXT.
  assert.equal(findOnPath('py', windows), 'C:\\a\\py.CMD');
  assert.equal(findOnPath('C:/b/py', windows), null);
});
