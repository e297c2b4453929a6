import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, realpathSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { looksBinary, readFileDataUrl, readFileText, readRegularFile } from '../../../src/shell/files/read-file.js';

const root = realpathSync(mkdtempSync(join(tmpdir(), 'quor-read-')));
after(() => rmSync(root, { recursive: true }));

function file(name: string, content: string | Uint8Array, size?: number): string {
  const path = join(root, name);
  writeFileSync(path, content);
  if (size !== undefined) truncateSync(path, size);
  return path;
}

test('tells binary files by their first bytes', () => {
  const mostly = (controls: number) => Buffer.from([...Array(controls).fill(1), ...Array(100 - controls).fill(9)]);
  const cases: [sample: Buffer, binary: boolean][] = [
    [Buffer.alloc(0), false],
    [Buffer.from('a\0'), true],
    [Buffer.from(`${'a'.repeat(4096)}\0`), false],
    [mostly(12), false],
    [mostly(13), true],
    [Buffer.from('\n\r\t'), false],
  ];
  for (const [sample, binary] of cases) assert.equal(looksBinary(sample), binary, sample.toString('hex').slice(0, 60));
});

test('reads files whole as data URLs', async () => {
  const bytes = Buffer.from([0, 250, 251, 252]);
  const link = join(root, 'link.txt');
  symlinkSync(file('pixel.PNG', bytes), link);
  assert.equal(await readFileDataUrl(pathToFileURL(link).href), 'data:image/png;base64,APr7/A==');
  assert.equal(await readFileDataUrl(file('empty', '')), 'data:application/octet-stream;base64,');
  await assert.rejects(readFileDataUrl(file('huge.png', '', 20 * 1024 * 1024)), {
    code: 'EFBIG',
    message: 'File preview failed: file is too large (20971520 bytes; limit 16777216 bytes).',
  });
  await assert.rejects(readFileDataUrl(undefined), { message: 'File preview failed: file path is required.' });
});

test('reads the head of files as text', async () => {
  const target = file('long.ts', `${'é'.repeat(262_143)}a€${'x'.repeat(90_000)}`);
  const link = join(root, 'shown.txt');
  symlinkSync(target, link);
  const { text, ...facts } = await readFileText(link);
  assert.deepEqual(facts, {
    binary: false,
    byteSize: 614_290,
    language: 'typescript',
    mimeType: 'application/octet-stream',
    path: link,
    truncated: true,
  });
  // The last character is cut after its first byte.
  assert.equal(text, `${'é'.repeat(262_143)}a\ufffd`);
  assert.equal((await readFileText(file('exact', 'x'.repeat(524_288)))).truncated, false);
  await assert.rejects(readFileText(file('huge.log', '', 70 * 1024 * 1024)), { code: 'EFBIG' });
  await assert.rejects(readFileText(file('.env', 'KEY=1')), { code: 'sensitive-file' });
});

test('never reads more than allowed, nor waits for a pipe', async () => {
  const pipe = join(root, 'pipe');
  execFileSync('mkfifo', [pipe]);
  await assert.rejects(readRegularFile(pipe, 'Read resource', 9), { code: 'EINVAL' });
  assert.equal((await readRegularFile(file('nine', '123456789'), 'Read resource', 9)).toString(), '123456789');
  await assert.rejects(readRegularFile(file('ten', '1234567890'), 'Read resource', 9), { code: 'EFBIG' });
});

test('holds the limit for files that tell no size', { skip: process.platform !== 'linux' }, async () => {
  await assert.rejects(readRegularFile('/proc/self/maps', 'Read resource', 100), { code: 'EFBIG' });
  assert.ok((await readRegularFile('/proc/self/maps', 'Read resource', 1 << 24)).length > 100);
});
