import { randomBytes } from 'node:crypto';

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
  const address = isFailing(url) ? url.slice(FAILING.length) : url;
  return address.startsWith(HOST) ? FILE + address.slice(HOST.length) : address;
}

export function isInnerFile(url: string): boolean {
  return url.startsWith(HOST);
}

/**
 * Where the loads lead that the request hook has cancelled, before their own address: the engine's server refuses them all.
 * For the true reason Chromium would leave the old document in place.
 */
export const BLOCKED_HOST = 'blocked.localhost';
export const FAILING = `http://${BLOCKED_HOST}/`;

export function isFailing(url: string): boolean {
  return url.startsWith(FAILING);
}

/** Where a worker asks whether it may open a web socket, before that one's address. */
export const SOCKET_QUESTION = '/quor-socket?';

/** The address of the web socket that a request asks about. */
export function askedSocket(url: string): string | null {
  const { pathname, search } = new URL(url);
  return pathname + search.slice(0, 1) === SOCKET_QUESTION ? decodeURIComponent(search.slice(1)) : null;
}

/** Writes every address in a protocol message the usual way. */
export function outerMessage<Message>(value: Message): Message {
  return mapTexts(value, (text) => {
    if (text.includes(SECRET)) return text.replaceAll(START_ANYWHERE, 'about:blank');
    return text.includes(HOST) || text.includes(FAILING) ? text.replaceAll(FAILING, '').replaceAll(HOST, FILE) : text;
  }) as Message;
}

/** What a page has sent as JSON. Texts that merely mention an address stay as they are. */
export function parseOuter(json: string): unknown {
  if (!json.includes(HOST)) return JSON.parse(json);
  return JSON.parse(json, (_key, value) => (typeof value === 'string' ? toOuter(value) : value));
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

/** No page can guess it, and so be taken for a new view. */
const SECRET = randomBytes(8).toString('hex');
const START = new RegExp(`^https?://v(\\d+)-${SECRET}(-apart)?\\.`);
const START_ANYWHERE = new RegExp(`https?://v\\d+-${SECRET}[^/]*/?`, 'g');
/** Where views begin that have no site to go to yet. */
const WAITING_ROOM = 'views.localhost';

/**
 * Where a new view begins: an empty document that nobody outside hears of, whose address names the view. No such host
 * exists: the engine answers for it, and has a view that begins beside others leave their process for one of its own.
 * Starting that takes as long as all the rest, but a load that leads on to the same site stays in it.
 */
export function startAddress(view: number, next: string | null, hasNeighbours: boolean): string {
  const url = next !== null && URL.canParse(next) ? new URL(next) : null;
  const hasSite = url && /^https?:$/.test(url.protocol) && /[a-z]$/i.test(url.hostname);
  const host = `v${view}-${SECRET}${hasNeighbours ? '-apart' : ''}.${hasSite ? url.hostname : WAITING_ROOM}`;
  // Only a secure document can leave.
  const mustBeSecure = hasNeighbours && !url?.hostname.endsWith('.localhost');
  return `${hasSite && !mustBeSecure ? url.protocol : 'https:'}//${host}/`;
}

export function isStart(url: string): boolean {
  return START.test(url);
}

export function isStartApart(url: string): boolean {
  return START.exec(url)?.[2] !== undefined;
}

/** The view that begins at this address, or null. */
export function viewStartingAt(url: string): number | null {
  const found = START.exec(url);
  return found ? Number(found[1]) : null;
}

/** As Chromium writes it, to compare documents by. */
export function withoutFragment(url: string): string {
  return URL.canParse(url) ? new URL(url).href.replace(/#.*$/s, '') : url;
}

/** The view of the window's own page, which is made before the shell asks for it. */
export const FIRST_VIEW = 1;
export const DEFAULT_PARTITION = 'persist:quor-shell';

/** There is no such host: whatever asks for it is refused. */
export const MAIL_SITE = 'https://mailto.invalid/';

export function isForMailProgram(url: string): boolean {
  return url.startsWith(MAIL_SITE);
}
