/**
 * Chromium refuses `file:` addresses in a view, so the engine serves local files under a host name of its own and
 * writes addresses the usual way outside.
 */
export const FILES_HOST = 'files.localhost';
const HOST = `http://${FILES_HOST}/`;
const FILE = 'file:///';

export function toInner(url: string): string {
  return url.toLowerCase().startsWith(FILE) ? HOST + url.slice(FILE.length) : url;
}

export function toOuter(url: string): string {
  return url.startsWith(HOST) ? FILE + url.slice(HOST.length) : url;
}

export function isInnerFile(url: string): boolean {
  return url.startsWith(HOST);
}

/** Writes every address in a protocol message the usual way. */
export function outerMessage(value: unknown): unknown {
  return mapTexts(value, (text) => (text.includes(HOST) ? text.replaceAll(HOST, FILE) : text));
}

export function innerMessage(value: unknown): unknown {
  return mapTexts(value, toInner);
}

function mapTexts(value: unknown, map: (text: string) => string): unknown {
  if (typeof value === 'string') return map(value);
  if (Array.isArray(value)) return value.map((item) => mapTexts(item, map));
  if (!value || typeof value !== 'object') return value;
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, mapTexts(item, map)]));
}

/** The empty document of a new view; nobody outside hears of it. */
export function isBlankStart(url: string): boolean {
  return url.startsWith('about:blank#v');
}
