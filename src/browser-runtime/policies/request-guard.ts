import type { BeforeRequestListener, ResourceType, Session } from '../../engine/contract.js';
import { createMetadataDnsGuard, type MetadataDnsGuard, type MetadataLookup } from './metadata-dns.js';
import { isAlwaysBlockedMetadataHost } from './metadata-hosts.js';
import { isProtectedLocalFileUrl, type ProtectedFileOptions } from './protected-files.js';

export type RequestBlockReason = 'always_blocked_metadata' | 'protected_local_file';

export interface BlockedRequest {
  reason: RequestBlockReason;
  url: string;
  resourceType: ResourceType | '';
}

export interface RequestGuardOptions extends ProtectedFileOptions {
  onBlocked?: (request: BlockedRequest) => void;
  /** In place of one built from the options below. */
  metadataDnsGuard?: MetadataDnsGuard;
  /** In place of the partition's own resolver. */
  metadataLookup?: MetadataLookup;
  metadataDnsTimeoutMs?: number;
  metadataDnsCacheTtlMs?: number;
  metadataDnsFailureTtlMs?: number;
  metadataDnsMaxCacheEntries?: number;
  now?: () => number;
}

type GuardedPartition = Pick<Session, 'webRequest'> & Partial<Pick<Session, 'resolveHost'>>;

const guardedPartitions = new WeakSet<object>();

/** Of any scheme. A URL that can't be parsed leads nowhere. */
export function isAlwaysBlockedMetadataUrl(url: string): boolean {
  const text = url.trim();
  return URL.canParse(text) && isAlwaysBlockedMetadataHost(new URL(text).hostname);
}

/** What the URL alone tells; where its host name leads is a question for the resolver. */
export function browserRequestBlockReason(url: string, options: ProtectedFileOptions): RequestBlockReason | null {
  if (isAlwaysBlockedMetadataUrl(url)) return 'always_blocked_metadata';
  return isProtectedLocalFileUrl(url, options) ? 'protected_local_file' : null;
}

/**
 * Cancels every request of the partition's pages that goes to a cloud metadata host or to a protected local file. Call
 * it before the partition's first page loads anything. False when there was nothing to install.
 */
export function installBrowserRequestGuard(
  partition: GuardedPartition | null | undefined,
  options: RequestGuardOptions,
): boolean {
  if (!partition || typeof partition.webRequest?.onBeforeRequest !== 'function') return false;
  if (guardedPartitions.has(partition)) return false;
  const leadsToMetadata = options.metadataDnsGuard ?? dnsGuardOf(partition, options);

  const guard: BeforeRequestListener = (details, callback) => {
    const url = String(details.url ?? '');
    const block = (reason: RequestBlockReason) => {
      try {
        options.onBlocked?.({ reason, url, resourceType: details.resourceType ?? '' });
      } catch {
        // Whoever is told can't change the decision.
      }
      callback({ cancel: true });
    };
    const reason = browserRequestBlockReason(url, options);
    if (reason) {
      block(reason);
      return;
    }
    Promise.resolve(url)
      .then(leadsToMetadata)
      .catch(() => false) // An unanswered question must not stop ordinary pages.
      .then((blocked) => (blocked ? block('always_blocked_metadata') : callback({ cancel: false })));
  };
  partition.webRequest.onBeforeRequest(guard);
  guardedPartitions.add(partition);
  return true;
}

function dnsGuardOf(partition: GuardedPartition, options: RequestGuardOptions): MetadataDnsGuard {
  const ownLookup: MetadataLookup | undefined =
    typeof partition.resolveHost === 'function'
      ? (host) => partition.resolveHost!(host, { cacheUsage: 'allowed' })
      : undefined;
  return createMetadataDnsGuard({
    lookup: options.metadataLookup ?? ownLookup,
    timeoutMs: options.metadataDnsTimeoutMs,
    cacheTtlMs: options.metadataDnsCacheTtlMs,
    failureCacheTtlMs: options.metadataDnsFailureTtlMs,
    maxCacheEntries: options.metadataDnsMaxCacheEntries,
    now: options.now,
  });
}
