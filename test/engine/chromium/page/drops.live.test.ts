/*
 * Drags a folder and a file from a GTK window onto a page with the pointer of a virtual display,
 * and checks the paths and kinds that the page receives. The page counts the drag events over it
 * and keeps what was dropped, and the test polls both. A preload script gives the page the
 * function that turns a file into its path.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { missing, startDisplay } from '../../../harness/display.js';
import { load, startEngine } from '../../../harness/engine.js';
import { until } from '../../../harness/until.js';

/** A small window of another program that can be dragged as the files it is given. */
const SOURCE = `import gi, sys
gi.require_version('Gtk', '3.0')
from gi.repository import Gtk, Gdk
window = Gtk.Window(default_width=150, default_height=150)
box = Gtk.EventBox()
window.add(box)
box.drag_source_set(Gdk.ModifierType.BUTTON1_MASK, [], Gdk.DragAction.COPY)
box.drag_source_add_uri_targets()
box.connect('drag-data-get', lambda widget, context, data, info, time: data.set_uris(sys.argv[1:]))
window.connect('map-event', lambda widget, event: print('ready', flush=True))
window.show_all()
window.move(0, 0)
Gtk.main()`;
/**
 * Preventing the default of dragover is what permits a drop. The items are read inside the event,
 * since they are gone once it is over.
 */
const PAGE = `<body style="height:500px" ondragover="event.preventDefault(); over += 1" ondrop="drop(event)"><script>
  over = 0;
  dropped = null;
  function drop(event) {
    event.preventDefault();
    const items = [...event.dataTransfer.items];
    dropped = items.map((item) => [api.pathOf(item.getAsFile()), item.webkitGetAsEntry().isDirectory]);
  }
</script>`;
/** The system's own, which finds the system's packages. */
const PYTHON = '/usr/bin/python3';
const hasGtk = () =>
  spawnSync(PYTHON, ['-c', "import gi; gi.require_version('Gtk', '3.0'); from gi.repository import Gtk"]).status === 0;
/**
 * Python is started only if the other tools are there. If it does not exist, its status is null
 * and the test is skipped too.
 */
const skip = missing('Xvfb', 'openbox', 'xdotool') || (!hasGtk() && 'no GTK for Python');

test('what another program drops has its path, and folders are folders', { skip }, async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'quor-drops-'));
  // The space in the name becomes %20 in the address that is dragged, so the path has to come back
  // decoded.
  const [folder, file] = [join(root, 'a folder'), join(root, 'file.txt')];
  mkdirSync(folder);
  writeFileSync(file, 'text');
  writeFileSync(join(root, 'page.html'), PAGE);
  const preload = join(root, 'preload.js');
  writeFileSync(preload, "engineBridge.expose('api', { pathOf: (file) => engineBridge.getPathForFile(file) });");
  const display = await startDisplay({ windowManager: true });
  const engine = await startEngine({ display: display.name });
  let source: ChildProcess | undefined;
  // Registered before the source starts, so that a failure on the way still cleans up. The engine
  // goes before the display it draws on.
  t.after(async () => {
    source?.kill();
    await engine.stop();
    await display.stop();
    rmSync(root, { recursive: true });
  });
  // Starting at 400, the window leaves the source in the corner of the screen uncovered.
  const window = new engine.BrowserWindow({
    show: true,
    x: 400,
    y: 100,
    width: 800,
    height: 600,
    webPreferences: { preload },
  });
  const page = window.webContents;
  await load(page, pathToFileURL(join(root, 'page.html')).href);
  source = spawn(PYTHON, ['-c', SOURCE, ...[folder, file].map((path) => pathToFileURL(path).href)], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  // The program prints its line when its window is mapped. A press before that would not start a
  // drag.
  await once(source.stdout!, 'data');

  const mouse = (...args: string[]) => assert.equal(spawnSync('xdotool', args).status, 0);
  mouse('mousemove', '70', '80', 'mousedown', '1');
  let x = 70;
  // Only a moving pointer drags, and the other program hears a little late that it may drop.
  await until('the drag is over the page', () => {
    // From 70 the pointer moves in steps of 20 to 710, then jumps back to 600 and sweeps on over
    // the page until enough events have come.
    x = x < 700 ? x + 20 : 600;
    mouse('mousemove', String(x), '300');
    return page.executeJavaScript('over > 5');
  });
  mouse('mouseup', '1');
  await until('it is dropped', () => page.executeJavaScript('dropped !== null'));
  assert.deepEqual(await page.executeJavaScript('dropped'), [
    [folder, true],
    [file, false],
  ]);
});
