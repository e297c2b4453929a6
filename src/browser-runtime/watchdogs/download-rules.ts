import { posix } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import type { ElectronWatchdog } from './electron-watchdog.js';

/** What a page is made of, and is not worth a file of its own. */
const UNWANTED_TYPES = [
  'image/',
  'video/',
  'audio/',
  'text/css',
  'text/javascript',
  'application/javascript',
  'application/x-javascript',
  'text/html',
  'application/json',
  'font/',
  'application/font',
  'application/x-font',
];
const UNWANTED_ENDING = /\.(jpe?g|png|gif|webp|svg|ico|css|js|woff2?|ttf|eot|mp4|webm|mp3|wav|ogg)$/;

const FILE_ENDING = /^\.(pdf|docx?|xlsx?|pptx?|csv|tsv|txt|json|xml|zip|gz|tar|jpe?g|png|gif|webp)$/;

const TEXT_TYPES = new Set(['text/plain', 'application/json', 'text/javascript', 'application/javascript']);
/** What servers call the answer to a script, so that no browser shows it as a page. */
const GENERIC_NAME = /^(f|download|response|data|callback)(\.(txt|json))?$/;

const LONGEST_NAME = 120;

/** Tells files from the parts of a page by what a server says of them, and finds them a harmless name. */
export const downloadRuleOperations = {
  _normalizedHeaders(headers: Protocol.Network.Headers = {}): Record<string, string> {
    const normalized = Object.entries(headers).map(([name, value]: [string, unknown]) => [
      name.toLowerCase(),
      Array.isArray(value) ? value.join(', ') : String(value),
    ]);
    return Object.fromEntries(normalized);
  },

  _isUnwantedDownloadType(url: string, contentType: string): boolean {
    const [address] = url.toLowerCase().split('?', 1);
    return UNWANTED_TYPES.some((type) => contentType.startsWith(type)) || UNWANTED_ENDING.test(address!);
  },

  _hasFileExtension(value: string): boolean {
    const path = value.includes('://') && URL.canParse(value) ? new URL(value).pathname : value;
    return FILE_ENDING.test(posix.extname(path).toLowerCase());
  },

  _isGenericTextAttachment(url: string, contentType: string, headerName: string): boolean {
    return (
      TEXT_TYPES.has(mediaType(contentType)) &&
      !this._hasFileExtension(url) &&
      GENERIC_NAME.test(posix.basename(headerName).toLowerCase())
    );
  },

  /** As the header has it: names in the extended form keep their character set and escapes. */
  _filenameFromContentDisposition(disposition: string): string {
    const value = /filename[^;=\r\n]*=((["']).*?\2|[^;\r\n]*)/i.exec(disposition)?.[1] ?? '';
    return value.replace(/^["']/, '').replace(/["']$/, '');
  },

  _sanitizeDownloadFilename(value: unknown, fallback = 'download'): string {
    const name = String(value ?? '')
      .normalize('NFKC')
      // biome-ignore lint/suspicious/noControlCharactersInRegex: no file's name may hold them
      .replace(/[\x00-\x1f<>:"/\\|?*]/g, '')
      .replace(/\s+/g, ' ')
      .trim()
      .slice(0, LONGEST_NAME);
    return name && name !== '.' && name !== '..' ? name : fallback;
  },

  _filenameFromUrl(url: string, contentType: string): string {
    const name = lastSegment(url);
    if (name.includes('.')) return this._sanitizeDownloadFilename(name);
    return contentType.includes('pdf') ? 'document.pdf' : 'download';
  },

  _checkUrlForPdf(url: string): boolean {
    return /\.pdf|type=application\/pdf|content-type=application%2fpdf/i.test(url);
  },

  _isChromePdfViewerUrl(url: string): boolean {
    const address = url.toLowerCase();
    return address.includes('pdf') && (address.includes('chrome-extension://') || address.startsWith('chrome://'));
  },
} satisfies Record<string, unknown> & ThisType<ElectronWatchdog>;

export type DownloadRuleOperations = typeof downloadRuleOperations;

/** Without its parameters. */
export function mediaType(contentType: string): string {
  return contentType.split(';', 1)[0]!.trim().toLowerCase();
}

/** Decoded; empty for an address that has none or can't be read. */
function lastSegment(url: string): string {
  try {
    return posix.basename(decodeURIComponent(new URL(url).pathname));
  } catch {
    return '';
  }
}
