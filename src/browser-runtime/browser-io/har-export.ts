/*
 * Turns a tab's recorded traffic into a HAR object that is either answered to the caller or
 * written to a file. Both ways take a snapshot from the entry's watchdog and pass it through
 * _harWithContentMode, so later changes touch only a copy. Content mode "omit" strips the bodies,
 * "attach" moves them to files when saving, and any other value leaves them embedded.
 */
import { createHash } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { dirname, join, parse } from 'node:path';
import { writePrivateFile } from '../../base/private-file.js';
import { textOf } from '../../base/text.js';
import { isRecord } from '../../base/values.js';
import { EVENT_TYPES } from '../events/event-types.js';
import { firstText } from '../rpc-request.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { HarContent, HarEntry, HarHeader, HarLog } from '../watchdogs/har-log.js';

type Params = Record<string, unknown>;

interface MovedBody {
  mimeType: string;
  /** In the folder beside the log. */
  _file: string;
}

interface ExportedEntry extends Omit<HarEntry, 'request' | 'response'> {
  /**
   * Null after "omit", a MovedBody after "attach", otherwise the recorded text.
   */
  request?: Omit<HarEntry['request'], 'postData'> & {
    postData: { mimeType: string; text?: string } | MovedBody | null;
  };
  response?: Omit<HarEntry['response'], 'content'> & { content?: HarContent & { _file?: string } };
}

/** A log of the format HAR 1.2 whose bodies may lie elsewhere. */
export interface ExportedHar {
  log: Partial<Omit<HarLog['log'], 'entries'>> & { entries: ExportedEntry[] };
}

/**
 * Keys are lower case and carry no parameters, because _extensionForMime reduces a type to that
 * form before the lookup.
 */
const EXTENSIONS: Record<string, string> = {
  'text/html': 'html',
  'text/css': 'css',
  'text/javascript': 'js',
  'application/javascript': 'js',
  'application/x-javascript': 'js',
  'application/json': 'json',
  'application/xml': 'xml',
  'text/xml': 'xml',
  'text/plain': 'txt',
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/jpg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/svg+xml': 'svg',
  'image/x-icon': 'ico',
  'font/woff': 'woff',
  'application/font-woff': 'woff',
  'application/x-font-woff': 'woff',
  'font/woff2': 'woff2',
  'application/font-woff2': 'woff2',
  'application/x-font-woff2': 'woff2',
  'font/ttf': 'ttf',
  'application/x-font-ttf': 'ttf',
  'font/otf': 'otf',
  'application/x-font-opentype': 'otf',
  'application/pdf': 'pdf',
  'application/zip': 'zip',
  'application/x-zip-compressed': 'zip',
  'video/mp4': 'mp4',
  'video/webm': 'webm',
  'audio/mpeg': 'mp3',
  'audio/mp3': 'mp3',
  'audio/wav': 'wav',
  'audio/ogg': 'ogg',
};

/** Hands out a tab's recorded traffic. */
export const harExportOperations = {
  har(id: string, params: Params = {}) {
    const entry = this.getWorkbench(id);
    this._assertEntryDecisionToken(entry, params, 'har');
    const snapshot = entry.watchdog.harSnapshot({ mode: recordingMode(params) });
    // Comes after the snapshot, so the answer still holds what is cleared here. Only the boolean
    // true clears; the text "true" does not.
    if (params.clear === true) entry.watchdog.harEntries.clear();
    return this._harWithContentMode(snapshot, contentMode(params));
  },

  async saveHar(id: string, params: Params = {}) {
    const path = textOf(params.path).trim();
    // A path of nothing but blanks is refused too, before the tab is looked up.
    if (!path) throw new Error('path is required');
    const entry = this.getWorkbench(id);
    this._assertEntryDecisionToken(entry, params, 'saveHar');
    const snapshot = entry.watchdog.harSnapshot({ mode: recordingMode(params) });
    // Under "attach" this writes the body files before the log, so the log never appears ahead of
    // the files it names. A failure here leaves some bodies on disk but no new log.
    const har = await this._prepareHarForSave(snapshot, path, contentMode(params));
    // It holds cookies and what was typed into forms.
    await writePrivateFile(path, `${JSON.stringify(har, null, 2)}\n`);
    const entryCount = har.log.entries.length;
    this.eventBus.emit(EVENT_TYPES.HAR_SAVED, { id: firstText(id) || 'main', path, entryCount });
    return { path, entryCount };
  },

  /** A copy, which later traffic doesn't change. */
  _harWithContentMode(snapshot: HarLog | null, mode: string): ExportedHar {
    // A null snapshot becomes an empty log, so callers can rely on log.entries.
    const copy = JSON.parse(JSON.stringify(snapshot ?? { log: { version: '1.2', entries: [] } })) as ExportedHar;
    if (mode.toLowerCase() !== 'omit') return copy;
    for (const { request, response } of copy.log.entries) {
      if (request) request.postData = null;
      // The encoding describes the text and goes with it, while mimeType stays to tell what was
      // received.
      for (const field of ['text', 'encoding', '_file'] as const) delete response?.content?.[field];
    }
    return copy;
  },

  /** The log as it is to be written; for "attach" each body has gone to a file of its own beside it. */
  async _prepareHarForSave(snapshot: HarLog | null, filePath: string, mode = 'embed'): Promise<ExportedHar> {
    const har = this._harWithContentMode(snapshot, mode);
    if (mode.toLowerCase() !== 'attach') return har;
    // For "logs/trace.har" this is "logs/trace_har_parts".
    const folder = join(dirname(filePath), `${parse(filePath).name}_har_parts`);
    await mkdir(folder, { recursive: true });
    const write = async (bytes: Buffer, mimeType: string) => {
      const name = this._harSidecarFilename(bytes, mimeType);
      await writePrivateFile(join(folder, name), bytes);
      return name;
    };
    for (const { request, response } of har.log.entries) {
      const content = response?.content;
      if (content?.text) {
        // Base64 is decoded, so the file holds the body's real bytes. An empty text never gets
        // here and stays in the log.
        const bytes = Buffer.from(content.text, content.encoding === 'base64' ? 'base64' : 'utf8');
        // The bare name is stored, without the folder. The text is deleted only once the file is
        // written.
        content._file = await write(bytes, content.mimeType);
        delete content.text;
        delete content.encoding;
      }
      const body = request?.postData;
      // Must follow the response's part, since it skips the rest of the entry. Unlike a response,
      // an empty request text still gets a file.
      if (!request || !body || !('text' in body) || typeof body.text !== 'string') continue;
      const mimeType = body.mimeType || this._harHeaderValue(request.headers, 'content-type') || 'text/plain';
      // Replaces the whole object, so nothing else that postData held is carried over.
      request.postData = { mimeType, _file: await write(Buffer.from(body.text), mimeType) };
    }
    return har;
  },

  _harHeaderValue(headers: unknown, name: string): string {
    // Accepts a list of name and value pairs as well as a plain object keyed by header name; the
    // first match wins, whatever its case.
    const list = Array.isArray(headers) ? (headers as Partial<HarHeader>[]) : headersOf(headers);
    const found = list.find((header) => textOf(header?.name).toLowerCase() === name.toLowerCase());
    const value: unknown = found?.value;
    return Array.isArray(value) ? value.join(', ') : textOf(value);
  },

  /** Named by what is in it, so that equal bodies share a file. */
  _harSidecarFilename(bytes: Uint8Array | string, mimeType: string): string {
    // The extension is part of the name, so equal bytes sent as text/html and as text/plain still
    // make two files.
    return `${createHash('sha1').update(bytes).digest('hex')}.${this._extensionForMime(mimeType)}`;
  },

  _extensionForMime(mimeType: unknown): string {
    // "Text/HTML; charset=utf-8" becomes "text/html", which gives "html".
    const type = textOf(mimeType).split(';', 1)[0]!.trim().toLowerCase();
    // Looks at own keys only, so a type such as "constructor" gives "bin" and not an inherited
    // member.
    return Object.hasOwn(EXTENSIONS, type) ? EXTENSIONS[type]! : 'bin';
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type HarExportOperations = typeof harExportOperations;

function headersOf(headers: unknown): Partial<HarHeader>[] {
  return Object.entries(isRecord(headers) ? headers : {}).map(([name, value]) => ({ name, value: value as string }));
}

/**
 * Chooses what the watchdog puts in the snapshot, apart from what contentMode does with bodies.
 * Null falls through to the next spelling, but an empty text counts as given.
 */
function recordingMode({ mode, recordHarMode, record_har_mode }: Params): unknown {
  return mode ?? recordHarMode ?? record_har_mode ?? 'full';
}

function contentMode({ contentMode, content_mode }: Params): string {
  return textOf(contentMode ?? content_mode ?? 'embed');
}
