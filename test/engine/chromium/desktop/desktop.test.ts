/*
 * Checks what reaches the desktop: opened addresses and paths, notifications, and the choice of a
 * display for a rectangle. The recorded variants must only note their calls in a list. The real
 * ones run against small shell scripts that are put first on the PATH under the names of the
 * desktop's programs, and the test reads back the arguments that these wrote down. The display
 * test works on settings alone.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createDesktopShell, createRecordedShell } from '../../../../src/engine/chromium/desktop/desktop-shell.js';
import {
  createNotifications,
  createRecordedNotifications,
} from '../../../../src/engine/chromium/desktop/notification.js';
import { createScreen } from '../../../../src/engine/chromium/desktop/screen.js';
import { createRecords, createTestSettings } from '../../../../src/engine/chromium/start/records.js';

test('in tests the desktop is only told about', async () => {
  const { records, record } = createRecords(true);
  const shell = createRecordedShell(record);
  await shell.openExternal('https://a.test/');
  // An empty text means success. Failures of openPath come back as a text too, whereas
  // openExternal rejects.
  assert.equal(await shell.openPath('/a'), '');
  shell.showItemInFolder('/b');
  const Notification = createRecordedNotifications(record);
  assert.equal(Notification.isSupported(), true);
  new Notification({ title: 'Done' }).show();
  assert.deepEqual(records, [
    { name: 'shell.openExternal', args: ['https://a.test/'] },
    { name: 'shell.openPath', args: ['/a'] },
    { name: 'shell.showItemInFolder', args: ['/b'] },
    { name: 'Notification.show', args: [{ title: 'Done' }] },
  ]);
  // With false the same call to record leaves the list empty.
  const other = createRecords(false);
  other.record('app.setName', 'a');
  assert.deepEqual(other.records, []);
});

/** Stand-ins for the desktop's programs that write down their arguments, one a line. */
function standIns(t: TestContext, programs: Record<string, number>): (program: string) => string[] {
  const folder = mkdtempSync(join(tmpdir(), 'desktop-'));
  const path = process.env.PATH;
  t.after(() => {
    process.env.PATH = path;
    rmSync(folder, { recursive: true, force: true });
  });
  for (const [name, code] of Object.entries(programs)) {
    // The arguments go to a .part file that is then renamed, so a reader finds either no .args
    // file or a complete one. The exit code comes last and decides whether the caller sees a
    // failure.
    const script = `#!/bin/sh\nprintf '%s\\n' "$@" > '${join(folder, name)}.part'\nmv '${join(folder, name)}.part' '${join(folder, name)}.args'\nexit ${code}\n`;
    writeFileSync(join(folder, name), script, { mode: 0o755 });
  }
  process.env.PATH = `${folder}:${path}`;
  // Each argument ends with a line break, so the split leaves one empty text at the end, which is
  // cut off. An argument that itself contains a line break would count as two.
  return (program) =>
    readFileSync(join(folder, `${program}.args`), 'utf8')
      .split('\n')
      .slice(0, -1);
}

test('the desktop gets addresses and paths as they are', { skip: process.platform !== 'linux' }, async (t) => {
  const shell = createDesktopShell();
  const opened = standIns(t, { 'xdg-open': 0, 'dbus-send': 0, 'notify-send': 0 });
  // A shell would run $(id) and split the command at the &. Both must arrive untouched in a single
  // argument; only the quotes are percent-encoded, as URL parsing does it.
  await shell.openExternal('https://a.test/?q=$(id)&b="c"');
  assert.deepEqual(opened('xdg-open'), ['https://a.test/?q=$(id)&b=%22c%22']);
  // This is no address, and xdg-open would take it for an option.
  await assert.rejects(shell.openExternal('--version'));
  assert.equal(await shell.openPath('/etc/hosts'), '');
  assert.deepEqual(opened('xdg-open'), ['/etc/hosts']);
  assert.match(await shell.openPath('/missing file'), /no such file/i);

  const Notification = createNotifications();
  assert.equal(Notification.isSupported(), true);
  // A title that starts with a dash is only taken as a title after the "--", and the body has to
  // be escaped because it may be read as markup.
  new Notification({ title: '-t', body: 'a <b> & c', silent: true, icon: '/i.png' }).show();
  shell.showItemInFolder('/a, b/ü');
  // Neither of the two calls above is awaited, so this tries again until the program has written
  // its arguments.
  const seen = async (program: string) => {
    for (;;) {
      try {
        return opened(program);
      } catch {
        // Its arguments are not there yet.
        await new Promise((resolve) => setTimeout(resolve, 5));
      }
    }
  };
  assert.deepEqual((await seen('notify-send')).slice(-3), ['--', '-t', 'a &lt;b&gt; &amp; c']);
  // dbus-send separates the items of an array by commas. Left as it is, the comma in "/a, b/ü"
  // would make two addresses out of one, so it becomes %2C.
  assert.ok((await seen('dbus-send')).includes('array:string:file:///a%2C%20b/%C3%BC'));

  // The new folder goes in front of the earlier one, so this xdg-open, which exits with 3, is the
  // one that runs.
  standIns(t, { 'xdg-open': 3 });
  await assert.rejects(shell.openExternal('https://a.test/'), /code 3/);
  assert.match(await shell.openPath('/etc/hosts'), /code 3/);
});

test('a rectangle belongs to the display that shows most of it', () => {
  const settings = createTestSettings('/resources');
  const [first] = settings.displays;
  const bounds = { x: 1920, y: 0, width: 1000, height: 800 };
  settings.displays = [first!, { id: 2, bounds, workArea: bounds, scaleFactor: 2 }];
  const screen = createScreen(settings);
  const matching = (x: number) => screen.getDisplayMatching({ x, y: 10, width: 100, height: 100 }).id;
  // The second display begins at 1920. At 1860 the rectangle has 60 pixels on the first and 40 on
  // the second, at 1880 it is the other way round. At 9000 it touches neither and the first
  // display is the answer.
  assert.deepEqual([0, 1860, 1880, 2500, 9000].map(matching), [1, 1, 2, 2, 1]);
  // Callers get copies: a change to a display that was handed out must not show in later answers.
  screen.getAllDisplays()[0]!.workArea.width = 1;
  assert.equal(screen.getPrimaryDisplay().workArea.width, 1920);
});
