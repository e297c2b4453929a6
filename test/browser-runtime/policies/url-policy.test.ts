import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  buildUrlPolicy,
  emptyUrlPolicy,
  globToRegex,
  normalizePolicyHost,
  normalizeUrlPolicyPattern,
  shouldWarnForUrlPolicyOptimization,
  type UrlPolicy,
  urlPolicyDecision,
} from '../../../src/browser-runtime/policies/url-policy.js';
import { urlPolicyOperations } from '../../../src/browser-runtime/policies/url-policy-operations.js';

/** Checks a table of URLs against one policy and names every line that is decided otherwise. */
function expectReasons(policy: UrlPolicy, table: Record<string, string>) {
  const decided = Object.keys(table).map((url) => [url, urlPolicyDecision({ urlPolicy: policy }, url).reason]);
  assert.deepEqual(Object.fromEntries(decided), table);
}

const allow = (...allowedDomains: string[]) => buildUrlPolicy({ allowedDomains });
const prohibit = (...prohibitedDomains: string[]) => buildUrlPolicy({ prohibitedDomains });
const hundred = Array.from({ length: 100 }, (_, index) => `site${index}.test`);

test('metadata hosts are refused in every spelling, whatever the lists say', () => {
  const spellings = [
    'http://169.254.169.254/latest/meta-data/',
    'http://user:pass@169.254.169.254/',
    'http://example.com@169.254.169.254/',
    'http://169.254.169.254./',
    'http://169.254.169.254../',
    'http://0xa9.0xfe.0xa9.0xfe/',
    'http://0251.0376.0251.0376/',
    'http://0xa9fea9fe/',
    'http://2852039166/',
    'http://169.254.43518/',
    'http://1６9.254.169.254/',
    'http:\\\\169.254.169.254\\',
    ' http://169.254.0.1/ ',
    'ws://169.254.170.2/',
    'http://[::ffff:169.254.169.254]/',
    'http://[::ffff:a9fe:1]/',
    'http://[0:0:0:0:0:ffff:a9fe:a9fe]/',
    'http://100.100.100.200/',
    'http://[::ffff:100.100.100.200]/',
    'http://[fd00:ec2::254]/',
    'http://[FD00:0EC2:0:0:0:0:0:254]/',
    'http://metadata.google.internal/computeMetadata/v1/',
    'http://METADATA.google.internal../',
    'http://%6detadata.google.internal/',
    'http://metadata。google。internal/',
    'http://ⓜetadata.goog/',
  ];
  for (const policy of [emptyUrlPolicy(), allow('*', '169.254.169.254', 'metadata.goog')]) {
    expectReasons(policy, Object.fromEntries(spellings.map((url) => [url, 'always_blocked_metadata'])));
  }
  assert.deepEqual(urlPolicyDecision({}, 'http://169.254.169.254/'), {
    allowed: false,
    reason: 'always_blocked_metadata',
    url: 'http://169.254.169.254/',
  });
  expectReasons(emptyUrlPolicy(), {
    'http://169.253.255.254/': 'unrestricted',
    'http://localhost:3000/': 'unrestricted',
    'http://192.168.1.20/': 'unrestricted',
    'http://metadata.goog.example/': 'unrestricted',
    // Where a name or a link leads is looked up for each request, not here.
    'http://169.254.169.254.alias.test/': 'unrestricted',
    'file:///home/me/link-to-a-key': 'local_file',
  });
});

test('the fixed rules stand before both lists', () => {
  expectReasons(allow('example.com'), {
    '  ': 'empty_url',
    'about:blank': 'internal',
    'chrome://newtab/': 'internal',
    'about:blank#x': 'missing_host',
    'no url': 'invalid_url',
    'data:text/html,hi': 'local',
    'blob:https://a.test/1': 'local',
    'file:///home/me/page.html': 'local_file',
    'file://localhost/home/me/page.html': 'local_file',
    'file://server/share/page.html': 'remote_file_host_blocked',
    'file://127.0.0.1/etc/passwd': 'remote_file_host_blocked',
    'mailto:a@example.com': 'missing_host',
    'javascript:alert(1)//example.com': 'missing_host',
    'javascript://example.com/%0aalert(1)': 'missing_host',
    'view-source:http://example.com/': 'missing_host',
  });
  expectReasons(buildUrlPolicy({ allowedDomains: '*.example.com, localhost', blockIPAddresses: true }), {
    'https://shop.example.com/': 'allowed_domain',
    'http://localhost/': 'allowed_domain',
    'https://other.test/': 'not_in_allowed_domains',
    'http://127.0.0.1/status': 'ip_address_blocked',
    'http://127.0.0.1./status': 'ip_address_blocked',
    'http://127.0.0.1../status': 'ip_address_blocked',
    'http://2130706433/status': 'ip_address_blocked',
    'http://0x7f.1/status': 'ip_address_blocked',
    'http://[::1]/status': 'ip_address_blocked',
  });
});

test('each part of a pattern is held against the same part of the URL', () => {
  expectReasons(
    allow('https://shop.test', 'http*://example.com/*', 'brave://*', 'chrome-extension://*/*', '*.dot.test'),
    {
      'https://shop.test/checkout': 'allowed_domain',
      'https://user@shop.test:8443/': 'allowed_domain',
      'http://shop.test/': 'not_in_allowed_domains',
      'https://shop.test.evil.com/': 'not_in_allowed_domains',
      'https://shop.test@evil.com/': 'not_in_allowed_domains',
      'http://example.com/a/b?c#d': 'allowed_domain',
      'https://example.com/': 'allowed_domain',
      'https://example.com:8443/': 'not_in_allowed_domains',
      'http://evil.test/?x=://example.com/': 'not_in_allowed_domains',
      'ftp://example.com/': 'not_in_allowed_domains',
      'brave://settings': 'allowed_domain',
      'chrome-extension://abcdef/page.html': 'allowed_domain',
      'https://dot.test/': 'allowed_domain',
      'https://a.b.dot.test:444/': 'allowed_domain',
      'ftp://a.dot.test/': 'not_in_allowed_domains',
      'https://evildot.test/': 'not_in_allowed_domains',
    },
  );
  expectReasons(
    prohibit(
      'blocked.test',
      'https://shop.test/checkout',
      'https://shop.test/café',
      'local.test:8080',
      'http://[::1]:90/',
      '[2001:0DB8:0::1]',
      'ads*',
    ),
    {
      'http://blocked.test./': 'prohibited_domain',
      'https://www.blocked.test/': 'prohibited_domain',
      'https://BLOCKED.test:444/': 'prohibited_domain',
      'https://sub.blocked.test/': 'not_prohibited',
      'https://shop.test/checkout/confirm': 'prohibited_domain',
      'https://shop.test/x/../%63heckout': 'prohibited_domain',
      'https://shop.test/café': 'prohibited_domain',
      'https://shop.test/cart': 'not_prohibited',
      'http://local.test:8080/': 'prohibited_domain',
      'http://local.test/': 'not_prohibited',
      'http://[0::1]:90/x': 'prohibited_domain',
      'http://[2001:db8::1]/': 'prohibited_domain',
      'https://ads7.net/': 'prohibited_domain',
      'https://shop.test/?ads': 'not_prohibited',
    },
  );
  const both = buildUrlPolicy({ allowedDomains: ['*.example.com'], prohibitedDomains: ['blocked.example.com'] });
  expectReasons(both, {
    'https://blocked.example.com/': 'allowed_domain',
    'https://a.test/': 'not_in_allowed_domains',
  });
});

test('international names are one host in all their spellings', () => {
  assert.equal(normalizePolicyHost('BÜCHER.example'), 'xn--bcher-kva.example');
  assert.equal(normalizeUrlPolicyPattern('HTTPS://*.BÜCHER.example/path'), 'https://*.xn--bcher-kva.example/path');
  expectReasons(allow('bücher.example'), {
    'https://xn--bcher-kva.example/': 'allowed_domain',
    'https://www.BÜCHER.example/': 'allowed_domain',
    'https://bucher.example/': 'not_in_allowed_domains',
    'https://bücher.example.evil.test/': 'not_in_allowed_domains',
  });
});

test('from 100 entries on a list is a set of hosts', () => {
  expectReasons(allow(...hundred), {
    'http://site7.test/': 'allowed_domain',
    'https://www.site7.test./': 'allowed_domain',
    'https://deep.site7.test/': 'not_in_allowed_domains',
  });
  expectReasons(prohibit(...hundred), {
    'https://www.site7.test/': 'prohibited_domain',
    'https://deep.site7.test/': 'not_prohibited',
  });
  const withWildcard = [...hundred.slice(1), '*.wildcard.test'];
  expectReasons(allow(...withWildcard), { 'https://a.wildcard.test/': 'not_in_allowed_domains' });
  expectReasons(allow(...withWildcard.slice(1)), { 'https://a.wildcard.test/': 'allowed_domain' });
  assert.equal(shouldWarnForUrlPolicyOptimization(hundred), false);
  assert.equal(shouldWarnForUrlPolicyOptimization(withWildcard), true);
});

test('a glob is anchored, and a long URL made to fit it almost is soon refused', () => {
  const glob = globToRegex('/a*b.c*d');
  for (const text of ['/abB.Cd', '/a b b.c x d d']) assert.ok(glob.test(text), text);
  for (const text of ['x/ab.cd', '/abxcd', '/ab.cd!', '/ad']) assert.ok(!glob.test(text), text);
  // Trying every way to fit it would never end.
  assert.ok(!globToRegex('*a*a*a*a*b').test('a'.repeat(200_000)));
});

test('setUrlPolicy replaces the policy of the session and the default; a refusal carries its decision', () => {
  const tab = () => ({ urlPolicy: emptyUrlPolicy() });
  const workbenches = new Map([
    ['s#1', tab()],
    ['s#2', tab()],
    ['other#1', tab()],
  ]);
  const lines: string[] = [];
  const log = (line: string) => lines.push(line);
  const host = { workbenches, _defaultUrlPolicy: emptyUrlPolicy(), log, ...urlPolicyOperations };
  host.setUrlPolicy('s#1', { allowed_domains: 'a.test b.test', block_ip_addresses: true });
  host.setUrlPolicy('s#1', { prohibited_domains: ['b.test'] });
  const check = (id: string) => host._assertUrlAllowed(workbenches.get(id)!, 'https://b.test/x', 'navigate');
  assert.throws(() => check('s#2'), {
    code: 'URL_POLICY_BLOCKED',
    message: 'Navigation to https://b.test/x blocked by URL policy: prohibited_domain',
    decision: { allowed: false, reason: 'prohibited_domain', url: 'https://b.test/x', host: 'b.test' },
  });
  check('other#1');
  assert.deepEqual(host._defaultUrlPolicy, prohibit('b.test'));
  assert.equal(lines.length, 0);
  assert.equal(host.setUrlPolicy('s', { allowed_domains: [...hundred, '*.x.test'] }).wildcards_ignored, true);
  assert.equal(lines.length, 1);
});
