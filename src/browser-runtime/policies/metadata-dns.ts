import { lookup as systemLookup } from 'node:dns/promises';
import { isIP } from 'node:net';
import { isAlwaysBlockedMetadataHost, normalizeMetadataHost } from './metadata-hosts.js';

export const DEFAULT_METADATA_DNS_TIMEOUT_MS = 750;
/** Just long enough for one page load: meanwhile the name could be pointed elsewhere. */
export const DEFAULT_METADATA_DNS_CACHE_TTL_MS = 5000;
export const DEFAULT_METADATA_DNS_FAILURE_TTL_MS = 1000;
export const DEFAULT_METADATA_DNS_CACHE_ENTRIES = 512;

type Address = string | { address?: string };

/** Gives all addresses of a name, as a list or as the web engine does it. */
export type MetadataLookup = (
  host: string,
) => Promise<Address | readonly Address[] | { endpoints: readonly Address[] }>;

export interface MetadataDnsOptions {
  lookup?: MetadataLookup | undefined;
  timeoutMs?: number | undefined;
  cacheTtlMs?: number | undefined;
  failureCacheTtlMs?: number | undefined;
  maxCacheEntries?: number | undefined;
  /** Milliseconds since the epoch. */
  now?: (() => number) | undefined;
}

export type MetadataDnsGuard = (url: string) => Promise<boolean>;

/**
 * Builds a test for URLs whose host name resolves to a metadata host. A name that can't be resolved in time passes: the
 * well-known hosts are refused by name, and a slow resolver must not hold up ordinary pages.
 */
export function createMetadataDnsGuard(options: MetadataDnsOptions = {}): MetadataDnsGuard {
  const { lookup = (host) => systemLookup(host, { all: true, verbatim: true }) } = options;
  const timeoutMs = Math.max(1, Number(options.timeoutMs) || DEFAULT_METADATA_DNS_TIMEOUT_MS);
  const answerTtlMs = lifetime(options.cacheTtlMs, DEFAULT_METADATA_DNS_CACHE_TTL_MS);
  const failureTtlMs = lifetime(options.failureCacheTtlMs, DEFAULT_METADATA_DNS_FAILURE_TTL_MS);
  const maxEntries = Math.max(1, Number(options.maxCacheEntries) || DEFAULT_METADATA_DNS_CACHE_ENTRIES);
  const now = () => {
    const time = options.now?.();
    return Number.isFinite(time) ? time! : Date.now();
  };
  const cache = new Map<string, { blocked: boolean; expiresAt: number }>();
  const running = new Map<string, Promise<boolean>>();

  const remember = (host: string, blocked: boolean, ttlMs: number) => {
    const time = now();
    if (cache.size >= maxEntries) {
      for (const [name, { expiresAt }] of cache) if (expiresAt <= time) cache.delete(name);
    }
    for (const name of cache.keys()) {
      if (cache.size < maxEntries) break;
      cache.delete(name);
    }
    cache.set(host, { blocked, expiresAt: time + ttlMs });
  };
  const resolveHost = async (host: string): Promise<boolean> => {
    const addresses = await addressesInTime(lookup, host, timeoutMs);
    const blocked = Boolean(addresses?.some(isAlwaysBlockedMetadataHost));
    remember(host, blocked, addresses ? answerTtlMs : failureTtlMs);
    running.delete(host);
    return blocked;
  };

  return async (url) => {
    const host = metadataDnsHostname(url);
    if (!host) return false;
    const known = cache.get(host);
    if (known && known.expiresAt > now()) return known.blocked;
    const lookupUnderWay = running.get(host) ?? resolveHost(host);
    running.set(host, lookupUnderWay);
    return lookupUnderWay;
  };
}

/** The host name that has to be resolved to judge the URL, or an empty text. */
function metadataDnsHostname(url: string): string {
  const text = url.trim();
  if (!URL.canParse(text)) return '';
  const { protocol, hostname } = new URL(text);
  if (protocol !== 'http:' && protocol !== 'https:') return '';
  const host = normalizeMetadataHost(hostname);
  return isIP(host) || host === 'localhost' || host.endsWith('.localhost') ? '' : host;
}

/** Null when the resolver fails or takes too long. */
async function addressesInTime(lookup: MetadataLookup, host: string, timeoutMs: number): Promise<string[] | null> {
  let timer: NodeJS.Timeout | undefined;
  const tooLate = new Promise<null>((resolve) => {
    timer = setTimeout(resolve, timeoutMs, null).unref();
  });
  try {
    const answer = await Promise.race([Promise.resolve(host).then(lookup), tooLate]);
    return answer === null ? null : addressesOf(answer);
  } catch {
    return null;
  } finally {
    clearTimeout(timer);
  }
}

function addressesOf(answer: Awaited<ReturnType<MetadataLookup>>): string[] {
  const entries = typeof answer === 'object' && 'endpoints' in answer ? answer.endpoints : answer;
  return [entries]
    .flat()
    .map((entry) => String((typeof entry === 'string' ? entry : entry.address) ?? '').trim())
    .filter(Boolean);
}

function lifetime(value: number | undefined, byDefault: number): number {
  if (value === undefined) return byDefault;
  return value > 0 ? value : 0;
}
