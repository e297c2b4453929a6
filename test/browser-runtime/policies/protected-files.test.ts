import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { isProtectedLocalFileUrl } from '../../../src/browser-runtime/policies/protected-files.js';

const base = mkdtempSync(join(tmpdir(), 'protected-files-'));
after(() => rmSync(base, { recursive: true }));
const home = join(base, 'quor home');
const open = join(base, 'open');
const put = (path: string) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, '');
  return path;
};
const link = (path: string, to: string) => {
  symlinkSync(to, path);
  return path;
};
const options = {
  protectedFileRoots: ['', home],
  sensitiveFileBlockReason: (path: string) => (path.includes('id_rsa') ? 'a private key' : null),
  ignoresCase: false,
};

/** Checks a table of addresses and names every line that is decided otherwise. */
function expectProtected(table: Record<string, boolean>, changed: Partial<typeof options> = {}) {
  const decided = Object.keys(table).map((url) => [url, isProtectedLocalFileUrl(url, { ...options, ...changed })]);
  assert.deepEqual(Object.fromEntries(decided), table);
}
const url = (path: string) => pathToFileURL(path).href;

test('refuses what holds secrets in a protected root, and leaves the rest of it', () => {
  const secret = [
    'auth.json',
    'config.yaml',
    'client_config_cache.json',
    '.anthropic_oauth.json',
    'cache/bws_cache.json',
  ];
  const below = ['mcp-tokens', 'mcp-tokens/a/b.json', 'pairing/x', 'skills/.hub/deep/down.md'];
  for (const path of [...secret, ...below]) expectProtected({ [url(join(home, path))]: true });
  const harmless = ['', 'reports/auth.json', 'reports/a.html', 'skills/mine/readme.md', 'mcp-tokens-2', 'AUTH.json'];
  for (const path of harmless) expectProtected({ [url(join(home, path))]: false });
  expectProtected(
    { [url(join(home, 'AUTH.json'))]: true, [url(join(base, 'Quor Home/Pairing/x'))]: true },
    { ignoresCase: true },
  );
});

test('no spelling of an address is a way around', () => {
  const root = url(home);
  expectProtected({
    [`  ${root}/auth.json  `]: true,
    [`${root}/auth.json?a#b`]: true,
    [`${root}/auth.json/`]: true,
    [`${root}//auth.json`]: true,
    [`${root}/%61uth%2Ejson`]: true,
    [`${root}/auth.json%00.html`]: true,
    [`${root}/reports/../auth.json`]: true,
    [`${root}/reports/%2e%2e/auth.json`]: true,
    [`${root}/reports%2F..%2Fauth.json`]: true,
    [`${root}/reports\\..\\auth.json`]: true,
    [`${root}/a%zz`]: true,
    [`FILE:${home}/auth.json`]: true,
    [`file://LOCALHOST${home}/auth.json`]: true,
    [`file://localhost.${home}/auth.json`]: true,
    [`file://localhost${home}/page.html`]: false,
    'file://server/share/page.html': true,
    'file://127.0.0.1/page.html': true,
    'file:///page.html': false,
    'no address': false,
    'https://example.com/auth.json': false,
  });
});

test('follows links, on the way to the file and to the root', () => {
  const key = put(join(base, 'keys/id_rsa'));
  const vault = join(base, 'vault');
  put(join(home, 'config.yaml'));
  put(join(vault, 'token.json'));
  put(join(base, 'shared/.env.local'));
  mkdirSync(open);
  const linkedHome = link(join(base, 'linked'), home);
  link(join(home, 'mcp-tokens'), vault);
  expectProtected({
    [url(link(join(open, 'notes.txt'), join(home, 'config.yaml')))]: true,
    [url(link(join(open, 'picture.png'), key))]: true,
    [url(link(join(open, 'settings'), join(base, 'shared/.env.local')))]: true,
    [`${url(link(join(open, 'folder'), home))}/config.yaml`]: true,
    [url(join(home, 'mcp-tokens/token.json'))]: true,
    [url(join(open, 'page.html'))]: false,
  });
  const viaLink = { protectedFileRoots: [linkedHome] };
  expectProtected({ [url(join(home, 'config.yaml'))]: true, [url(join(linkedHome, 'config.yaml'))]: true }, viaLink);
});
