/*
 * Builds one URL policy from a request's params, gives it to the session's tabs and later checks
 * each navigation against the tab's own policy. A refusal becomes a thrown error that carries the
 * whole decision, from which the RPC reply takes its `urlPolicy` details.
 */
import { sessionKey } from '../rpc-request.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import {
  buildUrlPolicy,
  emptyUrlPolicy,
  shouldWarnForUrlPolicyOptimization,
  type UrlPolicy,
  type UrlPolicyDecision,
  urlPolicyDecision,
} from './url-policy.js';

/** What these operations use of the runtime host. */
export interface UrlPolicyHost {
  workbenches: ReadonlyMap<string, { urlPolicy?: UrlPolicy | null }>;
  /** For tabs that are yet to come, of any session. */
  _defaultUrlPolicy: UrlPolicy;
  log(line: string): void;
  /**
   * An entry without a policy is judged as unrestricted, not by `_defaultUrlPolicy`.
   */
  urlPolicyDecision(entry: { urlPolicy?: UrlPolicy | null }, url: string): UrlPolicyDecision;
}

/** Members of the runtime host. */
export const urlPolicyOperations = {
  /** Replaces the policy of all tabs of the session, and the default; what `params` leave out is unrestricted. */
  setUrlPolicy(id: string, params: Record<string, unknown>) {
    const policy = buildUrlPolicy({
      allowedDomains: params.allowed_domains,
      prohibitedDomains: params.prohibited_domains,
      blockIPAddresses: params.block_ip_addresses,
    });
    this._defaultUrlPolicy = policy;
    const session = sessionKey(id);
    // An `id` that names a tab still reaches its whole session: `a#1` sets `a#1` and `a#2`, but
    // not `b#1`.
    for (const [tabId, entry] of this.workbenches) {
      if (sessionKey(tabId) === session) entry.urlPolicy = policy;
    }
    const { allowedDomains, prohibitedDomains, blockIPAddresses } = policy;
    // With `*.example.com` among them, 99 entries give false and 100 give true; either list is
    // enough.
    const wildcardsIgnored = [allowedDomains, prohibitedDomains].some(shouldWarnForUrlPolicyOptimization);
    if (wildcardsIgnored)
      this.log('url policy: a list of 100 or more entries is matched by host, its wildcards do not count');
    return {
      allowed_domains: allowedDomains,
      prohibited_domains: prohibitedDomains,
      block_ip_addresses: blockIPAddresses,
      wildcards_ignored: wildcardsIgnored,
    };
  },

  urlPolicyDecision,

  _emptyUrlPolicy: emptyUrlPolicy,

  _assertUrlAllowed(entry: { urlPolicy?: UrlPolicy | null }, url: string, action: string): void {
    const decision = this.urlPolicyDecision(entry, url);
    if (decision.allowed) return;
    // Without a `statusCode` the RPC server replies with 500, so callers must tell this failure by
    // its code.
    throw new BrowserRuntimeError(
      'URL_POLICY_BLOCKED',
      `Navigation to ${decision.url} blocked by URL policy: ${decision.reason}`,
      { decision, details: { action } },
    );
  },
} satisfies Record<string, unknown> & ThisType<UrlPolicyHost>;
