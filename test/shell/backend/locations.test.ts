/*
 * Checks where the shell looks for its UI bundle, which folder a session works in, and which
 * version is shown. Tests that only ask whether paths exist use a fake machine; those that read
 * and write settings or sources use the real file system in a temporary folder, removed
 * afterwards. All of them get their installation from `fakePlaces`, whose collected lines show the
 * warnings.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import test from 'node:test';
import {
  isPackagedInstallPath,
  readDefaultProjectDir,
  resolveDisplayRoot,
  resolveQuorCwd,
  resolveRendererIndex,
  resolveWebDist,
  sanitizeWorkspaceCwd,
  unpackedPathFor,
  writeDefaultProjectDir,
} from '../../../src/shell/backend/locations.js';
import { thisMachine } from '../../../src/shell/backend/machine.js';
import { resolveQuorVersion } from '../../../src/shell/backend/version.js';
import { fakeMachine, fakePlaces } from './fake-machine.js';

test('the UI bundle is a real folder when there is one', () => {
  const archive = '/res/app.asar';
  // The folder from the environment wins if it exists. In the second case `/ui` is missing, so the
  // unpacked copy is taken. In the third only the path inside the archive is left, which is
  // returned with a warning.
  const cases: [folders: string[], env: NodeJS.ProcessEnv, expected: string, warned: boolean][] = [
    [['/ui', '/res/app.asar.unpacked/dist'], { QUOR_DESKTOP_WEB_DIST: '/ui' }, '/ui', false],
    [['/res/app.asar.unpacked/dist'], { QUOR_DESKTOP_WEB_DIST: '/ui' }, '/res/app.asar.unpacked/dist', false],
    // The engine's file system shows the archive's folders as real ones.
    [['/res/app.asar/dist'], {}, '/res/app.asar/dist', true],
  ];
  for (const [folders, env, expected, warned] of cases) {
    const installation = fakePlaces(fakeMachine({ folders, env }), { appRoot: archive, isPackaged: true });
    assert.equal(resolveWebDist(installation), expected);
    assert.equal(
      installation.lines.some((line) => line.startsWith('[web-dist] /res/app.asar/dist ')),
      warned,
    );
  }
  assert.equal(unpackedPathFor('C:\\r\\app.asar\\dist'), 'C:\\r\\app.asar.unpacked\\dist');
  // A path that is already unpacked must not get the suffix twice.
  assert.equal(unpackedPathFor('/r/app.asar.unpacked/x'), '/r/app.asar.unpacked/x');

  // No folder exists here, yet a path is still returned and the attempts are logged. Both attempts
  // are the same path, as this root contains no archive.
  const none = fakePlaces(fakeMachine({}));
  assert.equal(resolveRendererIndex(none), '/repo/apps/desktop/dist/index.html');
  assert.match(
    none.lines.join(),
    /Tried: \/repo\/apps\/desktop\/dist\/index\.html, \/repo\/apps\/desktop\/dist\/index\.html\./,
  );
});

test('sessions stay out of the installed application', () => {
  const windows = fakePlaces(fakeMachine({ platform: 'win32' }), { isPackaged: true, appRoot: 'C:\\Q\\res\\app.asar' });
  // `Quorum` begins with the same letters as the install folder but lies beside it, so a bare
  // prefix comparison would be wrong. The archive counts as inside although it lies outside the
  // program's folder.
  const cases: [dir: string, inside: boolean][] = [
    ['C:\\Program Files\\Quor', true],
    ['C:\\Program Files\\Quor\\locales', true],
    ['C:\\Program Files\\Quorum', false],
    ['C:\\Q\\res\\app.asar\\dist', true],
    ['C:\\Users\\Ada', false],
  ];
  for (const [dir, inside] of cases) assert.equal(isPackagedInstallPath(dir, windows), inside, dir);
  // The same folder is acceptable when the application is not packaged.
  assert.equal(isPackagedInstallPath('C:\\Program Files\\Quor', { ...windows, isPackaged: false }), false);

  const machine = fakeMachine({ folders: ['/opt/quor/data', '/work', '/home/ada'], files: ['/work/notes.txt'] });
  const installation = fakePlaces(machine, { isPackaged: true });
  // `sanitized` tells that a requested folder was refused. Blank or null requests nothing, so the
  // home folder comes back with false. A file, or a folder below that of the executable, is
  // replaced and gives true.
  const requests: [cwd: unknown, cwdExpected: string, sanitized: boolean][] = [
    ['  ', '/home/ada', false],
    [null, '/home/ada', false],
    [' /work ', '/work', false],
    ['/work/notes.txt', '/home/ada', true],
    ['/opt/quor/data', '/home/ada', true],
  ];
  for (const [cwd, expected, sanitized] of requests) {
    assert.deepEqual(sanitizeWorkspaceCwd(cwd, installation), { cwd: expected, sanitized }, String(cwd));
  }
});

test('the working folder follows the stored preference and survives a bad one', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-installation-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const projects = join(folder, 'projects');
  mkdirSync(projects);
  const file = join(folder, 'data', 'project-dir.json');
  // Only the environment is replaced, so variables of the test run cannot change the result.
  const machine = { ...thisMachine(false), env: { QUOR_DESKTOP_CWD: folder } };
  const installation = fakePlaces(machine, { userData: join(folder, 'data') });
  assert.equal(resolveQuorCwd(installation), folder);
  // The `data` folder does not exist yet; the write has to create it.
  writeDefaultProjectDir(projects, installation);
  assert.equal(readFileSync(file, 'utf8'), `{\n  "dir": ${JSON.stringify(projects)}\n}`);
  assert.equal(resolveQuorCwd(installation), projects);
  // Blank text, a missing folder, truncated JSON, `null` and a number all read as no preference;
  // none of them may throw.
  for (const bad of ['{"dir": "  "}', '{"dir": "/gone"}', '{"dir', 'null', '{"dir": 7}']) {
    writeFileSync(file, bad);
    assert.equal(readDefaultProjectDir(installation), null, bad);
  }
  writeDefaultProjectDir(null, installation);
  // Clearing the preference keeps the file and leaves an empty object in it.
  assert.equal(readFileSync(file, 'utf8'), '{}');
  // A folder cannot be created below a regular file, so this write must fail. The failure is
  // logged and not thrown.
  writeDefaultProjectDir(projects, { ...installation, userData: join(file, 'below-a-file') });
  assert.match(installation.lines.join(), /^\[settings\] write default project dir failed: /);
});

test('the version is that of the backend tree that is shown', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-version-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const installation = fakePlaces(thisMachine(false), { activeQuorRoot: folder });
  // The root is still empty, so the version passed in is used.
  assert.equal(resolveQuorVersion(installation, '9.9.9'), '9.9.9');
  mkdirSync(join(folder, 'quor_cli'));
  writeFileSync(join(folder, 'quor_cli', 'main.py'), '');
  // The version need not be on the first line, and single quotes are accepted.
  writeFileSync(join(folder, 'quor_cli', '__init__.py'), "import os\n__version__ = '4.5.6'\n");
  assert.equal(resolveDisplayRoot(installation), folder);
  assert.equal(resolveQuorVersion(installation, '9.9.9'), '4.5.6');
});
