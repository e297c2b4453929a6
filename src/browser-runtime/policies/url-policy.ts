import { isIP } from 'node:net';
import { isAlwaysBlockedMetadataHost } from './metadata-hosts.js';
import { domainVariants, isUrlPatternMatch, normalizePolicyHost, normalizeUrlPolicyPattern } from './url-patterns.js';

export * from './url-patterns.js';

/** From this length on a list is compared as a set of hosts, and its wildcards no longer count. */
export const URL_POLICY_DOMAIN_OPTIMIZATION_THRESHOLD = 100;

export interface UrlPolicy {
  /** When not empty, this list decides alone. */
  readonly allowedDomains: readonly string[];
  readonly prohibitedDomains: readonly string[];
  readonly blockIPAddresses: boolean;
  readonly allowedDomainSet: ReadonlySet<string> | null;
  readonly prohibitedDomainSet: ReadonlySet<string> | null;
}

export type UrlPolicyReason =
  | 'empty_url'
  | 'internal'
  | 'invalid_url'
  | 'always_blocked_metadata'
  | 'local'
  | 'remote_file_host_blocked'
  | 'local_file'
  | 'missing_host'
  | 'ip_address_blocked'
  | 'allowed_domain'
  | 'not_in_allowed_domains'
  | 'prohibited_domain'
  | 'not_prohibited'
  | 'unrestricted';

export interface UrlPolicyDecision {
  allowed: boolean;
  reason: UrlPolicyReason;
  url: string;
  /** Only when the decision came to look at the host. */
  host?: string;
}

const INTERNAL_PAGES = new Set(['about:blank', 'chrome://new-tab-page/', 'chrome://new-tab-page', 'chrome://newtab/']);

/** A list as it is, or a text split at commas and white space. */
export function normalizeStringList(value: unknown): string[] {
  const items = Array.isArray(value) ? value : String(value ?? '').split(/[\s,]+/);
  return items.map((item) => String(item || '').trim()).filter(Boolean);
}

/** The list as a set of hosts, or null when it is short enough to be matched pattern by pattern. */
export function compileUrlPolicySet(patterns: readonly string[]): Set<string> | null {
  if (!Array.isArray(patterns) || patterns.length < URL_POLICY_DOMAIN_OPTIMIZATION_THRESHOLD) return null;
  return new Set(patterns.map(normalizeUrlPolicyPattern).filter(Boolean));
}

export function shouldWarnForUrlPolicyOptimization(patterns: readonly string[]): boolean {
  return (
    patterns.length >= URL_POLICY_DOMAIN_OPTIMIZATION_THRESHOLD && patterns.some((pattern) => pattern.includes('*'))
  );
}

export function buildUrlPolicy(wanted: {
  allowedDomains?: unknown;
  prohibitedDomains?: unknown;
  blockIPAddresses?: unknown;
}): UrlPolicy {
  const allowedDomains = normalizeStringList(wanted.allowedDomains);
  const prohibitedDomains = normalizeStringList(wanted.prohibitedDomains);
  return {
    allowedDomains,
    prohibitedDomains,
    blockIPAddresses: Boolean(wanted.blockIPAddresses),
    allowedDomainSet: compileUrlPolicySet(allowedDomains),
    prohibitedDomainSet: compileUrlPolicySet(prohibitedDomains),
  };
}

export function emptyUrlPolicy(): UrlPolicy {
  return buildUrlPolicy({});
}

export function isIpHost(host: string): boolean {
  return isIP(normalizePolicyHost(host)) !== 0;
}

/** Whether the host is in the set, with or without "www."; null without a set. */
export function isHostAllowedByPolicySet(host: string, set: ReadonlySet<string> | null): boolean | null {
  return set && domainVariants(host).some((variant) => set.has(variant));
}

function isListed(url: URL, patterns: readonly string[], set: ReadonlySet<string> | null): boolean {
  return isHostAllowedByPolicySet(url.hostname, set) ?? patterns.some((pattern) => isUrlPatternMatch(url, pattern));
}

/** Whether a tab with this policy may load the URL. Resolves no names: that is left to the guard of its requests. */
export function urlPolicyDecision(entry: { urlPolicy?: UrlPolicy | null }, url: string): UrlPolicyDecision {
  const text = String(url ?? '').trim();
  const decide = (allowed: boolean, reason: UrlPolicyReason): UrlPolicyDecision => ({ allowed, reason, url: text });

  if (!text) return decide(false, 'empty_url');
  if (INTERNAL_PAGES.has(text)) return decide(true, 'internal');
  if (!URL.canParse(text)) return decide(false, 'invalid_url');
  const parsed = new URL(text);
  if (isAlwaysBlockedMetadataHost(parsed.hostname)) return decide(false, 'always_blocked_metadata');
  if (parsed.protocol === 'data:' || parsed.protocol === 'blob:') return decide(true, 'local');
  const host = normalizePolicyHost(parsed.hostname);
  if (parsed.protocol === 'file:') {
    return host && host !== 'localhost' ? decide(false, 'remote_file_host_blocked') : decide(true, 'local_file');
  }
  // What looks like the host of a script is a comment in it, and the script would run in the page that is shown.
  if (!host || parsed.protocol === 'javascript:') return decide(false, 'missing_host');

  const policy = entry.urlPolicy ?? emptyUrlPolicy();
  const decideHost = (allowed: boolean, reason: UrlPolicyReason) => ({ ...decide(allowed, reason), host });
  if (policy.blockIPAddresses && isIpHost(host)) return decideHost(false, 'ip_address_blocked');
  if (policy.allowedDomains.length) {
    return isListed(parsed, policy.allowedDomains, policy.allowedDomainSet)
      ? decideHost(true, 'allowed_domain')
      : decideHost(false, 'not_in_allowed_domains');
  }
  if (policy.prohibitedDomains.length) {
    return isListed(parsed, policy.prohibitedDomains, policy.prohibitedDomainSet)
      ? decideHost(false, 'prohibited_domain')
      : decideHost(true, 'not_prohibited');
  }
  return decideHost(true, 'unrestricted');
}
