/** Runs in a page, in a world of ours: the page's own scripts must not see what belongs to other sites. */

export interface StorageItem {
  name: string;
  value: string;
}

export interface OriginStorage {
  origin: string;
  localStorage?: StorageItem[];
  sessionStorage?: StorageItem[];
  /** Why the page could not be read. */
  error?: string;
}

/** What the document keeps; one without an origin of its own is named by its address. */
export function readStorage(): OriginStorage {
  const items = (area: Storage) =>
    Array.from({ length: area.length }, (_, at) => area.key(at)!).map((name) => ({
      name,
      value: area.getItem(name) ?? '',
    }));
  try {
    const origin = location.origin === 'null' ? location.href : location.origin;
    return { origin, localStorage: items(localStorage), sessionStorage: items(sessionStorage) };
  } catch (error) {
    const text = String((error as Error)?.message || error);
    return { origin: location.href, localStorage: [], sessionStorage: [], error: text };
  }
}

/** Writes what is kept for the document's origin, and counts it. Other items stay. */
export function writeStorage(records: readonly Required<Omit<OriginStorage, 'error'>>[]) {
  const origin = location.origin === 'null' ? location.href : location.origin;
  const own = records.find((record) => record.origin === origin || record.origin === location.href);
  for (const { name, value } of own?.localStorage ?? []) localStorage.setItem(name, value);
  for (const { name, value } of own?.sessionStorage ?? []) sessionStorage.setItem(name, value);
  return {
    originsApplied: own ? 1 : 0,
    localStorageCount: own?.localStorage.length ?? 0,
    sessionStorageCount: own?.sessionStorage.length ?? 0,
  };
}
