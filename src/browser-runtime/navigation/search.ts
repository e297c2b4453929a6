import { textOf } from '../../base/text.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';

/** Addresses of result pages, up to the encoded query and after it. */
const ENGINES: Record<string, [before: string, after: string]> = {
  google: ['https://www.google.com/search?q=', '&udm=14'],
  baidu: ['https://www.baidu.com/s?wd=', ''],
};

export const searchOperations = {
  /** Takes the tab to a search engine's results. */
  async search(id: string, params: Record<string, unknown> = {}) {
    const engine = textOf(params.engine || 'baidu');
    const address = Object.hasOwn(ENGINES, engine) ? ENGINES[engine] : undefined;
    if (!address) throw new Error(`Unsupported search engine: ${engine}`);
    const query = textOf(params.query);
    if (!query.trim()) throw new Error('query is required');
    // "x=" and the encoded query.
    const url = address.join(new URLSearchParams({ x: query }).toString().slice(2));
    return { ...(await this.navigate(id, url, params)), engine, url };
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type SearchOperations = typeof searchOperations;
