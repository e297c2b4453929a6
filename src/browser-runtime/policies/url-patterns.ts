import { canonicalAddress, normalizeMetadataHost } from './metadata-hosts.js';

export { normalizeMetadataHost as normalizePolicyHost };

/** A pattern in the parts of a URL. Each is held only against the same part, so that a "*" never reaches beyond it. */
interface UrlPattern {
  /** null fits every scheme. */
  scheme: string | null;
  host: string;
  /** null when the pattern names none. */
  port: string | null;
  /** From the first "/", "?" or "#" on; empty fits everything. */
  rest: string;
}

const DEFAULT_PORTS: Record<string, string> = { http: '80', https: '443', ws: '80', wss: '443', ftp: '21' };

function normalizePatternHost(host: string): string {
  if (host.startsWith('*.')) return `*.${normalizeMetadataHost(host.slice(2))}`;
  return host.includes('*') ? host.toLowerCase() : canonicalAddress(normalizeMetadataHost(host));
}

function parsePattern(pattern: string): UrlPattern {
  const [, scheme, authority = '', rest = ''] = /^(?:([^/?#]*?):\/\/)?([^/?#]*)(.*)$/s.exec(pattern.trim()) ?? [];
  const place = authority.slice(authority.lastIndexOf('@') + 1);
  // An IPv6 address without brackets is all host.
  const [, host = place, port] = /^(\[[^\]]*\]|[^:]*):([\d*]*)$/.exec(place) ?? [];
  return { scheme: scheme?.toLowerCase() ?? null, host: normalizePatternHost(host), port: port || null, rest };
}

export function normalizeUrlPolicyPattern(pattern: string): string {
  const { scheme, host, port, rest } = parsePattern(pattern);
  if (!host) return pattern.trim().toLowerCase();
  if (scheme === null && !port && !rest) return host;
  const place = host.includes(':') ? `[${host}]` : host;
  return `${scheme === null ? '' : `${scheme}://`}${place}${port ? `:${port}` : ''}${rest}`;
}

/** Whether a domain has exactly two labels, as `example.com`. */
export function isRootDomain(domain: string): boolean {
  return !domain.includes('://') && /^[^.*]+\.[^.*]+$/.test(normalizeMetadataHost(domain));
}

/** The host and its other spelling: without "www." when it has one, else with it. */
export function domainVariants(host: string): [string, string] {
  const name = normalizeMetadataHost(host);
  return [name, name.startsWith('www.') ? name.slice('www.'.length) : `www.${name}`];
}

/** Matches the whole text without regard to case; "*" stands for any run of characters. */
export function globToRegex(pattern: string): RegExp {
  const [first = '', ...others] = pattern.split('*').map((piece) => piece.replace(/[\\^$.+?()[\]{}|]/g, '\\$&'));
  const last = others.pop();
  if (last === undefined) return new RegExp(`^${first}$`, 'i');
  // Each inner piece is taken where it first occurs, for good (a look-ahead is never entered again). A plain ".*a.*b"
  // would try every combination, and pages choose how long their URLs are.
  const inner = others.map((piece, index) => `(?=(.*?${piece}))\\${index + 1}`).join('');
  return new RegExp(`^${first}${inner}.*${last}$`, 'is');
}

/** `%61` and `a` are the same letter in a path; other escapes stay. */
function unescapeLetters(text: string): string {
  return text.replace(/%[2-7][0-9a-f]/gi, (code) => {
    const character = String.fromCharCode(Number.parseInt(code.slice(1), 16));
    return /[\w.~-]/.test(character) ? character : code.toUpperCase();
  });
}

function restOf(url: URL): string {
  return unescapeLetters((url.pathname || '/') + url.search + url.hash);
}

/** Whether one pattern fits one URL. */
export function isUrlPatternMatch(url: URL, pattern: string): boolean {
  const { scheme, host, port, rest } = parsePattern(pattern);
  if (!host) return false;
  const urlScheme = url.protocol.slice(0, -1);
  const urlHost = normalizeMetadataHost(url.hostname);
  const withSubdomains = scheme === null && host.startsWith('*.');

  if (withSubdomains) {
    const domain = host.slice(2);
    if (urlScheme !== 'http' && urlScheme !== 'https') return false;
    if (urlHost !== domain && !urlHost.endsWith(`.${domain}`)) return false;
  } else {
    if (scheme !== null && !globToRegex(scheme).test(urlScheme)) return false;
    const bareDomain = scheme === null && port === null && !rest;
    const asWww = bareDomain && isRootDomain(host) && urlHost === `www.${host}`;
    if (!asWww && !globToRegex(host).test(urlHost)) return false;
  }

  if (port !== null) {
    if (!globToRegex(port).test(url.port || (DEFAULT_PORTS[urlScheme] ?? ''))) return false;
  } else if (rest && !withSubdomains && url.port) return false;

  if (!rest) return true;
  // Written the way URLs write it, with non-ASCII text escaped.
  const wanted = restOf(new URL(`http://host${rest}`));
  return pattern.includes('*') ? globToRegex(wanted).test(restOf(url)) : restOf(url).startsWith(wanted);
}
