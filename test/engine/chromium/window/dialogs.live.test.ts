/*
 * Works the menus, message boxes and file dialogs in a headless Chromium, with keys and clicks as
 * a person would. The tests share one browser and one folder of files, so what one test creates
 * there is seen by those after it. Each test opens something without awaiting its answer, lets
 * whenShown wait for a text and press the keys, and only then looks at the answer.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Browser } from '../../../../src/engine/chromium/browser.js';
import { Host } from '../../../../src/engine/chromium/host/host.js';
import { type HostServer, startHostServer } from '../../../../src/engine/chromium/host/host-server.js';
import { clickAt, press } from '../../../../src/engine/chromium/input/test-input.js';
import { type Chromium, findChromium, startChromium } from '../../../../src/engine/chromium/start/browser-process.js';
import { createDialogs } from '../../../../src/engine/chromium/window/dialogs.js';
import { createMenus } from '../../../../src/engine/chromium/window/menus.js';
import type { BrowserWindow, FileDialogOptions } from '../../../../src/engine/contract.js';
import { until } from '../../../harness/until.js';

/**
 * It has no members, so whatever a menu or dialog reads from its window is undefined here.
 */
const WINDOW = {} as BrowserWindow;

let folder: string;
let server: HostServer;
let chromium: Chromium;
let browser: Browser;

before(async () => {
  folder = mkdtempSync(join(tmpdir(), 'quor-dialogs-'));
  server = await startHostServer();
  chromium = startChromium(findChromium(process.env), {
    userData: join(folder, 'profile'),
    headless: true,
    hostPort: server.port,
    switches: ['--no-startup-window'],
  });
  // The cast hides that only these two members exist: code that comes to use another one of
  // Browser still compiles, but finds undefined here.
  browser = { host: await Host.open(chromium.connection, false), pointer: { x: 40, y: 40 } } as Browser;
  mkdirSync(join(folder, 'files', 'inner'), { recursive: true });
  // The names serve the cases below: a10 comes before a2 by characters but after it by number, and
  // .hidden must not turn up in a list.
  for (const name of ['a1.txt', 'a2.txt', 'a10.txt', 'picture.png', '.hidden']) {
    writeFileSync(join(folder, 'files', name), name);
  }
});
after(async () => {
  chromium.connection.root.post('Browser.close');
  // The profile lies inside the folder, so Chromium has to be gone before the folder is removed.
  // The retries are for files that are still busy a moment longer.
  await chromium.ended;
  server.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

/** Waits until the window shows a text, then presses keys. */
async function whenShown(text: string | RegExp, ...keys: string[]): Promise<string> {
  // A box that has another element of its kind beside it is read alone. Otherwise the whole page
  // counts, but as empty text while something in it is inert. What an input holds isn't part of
  // innerText, so it is added at the very end, which is why a pattern like /a1.txt$/ tests the
  // name in the field.
  const expression = `document.querySelector('.quor-box:not(:only-of-type)')?.innerText ??
    (document.querySelector('[inert]') ? '' : document.documentElement.innerText + document.querySelector('.quor input')?.value)`;
  let shown = '';
  const isShown = async () => {
    shown = (await browser.host.session.send('Runtime.evaluate', { expression })).result.value;
    // A plain string becomes a regular expression here: the question mark in 'Send it?' makes the
    // t optional, and a dot stands for any character.
    return shown.match(text);
  };
  await until(String(text), isShown, () => shown);
  for (const key of keys) await press(browser, key);
  // This is the text from before the keys, as nothing is read after them.
  return shown;
}

test('a menu is worked with keys and the pointer', async () => {
  const chosen: string[] = [];
  const { Menu } = createMenus({ browser: () => browser, record: () => {} });
  const item = (label: string) => ({ label, click: () => chosen.push(label) });
  const menu = Menu.buildFromTemplate([
    item('First'),
    { type: 'separator' },
    { ...item('Disabled'), enabled: false },
    { label: 'More', submenu: [item('Inner'), item('Other')] },
    item('Last'),
  ]);
  // Moving skips the separator and the disabled item and goes round at the ends: ArrowUp from
  // nothing marks Last. In the third case the marks go First, More, Inner, Other. In the fourth, m
  // marks More, Enter opens its submenu, ArrowLeft returns to More, and ArrowDown reaches Last.
  const cases: [keys: string[], chosen: string[]][] = [
    [['ArrowDown', 'Enter'], ['First']],
    [['ArrowUp', 'Enter'], ['Last']],
    [['ArrowDown', 'ArrowDown', 'ArrowRight', 'ArrowDown', 'Enter'], ['Other']],
    [['m', 'Enter', 'ArrowLeft', 'ArrowDown', 'Enter'], ['Last']],
    [['ArrowDown', 'Escape'], []],
  ];
  for (const [keys, expected] of cases) {
    menu.popup({ window: WINDOW });
    await whenShown('Disabled', ...keys);
    // Matches once "Disabled" is nowhere in the text; the s flag lets the dot cross line ends. The
    // next menu must not open while this one is still shown.
    await whenShown(/^(?!.*Disabled)/s);
    // Taking the entries out also empties the list for the next case.
    assert.deepEqual(chosen.splice(0), expected, keys.join());
  }
  menu.popup({ window: WINDOW, x: 100, y: 100 });
  await whenShown('First');
  // The point is 20 to the right of and 15 below the corner given to popup, which is on the first
  // item.
  await clickAt(browser, 120, 115);
  await whenShown(/^(?!.*Disabled)/s);
  assert.deepEqual(chosen, ['First']);
});

test('a message box answers with its button, and with the cancelling one when it is left', async () => {
  const { dialog } = createDialogs({ browser: () => browser });
  const options = { message: 'Send it?', buttons: ['No', 'Later', 'Send'], defaultId: 2, cancelId: 0 };
  // Enter alone gives defaultId, 2. ArrowLeft moves from there to 1, and Escape gives cancelId, 0,
  // whatever is marked.
  const cases: [keys: string[], response: number][] = [
    [['Enter'], 2],
    [['ArrowLeft', 'Enter'], 1],
    [['Escape'], 0],
  ];
  for (const [keys, response] of cases) {
    // Awaiting the answer here would block for good, since the keys that bring it about are
    // pressed afterwards.
    const answer = dialog.showMessageBox(WINDOW, options);
    await whenShown('Send it?', ...keys);
    assert.deepEqual(await answer, { response });
  }
});

test('files and folders are chosen', async () => {
  const { dialog } = createDialogs({ browser: () => browser });
  const files = join(folder, 'files');
  // Each step is a text to wait for and the keys to press then; the last member names the expected
  // files within "files". In "a folder on the way", f and Enter go into "files", then a and Enter
  // take a1.txt. In "several", the two Shift steps widen the choice from a1 to a10, and the
  // pattern also proves the order by number. The filter's PNG fits picture.png, so case doesn't
  // matter. With openDirectory, Enter with nothing marked takes the folder that is open.
  const cases: [name: string, options: FileDialogOptions, steps: [string | RegExp, ...string[]][], string[]][] = [
    ['typed ahead', {}, [['picture', 'p', 'Enter']], ['picture.png']],
    [
      'a folder on the way',
      { defaultPath: folder },
      [
        ['profile', 'f', 'Enter'],
        ['a10', 'a', 'Enter'],
      ],
      ['a1.txt'],
    ],
    [
      'several',
      { properties: ['openFile', 'multiSelections'] },
      [[/a1.txt.*a2.txt.*a10.txt/s, 'a', 'Shift+ArrowDown', 'Shift+ArrowDown', 'Enter']],
      ['a1.txt', 'a2.txt', 'a10.txt'],
    ],
    [
      'filtered',
      { filters: [{ name: 'Pictures', extensions: ['PNG'] }] },
      [['picture', 'End', 'Enter']],
      ['picture.png'],
    ],
    ['this folder', { properties: ['openDirectory'] }, [['inner', 'Enter']], ['.']],
    [
      'a folder in it',
      { properties: ['openDirectory'] },
      [
        ['inner', 'i', 'Enter'],
        ['Nothing here', 'Enter'],
      ],
      ['inner'],
    ],
    ['left', {}, [['picture', 'Escape']], []],
  ];
  for (const [name, options, steps, expected] of cases) {
    // A case's own defaultPath wins because the options are spread last.
    const answer = dialog.showOpenDialog(WINDOW, { defaultPath: files, ...options });
    for (const [text, ...keys] of steps) assert.doesNotMatch(await whenShown(text, ...keys), /hidden/);
    // Joining "." gives the folder itself, and an empty list stands for a dialog that was left.
    const filePaths = expected.map((each) => join(files, each));
    assert.deepEqual(await answer, { canceled: !filePaths.length, filePaths }, name);
  }
});

test('a place to save is chosen, and nothing is replaced unasked', async () => {
  const { dialog } = createDialogs({ browser: () => browser });
  const filters = [{ name: 'Text', extensions: ['txt'] }];
  const save = (name: string) => dialog.showSaveDialog(WINDOW, { defaultPath: join(folder, 'files', name), filters });
  // The name has no extension, so the answer gets the one of the filter: new becomes new.txt.
  const fresh = save('new');
  await whenShown('new', 'Enter');
  assert.deepEqual(await fresh, { canceled: false, filePath: join(folder, 'files', 'new.txt') });

  const taken = save('a1.txt');
  await whenShown(/Save.*a1.txt$/s, 'Enter');
  // Enter takes the answer that replaces nothing: the save dialog stays open and its promise is
  // still pending.
  await whenShown('Replace “a1.txt”?', 'Enter');
  // The box is gone and the old name is still marked.
  await whenShown(/Save.*a1.txt$/s, 'b', 'Enter');
  assert.deepEqual(await taken, { canceled: false, filePath: join(folder, 'files', 'b.txt') });

  // "notes" becomes notes.txt, as "new" did above, and so meets a folder of that name.
  mkdirSync(join(folder, 'files', 'notes.txt'));
  const blocked = save('notes');
  await whenShown(/Save.*notes$/s, 'Enter');
  await whenShown('“notes.txt” is a folder.', 'Escape');
  assert.equal((await blocked).canceled, true);

  const deep = save('in.txt');
  // Tab leads from the name to the button for a new folder. Once x is made, the dialog stands in
  // it and has kept the name in.txt.
  await whenShown(/in.txt$/, 'Tab', 'Enter');
  await whenShown('Name of the new folder', 'x', 'Enter');
  await whenShown(/files\n\/\nx.*in.txt$/s, 'Enter');
  assert.deepEqual(await deep, { canceled: false, filePath: join(folder, 'files', 'x', 'in.txt') });
  // The folder exists on disk by now and isn't just part of the returned path.
  assert.ok(existsSync(join(folder, 'files', 'x')));
});
