/*
 * Checks that texts and pictures pass both ways between the engine's clipboard and another
 * program, for which xclip stands in on a virtual display. The display, the engine, its window and
 * a site with one text field are started once and shared, so the tests work on the same clipboard
 * and each sets its contents before it looks. The second test drives the field with real clicks
 * and keys and with menu roles. Without the needed programs nothing is started and the tests are
 * skipped.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { after, before, test } from 'node:test';
import type { BrowserWindow, WebContents } from '../../../../src/engine/contract.js';
import { missing, startDisplay, type VirtualDisplay } from '../../../harness/display.js';
import { addView, colorsAt, load, startEngine, type TestEngine } from '../../../harness/engine.js';
import { type Site, startSite } from '../../../harness/site.js';
import { until } from '../../../harness/until.js';

const skip = missing('Xvfb', 'openbox', 'xdotool', 'xclip');
/**
 * The field covers its whole page, so a click at any point of it lands in the text. Its first
 * content differs from what is pasted later, so a paste that did nothing would show.
 */
const FIELD = '<textarea autofocus style="position:fixed;inset:0">old</textarea>';

let display: VirtualDisplay;
let engine: TestEngine;
let window: BrowserWindow;
let site: Site;

before(async () => {
  if (skip) return;
  display = await startDisplay({ windowManager: true });
  engine = await startEngine({ display: display.name });
  window = new engine.BrowserWindow({ show: true, width: 800, height: 600 });
  site = await startSite({ '/field': FIELD });
  await load(window.webContents, site.url('/field'));
});
// The variables are still unset when the tests are skipped or the start failed halfway, hence the
// question marks.
after(async () => {
  await engine?.stop();
  await display?.stop();
  await site?.close();
});

/** Another program's side of the clipboard. */
const other = {
  paste: (type = 'UTF8_STRING') =>
    execFileSync('xclip', ['-selection', 'clipboard', '-o', '-t', type], { stdio: ['ignore', 'pipe', 'ignore'] }),
  // xclip stays in the background to serve what was copied. With an open output pipe execFileSync
  // would go on waiting for it, so output and errors are ignored.
  copy: (input: string | Buffer, type = 'UTF8_STRING') =>
    execFileSync('xclip', ['-selection', 'clipboard', '-i', '-t', type], {
      input,
      stdio: ['pipe', 'ignore', 'ignore'],
    }),
};

test('texts and pictures go to other programs and come from them', { skip }, async () => {
  const { clipboard } = engine;
  await clipboard.writeText('süß\n😀');
  assert.equal(other.paste().toString(), 'süß\n😀');
  assert.equal(await clipboard.readImage(), null);
  other.copy('theirs');
  assert.equal(await clipboard.readText(), 'theirs');

  // 30 by 20 pixels, so [29, 19] is the last pixel: it is red only if the picture arrives in its
  // full size.
  const svg =
    '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"><path fill="red" d="M0 0h30v20H0z"/></svg>';
  await clipboard.writeImage(Buffer.from(svg));
  const png = other.paste('image/png');
  assert.deepEqual(await colorsAt(window.webContents, png, [[29, 19]]), ['ff0000']);
  await assert.rejects(clipboard.writeImage(Buffer.from('text')), { message: 'Could not read image' });
  // Takes the engine's own picture off the clipboard first. Otherwise the wait below could end
  // with that one, before the other program has handed out its own.
  await clipboard.writeText('');
  assert.equal(await clipboard.readImage(), null);
  other.copy(png, 'image/png');
  await until('the other program hands out its picture', () => clipboard.readImage());
  assert.deepEqual(await colorsAt(window.webContents, (await clipboard.readImage())!, [[29, 19]]), ['ff0000']);
  assert.equal(await clipboard.readText(), '');

  // The last one asked for stays, however long a picture takes.
  await Promise.all([clipboard.writeImage(png), clipboard.writeText('last')]);
  assert.equal(other.paste().toString(), 'last');
});

test('keys and menus copy and paste what the user copied last, wherever', { skip }, async () => {
  // The view covers the right half of the window, from 400 to 800. A click at x 200 thus reaches
  // the window's own page and one at 600 the view.
  const { page: view } = addView(engine, window, [400, 0, 400, 600]);
  await load(view, site.url('/field'));
  const textOf = (page: WebContents) => page.executeJavaScript('document.querySelector("textarea").value');
  const keys = (...names: string[]) => execFileSync('xdotool', ['key', ...names]);
  const menu = engine.Menu.buildFromTemplate(['selectAll', 'cut', 'paste'].map((role) => ({ role })));
  // Each leaves the keyboard to the next.
  for (const [page, x] of [
    [window.webContents, 200],
    [view, 600],
    [window.webContents, 200],
  ] as const) {
    await engine.test.clickAt(window, x, 300);
    await until('the page has the keyboard', () => page.isFocused());
    // The other program copies first and the engine second, and each copy is followed by a paste.
    // A paste that used an older copy, or only the engine's own, would give the wrong word.
    other.copy('theirs');
    keys('ctrl+a', 'ctrl+v');
    await until('theirs is pasted', async () => (await textOf(page)) === 'theirs');
    await engine.clipboard.writeText('ours');
    // The menu has to be open before an item can be clicked, so the popup comes first.
    const choose = (label: string) => {
      menu.popup({ window, x: 100, y: 100 });
      engine.test.menu!.click(label);
    };
    choose('Select All');
    // Pasting before the selection is there would add to the text instead of replacing it, and the
    // field would not become just "ours".
    await until('all is selected', () => page.executeJavaScript('getSelection().toString() === "theirs"'));
    choose('Paste');
    await until('ours is pasted', async () => (await textOf(page)) === 'ours');
    keys('ctrl+a', 'ctrl+x');
    await until('all is cut', async () => (await textOf(page)) === '');
    assert.equal(other.paste().toString(), 'ours');
  }
  // A page gets nothing of it by itself.
  const refusal = 'navigator.clipboard.readText().catch((error) => error.message)';
  // The catch turns the refusal into a text, so the script resolves either way. If reading were
  // allowed, the result would be the clipboard's content and would not match.
  assert.match(String(await window.webContents.executeJavaScript(refusal, true)), /denied/);
});
