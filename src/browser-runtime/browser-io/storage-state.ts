import { readFile } from 'node:fs/promises';
import type { Protocol } from 'devtools-protocol';
import { callText } from '../../base/page-script.js';
import { writePrivateFile } from '../../base/private-file.js';
import { errorText, textOf } from '../../base/text.js';
import { isRecord } from '../../base/values.js';
import type { CookieRecord } from '../../engine/contract.js';
import { EVENT_TYPES } from '../events/event-types.js';
import { firstText } from '../rpc-request.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { type OriginStorage, readStorage, type StorageItem, writeStorage } from './storage-state.page.js';

type Params = Record<string, unknown>;
type CookieDetails = Partial<CookieRecord> & { url: string };

/** What the page's own scripts can't reach into. */
const WORLD = 'quor-storage';
const NO_COUNTS = { originsApplied: 0, localStorageCount: 0, sessionStorageCount: 0 };
/** Where a cookie without any address belongs. */
const NOWHERE = 'https://localhost/';

/** The logins of a tab, as far as they lie in the browser. */
export interface StorageState {
  url: string;
  cookies: CookieRecord[];
  origins: OriginStorage[];
}

export const storageStateOperations = {
  async storageState(id: string, params: Params = {}): Promise<StorageState> {
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    this._assertEntryDecisionToken(entry, params, 'storageState');
    const cookies = await entry.webContents.session.cookies.get(isRecord(params.filter) ? params.filter : {});
    const report = (facts: object) =>
      this.eventBus.emit(EVENT_TYPES.STORAGE_STATE_CAPTURED, { id: entry.id, ...facts });
    let origins = await this._storageOriginsFromDomStorage(entry).catch((error) => {
      report({ storageOriginError: errorText(error) });
      return [] as OriginStorage[];
    });
    if (!origins.length) origins = [await this._currentOriginStorage(entry)];
    report({ cookiesCount: cookies.length, originsCount: origins.length });
    return { url: this._visibleUrl(entry), cookies, origins };
  },

  async saveStorageState(id: string, params: Params = {}) {
    const path = textOf(params.path).trim();
    if (!path) throw new Error('path is required');
    const state = await this.storageState(id, params);
    await writePrivateFile(path, `${JSON.stringify(state, null, 2)}\n`);
    const saved = { path, cookiesCount: state.cookies.length, originsCount: state.origins.length };
    this.eventBus.emit(EVENT_TYPES.STORAGE_STATE_SAVED, { id: firstText(id) || 'main', ...saved });
    return saved;
  },

  /** The request's own state goes before that of a file. */
  async loadStorageState(id: string, params: Params = {}) {
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    this._assertEntryDecisionToken(entry, params, 'loadStorageState');
    const path = textOf(params.path).trim() || null;
    const given = params.state || params.storageState;
    if (!given && !path) throw new Error('path or state is required');
    const state = given || JSON.parse(await readFile(path!, 'utf8'));
    const loaded = { path, ...(await this._applyStorageState(entry, state)) };
    this.eventBus.emit(EVENT_TYPES.STORAGE_STATE_LOADED, { id: entry.id, ...loaded });
    return loaded;
  },

  /** Of each origin that the tab shows and that keeps something. */
  async _storageOriginsFromDomStorage(entry: WorkbenchEntry): Promise<OriginStorage[]> {
    const { client } = entry;
    await client.send('DOMStorage.enable').catch(() => {});
    try {
      const { frameTree } = await client.send('Page.getFrameTree');
      const origins: OriginStorage[] = [];
      for (const origin of this._extractFrameOrigins(frameTree)) {
        const localStorage = await this._domStorageEntries(entry, origin, true).catch(() => []);
        const sessionStorage = await this._domStorageEntries(entry, origin, false).catch(() => []);
        if (!localStorage.length && !sessionStorage.length) continue;
        origins.push({
          origin,
          ...(localStorage.length && { localStorage }),
          ...(sessionStorage.length && { sessionStorage }),
        });
      }
      return origins;
    } finally {
      await client.send('DOMStorage.disable').catch(() => {});
    }
  },

  _extractFrameOrigins(
    tree: Partial<Protocol.Page.FrameTree> | undefined,
    origins: Set<string> = new Set(),
  ): Set<string> {
    const origin = textOf(tree?.frame?.securityOrigin).trim();
    if (origin && origin !== 'null') origins.add(origin);
    for (const child of tree?.childFrames ?? []) this._extractFrameOrigins(child, origins);
    return origins;
  },

  async _domStorageEntries(
    { client }: WorkbenchEntry,
    securityOrigin: string,
    isLocalStorage: boolean,
  ): Promise<StorageItem[]> {
    const storageId = { securityOrigin, isLocalStorage };
    const { entries } = await client.send('DOMStorage.getDOMStorageItems', { storageId });
    const pairs: unknown[] = Array.isArray(entries) ? entries : [];
    return pairs
      .filter((pair): pair is unknown[] => Array.isArray(pair) && pair.length >= 2)
      .map(([name, value]) => ({ name: textOf(name), value: textOf(value) }));
  },

  async _currentOriginStorage(entry: WorkbenchEntry): Promise<OriginStorage> {
    const nothing = { origin: '', localStorage: [], sessionStorage: [] };
    return ((await evaluateApart(entry, callText(readStorage))) as OriginStorage | undefined) ?? nothing;
  },

  async _applyStorageState(entry: WorkbenchEntry, state: unknown) {
    const { cookies, origins } = isRecord(state) ? state : {};
    let cookiesCount = 0;
    for (const cookie of Array.isArray(cookies) ? cookies : []) {
      const details = this._cookieDetailsForElectron(entry, cookie);
      if (!details) continue;
      await entry.webContents.session.cookies.set(details);
      cookiesCount += 1;
    }
    const records: unknown[] = Array.isArray(origins) ? origins : [];
    // For the documents to come first: the present one may be left at any moment.
    const script = records.length ? await this._installStorageInitScript(entry, records) : null;
    const current = records.length ? await this._applyCurrentOriginStorage(entry, records) : NO_COUNTS;
    const result = {
      cookiesCount,
      originsCount: records.length,
      currentOriginApplied: current.originsApplied,
      initScriptsCount: typeof script === 'string' ? 1 : 0,
      localStorageCount: current.localStorageCount,
      sessionStorageCount: current.sessionStorageCount,
    };
    this.eventBus.emit(EVENT_TYPES.STORAGE_STATE_APPLIED, { id: entry.id, ...result });
    return result;
  },

  /** From a record of the cookie store, or of the protocol's form. Null for one without a name. */
  _cookieDetailsForElectron(entry: WorkbenchEntry, cookie: unknown): CookieDetails | null {
    if (!isRecord(cookie) || cookie.name === undefined || cookie.name === null) return null;
    const domain = textOf(cookie.domain);
    const path = textOf(cookie.path) || '/';
    const expires = Number(cookie.expirationDate ?? cookie.expires);
    const sameSite = SAME_SITE.get(textOf(cookie.sameSite).toLowerCase());
    const partitionKey = partitionOf(cookie);
    // Where nothing else says so, a domain without a dot in front is the one host that the cookie is for.
    const isHostOnly = cookie.hostOnly ?? (!cookie.url && !domain.startsWith('.'));
    return {
      url: textOf(cookie.url) || addressOf(domain, path, cookie.secure) || this._visibleUrl(entry, NOWHERE),
      name: textOf(cookie.name),
      value: textOf(cookie.value),
      path,
      ...(domain && isHostOnly !== true && { domain }),
      ...(isGiven(cookie.secure) && { secure: Boolean(cookie.secure) }),
      ...(isGiven(cookie.httpOnly) && { httpOnly: Boolean(cookie.httpOnly) }),
      ...(Number.isFinite(expires) && expires > 0 && { expirationDate: expires }),
      ...(sameSite && { sameSite }),
      ...(partitionKey && { partitionKey }),
    };
  },

  /** Answers the script's name in the protocol, or why there is none. */
  async _installStorageInitScript({ client }: WorkbenchEntry, records: unknown[]): Promise<string | { error: string }> {
    const source = `try { ${this._storageApplyScript(records)} } catch {}`;
    try {
      const script = await client.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: WORLD });
      return script.identifier;
    } catch (error) {
      return { error: errorText(error) };
    }
  },

  async _applyCurrentOriginStorage(entry: WorkbenchEntry, records: unknown[]): Promise<typeof NO_COUNTS> {
    const counts = await evaluateApart(entry, this._storageApplyScript(records));
    return { ...NO_COUNTS, ...(counts as object | undefined) };
  },

  _storageApplyScript(records: unknown[]): string {
    return callText(writeStorage, records.filter(isRecord).map(cleanRecord));
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type StorageStateOperations = typeof storageStateOperations;

const SAME_SITE: ReadonlyMap<string, CookieRecord['sameSite']> = new Map([
  ['strict', 'strict'],
  ['lax', 'lax'],
  ['none', 'no_restriction'],
  ['no_restriction', 'no_restriction'],
]);

function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null;
}

function addressOf(domain: string, path: string, secure: unknown): string {
  if (!domain) return '';
  const scheme = secure === false ? 'http' : 'https';
  return `${scheme}://${domain.replace(/^\./, '')}${path.startsWith('/') ? '' : '/'}${path}`;
}

/** Other tools name only the site around it. Without it the cookie would be the site's own everywhere. */
function partitionOf({ partitionKey, _crHasCrossSiteAncestor }: Record<string, unknown>): CookieRecord['partitionKey'] {
  if (isRecord(partitionKey)) return partitionKey as CookieRecord['partitionKey'];
  const topLevelSite = textOf(partitionKey);
  return topLevelSite ? { topLevelSite, hasCrossSiteAncestor: _crHasCrossSiteAncestor !== false } : undefined;
}

function cleanRecord({ origin, localStorage, sessionStorage }: Record<string, unknown>) {
  const items = (list: unknown): StorageItem[] =>
    (Array.isArray(list) ? list : [])
      .filter((item) => isGiven(item?.name))
      .map(({ name, value }) => ({ name: textOf(name), value: textOf(value) }));
  return { origin: textOf(origin), localStorage: items(localStorage), sessionStorage: items(sessionStorage) };
}

async function evaluateApart({ client }: WorkbenchEntry, expression: string): Promise<unknown> {
  const { frameTree } = await client.send('Page.getFrameTree');
  const world = { frameId: frameTree.frame.id, worldName: WORLD };
  const { executionContextId: contextId } = await client.send('Page.createIsolatedWorld', world);
  return (await client.send('Runtime.evaluate', { expression, contextId, returnByValue: true })).result?.value;
}
