import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { after, before, test } from 'node:test';
import type { BrowserWindow } from '../../../../src/engine/contract.js';
import { missing, startDisplay, type VirtualDisplay } from '../../../harness/display.js';
import { colorsAt, load, startEngine, type TestEngine } from '../../../harness/engine.js';

const skip = missing('Xvfb', 'openbox', 'xdotool', 'xclip');
const FIELD =
  'data:text/html,<textarea autofocus onfocus="this.select()" style="position:fixed;inset:0">old</textarea>';

let display: VirtualDisplay;
let engine: TestEngine;
let window: BrowserWindow;

before(async () => {
  if (skip) return;
  display = await startDisplay({ windowManager: true });
  engine = await startEngine({ display: display.name });
  window = new engine.BrowserWindow({ show: true, width: 800, height: 600 });
  await load(window.webContents, FIELD);
});
after(async () => {
  await engine?.stop();
  await display?.stop();
});

/** Another program's side of the clipboard. */
const other = {
  paste: (type = 'UTF8_STRING') =>
    execFileSync('xclip', ['-selection', 'clipboard', '-o', '-t', type], { stdio: ['ignore', 'pipe', 'ignore'] }),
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

  const svg =
    '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"><path fill="red" d="M0 0h30v20H0z"/></svg>';
  await clipboard.writeImage(Buffer.from(svg));
  const png = other.paste('image/png');
  assert.deepEqual(await colorsAt(window.webContents, png, [[29, 19]]), ['ff0000']);
  await assert.rejects(clipboard.writeImage(Buffer.from('text')), { message: 'Could not read image' });
  await clipboard.writeText('');
  assert.equal(await clipboard.readImage(), null);
  other.copy(png, 'image/png');
  assert.deepEqual(await colorsAt(window.webContents, (await clipboard.readImage())!, [[29, 19]]), ['ff0000']);
  assert.equal(await clipboard.readText(), '');

  // The last one asked for stays, however long a picture takes.
  await Promise.all([clipboard.writeImage(png), clipboard.writeText('last')]);
  assert.equal(other.paste().toString(), 'last');
});
