/*
 * Checks the platform decisions through tables of environment, platform and expected answer. The
 * detectors get their surroundings as arguments, so the results don't depend on the machine that
 * runs them. The GPU switches are checked by a fake app that records what is called on it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  applyGpuSwitches,
  detectRemoteDisplay,
  isWindowsBinaryPathInWsl,
  isWslEnvironment,
} from '../../src/shell/platform.js';

test('recognises WSL', () => {
  // A variable counts when it isn't empty, and the kernel release is matched whatever its case.
  // Outside Linux neither is enough: darwin stays false with both.
  const cases: [env: NodeJS.ProcessEnv, platform: NodeJS.Platform, release: string, expected: boolean][] = [
    [{ WSL_DISTRO_NAME: 'Debian' }, 'linux', '', true],
    [{ WSL_INTEROP: '/run/x' }, 'linux', '', true],
    [{ WSL_DISTRO_NAME: 'Debian' }, 'darwin', 'microsoft', false],
    [{ WSL_DISTRO_NAME: '' }, 'linux', '6.1.0-amd64', false],
    [{}, 'linux', '5.15.90.1-Microsoft-standard-WSL2', true],
  ];
  for (const [env, platform, release, expected] of cases) {
    assert.equal(isWslEnvironment(env, platform, release), expected, JSON.stringify([env, platform, release]));
  }
});

test('keeps a process in WSL from running Windows programs', () => {
  // The ending of the whole path decides, in either case, so a folder called x.exe doesn't make
  // the program in it a Windows one. Outside WSL even python.exe passes.
  const cases: [path: string, isWsl: boolean, expected: boolean][] = [
    ['/mnt/c/Python/python.exe', true, true],
    ['C:\\Tools\\RUN.PS1', true, true],
    ['/mnt/c/x.cmd', true, true],
    ['/mnt/c/x.bat', true, true],
    ['/usr/local/bin/python3', true, false],
    ['/mnt/c/x.exe/python', true, false],
    ['/mnt/c/Python/python.exe', false, false],
  ];
  for (const [path, isWsl, expected] of cases) assert.equal(isWindowsBinaryPathInWsl(path, { isWsl }), expected, path);
});

test('turns the GPU off over a remote display only', () => {
  const override = 'override (QUOR_DESKTOP_DISABLE_GPU)';
  // The override is trimmed and read whatever its case, and 'false' beats an SSH session. A word
  // it doesn't know, such as 'maybe', leaves the decision to detection. An empty SSH variable
  // doesn't count, and DISPLAY needs a host before the colon: 'localhost:10.0' is remote, ':1' is
  // not.
  const cases: [env: NodeJS.ProcessEnv, platform: NodeJS.Platform, expected: string | null][] = [
    [{ QUOR_DESKTOP_DISABLE_GPU: ' On ', DISPLAY: ':0' }, 'linux', override],
    [{ QUOR_DESKTOP_DISABLE_GPU: 'false', SSH_TTY: '/dev/pts/0' }, 'linux', null],
    [{ QUOR_DESKTOP_DISABLE_GPU: 'maybe', SSH_TTY: '/dev/pts/0' }, 'win32', 'ssh-session'],
    [{ SSH_CLIENT: '10.0.0.1 1 22' }, 'darwin', 'ssh-session'],
    [{ SSH_CONNECTION: '', DISPLAY: ':1', WSL_DISTRO_NAME: 'Debian' }, 'linux', null],
    [{ DISPLAY: 'localhost:10.0' }, 'linux', 'x11-forwarding (DISPLAY=localhost:10.0)'],
    [{ DISPLAY: 'localhost:10.0' }, 'darwin', null],
    [{ DISPLAY: 'wayland' }, 'linux', null],
    [{ SESSIONNAME: 'RDP-Tcp#3' }, 'win32', 'rdp (SESSIONNAME=RDP-Tcp#3)'],
    [{ SESSIONNAME: 'Console' }, 'win32', null],
    [{ SESSIONNAME: 'RDP-Tcp#3' }, 'linux', null],
  ];
  for (const [env, platform, expected] of cases) {
    assert.equal(detectRemoteDisplay({ env, platform }), expected, JSON.stringify([env, platform]));
  }
});

test('sets the GPU switches of one case only', () => {
  const run = (remoteDisplay: string | null, isWsl: boolean, gpu: boolean) => {
    // Switches and printed lines share one list, so the comparisons below also fix their order.
    const calls: string[] = [];
    const app = {
      disableHardwareAcceleration: () => void calls.push('off'),
      commandLine: { appendSwitch: (name: string) => void calls.push(name) },
    };
    applyGpuSwitches(app, { remoteDisplay, isWsl, hasWindowsGpu: () => gpu, print: (line) => calls.push(line) });
    return calls;
  };
  const remote = [
    'off',
    'disable-gpu-compositing',
    '[quor] remote display detected (ssh-session); disabling GPU hardware acceleration to prevent flicker',
  ];
  const passedThrough = [
    'ignore-gpu-blocklist',
    'enable-gpu-rasterization',
    'enable-zero-copy',
    '[quor] WSL GPU passthrough detected; enabling GPU acceleration',
  ];
  // A remote display wins even where WSL has a GPU to pass through.
  assert.deepEqual(run('ssh-session', true, true), remote);
  assert.deepEqual(run(null, true, true), passedThrough);
  // Passthrough needs both WSL and a Windows GPU; with one of them missing nothing is set or
  // printed.
  assert.deepEqual(run(null, true, false), []);
  assert.deepEqual(run(null, false, true), []);
});
