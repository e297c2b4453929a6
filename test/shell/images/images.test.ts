import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, before, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import type { Clipboard, Dialogs, FileDialogOptions } from '../../../src/engine/contract.js';
import { imageHandlers } from '../../../src/shell/images/handlers.js';
import { copyImageFromUrl, suggestedFileName } from '../../../src/shell/images/image-actions.js';
import { resourceBufferFromUrl } from '../../../src/shell/images/resource.js';
import type { PowerShellRunner } from '../../../src/shell/images/windows-clipboard.js';

const root = realpathSync(mkdtempSync(join(tmpdir(), 'quor-images-')));
const png = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  'base64',
);
const dataUrl = `data:image/png;base64,${png.toString('base64')}`;

const answers: Record<string, (response: ServerResponse) => void> = {
  '/photo.png': (response) => response.writeHead(200, { 'content-type': 'image/png' }).end(png),
  '/moved': (response) => response.writeHead(302, { location: '/photo.png' }).end('moved'),
  '/gone': (response) => response.writeHead(404).end('gone'),
  '/cut': (response) => {
    response.writeHead(200, { 'content-length': '10' });
    response.write('12345', () => response.destroy());
  },
  '/cut-refusal': (response) => {
    response.writeHead(500, { 'content-length': '10' });
    response.write('12345', () => response.destroy());
  },
  '/stuck': (response) => void response.writeHead(200).write('1'),
  '/silent': () => {},
  '/endless': (response) => void response.writeHead(200).write(Buffer.alloc(6000)),
};
let refusalEnded: Promise<unknown> | undefined;
answers['/endless-refusal'] = (response) => {
  refusalEnded = once(response, 'close');
  response.writeHead(404).write(Buffer.alloc(6000));
};
const server = createServer((request, response) => answers[request.url!]!(response));
let site: string;
before(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
after(() => {
  server.closeAllConnections();
  server.close();
  rmSync(root, { recursive: true });
});

test('reads data and file addresses', async () => {
  const env = join(root, '.env');
  writeFileSync(env, 'KEY=1');
  const pipe = join(root, 'pipe.png');
  execFileSync('mkfifo', [pipe]);
  const cases: [url: string, expected: { mimeType: string; text: string } | string][] = [
    ['data:image/png;base64,YWI=', { mimeType: 'image/png', text: 'ab' }],
    ['data:,a%20b\n%C3%BC', { mimeType: 'application/octet-stream', text: 'a b\nü' }],
    ['data:text/plain;charset=utf-8,a', 'Invalid data URL'],
    ['data:image/png;base64', 'Invalid data URL'],
    ['data:,%', 'URI malformed'],
    [pathToFileURL(env).href, { mimeType: 'application/octet-stream', text: 'KEY=1' }],
    ['file://server/x.png', 'Read resource failed: file URL is invalid.'],
    [pathToFileURL(pipe).href, 'Read resource failed: only regular files can be read.'],
    ['', 'Missing URL'],
    ['photo.png', 'Invalid URL'],
  ];
  for (const [url, expected] of cases) {
    if (typeof expected === 'string') await assert.rejects(resourceBufferFromUrl(url), { message: expected }, url);
    else {
      const { bytes, mimeType } = await resourceBufferFromUrl(url);
      assert.deepEqual({ mimeType, text: bytes.toString() }, expected, url);
    }
  }
});

test('fetches whole resources or fails', async () => {
  const fetched = await resourceBufferFromUrl(`${site}/photo.png`);
  assert.deepEqual(fetched, { bytes: png, mimeType: 'image/png' });
  const moved = await resourceBufferFromUrl(`${site}/moved`);
  assert.deepEqual(moved, { bytes: Buffer.from('moved'), mimeType: 'application/octet-stream' });

  const failures: [path: string, idleMs: number, message: string | RegExp][] = [
    ['/gone', 10_000, `Failed to fetch ${site}/gone: 404`],
    ['/cut-refusal', 10_000, `Failed to fetch ${site}/cut-refusal: 500`],
    ['/cut', 10_000, 'aborted'],
    ['/endless', 10_000, /more than 5000 bytes$/],
    ['/stuck', 50, /sent nothing for 0\.05 s$/],
    ['/silent', 50, /sent nothing for 0\.05 s$/],
  ];
  for (const [path, idleMs, message] of failures) {
    await assert.rejects(resourceBufferFromUrl(site + path, { maxBytes: 5000, idleMs }), { message }, path);
  }
  const patient = { maxBytes: 5000, idleMs: 1_000_000 };
  await assert.rejects(resourceBufferFromUrl(`${site}/endless-refusal`, patient), { message: /404$/ });
  await refusalEnded;
});

test('suggests a name for a saved image', () => {
  const cases: [url: string, type: string, expected: string, platform?: NodeJS.Platform][] = [
    ['https://a.example/x/my%20photo.jpg?size=1.5', 'image/png', 'my photo.jpg'],
    ['https://a.example/x/photo', 'image/webp; q=1', 'image.webp'],
    ['https://a.example/x%2Fy.gif', '', 'y.gif'],
    ['https://a.example/x%5Cy.gif', '', 'y.gif', 'win32'],
    ['https://a.example/x%2F..', 'IMAGE/JPEG', 'image.jpg'],
    ['https://a.example/%.gif', 'text/html', 'image.png'],
    [dataUrl, 'image/svg+xml', 'image.svg'],
  ];
  for (const [url, type, expected, platform = 'linux'] of cases) {
    assert.equal(suggestedFileName(url, type, platform), expected, url);
  }
});

/** Holds the last text or image. */
function fakeClipboard(): Clipboard {
  let held: string | Buffer = '';
  return {
    writeText: async (text) => {
      held = text;
    },
    readText: async () => (typeof held === 'string' ? held : ''),
    writeImage: async (bytes) => {
      held = Buffer.from(bytes);
    },
    readImage: async () => (typeof held === 'string' ? null : held),
  };
}

/** The handlers over a user who saves to `savePath`, or cancels without one. */
function desk({ savePath, ...options }: { savePath?: string; isWsl?: boolean; runPowerShell?: PowerShellRunner } = {}) {
  const asked: FileDialogOptions[] = [];
  const dialog = {
    showSaveDialog: async (question: FileDialogOptions) => {
      asked.push(question);
      return { canceled: !savePath, filePath: savePath };
    },
  } as unknown as Dialogs;
  const clipboard = fakeClipboard();
  const userDataFolder = join(root, 'user data');
  const engine = { clipboard, dialog };
  const handlers = imageHandlers({ engine, getMainWindow: () => null, userDataFolder, isWsl: false, ...options });
  return { asked, clipboard, handlers };
}

test('saves and copies the image behind an address', async () => {
  const savePath = join(root, 'saved.png');
  const { asked, handlers, clipboard } = desk({ savePath });
  assert.equal(await handlers['quor:saveImageFromUrl'](`${site}/photo.png`), true);
  assert.deepEqual(asked, [{ title: 'Save Image', defaultPath: 'photo.png' }]);
  assert.deepEqual(readFileSync(savePath), png);
  assert.equal(await desk().handlers['quor:saveImageFromUrl'](dataUrl), false);
  await assert.rejects(async () => handlers['quor:saveImageFromUrl'](undefined), { message: 'Missing URL' });

  await copyImageFromUrl(dataUrl, { clipboard });
  assert.deepEqual(await clipboard.readImage(), png);
});

test('keeps images for the message composer', async () => {
  const { handlers, clipboard } = desk();
  const save = (image: unknown) => handlers['quor:saveImageBuffer'](image);
  const extensions: [ext: unknown, expected: string][] = [
    [' JPEG ', '.jpeg'],
    ['.webp', '.webp'],
    ['jpeg2000', '.png'],
    ['.tar.gz', '.png'],
    ['/../x', '.png'],
    [undefined, '.png'],
  ];
  for (const [ext, expected] of extensions) {
    const path = await save({ data: new Uint8Array(png), ext });
    assert.equal(dirname(path), join(root, 'user data', 'composer-images'));
    assert.match(path, /\/composer_\d{4}-\d\d-\d\d_\d\d-\d\d-\d\d-\d{3}_[0-9a-f]{6}\.[a-z]+$/);
    assert.ok(path.endsWith(expected), `${ext}: ${path}`);
    assert.deepEqual(readFileSync(path), png);
  }
  for (const image of [undefined, { ext: 'png' }, { data: '' }]) {
    await assert.rejects(async () => save(image), { message: 'saveImageBuffer: missing data' });
  }

  assert.equal(await handlers['quor:writeClipboard']('text'), true);
  assert.equal(await handlers['quor:saveClipboardImage'](), '');
  await clipboard.writeImage(png);
  const pasted = await handlers['quor:saveClipboardImage']();
  assert.deepEqual(readFileSync(pasted), png);
  assert.equal(await handlers['quor:writeClipboard'](undefined), true);
  assert.equal(await clipboard.readText(), '');
});

test('asks Windows for the image when WSL has none', async () => {
  const found = png.toString('base64');
  const outputs: [outputs: (string | Error)[], runs: number, image: boolean][] = [
    [[`${found}\r\n`], 1, true],
    [[' \n'], 1, false],
    [[new Error('ENOENT'), found], 2, true],
    [['R0lGODlh', found], 2, true],
    [[new Error('ENOENT'), new Error('ETIMEDOUT')], 2, false],
  ];
  for (const [answers, runs, image] of outputs) {
    const commands: string[] = [];
    const runPowerShell: PowerShellRunner = (command, args) => {
      assert.match(Buffer.from(args.at(-1)!, 'base64').toString('utf16le'), /Clipboard\]::GetImage\(\)/);
      const answer = answers[commands.push(command) - 1]!;
      if (answer instanceof Error) throw answer;
      return answer;
    };
    const path = await desk({ isWsl: true, runPowerShell }).handlers['quor:saveClipboardImage']();
    assert.equal(commands.length, runs);
    assert.equal(path !== '', image);
    if (image) assert.deepEqual(readFileSync(path), png);
    const before = readdirSync(join(root, 'user data', 'composer-images')).length;
    assert.equal(await desk({ isWsl: false, runPowerShell }).handlers['quor:saveClipboardImage'](), '');
    assert.equal(commands.length, runs);
    assert.equal(readdirSync(join(root, 'user data', 'composer-images')).length, before);
  }
});
