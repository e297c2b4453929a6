/*
 * Calls the desktop request handlers with a fake engine that records notifications and file
 * dialogs instead of showing them. The project folder test uses real folders, because setting it
 * creates a directory and stores the choice, which is then read back through the backend's own
 * reader. The other test needs no disk and looks at defaults and refusals.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, realpathSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { FileDialogOptions, NotificationOptions } from '../../../src/engine/contract.js';
import { readDefaultProjectDir } from '../../../src/shell/backend/locations.js';
import { thisMachine } from '../../../src/shell/backend/machine.js';
import { type DesktopHandlersOptions, desktopHandlers } from '../../../src/shell/desktop/desktop-handlers.js';
import { fakePlaces } from '../backend/fake-machine.js';

function setUp(userData: string, supported = true) {
  const shown: NotificationOptions[] = [];
  const asked: FileDialogOptions[] = [];
  // The dialog hands out this same object, so a test changes the next answer by assigning to it.
  const answer = { canceled: true, filePaths: [] as string[] };
  class Notification {
    static isSupported = () => supported;
    constructor(readonly options: NotificationOptions) {}
    show(): void {
      shown.push(this.options);
    }
  }
  const dialog = {
    showOpenDialog: async (options: FileDialogOptions) => {
      asked.push(options);
      return answer;
    },
  };
  const installation = fakePlaces(thisMachine(false), { userData });
  const requests = desktopHandlers({
    engine: { Notification, dialog } as unknown as DesktopHandlersOptions['engine'],
    installation,
    // Accepts a single address, so anything else stands for a link that can't be opened.
    openExternalUrl: (url) => url === 'https://a.example/',
  });
  return { requests, installation, shown, asked, answer };
}

test('the default project folder is made and stored when it is set, not when it is picked', async () => {
  // The temporary folder may be reached through a symbolic link; the resolved path keeps the
  // comparisons below exact.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'quor-project-')));
  try {
    const { requests, installation, asked, answer } = setUp(join(root, 'user-data'));
    const set = requests['quor:setting:defaultProjectDir:set'];
    const pick = requests['quor:setting:defaultProjectDir:pick'];
    const folder = join(root, 'work', 'new');
    assert.deepEqual(await pick(), { canceled: true, dir: null });
    // The spaces around the path are trimmed before the folder is made, along with its missing
    // parent `work`.
    assert.deepEqual(set(` ${folder} `), { dir: folder });
    assert.ok(statSync(folder).isDirectory());
    assert.equal(readDefaultProjectDir(installation), folder);
    Object.assign(answer, { canceled: false, filePaths: [root] });
    // Picking returns the folder but doesn't store it. The dialogs show this by where they open:
    // first in the home folder, as nothing was set, then in the folder that was set.
    assert.deepEqual(await pick(), { canceled: false, dir: root });
    assert.deepEqual(
      asked.map(({ defaultPath }) => defaultPath),
      [installation.homeFolder, folder],
    );

    writeFileSync(join(root, 'file'), '');
    // A file can't be a parent, so creation fails. It must fail before anything is stored, which
    // is why the old folder is still read afterwards.
    assert.throws(() => set(join(root, 'file', 'inside')), /^Error: Could not create directory: ENOTDIR/);
    assert.equal(readDefaultProjectDir(installation), folder);
    // A blank path clears the setting.
    assert.deepEqual(set('  '), { dir: null });
    assert.equal(readDefaultProjectDir(installation), null);
  } finally {
    rmSync(root, { recursive: true });
  }
});

test('notifications and refused links', () => {
  const { requests, shown } = setUp('/nowhere');
  // `silent` counts only if it is exactly `true`, so the 1 becomes `false`; missing texts get
  // their defaults.
  assert.equal(requests['quor:notify']({ body: 'Done', silent: 1 }), true);
  assert.equal(requests['quor:notify']({ title: 'Hi', silent: true }), true);
  assert.deepEqual(shown, [
    { title: 'Quor', body: 'Done', silent: false },
    { title: 'Hi', body: '', silent: true },
  ]);
  // Where notifications aren't supported, the answer is false rather than an error.
  assert.equal(setUp('/nowhere', false).requests['quor:notify']({}), false);
  requests['quor:openExternal']('https://a.example/');
  assert.throws(() => requests['quor:openExternal']('ftp://a'), /^Error: Invalid external URL$/);
});
