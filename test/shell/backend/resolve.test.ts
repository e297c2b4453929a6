/*
 * Checks which backend the resolver picks, what it returns for it, and the rules for a bundled
 * source tree. The choice is tested with fake files and a substitute probe, so that each candidate
 * can be present, broken or slow. The tree checks run on real folders, because they depend on
 * files and links found while walking.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import test from 'node:test';
import {
  assertNoForbiddenSourceRoots,
  assertNoPythonBytecode,
  createPackagedBackendEnv,
} from '../../../src/shell/backend/packaged.js';
import type { ProbeOptions } from '../../../src/shell/backend/probe.js';
import { missingBackendError, resolveQuorBackend } from '../../../src/shell/backend/resolve.js';
import { fakeMachine, fakePlaces } from './fake-machine.js';

const DASHBOARD = ['dashboard', '--port', '9120'];
/**
 * Each list is a complete candidate, an interpreter and the CLI's main file. The first is found
 * through the resources path, the second through QUOR_DESKTOP_QUOR_ROOT and the third through the
 * folder above the application's root.
 */
const PACKAGED = ['/res/python/bin/python3.11', '/res/quor-src/quor_cli/main.py'];
const EXPLICIT = ['/mine/quor_cli/main.py', '/mine/.venv/bin/python'];
const CHECKOUT = ['/repo/quor_cli/main.py', '/repo/venv/bin/python'];

/** A probe that fails, by time-out or not, for interpreters that lie in these folders. */
const failing =
  (folders: string[], timedOut: boolean) => (python: string | null | undefined, options?: ProbeOptions) => {
    if (!folders.some((folder) => python?.startsWith(folder))) return true;
    options?.onFailure?.({ timedOut, stderr: '', message: 'no uvicorn' });
    // The failure is reported either way; a time-out then passes only if the caller allows it.
    return timedOut && options?.allowTimeoutPass === true;
  };

test('the ladder takes the first backend that can start', () => {
  const env = { QUOR_DESKTOP_QUOR_ROOT: '/mine', PYTHONPATH: '/lib' };
  const all = [...EXPLICIT, ...PACKAGED, ...CHECKOUT];
  // The order is explicit root, bundled backend, checkout. In the fourth case the first two both
  // time out, yet the bundled one is taken, since it alone may pass on a time-out. The fifth and
  // sixth differ only in `isPackaged`: a packaged application never falls back to the checkout. In
  // the last case the checkout times out and is refused.
  const cases: [files: string[], isPackaged: boolean, broken: string[], timedOut: boolean, root: string | undefined][] =
    [
      [all, true, [], false, '/mine'],
      [all, true, ['/mine'], false, '/res/quor-src'],
      [all, false, ['/mine'], true, '/res/quor-src'],
      [all, true, ['/mine', '/res'], true, '/res/quor-src'],
      [all, false, ['/mine', '/res'], false, '/repo'],
      [all, true, ['/mine', '/res'], false, undefined],
      [CHECKOUT, true, [], false, undefined],
      [CHECKOUT, false, ['/repo'], true, undefined],
    ];
  for (const [files, isPackaged, broken, timedOut, root] of cases) {
    const machine = fakeMachine({ env, files, canStartQuorBackend: failing(broken, timedOut) });
    const found = resolveQuorBackend(DASHBOARD, fakePlaces(machine, { isPackaged, resourcesPath: '/res' }));
    const what = JSON.stringify({ files, isPackaged, broken, timedOut });
    // Any other kind of result counts as no root, which the table writes as undefined.
    assert.equal(found.kind === 'python' ? found.root : undefined, root, what);
  }
});

test('descriptors say what to run, and the log why others were passed over', () => {
  const env = { QUOR_DESKTOP_QUOR_ROOT: '/mine', PYTHONPATH: '/lib' };
  const machine = fakeMachine({
    env,
    files: [...EXPLICIT, ...PACKAGED],
    canStartQuorBackend: failing(['/mine'], true),
  });
  const installation = fakePlaces(machine, { isPackaged: true, resourcesPath: '/res' });
  // The bundled source comes before the inherited PYTHONPATH, so its modules are found first. `-P`
  // keeps Python from putting the working folder on the module path, where a file of the same name
  // could hide the package.
  assert.deepEqual(resolveQuorBackend(DASHBOARD, installation), {
    kind: 'python',
    label: 'bundled Quor backend',
    command: '/res/python/bin/python3.11',
    args: ['-P', '-m', 'quor_cli.main', ...DASHBOARD],
    env: {
      PYTHONPATH: '/res/quor-src:/lib',
      QUOR_INSTALL_METHOD: 'packaged',
      PYTHONDONTWRITEBYTECODE: '1',
      QUOR_DISABLE_LAZY_INSTALLS: '1',
    },
    root: '/res/quor-src',
    bootstrap: false,
    shell: false,
  });
  // The probe's own message comes first, then the decision to ignore the candidate.
  assert.deepEqual(installation.lines, [
    'Quor source at /mine import probe failed: no uvicorn',
    'Ignoring Quor source at /mine: backend import probe failed for /mine/.venv/bin/python',
  ]);

  const windows = fakeMachine({
    platform: 'win32',
    env: { PYTHONPATH: 'D:\\lib' },
    files: ['C:\\res\\python\\python.exe', 'C:\\res\\quor-src\\quor_cli\\main.py'],
    canStartQuorBackend: failing(['C:\\res'], true),
  });
  // The application is not packaged here, but the bundled backend is used all the same.
  const slow = fakePlaces(windows, { resourcesPath: 'C:\\res' });
  const found = resolveQuorBackend(DASHBOARD, slow);
  assert.equal(found.command, 'C:\\res\\python\\python.exe');
  // Windows separates the entries with a semicolon.
  assert.equal(found.env.PYTHONPATH, 'C:\\res\\quor-src;D:\\lib');
  assert.deepEqual(slow.lines, ['bundled backend import probe timed out (proceeding): no uvicorn']);

  // Finding nothing is a result and not an exception: the command is null and the arguments come
  // back unchanged.
  const none = resolveQuorBackend(DASHBOARD, fakePlaces(fakeMachine({}), { isPackaged: true }));
  assert.deepEqual([none.kind, none.command, none.args], ['backend-missing', null, DASHBOARD]);
  assert.match(
    missingBackendError(true).message,
    /^Quor 后端资源缺失或已损坏（安装包不完整）。请从 https:\S+ 重新下载并安装 Quor。$/,
  );
});

test('a release tree holds neither bytecode nor folders of the repository', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'quor-release-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  mkdirSync(join(root, 'pkg', '__pycache__'), { recursive: true });
  // An empty `__pycache__` is accepted, since compiled files count and not the folder.
  assertNoPythonBytecode(root);
  assertNoForbiddenSourceRoots(root);
  writeFileSync(join(root, 'pkg', '__pycache__', 'a.pyc'), '');
  // The link leads to the same folder, yet the message below names `a.pyc` once, so links are not
  // followed.
  symlinkSync(join(root, 'pkg'), join(root, 'link'));
  // A plain file is enough here: the name at the top of the tree decides, not whether it is a
  // folder.
  writeFileSync(join(root, 'tests'), '');
  assert.throws(() => assertNoPythonBytecode(root), {
    message: `bundled source contains generated Python bytecode: ${join('pkg', '__pycache__', 'a.pyc')}`,
  });
  assert.throws(() => assertNoForbiddenSourceRoots(root), {
    message: 'bundled source contains repository-only roots: tests',
  });
  // The cast gets a missing root past the compiler, to show that it fails with a TypeError at run
  // time.
  assert.throws(() => createPackagedBackendEnv(undefined as unknown as string), TypeError);
});
