/*
 * Checks how the shell turns a target into a preview, reports later changes of a previewed file
 * and asks the user for paths. The home and working folders are passed in, so targets resolve
 * inside a temporary root and not in the user's own folders. Changes arrive through a callback,
 * which the watch test turns into one promise for each expected change. The order of steps matters
 * there, as later assertions build on files that earlier ones removed. How many system watches
 * exist is read from `/proc`, and therefore only on Linux.
 */
import assert from 'node:assert/strict';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, mock, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import type { PreviewTarget } from '../../../src/bridge/index.js';
import type { BrowserWindow, Dialogs, FileDialogOptions } from '../../../src/engine/contract.js';
import { fileHandlers } from '../../../src/shell/files/handlers.js';
import { normalizePreviewTarget } from '../../../src/shell/files/preview-target.js';
import { type PreviewFileChange, PreviewWatchers } from '../../../src/shell/files/preview-watchers.js';

const root = realpathSync(mkdtempSync(join(tmpdir(), 'quor-preview-')));
after(() => rmSync(root, { recursive: true }));

test('previews local pages by their address', async () => {
  // Only addresses of this computer count, and the host must match as a whole:
  // `localhost.example.com` does not. The address for all interfaces is rewritten to the loopback
  // one, and a port that is the scheme's default is dropped. The label leaves out scheme, query
  // and fragment.
  const cases: [target: string, url: string | null, label?: string][] = [
    [' http://0.0.0.0:5173/app?x=1#y ', 'http://127.0.0.1:5173/app?x=1#y', '127.0.0.1:5173/app'],
    ['HTTPS://LocalHost/', 'https://localhost/', 'localhost'],
    ['http://[::1]:80/a', 'http://[::1]/a', '[::1]/a'],
    ['https://example.com/', null],
    ['http://localhost.example.com/', null],
    ['http://127.0.0.1:99999/', null],
    ['ftp://localhost/x', null],
    ['  ', null],
  ];
  for (const [target, url, label] of cases) {
    // `source` keeps the target as it was written, apart from the spaces around it.
    const expected = url ? { kind: 'url', label, source: target.trim(), url } : null;
    assert.deepEqual(
      await normalizePreviewTarget(target, root, { homeFolder: root, workingFolder: () => root }),
      expected,
      target,
    );
  }
});

test('previews files by their kind', async () => {
  mkdirSync(join(root, 'site'));
  mkdirSync(join(root, 'none'));
  writeFileSync(join(root, 'site', 'index.html'), '<p>');
  // A null character makes content look binary, yet the `.htm` and `.svg` files must keep their
  // kinds, html and image.
  writeFileSync(join(root, 'site', 'a b.htm'), '\0');
  writeFileSync(join(root, 'site', 'logo.svg'), '\0');
  // One byte more than 512 × 1024, and all of them zero, so the file is reported both as large and
  // as binary despite its `.md` name.
  writeFileSync(join(root, 'site', 'blob.md'), Buffer.alloc(524_289));
  writeFileSync(join(root, 'site', '.env'), 'KEY=1');
  const installation = { workingFolder: () => join(root, 'site'), homeFolder: root };
  // An empty base leaves the choice to `workingFolder`, which is the `site` folder here.
  const at = (target: string, base = '') => normalizePreviewTarget(target, base, installation);

  const path = join(root, 'site', 'blob.md');
  assert.deepEqual(await at(' ./blob.md '), {
    binary: true,
    byteSize: 524_289,
    kind: 'file',
    large: true,
    label: 'blob.md',
    language: 'markdown',
    mimeType: 'application/octet-stream',
    path,
    previewKind: 'binary',
    source: './blob.md',
    url: pathToFileURL(path).href,
  } satisfies PreviewTarget);

  // A folder leads to its `index.html`, and `~` means the home folder both as a base and at the
  // start of a target, where the base no longer matters. The kind and the language are found
  // separately: `.htm` is shown as html but has the language `text`.
  const cases: [target: string, base: string, name: string, previewKind: string, language: string][] = [
    ['site', '~', 'index.html', 'html', 'html'],
    ['~/site/', '/nowhere', 'index.html', 'html', 'html'],
    [pathToFileURL(join(root, 'site', 'a b.htm')).href, '', 'a b.htm', 'html', 'text'],
    ['logo.svg', join(root, 'site'), 'logo.svg', 'image', 'xml'],
    ['.env', '', '.env', 'text', 'text'],
  ];
  for (const [target, base, name, previewKind, language] of cases) {
    const found = await at(target, base);
    assert.ok(found?.kind === 'file', target);
    assert.deepEqual([found.label, found.previewKind, found.language], [name, previewKind, language]);
    assert.equal(found.path, join(root, 'site', name));
  }
  // In turn: a folder without an index page, a missing file, an address with a host, another
  // user's home, which is not expanded, and a null character.
  for (const target of [join(root, 'none'), 'gone.txt', 'file://server/x', '~root/x', '\0']) {
    assert.equal(await at(target), null, target);
  }
});

/** How many folders the system watches for this process. */
function watchedFolders(): number {
  // Linux lists the watches of an inotify descriptor in its fdinfo file, one line each that begins
  // with `inotify`. Counting these lines over all descriptors gives the number of watches, not of
  // descriptors.
  const entries = readdirSync('/proc/self/fdinfo').map((name) => {
    try {
      return readFileSync(join('/proc/self/fdinfo', name), 'utf8');
    } catch {
      // The descriptor of the listing itself has been closed.
      return '';
    }
  });
  return entries.join('\n').match(/^inotify /gm)?.length ?? 0;
}

test('follows a file that editors replace, and leaves no watch behind', async (t) => {
  const folder = join(root, 'edited');
  const path = join(folder, 'page.html');
  mkdirSync(folder);
  writeFileSync(path, '1');
  const changes: PreviewFileChange[] = [];
  // `nextChange` replaces this function for each wait; until then a change is only collected.
  let changed = () => {};
  const watchers = new PreviewWatchers((change) => {
    changes.push(change);
    changed();
  });
  t.after(() => watchers.closeAll());
  // Must be called before the file is changed. The promise runs its function at once, so `changed`
  // is already set when the call returns.
  const nextChange = () =>
    new Promise<void>((resolve, reject) => {
      // Also keeps the test going, which the watches don't.
      const limit = setTimeout(() => reject(new Error('No change was reported')), 50_000);
      changed = () => {
        clearTimeout(limit);
        resolve();
      };
    });
  const url = pathToFileURL(path).href;
  const watch = watchers.watch(url);
  assert.match(watch.id, /^[\w-]{16}$/);

  // Four ways to save: writing in place, renaming a new file over the old one, deleting and
  // creating again, and moving the old file aside first.
  const saves: (() => void)[] = [
    () => writeFileSync(path, '2'),
    () => {
      writeFileSync(`${path}.tmp`, '3');
      renameSync(`${path}.tmp`, path);
    },
    () => {
      rmSync(path);
      writeFileSync(path, '4');
    },
    () => {
      renameSync(path, `${path}~`);
      writeFileSync(path, '5');
    },
  ];
  for (const [index, save] of saves.entries()) {
    const change = nextChange();
    save();
    await change;
    // Comparing the whole list also catches surplus reports. Deleting and creating again touches
    // the folder twice but may add just one entry, so the third save must leave exactly three.
    assert.deepEqual(changes, Array(index + 1).fill({ ...watch, url }));
  }

  // A second watch tells when the events of the first would have come.
  const other = join(folder, 'other.html');
  writeFileSync(other, '');
  const witness = watchers.watch(pathToFileURL(other).href);
  const seen = nextChange();
  // Removing the file without a successor must not be reported; the list below gains only the
  // change of the other file.
  rmSync(path);
  writeFileSync(other, 'x');
  await seen;
  assert.deepEqual(changes.slice(saves.length), [{ ...witness, url: pathToFileURL(other).href }]);

  assert.equal(watchers.stop(watch.id), true);
  assert.equal(watchers.stop(watch.id), false);
  // These twenty watches and the witness follow files in one folder and share a single system
  // watch, so the count below is 1 and not 21.
  for (let count = 0; count < 20; count++) watchers.watch(pathToFileURL(other).href);
  if (process.platform === 'linux') assert.equal(watchedFolders(), 1);
  watchers.closeAll();
  if (process.platform === 'linux') assert.equal(watchedFolders(), 0);
  // `closeAll` also forgets the ids, so stopping one afterwards finds nothing.
  assert.equal(watchers.stop(witness.id), false);

  // The file was removed above, so its address no longer names a readable one. A plain path fails
  // earlier, since it is not an address.
  assert.throws(() => watchers.watch(url), { message: 'Preview file is not readable' });
  assert.throws(() => watchers.watch(path), { code: 'ERR_INVALID_URL' });
});

test('asks for files or folders in a dialog of the main window', async () => {
  const window = {} as BrowserWindow;
  // Gives a path even when cancelled, so the empty answer below must come from the handler heeding
  // `canceled`.
  const showOpenDialog = mock.fn(async (_window: BrowserWindow, options: FileDialogOptions) => ({
    canceled: options.title === 'Cancelled',
    filePaths: ['/chosen'],
  }));
  const handlers = fileHandlers({
    dialog: { showOpenDialog } as unknown as Dialogs,
    getMainWindow: () => window,
    watchers: new PreviewWatchers(() => {}),
    homeFolder: root,
    workingFolder: () => root,
  });
  const filters = [{ name: 'Pictures', extensions: ['png'] }];
  // Without a choice, the dialog takes several files under a default title. A relative
  // `defaultPath` is resolved against the folder of the process, not against `workingFolder`,
  // which is `root` here.
  const cases: [choice: unknown, expected: FileDialogOptions, answer: string[]][] = [
    [undefined, { title: 'Add context', properties: ['openFile', 'multiSelections'] }, ['/chosen']],
    [
      { directories: true, multiple: false, defaultPath: 'x', title: 'Cancelled', filters },
      { title: 'Cancelled', properties: ['openDirectory'], defaultPath: join(process.cwd(), 'x'), filters },
      [],
    ],
  ];
  for (const [choice, expected, answer] of cases) {
    assert.deepEqual(await handlers['quor:selectPaths'](choice), answer);
    assert.deepEqual(showOpenDialog.mock.calls.at(-1)!.arguments, [window, expected]);
  }
});
