import { textOf } from '../../base/text.js';
import { isRecord } from '../../base/values.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';

type Params = Record<string, unknown>;

/** What a tab tells servers of itself, as far as the agent has changed it. */
export interface NetworkConfig {
  /** The page's own, which comes back when the agent's is cleared. */
  readonly defaultUserAgent: string;
  /** Empty for none of the agent's own. */
  userAgent: string;
  /** Set or cleared at least once, and applied from then on; so with the headers. */
  userAgentSet: boolean;
  extraHTTPHeaders: Record<string, string>;
  extraHTTPHeadersSet: boolean;
}

const NO_CONFIG: NetworkConfig = {
  defaultUserAgent: '',
  userAgent: '',
  userAgentSet: false,
  extraHTTPHeaders: {},
  extraHTTPHeadersSet: false,
};

export const networkConfigOperations = {
  networkConfig(id: string, params: Params = {}) {
    const entry = this.getWorkbench(id);
    this._assertEntryDecisionToken(entry, params, 'networkConfig');
    const { userAgent, userAgentSet, extraHTTPHeaders, extraHTTPHeadersSet } = entry.networkConfig ?? NO_CONFIG;
    return {
      userAgent: effectiveUserAgent(entry),
      customUserAgent: userAgent,
      userAgentSet,
      extraHTTPHeaders: { ...extraHTTPHeaders },
      extraHTTPHeadersSet,
    };
  },

  async setNetworkConfig(id: string, params: Params = {}) {
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    this._assertEntryDecisionToken(entry, params, 'setNetworkConfig');
    const config = entry.networkConfig ?? { ...NO_CONFIG, defaultUserAgent: textOf(entry.webContents.getUserAgent()) };
    const setUserAgent = (userAgent: string) => Object.assign(config, { userAgent, userAgentSet: true });
    const setHeaders = (headers: Record<string, string>) =>
      Object.assign(config, { extraHTTPHeaders: headers, extraHTTPHeadersSet: true });
    if (params.clear === true) {
      setUserAgent('');
      setHeaders({});
    }
    const userAgent = params.userAgent ?? params.user_agent ?? null;
    if (userAgent !== null) setUserAgent(textOf(userAgent).trim());
    const headers = params.headers ?? params.extraHTTPHeaders ?? params.extra_http_headers ?? null;
    if (headers !== null) setHeaders(this._normalizeHTTPHeaders(headers));
    if (params.clearHeaders === true || params.clear_headers === true) setHeaders({});
    entry.networkConfig = config;
    await this._applyNetworkConfig(entry);
    return this.networkConfig(id);
  },

  /** The names of what the tab's pages may do; "*" is everything. */
  grantPermissions(id: string, params: Params = {}) {
    const entry = this.getWorkbench(id);
    this._assertEntryDecisionToken(entry, params, 'grantPermissions');
    const { permissions } = params;
    const names = Array.isArray(permissions)
      ? permissions
      : textOf(permissions)
          .split(/[\s,]+/)
          .filter(Boolean);
    entry.permissionPolicy.granted = new Set(names.map((name) => textOf(name).toLowerCase()));
    return { permissions: [...entry.permissionPolicy.granted] };
  },

  async setViewport(id: string, params: Params = {}) {
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    const viewport = {
      width: Math.round(Number(params.width) || 0),
      height: Math.round(Number(params.height) || 0),
      deviceScaleFactor: Number(params.deviceScaleFactor) || 0,
      mobile: params.mobile === true,
    };
    await entry.client.send('Emulation.setDeviceMetricsOverride', viewport);
    entry.isScaleEmulated = viewport.deviceScaleFactor > 0;
    return { viewport };
  },

  _normalizeHTTPHeaders(headers: unknown): Record<string, string> {
    const clean: Record<string, string> = {};
    for (const [name, value] of Object.entries(isRecord(headers) ? headers : {})) {
      if (name.trim() && value !== null && value !== undefined) clean[name.trim()] = textOf(value);
    }
    return clean;
  },

  /** The tab's own session, which needs no id, and those of its frames of other sites. */
  _networkSessionIds({ targetManager }: WorkbenchEntry): (string | undefined)[] {
    const ids = targetManager.attachedTargets().map(({ sessionId }) => sessionId);
    return [...new Set([undefined, ...ids.filter(Boolean)])];
  },

  /** A session that refuses it doesn't keep the others from it. */
  async _applyNetworkConfig(entry: WorkbenchEntry): Promise<void> {
    const { userAgentSet, extraHTTPHeadersSet } = entry.networkConfig ?? NO_CONFIG;
    if (!userAgentSet && !extraHTTPHeadersSet) return;
    const userAgent = userAgentSet ? effectiveUserAgent(entry) : '';
    if (userAgent) entry.webContents.setUserAgent(userAgent);
    const { client } = entry;
    const apply = async (sessionId: string | undefined) => {
      await client.send('Network.enable', undefined, sessionId).catch(() => {});
      if (userAgent) await client.send('Network.setUserAgentOverride', { userAgent }, sessionId).catch(() => {});
      await this._applyExtraHeaders(entry, sessionId);
    };
    await Promise.all(this._networkSessionIds(entry).map(apply));
  },

  /** Also for sessions that come later, as nearly every page brings some. Their user agent is the page's own already. */
  async _applyExtraHeaders({ client, networkConfig }: WorkbenchEntry, sessionId?: string): Promise<void> {
    if (!networkConfig?.extraHTTPHeadersSet) return;
    const headers = networkConfig.extraHTTPHeaders;
    await client.send('Network.setExtraHTTPHeaders', { headers }, sessionId).catch(() => {});
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type NetworkConfigOperations = typeof networkConfigOperations;

function effectiveUserAgent({ networkConfig }: WorkbenchEntry): string {
  return networkConfig?.userAgent || networkConfig?.defaultUserAgent || '';
}
