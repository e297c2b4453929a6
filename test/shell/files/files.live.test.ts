/*
 * Drives one running shell, shared by the tests, to show what the page can do with local files:
 * play them, read them, watch them and save images. The files lie in a temporary folder, and the
 * page reaches them through `quorDesktop` or a `quor-media` address. Code for the page is sent as
 * source text, so it cannot use variables of this module. The platform side is told through
 * `platform.ask` how to answer the save dialog, and is asked afterwards what the dialog showed.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { type RunningShell, startShell } from '../../harness/shell.js';

const root = mkdtempSync(join(tmpdir(), 'quor-files-'));
let shell: RunningShell;
before(async () => {
  shell = await startShell({ withoutBackend: true });
});
after(async () => {
  // `shell` is still undefined if the start failed, and the folder has to be removed even then.
  await shell?.stop();
  rmSync(root, { recursive: true });
});

/** Calls a function in the page, which finds nothing but its arguments there. */
function inPage<Args extends unknown[], Result>(run: (...args: Args) => Result, ...args: Args) {
  // The source text and the arguments form one call expression, so arguments must survive JSON: an
  // undefined among them would arrive as null.
  return shell.ui.evaluate<Awaited<Result>>(`(${run})(...${JSON.stringify(args)})`);
}

const RATE = 44_100;

/** Silence, long enough that a player does not fetch all of it before it seeks. */
function silentWav(seconds: number): Buffer {
  // One channel with two bytes a sample: 300 seconds make 300 × 44,100 × 2 = 26,460,000 bytes.
  const size = seconds * RATE * 2;
  const header = Buffer.alloc(44);
  header.write('RIFF', 0);
  // This field counts what follows its own end: the 44 header bytes less the first 8, plus the
  // data.
  header.writeUInt32LE(size + 36, 4);
  header.write('WAVEfmt ', 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(1, 22);
  header.writeUInt32LE(RATE, 24);
  // The rate in bytes must fit the sample size, since a player may work out the duration from it.
  header.writeUInt32LE(RATE * 2, 28);
  header.writeUInt16LE(2, 32);
  header.writeUInt16LE(16, 34);
  header.write('data', 36);
  header.writeUInt32LE(size, 40);
  return Buffer.concat([header, Buffer.alloc(size)]);
}

async function playFromNearTheEnd(path: string) {
  const audio = new Audio(`quor-media://local/${encodeURIComponent(path)}`);
  audio.muted = true;
  // An error of the element also ends the wait, so a missing file rejects instead of hanging.
  const event = (name: string) =>
    new Promise((resolve, reject) => {
      audio.addEventListener(name, resolve, { once: true });
      audio.addEventListener('error', () => reject(new Error(audio.error?.message)), { once: true });
    });
  await event('loadedmetadata');
  // The duration is known only once the metadata has loaded.
  audio.currentTime = audio.duration - 0.5;
  await event('seeked');
  const from = audio.currentTime;
  // The listener for the end is added before `play` is called, because the array is evaluated in
  // order.
  await Promise.all([event('ended'), audio.play()]);
  return { duration: audio.duration, from, to: audio.currentTime };
}

test('the page plays and seeks a local sound', async () => {
  const sound = join(root, 'a sound.wav');
  writeFileSync(sound, silentWav(300));
  assert.deepEqual(await inPage(playFromNearTheEnd, sound), { duration: 300, from: 299.5, to: 300 });
  await assert.rejects(inPage(playFromNearTheEnd, join(root, 'gone.wav')));
});

test('the page reads files, but no secrets', async () => {
  const notes = join(root, 'notes.md');
  writeFileSync(notes, '# Ünits');
  writeFileSync(join(root, '.env'), 'KEY=1');
  const read = (path: string) =>
    shell.ui.evaluate<{ text: string }>(`quorDesktop.readFileText(${JSON.stringify(path)})`);
  assert.equal((await read(notes)).text, '# Ünits');
  await assert.rejects(read(join(root, '.env')), /Text preview blocked for sensitive file: \.env files are blocked/);
});

test('the page hears when a previewed file is replaced', async () => {
  const path = join(root, 'page.html');
  writeFileSync(path, '1');
  const url = pathToFileURL(path).href;
  // The promise is parked on `window`, as returning it would make `evaluate` wait for a change
  // that has not been made yet. The listener is also in place before the watch starts.
  const watch = await shell.ui.evaluate<{ id: string }>(`(async () => {
    window.previewChange = new Promise((resolve) => quorDesktop.onPreviewFileChanged(resolve));
    return quorDesktop.watchPreviewFile(${JSON.stringify(url)});
  })()`);
  // Writing beside the file and renaming puts a new file under the old name, so a watch tied to
  // the old file itself would miss it.
  writeFileSync(`${path}.tmp`, '2');
  renameSync(`${path}.tmp`, path);
  assert.deepEqual(await shell.ui.evaluate('window.previewChange'), { id: watch.id, path, url });
  assert.equal(await shell.ui.evaluate(`quorDesktop.stopPreviewFileWatch('${watch.id}')`), true);
});

test('the page keeps and saves images', async () => {
  // The extension is given in mixed case and must end up in lower case in the file name.
  const kept = await shell.ui.evaluate<string>(`quorDesktop.saveImageBuffer(Uint8Array.of(0, 255, 128), 'WebP')`);
  assert.ok(kept.startsWith(join(shell.userData, 'composer-images', 'composer_')) && kept.endsWith('.webp'), kept);
  assert.deepEqual([...readFileSync(kept)], [0, 255, 128]);
  const saved = join(root, 'saved.png');
  // The answer has to be set before the page asks, or the dialog would have none to give.
  await shell.platform.ask('answerDialog', { filePaths: [saved] });
  assert.equal(await shell.ui.evaluate(`quorDesktop.saveImageFromUrl('data:image/png;base64,AP+A')`), true);
  assert.deepEqual([...readFileSync(saved)], [0, 255, 128]);
  // A data address names no file, so the suggested name is a general one.
  assert.deepEqual((await shell.platform.ask('dialogs')).at(-1), {
    kind: 'save',
    options: { title: 'Save Image', defaultPath: 'image.png' },
  });
});
