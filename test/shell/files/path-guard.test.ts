/*
 * Checks the way from a path that the page names to a file it may read. One function judges a path
 * by its text alone, another makes an absolute path from text or a file address, and the last one
 * combines such checks with a look at the disk. The first two work from tables and touch no files,
 * so Windows paths can be tried on other systems. The last test builds links, a loop and a pipe,
 * and needs the `mkfifo` command.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { after, test } from 'node:test';
import {
  resolveReadableFileForIpc,
  resolveRequestedPathForIpc,
  sensitiveFileBlockReason,
} from '../../../src/shell/files/path-guard.js';

/**
 * Results are compared with real paths, so the root must not contain a link itself.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), 'quor-guard-')));
after(() => rmSync(root, { recursive: true }));

test('names what makes a file sensitive', () => {
  const env = '.env files are blocked because they commonly contain secrets.';
  const environment = (name: string) => `${name} is blocked because it appears to contain environment secrets.`;
  const ssh = 'SSH key/config files are blocked.';
  const key = 'SSH private key files are blocked.';
  // The exempt names must match as a whole: `.env.example` passes but `.env.example.local` does
  // not. The `.ssh` folder itself is not blocked, only what lies under it at any depth.
  // Backslashes separate folders too, and case is ignored.
  const cases: [path: string, reason: string | null][] = [
    ['/tmp/.env', env],
    ['/tmp/.ENV', env],
    ['/tmp/.env.example', null],
    ['/tmp/.env.template', null],
    ['/tmp/.env.local', environment('.env.local')],
    ['/tmp/.env.', environment('.env.')],
    ['/tmp/.env.example.local', environment('.env.example.local')],
    ['/tmp/my.env', null],
    ['/Users/me/.ssh/id_ed25519', ssh],
    ['/home/me/.ssh/keys/notes.txt', ssh],
    ['/home/me/.ssh', null],
    ['C:\\Users\\Me\\.Ssh\\config', ssh],
    ['/home/me/.gnupg/trustdb.gpg', 'GPG key material is blocked.'],
    ['C:\\Users\\Me\\.AWS\\Credentials', 'AWS credential files are blocked.'],
    ['/home/me/.aws/config', null],
    ['/backup/id_rsa', key],
    ['/backup/id_rsa.bak', key],
    ['/backup/id_ecdsa.pub.old', key],
    ['/backup/id_rsa.pub', null],
    ['/backup/id_rsa_old', null],
    ['/etc/server-cert.PEM', '.pem key/certificate files are blocked.'],
    ['/etc/.pem', null],
    ['/home/me/.npmrc', '.npmrc is blocked because it may include auth credentials.'],
    ['/', null],
    ['', null],
  ];
  // For keys, a name that ends in `.pub` passes, while `id_ecdsa.pub.old` is blocked because the
  // ending is gone. `id_rsa_old` has no dot after the key name and so does not match, and `.pem`
  // alone is a name without an extension.
  for (const [path, reason] of cases) assert.equal(sensitiveFileBlockReason(path), reason, path);
});

test('turns what the page names into an absolute path', () => {
  const device = 'Open file blocked: Windows device paths are not allowed.';
  const badUrl = 'Open file failed: file URL is invalid.';
  const cases: [platform: NodeJS.Platform, request: unknown, expected: string | Error][] = [
    ['linux', ' /tmp/Notes.txt ', '/tmp/Notes.txt'],
    ['linux', 'notes/../a.txt', join(process.cwd(), 'a.txt')],
    ['linux', 'file:///tmp/a%20b.txt', '/tmp/a b.txt'],
    ['linux', 'FILE://localhost/tmp/../etc/x', '/etc/x'],
    ['linux', 'file://server/tmp/x', new Error(badUrl)],
    ['linux', 'file:///tmp%2Fx', new Error(badUrl)],
    ['linux', 'file:///tmp/%00x', new Error('Open file failed: file path is invalid.')],
    ['linux', 'file:////./pipe/x', '/pipe/x'],
    ['linux', '\\\\?\\C:\\x', new Error(device)],
    ['linux', '//./pipe/x', new Error(device)],
    ['linux', '/x/GlobalRoot/Device/y', new Error(device)],
    ['linux', 'file:///x/globalroot/device/y', new Error(device)],
    ['linux', ' \t', new Error('Open file failed: file path is required.')],
    ['linux', ['/tmp/x'], new Error('Open file failed: file path is required.')],
    ['linux', '/tmp/\0x', new Error('Open file failed: file path is invalid.')],
    ['win32', 'C:/Users/Me/../notes.txt', 'C:\\Users\\notes.txt'],
    ['win32', 'file:///C:/Users/Me/a%20b.txt', 'C:\\Users\\Me\\a b.txt'],
    ['win32', 'file://server/share/x.txt', '\\\\server\\share\\x.txt'],
    ['win32', 'file:///tmp/x', new Error(badUrl)],
    ['win32', 'file://%3F/C:/x', new Error(badUrl)],
    ['win32', 'file://./pipe/x', new Error(device)],
    ['win32', 'globalroot\\device\\x', new Error(device)],
  ];
  for (const [platform, request, expected] of cases) {
    // Wrapped in a function so that `assert.throws` can make the call itself; a direct call would
    // throw before the assertion starts.
    const run = () => resolveRequestedPathForIpc(request, 'Open file', platform);
    // A text is the path expected; an Error lends only its message, which has to match exactly.
    if (typeof expected === 'string') assert.equal(run(), expected, String(request));
    else assert.throws(run, { message: expected.message }, String(request));
  }
});

test('lets the page read regular files only, in a fixed order of refusals', async () => {
  const at = (...names: string[]) => join(root, ...names);
  writeFileSync(at('eight.txt'), '12345678');
  writeFileSync(at('.env'), 'KEY=1');
  mkdirSync(at('.ssh', 'keys'), { recursive: true });
  writeFileSync(at('.ssh', 'config'), '');
  // A folder with a blocked name, to show that the name is judged before the kind.
  mkdirSync(at('folder.pem'));
  symlinkSync(at('.env'), at('notes.txt'));
  symlinkSync(at('.ssh'), at('open'));
  symlinkSync(at('eight.txt'), at('link.txt'));
  // The reverse of `notes.txt`: here the target is harmless and the name of the link is what gets
  // blocked.
  symlinkSync(at('eight.txt'), at('.npmrc'));
  // The link points to itself, so resolving it ends in `ELOOP`.
  symlinkSync(at('loop'), at('loop'));
  // Opening a pipe for reading waits for a writer, so code that opened it before checking its kind
  // would hang here.
  execFileSync('mkfifo', [at('pipe')]);

  const missing = 'File read failed: file does not exist.';
  const sensitive = (reason: string) => `File read blocked for sensitive file: ${reason}`;
  const env = sensitive('.env files are blocked because they commonly contain secrets.');
  const ssh = sensitive('SSH key/config files are blocked.');
  const directory = 'File read failed: path points to a directory.';
  const irregular = 'File read failed: only regular files can be read.';
  // The requested name comes first: `gone/.env` is sensitive although it does not exist. A link
  // with a plain name gets further and is judged again by its target, as `notes.txt` shows. A path
  // that goes on below a file has its own code but the same message as a missing one.
  const refusals: [path: string, code: string, message: string | RegExp][] = [
    [at('gone', '.env'), 'sensitive-file', env],
    [at('.ssh', 'keys'), 'sensitive-file', ssh],
    [at('folder.pem'), 'sensitive-file', sensitive('.pem key/certificate files are blocked.')],
    [at('.npmrc'), 'sensitive-file', sensitive('.npmrc is blocked because it may include auth credentials.')],
    [at('gone'), 'ENOENT', missing],
    [at('eight.txt', 'x'), 'ENOTDIR', missing],
    [at('loop'), 'ELOOP', /^File read failed: ELOOP/],
    [at('.ssh'), 'EISDIR', directory],
    [at('open'), 'EISDIR', directory],
    [at('pipe'), 'EINVAL', irregular],
    ['/dev/zero', 'EINVAL', irregular],
    [at('notes.txt'), 'sensitive-file', env],
    [at('open', 'config'), 'sensitive-file', ssh],
  ];
  for (const [path, code, message] of refusals) {
    // The limit of 1 byte is less than the 5 bytes of `.env`, so the case of `notes.txt` also
    // shows that the size is checked after the sensitive names.
    await assert.rejects(resolveReadableFileForIpc(path, undefined, 1), { code, message }, path);
  }

  // The second argument begins the message; where it was undefined above, the text was 'File
  // read'.
  await assert.rejects(resolveReadableFileForIpc(at('link.txt'), 'Text preview', 7), {
    code: 'EFBIG',
    message: 'Text preview failed: file is too large (8 bytes; limit 7 bytes).',
  });
  // A file of exactly the limit passes. Zero, negative values, NaN and undefined mean no limit,
  // not that nothing may be read.
  for (const limit of [8, 0, -1, Number.NaN, undefined]) {
    const { realPath, resolvedPath, stat } = await resolveReadableFileForIpc(
      relative(process.cwd(), at('link.txt')),
      'Text preview',
      limit,
    );
    // `resolvedPath` keeps the name of the link, made absolute, while `realPath` is the file
    // behind it. The size belongs to the target.
    assert.deepEqual([realPath, resolvedPath, stat.size], [at('eight.txt'), at('link.txt'), 8]);
  }
});
