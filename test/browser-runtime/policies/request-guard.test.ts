import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMetadataDnsGuard, type MetadataLookup } from '../../../src/browser-runtime/policies/metadata-dns.js';
import {
  type BlockedRequest,
  installBrowserRequestGuard,
  isAlwaysBlockedMetadataUrl,
} from '../../../src/browser-runtime/policies/request-guard.js';
import type { BeforeRequestListener } from '../../../src/engine/contract.js';

/** A resolver that knows a few names and notes what it is asked. */
function resolver(names: Record<string, string[]>) {
  const asked: string[] = [];
  const lookup = async (host: string) => {
    asked.push(host);
    const addresses = names[host];
    if (!addresses) throw new Error('ENOTFOUND');
    return addresses.map((address) => ({ address }));
  };
  return { asked, lookup };
}

test('blocks names that lead to a metadata host by any of their addresses', async () => {
  const { asked, lookup } = resolver({
    'alias.test': ['93.184.216.34', '169.254.169.254'],
    'mapped.test': ['::ffff:169.254.170.2'],
    'xn--bcher-kva.test': ['100.100.100.200'],
    'plain.test': ['192.168.1.1'],
  });
  const leadsToMetadata = createMetadataDnsGuard({ lookup });
  const table: Record<string, boolean> = {
    'http://alias.test/': true,
    'https://user:pass@ALIAS.test.:8443/x': true,
    ' http://mapped.test ': true,
    'http://bücher.test/': true,
    'http://plain.test/': false,
    'http://unknown.test/': false,
    'ftp://alias.test/': false,
    'http://localhost/': false,
    'http://a.localhost./': false,
    'http://10.0.0.1/': false,
    'http://[::1]/': false,
    'no address': false,
  };
  for (const [url, expected] of Object.entries(table)) assert.equal(await leadsToMetadata(url), expected, url);
  assert.deepEqual(asked, ['alias.test', 'mapped.test', 'xn--bcher-kva.test', 'plain.test', 'unknown.test']);
});

test('asks once for the requests of a page load, and soon again after a failure', async () => {
  let time = 1000;
  const { asked, lookup } = resolver({ 'a.test': ['169.254.0.1'], 'b.test': ['10.0.0.1'], 'c.test': ['10.0.0.1'] });
  const options = { lookup, now: () => time, maxCacheEntries: 2 };
  const leadsToMetadata = createMetadataDnsGuard(options);
  const askedFor = async (host: string, guard = leadsToMetadata) => {
    const before = asked.length;
    await Promise.all([guard(`http://${host}/`), guard(`http://${host}/again`)]);
    return asked.length - before;
  };
  assert.deepEqual([await askedFor('a.test'), await askedFor('a.test')], [1, 0]);
  time += 4999;
  assert.equal(await askedFor('a.test'), 0);
  time += 1;
  assert.equal(await askedFor('a.test'), 1, 'an answer lasts 5 seconds');
  assert.deepEqual([await askedFor('gone.test'), await askedFor('gone.test')], [1, 0]);
  time += 1000;
  assert.equal(await askedFor('gone.test'), 1, 'a failure lasts 1 second');

  const small = createMetadataDnsGuard({ ...options, cacheTtlMs: 1e6 });
  for (const host of ['a.test', 'b.test', 'c.test']) assert.equal(await askedFor(host, small), 1);
  assert.deepEqual([await askedFor('c.test', small), await askedFor('a.test', small)], [0, 1], 'the oldest had to go');
  const uncached = createMetadataDnsGuard({ ...options, cacheTtlMs: 0 });
  assert.deepEqual([await askedFor('a.test', uncached), await askedFor('a.test', uncached)], [1, 1]);
});

test('a resolver that never answers, or fails at once, lets the request pass', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const silent = createMetadataDnsGuard({ lookup: () => new Promise(() => {}) });
  let decided: boolean | undefined;
  const decision = silent('http://slow.test/').then((blocked) => {
    decided = blocked;
  });
  await new Promise(setImmediate);
  t.mock.timers.tick(749);
  await new Promise(setImmediate);
  assert.equal(decided, undefined);
  t.mock.timers.tick(1);
  await decision;
  assert.equal(decided, false);
  const throwing = createMetadataDnsGuard({
    lookup: (() => {
      throw new Error('no resolver');
    }) as MetadataLookup,
  });
  assert.equal(await throwing('http://any.test/'), false);
});

test('a metadata host is refused in every scheme and notation', () => {
  const refused = [
    'http://0xa9.0376.43518/',
    'ws://user@169.254.169.254./',
    'ftp://[::ffff:169.254.1.1]/',
    'http://metadata.goog./',
  ];
  for (const url of refused) assert.equal(isAlwaysBlockedMetadataUrl(url), true, url);
  for (const url of ['http://localhost/', 'file:///page.html', 'http://', 'http://169.253.255.254/']) {
    assert.equal(isAlwaysBlockedMetadataUrl(url), false, url);
  }
});

test('guards a partition once, and tells of what it cancels', async () => {
  const listeners: BeforeRequestListener[] = [];
  const resolved: unknown[] = [];
  const partition = {
    webRequest: { onBeforeRequest: (listener: BeforeRequestListener | null) => void listeners.push(listener!) },
    resolveHost: async (host: string, how?: object) => {
      resolved.push([host, how]);
      return { endpoints: [{ address: host === 'alias.test' ? '169.254.169.254' : '10.0.0.1' }] };
    },
  };
  const blocked: BlockedRequest[] = [];
  const options = {
    protectedFileRoots: ['/quor'],
    sensitiveFileBlockReason: () => null,
    onBlocked: (request: BlockedRequest) => {
      blocked.push(request);
      throw new Error('a fault of the observer');
    },
  };
  assert.deepEqual(
    [1, 2].map(() => installBrowserRequestGuard(partition, options)),
    [true, false],
  );
  assert.equal(installBrowserRequestGuard(null, options), false);
  assert.equal(installBrowserRequestGuard({} as typeof partition, options), false);
  assert.equal(listeners.length, 1);

  const ask = (url: string) =>
    new Promise((resolve) => listeners[0]!({ url, resourceType: 'image' }, ({ cancel }) => resolve(cancel)));
  const answers: unknown[] = [];
  for (const url of [
    'http://169.254.1.1/',
    'file:///quor/auth.json',
    'http://alias.test/',
    'http://localhost/',
    'http://plain.test/',
  ]) {
    answers.push(await ask(url));
  }
  assert.deepEqual(answers, [true, true, true, false, false]);
  assert.deepEqual(
    blocked.map(({ reason, url, resourceType }) => `${reason} ${resourceType} ${url}`),
    [
      'always_blocked_metadata image http://169.254.1.1/',
      'protected_local_file image file:///quor/auth.json',
      'always_blocked_metadata image http://alias.test/',
    ],
  );
  assert.deepEqual(resolved, [
    ['alias.test', { cacheUsage: 'allowed' }],
    ['plain.test', { cacheUsage: 'allowed' }],
  ]);
});
